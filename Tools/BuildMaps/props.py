"""Makes what crews leave standing about: lorries, tents, supplies, barriers and fences. They are as large as people need
them, and so show how large a mech is."""

import math
import random

from buildings import DIRTY, IRON, LAMP, Shape
from painting import shade

LOOKOUT = (5, 15, 5)  # the box that a look-out stands in

CANVAS, OLIVE, RUBBER, WOOD = (0.2, 0.2, 0.13), (0.12, 0.135, 0.07), (0.022, 0.022, 0.022), (0.2, 0.14, 0.085)
CONCRETE, STRIPE, STEEL, GLASS = (0.3, 0.29, 0.26), (0.6, 0.3, 0.03), (0.16, 0.17, 0.17), (0.03, 0.04, 0.05)


def lorry(kind):
    """Three axles; the first carries goods under a canvas, the second fuel."""
    car, paint = Shape(), ((OLIVE, (0.42, 0.4, 0.34))[kind], IRON)
    dark = (RUBBER, DIRTY)
    car.box(dark, 0, 0, (1.1, 0.35, 8), 0.75, closed=True)
    for z in (-2.9, 1.6, 2.9):
        for x in (-1.05, 1.05):
            tyre = [(x, 0.55 + 0.55 * math.sin(math.pi * k / 4), z + 0.55 * math.cos(math.pi * k / 4)) for k in range(8)]
            for side in (-0.24, 0.24):
                car.face(dark, *((px + side, y, pz) for px, y, pz in tyre), behind=(x, 0.55, z))
            for a, b in zip(tyre, tyre[1:] + tyre[:1]):
                car.face(dark, *((p[0] + side, p[1], p[2]) for p, side in ((a, -0.24), (b, -0.24), (b, 0.24), (a, 0.24))),
                         behind=(x, 0.55, z))
    car.box(paint, 0, -3, (2.4, 1, 1.9), 0.95, closed=True)
    car.box(paint, 0, -2.9, (2.3, 1, 1.6), 1.95)
    car.box((GLASS, 0.2), 0, -3, (2.32, 0.62, 1.46), 2.15)
    car.box(LAMP, -0.85, -3.95, (0.35, 0.25, 0.1), 1.2)
    car.box(LAMP, 0.85, -3.95, (0.35, 0.25, 0.1), 1.2)
    if kind == 0:
        car.box(paint, 0, 1.2, (2.5, 0.7, 5.4), 1.1, closed=True)
        arch = [(1.24 * math.cos(math.pi * k / 6), 1.8 + 1.5 * math.sin(math.pi * k / 6) ** 0.6) for k in range(7)]
        for (ax, ay), (bx, by) in zip(arch, arch[1:]):
            car.face((CANVAS, DIRTY), (ax, ay, 3.9), (ax, ay, -1.5), (bx, by, -1.5), (bx, by, 3.9), behind=(0, 1.8, 1))
        for z in (-1.5, 3.9):
            car.face((tuple(shade(CANVAS, 0.6)), DIRTY), *((x, y, z) for x, y in arch), behind=(0, 2, 1))
    else:
        ring = [(1.15 * math.cos(math.pi * k / 5), 2.15 + 0.95 * math.sin(math.pi * k / 5)) for k in range(10)]
        for a, b in zip(ring, ring[1:] + ring[:1]):
            car.face(paint, (*a, 3.9), (*a, -1.5), (*b, -1.5), (*b, 3.9), behind=(0, 2.15, 1))
        for z in (-1.5, 3.9):
            car.face(((0.45, 0.06, 0.03), IRON), *((x, y, z) for x, y in ring), behind=(0, 2.15, 1))
    return car


def tent(_):
    shape, half, long = Shape(), 3, 5
    sides = [(-half, 0), (-half * 0.9, 1.7), (0, 3.6), (half * 0.9, 1.7), (half, 0)]
    for k, (a, b) in enumerate(zip(sides, sides[1:])):
        for part in range(2):
            low, high = -long + part * long, part * long
            shape.face((tuple(shade(CANVAS, 0.9 + 0.2 * part)), DIRTY), (*a, low), (*b, low), (*b, high), (*a, high),
                       behind=(0, 0.5, (low + high) / 2))
    for z in (-long, long):
        shape.face((tuple(shade(CANVAS, 0.8)), DIRTY), *((x, y, z) for x, y in sides), behind=(0, 1, 0))
        out = math.copysign(0.05, z)
        shape.face(LAMP, (-0.7, 0, z + out), (0.7, 0, z + out), (0.55, 2.1, z + out), (-0.55, 2.1, z + out),
                   behind=(0, 1, 0))
    return shape


def supplies(seed):
    """Crates, barrels and cable drums on pallets."""
    chance, heap = random.Random(seed + 900), Shape()
    for k in range(9):
        x, z, yaw = (k % 3 - 1) * 2.5 + chance.uniform(-0.5, 0.5), (k // 3 - 1) * 2.4 + chance.uniform(-0.5, 0.5), chance.uniform(-14, 14)
        what = chance.random()
        if what < 0.45:
            paint = (chance.choice((WOOD, OLIVE, (0.07, 0.1, 0.12))), DIRTY)
            low = 0.15
            for size in [(1.9, chance.uniform(0.8, 1.3), 1.5), (1.5, 0.8, 1.2)][:chance.choice((1, 2, 2))]:
                heap.box(paint, x, z, size, low, yaw)
                heap.box((tuple(shade(paint[0], 0.6)), DIRTY), x, z, (size[0] + 0.08, 0.1, size[2] + 0.08), low + size[1] * 0.6, yaw)
                low += size[1]
        elif what < 0.85:
            for a, b in ((-0.45, -0.45), (0.45, -0.4), (-0.4, 0.45), (0.5, 0.5)):
                heap.post((chance.choice(((0.3, 0.06, 0.03), (0.06, 0.14, 0.2), (0.5, 0.3, 0.04), STEEL)), IRON), x + a, z + b,
                          0.72, 1.05, 0.1, 7)
        else:
            heap.post((WOOD, DIRTY), x, z, 2, 0.14, 0, 10)
            heap.post(((0.04, 0.04, 0.045), DIRTY), x, z, 1.2, 1, 0.14, 10, lid=False)
            heap.post((WOOD, DIRTY), x, z, 2, 0.14, 1.1, 10)
    return heap


def barriers(_):
    """A row of cast blocks, striped at both ends."""
    row, chance = Shape(), random.Random(5)
    for k in range(5):
        x, z = (k - 2) * 3.4, chance.uniform(-0.25, 0.25)
        for a, b, paint in ((-1.5, -0.9, STRIPE), (-0.9, 0.9, CONCRETE), (0.9, 1.5, STRIPE)):
            profile = ((0.5, 0), (0.45, 0.3), (0.2, 0.55), (0.14, 1.25), (-0.14, 1.25), (-0.2, 0.55), (-0.45, 0.3), (-0.5, 0))
            for (p, low), (q, high) in zip(profile, profile[1:]):
                row.face((paint, DIRTY), (x + a, low, z + p), (x + b, low, z + p), (x + b, high, z + q), (x + a, high, z + q),
                         behind=(x, 0.2, z))
            for end in (a, b):
                row.face((paint, DIRTY), *((x + end, y, z + out) for out, y in profile), behind=(x + (a + b) / 2, 0.4, z))
    return row


def fence(_):
    """Twenty metres of posts and wire; some of it hangs."""
    line, chance, tops = Shape(), random.Random(8), []
    for k in range(6):
        tops.append(((k - 2.5) * 4, 2.6, chance.uniform(-0.25, 0.25) * (4 if k == 4 else 1)))
        line.beam((STEEL, IRON), (tops[-1][0], 0, 0), tops[-1], 0.14)
    for a, b in zip(tops, tops[1:]):
        for share in (0.4, 0.95):
            line.beam((STEEL, IRON), *((x, y * share, z * share) for x, y, z in (a, b)), 0.05)
    return line


def lookout():
    """A look-out on four legs, with its lamp."""
    shape, low = Shape(), 10.5
    wood, iron = (WOOD, DIRTY), (STEEL, IRON)
    legs = [(a, b) for a, b in ((-1, 1), (1, 1), (1, -1), (-1, -1))]
    for k, (a, b) in enumerate(legs):
        shape.beam(iron, (a * 2.4, 0, b * 2.4), (a * 1.7, low, b * 1.7), 0.4)
        c, d = legs[(k + 1) % 4]
        for step in range(3):
            y, wide, narrow = step * 3.5, 2.4 - step * 0.23, 2.17 - step * 0.23
            shape.beam(iron, (a * wide, y, b * wide), (c * narrow, y + 3.5, d * narrow), 0.16)
            shape.beam(iron, (a * narrow, y + 3.5, b * narrow), (c * narrow, y + 3.5, d * narrow), 0.2)
    shape.box(wood, 0, 0, (5, 0.3, 5), low, closed=True)
    shape.box((tuple(shade(WOOD, 0.8)), DIRTY), 0, 0, (4.4, 1.2, 4.4), low + 0.3)
    shape.box((GLASS, 0.2), 0, 0, (4, 1.1, 4), low + 1.5)
    for a, b in legs:
        shape.box(wood, a * 2.1, b * 2.1, (0.25, 1.1, 0.25), low + 1.5)
    for k in range(4):
        (a, b), (c, d) = legs[k], legs[(k + 1) % 4]
        shape.face(((0.16, 0.07, 0.045), DIRTY), (a * 2.9, low + 2.6, b * 2.9), (c * 2.9, low + 2.6, d * 2.9), (0, low + 4.3, 0))
    shape.box(LAMP, 0, 2.75, (1.2, 0.7, 0.4), low + 0.5)
    return shape


def make_props(folder):
    for kind, shape, count in (("Lorry", lorry, 2), ("Tent", tent, 1), ("Supplies", supplies, 3), ("Barriers", barriers, 1),
                               ("Fence", fence, 1)):
        for k in range(count):
            shape(k).write(folder / f"{kind}{k + 1}.glb")
    lookout().write(folder / "Lookout1.glb", LOOKOUT)
