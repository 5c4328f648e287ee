"""Makes what stands tall in a harbour: the upper works of ships, cranes, power lines, lamps, wind pumps and a bell."""

import math

from buildings import DIRTY, IRON, LAMP, Building, Shape
from painting import shade

RED, STEEL, DARK, WHITE, WOOD = (0.34, 0.06, 0.035), (0.25, 0.28, 0.29), (0.035, 0.04, 0.045), (0.5, 0.48, 0.43), (0.2, 0.14, 0.09)
CRANE_LEG = (5, 34, 5)
GAS_LEGS = (19, 14, 19)
UPPER_WORKS = (24, 22, 46)  # for a ship 24 m wide and 150 m long


class Ship(Building):
    """Decks of painted steel, each smaller than the one below."""

    def deck(self, z, size, low, row):
        width, height, long = size
        for length, out, along in ((width, (0, z + long / 2), (1, 0)), (long, (width / 2, z), (0, -1)),
                                   (width, (0, z - long / 2), (-1, 0)), (long, (-width / 2, z), (0, 1))):
            ends = [(out[0] + side * along[0] * length / 2, out[1] + side * along[1] * length / 2) for side in (-1, 1)]
            across = max(1, round(length / 4)) / 4
            self.face(self.wall, (ends[0][0], low, ends[0][1]), (ends[1][0], low, ends[1][1]),
                      (ends[1][0], low + height, ends[1][1]), (ends[0][0], low + height, ends[0][1]),
                      places=[(0, (row + 1) / 4 - 0.001), (across, (row + 1) / 4 - 0.001), (across, row / 4 + 0.001),
                              (0, row / 4 + 0.001)])
        self.box(self.trim, 0, z, (width + 1.2, 0.25, long + 1.2), low + height, closed=True)
        for side in (-1, 1):
            self.beam(self.rail, (side * (width / 2 + 0.5), low + height + 1.1, z - long / 2 - 0.5),
                      (side * (width / 2 + 0.5), low + height + 1.1, z + long / 2 + 0.5), 0.12)
            self.beam(self.rail, (-width / 2 - 0.5, low + height + 1.1, z + side * (long / 2 + 0.5)),
                      (width / 2 + 0.5, low + height + 1.1, z + side * (long / 2 + 0.5)), 0.12)


def upper_works(_):
    """Three decks, the bridge with its wings, a funnel and a mast; the bow lies towards negative z."""
    ship = Ship("Ship", UPPER_WORKS, 3)
    ship.rail = ((0.45, 0.44, 0.4), IRON)
    ship.deck(4, (20, 3, 30), 0, 3)
    ship.deck(2, (18, 3, 24), 3.25, 2)
    ship.deck(-2, (16, 3, 14), 6.5, 1)
    ship.deck(-4, (24, 3, 6), 9.75, 0)
    funnel = (RED, IRON)
    ship.post(funnel, 0, 10, 5.4, 8.5, 6.5, 10, 0.9)
    ship.post((DARK, IRON), 0, 10, 5.2, 1.6, 15, 10, 0.95)
    ship.post((WHITE, IRON), 0, 10, 5.42, 1.4, 11.4, 10, 0.98, lid=False)
    ship.beam(ship.pipe, (0, 13, -4), (0, 22, -4), 0.4)
    for low, wide in ((15.5, 3.4), (17.5, 2.4), (19.5, 1.6)):
        ship.beam(ship.pipe, (-wide, low, -4), (wide, low, -4), 0.2)
    ship.box((WHITE, IRON), 0, -5, (3.6, 0.4, 0.5), 16.2, 25, closed=True)
    for side in (-1, 1):  # lifeboats in their davits
        for z in (-1, 9):
            ship.box(((0.55, 0.17, 0.03), IRON), side * 10.2, z, (2, 1.5, 6), 4.6, closed=True)
            ship.box(((0.55, 0.17, 0.03), IRON), side * 10.2, z, (1.4, 0.7, 4.4), 6.1)
            for end in (-2.4, 2.4):
                ship.beam(ship.pipe, (side * 8.9, 3.2, z + end), (side * 10.3, 7.6, z + end), 0.25)
    return ship


def lattice(shape, surface, a, b, wide, steps, narrow=None, thick=0.3):
    """Four bars from one point to another, with crossed ties between them."""
    narrow = wide if narrow is None else narrow
    upright = abs(b[1] - a[1]) > abs(b[0] - a[0]) + abs(b[2] - a[2])
    along_x = abs(b[0] - a[0]) > abs(b[2] - a[2])

    def corner(t, k):
        half = (wide + (narrow - wide) * t) / 2
        s, u = ((-half, -half), (half, -half), (half, half), (-half, half))[k % 4]
        x, y, z = (p + (q - p) * t for p, q in zip(a, b))
        return (x + s, y, z + u) if upright else (x, y + s, z + u) if along_x else (x + s, y + u, z)

    for k in range(4):
        shape.beam(surface, corner(0, k), corner(1, k), thick)
        for step in range(steps):
            low, high = step / steps, (step + 1) / steps
            shape.beam(surface, corner(low, k + step % 2), corner(high, k + 1 - step % 2), thick * 0.6)


def crane_leg():
    leg = Shape()
    lattice(leg, (RED, IRON), (0, 2.4, 0), (0, 34, 0), 4.2, 6, 3, 0.6)
    leg.box((DARK, DIRTY), 0, 0, (3, 1.4, 9), 0)
    leg.box(((0.6, 0.36, 0.03), IRON), 0, 0, (5, 1.4, 5), 1.2, closed=True)
    leg.box((RED, IRON), 0, 0, (1.6, 31, 1.6), 2.4)
    return leg


def crane(_):
    """What two legs 52 m apart carry: a bridge, the jib that reaches out north, the cabin and a box on its hook."""
    top, red, dark = Shape(), (RED, IRON), (DARK, IRON)
    lattice(top, red, (-33, 36, 0), (33, 36, 0), 3.6, 14, thick=0.5)
    lattice(top, red, (0, 40, 16), (0, 40, -50), 2.8, 13, thick=0.45)
    lattice(top, red, (0, 38, 0), (0, 56, 0), 2.8, 4, 1, 0.4)
    for reach in (-48, -28, 15):
        top.beam(dark, (0, 56, 0), (0, 41.4, reach), 0.22)
    top.box(((0.4, 0.39, 0.35), IRON), 4.5, -4, (5, 4, 5.5), 33.5, closed=True)
    top.box(((0.03, 0.04, 0.05), 0.2), 4.5, -4, (5.1, 1.6, 5.6), 34.6, closed=True)
    top.box(((0.4, 0.39, 0.35), IRON), 0, 13, (5, 3.4, 6), 41.4, closed=True)
    top.box((RED, IRON), 0, -27, (3.4, 1.2, 3.4), 37.4, closed=True)
    for x in (-1, 1):
        for z in (-28, -26):
            top.beam(dark, (x, 37.4, z), (x * 4, 22, z), 0.12)
    top.box(((1, 0.2, 0.1), 0.5, 6), 0, 0, (0.8, 0.8, 0.8), 56)
    for x in (-20, 0, 20):
        top.box(LAMP, x, -2, (1.4, 0.4, 0.8), 33.6, closed=True)
    return top


def pylon(_):
    mast, steel = Shape(), (STEEL, IRON)
    lattice(mast, steel, (0, 0, 0), (0, 27, 0), 4, 7, 0.7, 0.2)
    for height in (19, 24):
        for side in (-1, 1):
            mast.beam(steel, (0, height + 1, 0), (side * 5.2, height, 0), 0.2)
            mast.beam(steel, (0, height - 0.4, 0), (side * 5.2, height, 0), 0.2)
            mast.beam((DARK, IRON), (side * 4.6, height, 0), (side * 4.6, height - 0.8, 0), 0.25)
    return mast


def street_lamp(_):
    """Eleven metres tall; it holds its lamp out to the east. The glass is deep enough to be seen from afar without a
    break."""
    lamp, post = Shape(), (tuple(shade(STEEL, 0.4)), IRON)
    lamp.post(post, 0, 0, 0.8, 1.2, 0, 6, lid=False)
    lamp.post(post, 0, 0, 0.42, 10, 0, 6, 0.7)
    lamp.beam(post, (0, 9.8, 0), (0.6, 10.8, 0), 0.24)
    lamp.beam(post, (0.5, 10.8, 0), (2, 11.1, 0), 0.2)
    lamp.box(post, 1.8, 0, (1.7, 0.22, 0.7), 11.05, closed=True)
    lamp.box(((1, 0.78, 0.5), 0.5, 5), 1.8, 0, (1.4, 0.42, 0.5), 10.64, closed=True)
    return lamp


def wind_pump(_):
    """A wheel of many blades on a lattice mast, with its vane; it looks west."""
    pump, blades = Shape(), ((0.42, 0.41, 0.38), IRON)
    lattice(pump, (WOOD, DIRTY), (0, 0, 0), (0, 20, 0), 5, 6, 1.2, 0.28)
    pump.box((STEEL, IRON), 0, 0, (3, 1, 1), 20, closed=True)
    pump.beam((STEEL, IRON), (0, 20.5, 0), (7, 20.5, 0), 0.16)
    for side in (-1, 1):
        pump.face(((0.3, 0.055, 0.035), IRON), (5.4, 19.2, side * 0.03), (8.6, 18.6, side * 0.03), (8.6, 22.4, side * 0.03),
                  (5.4, 21.8, side * 0.03), behind=(7, 20.5, 0))
    for k in range(14):
        if k in (4, 5, 9):
            continue  # gone
        angle, wide = 2 * math.pi * k / 14, 0.15
        ring = [(-1.8 + twist, 20.5 + reach * math.sin(angle + turn), reach * math.cos(angle + turn))
                for reach, turn, twist in ((1.2, -wide, 0), (5.6, -wide, -0.3), (5.6, wide, 0.3), (1.2, wide, 0))]
        for behind in ((9, 20, 0), (-9, 20, 0)):
            pump.face(blades, *ring, behind=behind)
    for reach in (2.6, 5):
        rim = [(-1.8, 20.5 + reach * math.sin(2 * math.pi * k / 14), reach * math.cos(2 * math.pi * k / 14)) for k in range(14)]
        for a, b in zip(rim, rim[1:] + rim[:1]):
            pump.beam((STEEL, IRON), a, b, 0.1)
    return pump


def bell(_):
    """The yard's bell under its own small roof."""
    frame, wood, bronze = Shape(), (WOOD, DIRTY), ((0.45, 0.27, 0.07), 0.35)
    for x in (-1.8, 1.8):
        frame.beam(wood, (x, 0, 0), (x, 6.4, 0), 0.4)
        for z in (-1.4, 1.4):
            frame.beam(wood, (x, 0, z), (x, 3, 0), 0.25)
    frame.beam(wood, (-2.3, 6.2, 0), (2.3, 6.2, 0), 0.4)
    for low, height, wide, top in ((3.6, 0.4, 2.3, 0.82), (4, 1, 1.88, 0.78), (5, 0.5, 1.46, 0.5)):
        frame.post(bronze, 0, 0, wide, height, low, 12, top)
    for side in (-1, 1):
        frame.face(((0.19, 0.085, 0.055), DIRTY), (-2.8, 6.2, side * 1.6), (2.8, 6.2, side * 1.6), (2.8, 7.4, 0), (-2.8, 7.4, 0),
                   behind=(0, 5, 0))
        frame.face((tuple(shade(WOOD, 0.5)), DIRTY), (-2.8, 6.1, side * 1.6), (2.8, 6.1, side * 1.6), (2.8, 7.3, 0), (-2.8, 7.3, 0),
                   behind=(0, 9, 0))
    return frame


def gas_legs():
    """What a gas sphere 27 m wide rests on: a plinth, and braced legs that reach up to it."""
    frame, iron, reach = Shape(), (tuple(shade(STEEL, 0.75)), IRON), GAS_LEGS[0] / 2
    frame.box(((0.27, 0.26, 0.235), DIRTY), 0, 0, (2 * reach, 2.2, 2 * reach), 0)
    for side, along in (((1, 0), (0, 1)), ((0, 1), (-1, 0)), ((-1, 0), (0, -1)), ((0, -1), (1, 0))):
        legs = []
        for share, high in ((-0.9, 12), (-0.3, 8), (0.3, 8), (0.9, 12)):
            x, z = ((0.9 * s + share * a) * reach for s, a in zip(side, along))
            legs.append((x, z))
            if share < 0.9:  # the last one is the next side's first
                frame.post((STEEL, IRON), x, z, 1, high - 2.2, 2.2, 8, lid=False)
        for (ax, az), (bx, bz) in zip(legs, legs[1:]):
            frame.beam(iron, (ax, 2.4, az), (bx, 8, bz), 0.25)
            frame.beam(iron, (ax, 8, az), (bx, 2.4, bz), 0.25)
    return frame


def anchor(_):
    """An anchor that was let go on dry land, and the chain by which it hangs from the west side of a ship."""
    drop, iron = Shape(), (DARK, IRON)
    # Down the hull first, then along the ground.
    path = [(-0.5, 19 - 1.2 * k) for k in range(14)] + [(-0.8, 2.2), (-1.6, 1.3), (-2.7, 0.7)]
    for k, (a, b) in enumerate(zip(path, path[1:])):
        along = math.dist(a, b)
        out = [0.28 * (b[1] - a[1]) / along, 0.28 * (a[0] - b[0]) / along, 0] if k % 2 else (0, 0, 0.28)
        corners = [(p[0] + side * out[0], p[1] + side * out[1], side * out[2]) for p, side in ((a, -1), (b, -1), (b, 1), (a, 1))]
        for p, q in zip(corners, corners[1:] + corners[:1]):
            drop.beam(iron, p, q, 0.2)
    drop.beam(iron, (-2.6, 0.6, 0), (-6, 0.4, 0), 0.5)
    drop.beam(iron, (-6, 0.4, -1.5), (-6, 0.4, 1.5), 0.7)
    for side in (-1, 1):
        drop.beam(iron, (-6, 0.5, side * 1.3), (-4.2, 1.5, side * 1.3), 0.45)
    return drop


def stairs(_):
    """Cut stone steps that climb west along a rock 10 m high."""
    flight, stone, steps = Shape(), ((0.2, 0.185, 0.165), DIRTY), 25
    for k in range(steps):
        flight.box(stone, 17 - 1.4 * k, 0, (1.4, 0.4 * (k + 1), 3), 0)
    flight.box(stone, -19.8, 0, (5, 10, 3), 0)
    flight.beam((STEEL, IRON), (17, 1.6, 1.4), (-17.3, 11.2, 1.4), 0.12)
    flight.beam((STEEL, IRON), (-17.3, 11.2, 1.4), (-22.3, 11.2, 1.4), 0.12)
    for k in range(0, steps, 4):
        flight.beam((STEEL, IRON), (17 - 1.4 * k, 0.4 * k, 1.4), (17 - 1.4 * k, 0.4 * k + 1.6, 1.4), 0.12)
    return flight


def make_harbour(folder):
    for kind, shape in (("Crane", crane), ("Pylon", pylon), ("StreetLamp", street_lamp), ("WindPump", wind_pump), ("Bell", bell),
                        ("Anchor", anchor), ("Stairs", stairs)):
        shape(0).write(folder / f"{kind}1.glb")
    crane_leg().write(folder / "CraneLeg1.glb", CRANE_LEG)
    gas_legs().write(folder / "GasLegs1.glb", GAS_LEGS)
    works = upper_works(0)
    works.write(folder / "Buildings" / "UpperWorks1.glb", UPPER_WORKS, 2)
    works.write(folder / "Buildings" / "UpperWorks2.glb", UPPER_WORKS[::-1], 1)
