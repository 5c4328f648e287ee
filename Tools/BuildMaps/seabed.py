"""What every map of the drained sea is made of.

The water went forty years ago. On everything that stood in it there is a grey line, ten metres up: a wall that ends
there hides a Light that stands and a Medium that crouches. Things younger than that have no line.
"""

import math

from landforms import GREY_LINE, crag, with_line
from lettering import write_lettering
from scene import IRON, MODELS, STONE, TERRACE, Scene, shade, shaped, surface
from shapes import write

SILT = (0.225, 0.185, 0.125)
MUD = (0.12, 0.085, 0.05)
BRINE = (0.03, 0.085, 0.1)
CONCRETE = (0.27, 0.26, 0.235)
PLASTER = (0.42, 0.35, 0.25)
BRICK = (0.21, 0.112, 0.08)
STEEL = (0.3, 0.34, 0.36)
TIMBER = (0.2, 0.14, 0.09)
OLIVE = (0.2, 0.23, 0.11)
RUST = (0.3, 0.135, 0.07)
BLUE = (0.08, 0.17, 0.28)
ROCK = (0.12, 0.108, 0.098)
WHITE = (0.75, 0.74, 0.7)
YELLOW = (0.85, 0.55, 0.04)
RED = (0.6, 0.06, 0.04)
GREEN = (0.05, 0.35, 0.14)
BLEACHED = (0.5, 0.48, 0.43)
DARK = (0.03, 0.035, 0.04)
CABLE = (0.33, 0.325, 0.315)
ASPHALT = (0.12, 0.12, 0.12)

NORTH, EAST, SOUTH, WEST = 0, 90, 180, 270


def ahead(heading, distance):
    turn = math.radians(heading)
    return math.sin(turn) * distance, math.cos(turn) * distance


class Seabed(Scene):
    tile = "Soil.png"

    # ---- What the sea left ----

    def floor(self, size, picture, color=SILT):
        """Silt with its stains and stones, and the old coast around it."""
        half = size / 2
        self.ground(size, color, picture)
        self.paint("tideland")
        self.rocks(54, (-half, -half, half, half), lambda x, z: False, shade(color, 0.8))
        self.hills(154, shade(color, 1.12))
        self.wrecks(8)

    def wrecks(self, count):
        """Wooden ships around the map, where nobody gets to: only their frames are left."""
        for k in range(count):
            turn = 360 * (k + self.dressing.uniform(-0.3, 0.3)) / count
            x, z = self.beyond(turn, self.size * self.dressing.uniform(0.07, 0.11))
            length = self.dressing.uniform(50, 95)
            ship = self.place("Wreck", x, z, (length, length, length),
                              rotation=[0, self.dressing.uniform(0, 360), self.dressing.uniform(-9, 9)],
                              mesh=shaped(shade(TIMBER, self.dressing.uniform(0.6, 1)), f"Ribs{k % 3 + 1}"))
            ship["transform"]["position"][1] = TERRACE

    def old(self, name, x, z, size, color, **more):
        """A solid thing that stood in the water: pale up to where the surface was."""
        box = self.solid(name, x, z, size, color, **more)
        if size[1] >= 10:
            self.grey_line(box, size)
        return box

    def grey_line(self, box, size, out=0.06):
        """Lies on top of a wall that ends there."""
        self.part(box, "Grey line", (0, 9.2, 0), (size[0] + 2 * out, 0.84, size[2] + 2 * out), GREY_LINE)

    def crag(self, owner, size, has_line=False):
        """Gives a thing of that size the shape of a rock."""
        kind = "x".join(map(str, size))
        if kind not in self.built:
            self.built.add(kind)
            shape = crag(*size)
            write(MODELS / "Crags" / f"{kind}.glb", with_line(shape, size[1]) if has_line else shape)
        owner["components"]["mesh"]["model"] = f"Models/Crags/{kind}.glb"

    def cliff(self, name, x, z, size, color):
        """A rock with upright sides, and what has fallen from them at its foot."""
        rock = self.solid(name, x, z, size, color, roughness=STONE)
        self.crag(rock, size, size[1] >= 10)
        for k in range(int((size[0] + size[2]) / 9)):
            along, side = self.dressing.uniform(-0.5, 0.5), self.dressing.choice((-1, 1))
            on_x = self.dressing.random() * (size[0] + size[2]) < size[0]
            out = side * (0.5 + self.dressing.uniform(0, 1.2) / size[2 if on_x else 0])
            place = (along, out) if on_x else (out, along)
            wide = self.dressing.uniform(1, 3.4)
            self.place("Fallen rock", x + place[0] * size[0], z + place[1] * size[2], (wide * 1.5, wide, wide),
                       -wide * 0.3, self.dressing.uniform(0, 360),
                       mesh=shaped(shade(color, self.dressing.uniform(0.8, 1.1)), f"Rock{k % 3 + 1}"))
        return rock

    def dyke(self, name, x, z, width, depth, color):
        """A wall of earth, 14 m tall."""
        wall, kind = self.solid(name, x, z, (width, 14, depth), color), 2 if width > depth else 1
        wall["components"]["mesh"]["model"] = f"Models/Dyke{kind}.glb"
        return wall

    def sill(self, x, z, width, depth, color=CONCRETE):
        """A wall that ends at the grey line, with the steps that were cut into it for low tide."""
        wall = self.old("Sill wall", x, z, (width, 10, depth), color)
        long = max(width, depth)
        for k in range(int(long // 14)):
            along = (k + 0.5) * 14 - long // 14 * 7
            where = (along, 0, 0) if width > depth else (0, 0, along)
            self.part(wall, "Buttress", where, (1.4, 8, depth + 1.4) if width > depth else (width + 1.4, 8, 1.4),
                      shade(color, 0.85))
        return wall

    def hull(self, name, x, z, size, color):
        """A freighter that went aground upright."""
        color = [0.62 * channel + 0.045 for channel in color]  # Forty years of sun have bleached the paint.
        ship = self.solid("Hull " + name, x, z, size, color)
        width, height, depth = size
        along_x = width > depth

        def turned(length, up, across):
            return (length, up, across) if along_x else (across, up, length)

        long, beam = max(width, depth), min(width, depth)
        # The bilge rises past the grey line at both ends, and must stay behind it.
        if height >= 10:
            self.grey_line(ship, size, 0.18)
        self.part(ship, "Bilge", (0, 0, 0), (width + 0.2, height * 0.3, depth + 0.2), (0.17, 0.07, 0.045))
        # Bow and stern rise before the rail's ends.
        self.part(ship, "Rail", (0, height, 0), turned(long - 0.1, 1.2, beam - 0.1), shade(color, 0.6))
        for side in (ship, *ship["children"]):
            side["components"]["mesh"].update(model="Models/Hull2.glb" if along_x else "Models/Hull1.glb",
                                              roughness=IRON)
        aft = -0.34 if along_x else 0.34
        works = self.part(ship, "Upper works", turned(long * aft, height, 0), turned(long * 0.31, 22 * beam / 24, beam), WHITE)
        works["components"]["mesh"] = {"model": f"Models/Buildings/UpperWorks{2 if along_x else 1}.glb"}
        gear = self.part(ship, "Deck gear", turned(0, height + 0.8, 0), turned(long, 15, beam), shade(STEEL, 0.7))
        gear["components"]["mesh"]["model"] = "Models/Deck2.glb" if along_x else "Models/Deck1.glb"
        gear["transform"]["position"][1] = round(0.5 + 0.8 / height, 3)  # the shape stands on its origin
        # Large enough to be read from the next berth, and above the grey line.
        letter = min(7, max(2.2, height - 12))
        ahead = turned((0.12 if along_x else -0.12) * long, max(10.6, 0.42 * height), 0)
        wide = min(1.7, 0.5 * long / (len(name) * letter * 6 / 7))  # so that strokes are left of it at a flat angle
        self.lettering(ship, [name.upper()], ahead, letter, beam + 0.3, BLEACHED, stretch=wide, bold=0.4,
                       along_z=not along_x)
        return ship

    def lettering(self, owner, lines, offset, size, thick, color, **more):
        """Text on both sides of an owner so thick, from the middle of the owner's underside: see write_lettering."""
        # Maps may give one name to ships of any size.
        kind = owner["name"].replace(" ", "") + "x".join(f"{side:.0f}" for side in owner["transform"]["scale"])
        write_lettering(MODELS / "Lettering" / f"{kind}.glb", lines, size, thick, (color, 0.9), **more)
        text = self.part(owner, "Lettering", (offset[0], offset[1] - 0.5, offset[2]), (1, 1, 1), color)
        text["components"]["mesh"] = {"model": f"Models/Lettering/{kind}.glb", "castsShadows": False}
        # A millimetre's rounding of so small a scale would sink the letters into a large owner.
        text["transform"]["scale"] = [round(1 / side, 6) for side in owner["transform"]["scale"]]

    def stack(self, x, z, size, kind, name="Stack"):
        """Freight that was piled up here when ships still came."""
        pile = self.old(name, x, z, size, STEEL)
        pile["components"]["mesh"]["model"] = f"Models/Stack{kind}.glb"

    def tetrapods(self, x, z, size, solid=False):
        """A heap of concrete blocks against the waves."""
        heap = (self.solid if solid else self.decor)("Tetrapods", x, z, (size, size * 0.6, size),
                                                     shade(CONCRETE, self.dressing.uniform(0.8, 1.15)))
        heap["components"]["mesh"]["model"] = f"Models/Tetrapods{self.dressing.randint(1, 2)}.glb"

    def boat(self, x, z, color, yaw=None, length=11):
        """A fishing boat on its side. Mechs step over it."""
        yaw = self.random.uniform(0, 360) if yaw is None else yaw
        color = [0.5 * channel + 0.07 for channel in color]
        self.decor("Boat", x, z, (3.4, 2.2, length), color, -0.3, rotation=[0, yaw, 24], model="Models/Boat1.glb")

    def pool(self, x, z, width, depth, color=BRINE):
        """Ankle-deep water: it slows a machine and cools it."""
        self.pad("Ground: water (left by the tide)", x, z, width, depth, color, height=0.14, roughness=0.05,
                 reflectivity=0.05)

    def buoy(self, x, z, color):
        """A channel buoy, lying as the ebb left it."""
        lean = [self.random.uniform(14, 30), self.random.uniform(0, 360), 0]
        self.decor("Buoy", x, z, (3.2, 3.2, 3.2), color, -0.4, mesh="sphere")
        self.decor("Buoy staff", x, z, (0.7, 7, 0.7), color, 0.8, rotation=lean)

    def piles(self, x, z, heading, count, spacing=7, color=TIMBER):
        """What is left of a jetty: pairs of posts that lead somewhere."""
        for k in range(count):
            dx, dz = ahead(heading, k * spacing)
            ex, ez = ahead(heading + 90, 2.6)
            for side in (-1, 1):
                self.decor("Jetty pile", x + dx + ex * side, z + dz + ez * side,
                           (0.8, self.random.uniform(5, 9.6), 0.8), shade(color, self.random.uniform(0.8, 1.2)))

    # ---- What people added ----

    def road(self, x, z, width, depth, color=ASPHALT):
        """A straight road with a broken line in its middle."""
        half = max(width, depth) / 2
        ends = [(x - half, z), (x + half, z)] if width > depth else [(x, z - half), (x, z + half)]
        self.paint("line", ends, min(width, depth) + 5, shade(self.soil, 1.5), 0.7, soft=5)
        self.track("Road", ends, min(width, depth), color, soft=1.5)
        long = max(width, depth)
        for k in range(int(long // 24)):
            along = (k + 0.5) * 24 - long // 24 * 12
            across = width > depth
            self.pad("Road dash", x + (along if across else 0), z + (0 if across else along), 9 if across else 0.6,
                     0.6 if across else 9, WHITE, height=0.16)

    def street_lamp(self, x, z, height=11, color=(1, 0.78, 0.5)):
        """A post that holds its lamp out to the east, and the light that falls from it."""
        self.place("Lamp post", x, z, (1, height / 11, 1), mesh={"model": "Models/StreetLamp1.glb"})
        self.lamp(x + 1.8, height - 0.5, z, color, 60, 26, "Lamp light", outerConeDegrees=60, innerConeDegrees=15)

    def wire(self, name, x, z, heading, count, spacing, thick, bottom):
        """It hangs between so many posts. The renderer thickens each piece by itself, so that far ones stay whole."""
        dx, dz = ahead(heading, (count - 1) * spacing / 2)
        wire = self.place(name, x + dx, z + dz, bottom=0, yaw=heading)
        pieces = (count - 1) * max(1, int(spacing // 25))
        length = (count - 1) * spacing / pieces
        for k in range(pieces):
            self.part(wire, "Span", (0, bottom, (k + 0.5 - pieces / 2) * length), (thick, thick, length), CABLE,
                      castsShadows=False)

    def poles(self, x, z, heading, count, spacing=38):
        """A telegraph line beside a way: it leads the eye along."""
        ex, ez = ahead(heading + 90, 1.3)
        for k in range(count):
            dx, dz = ahead(heading, k * spacing)
            lean = self.dressing.uniform(-3, 3)
            self.decor("Telegraph pole", x + dx, z + dz, (0.4, 10, 0.4), TIMBER, rotation=[lean, heading, lean])
            self.decor("Telegraph arm", x + dx, z + dz, (3.2, 0.25, 0.25), TIMBER, 8.8, yaw=heading)
        for side in (-1, 1):
            self.wire("Wire", x + ex * side, z + ez * side, heading, count, spacing, 0.1, 9)

    def pipe(self, x, z, width, depth, color):
        """A main on low feet, along x or z."""
        along_x, long = width > depth, max(width, depth)
        turn = [0, 0, 90] if along_x else [90, 0, 0]
        self.place("Pipe", x, z, (2.4, long, 2.4), 2.4 - long / 2, rotation=turn,
                   mesh=shaped(color, "Tower1", roughness=IRON))
        for k in range(int(long // 12)):
            at = (k + 0.5) * 12 - long // 12 * 6
            where = (x + at, z) if along_x else (x, z + at)
            self.decor("Pipe foot", *where, (1, 1.4, 3) if along_x else (3, 1.4, 1), CONCRETE)

    def pylons(self, x, z, heading, count, spacing=90):
        """A power line: masts with two arms each, and their cables."""
        for k in range(count):
            dx, dz = ahead(heading, k * spacing)
            self.prop("Pylon1", x + dx, z + dz, heading)
        ex, ez = ahead(heading + 90, 4.6)
        for side in (-1, 1):
            for height in (18.4, 23.4):
                self.wire("Cable", x + ex * side, z + ez * side, heading, count, spacing, 0.16, height)

    def railway(self, x, z, width):
        """The light railway that took the salt away."""
        self.paint("box", x, z, width, 5, shade(self.soil, 0.5), 0.8, soft=3)
        for side in (-0.8, 0.8):
            self.pad("Rail", x, z + side, width, 0.25, RUST, height=0.2)
        for k in range(width // 6):
            self.pad("Sleeper", x - width / 2 + 3 + k * 6, z, 0.8, 3, TIMBER, height=0.18)

    def heap(self, x, z):
        salt = self.solid("Salt heap", x, z, (30, 9, 24), WHITE)
        salt["components"]["mesh"]["model"] = f"Models/Heap{self.dressing.randint(1, 2)}.glb"

    def repair_station(self, name, x, z):
        self.pad("Repair station " + name, x, z, 18, 18, (0.06, 0.22, 0.42), height=0.2)
        for size in ((12, 3.4), (3.4, 12)):
            self.pad("Repair cross", x, z, *size, WHITE, height=0.26)

    def board(self, name, x, z, heading):
        """A signboard. Whoever comes near reads its name on the screen, too."""
        sign = self.place("Marker " + name, x, z, (7, 2.2, 0.4), 4.6, heading, mesh=surface(BLUE))
        self.part(sign, "Board edge", (0, 0, 0), (7.3, 0.3, 0.5), WHITE)
        for side in (-3, 3):
            self.part(sign, "Board post", (side, -4.6, 0), (0.4, 4.6, 0.4), STEEL)
        lines = name.upper().split(" ")
        letter = min(6.4 / max(map(len, lines)), 1.5 / len(lines))
        high = letter * (len(lines) * 9 - 2) / 7
        self.lettering(sign, lines, (0, 1.25 - high / 2, 0), letter, 0.46, WHITE)

    def flag(self, x, z, color, height=9):
        self.decor("Flagpole", x, z, (0.7, height, 0.7), WHITE)
        self.decor("Flag", x + 2, z, (3.4, 2.5, 0.3), color, height - 2.7)

    # ---- Who stands there ----

    def start(self, x, z, heading, squad=((-20, 10), (24, 26))):
        """The player's place, with a wingman to either side and far enough ahead to be seen."""
        self.place("Mech Spawn", x, z, yaw=heading)
        for k, (side, forward) in enumerate(squad):
            bx, bz = ahead(heading, forward)
            ex, ez = ahead(heading + 90, side)
            self.place(f"Wingman spawn {k + 1}", round(x + ex + bx), round(z + ez + bz), yaw=heading)

    def enemies(self, *mechs, faction="corvane", first=1):
        """Each a class, x, z and a heading."""
        for number, (mech, x, z, heading) in enumerate(mechs, first):
            self.place(f"Enemy mech {mech} {number} [{faction}]", x, z, yaw=heading)

    def units(self, faction, *units):
        """Each a name, x, z and a heading."""
        for name, x, z, heading in units:
            self.place(f"{name} [{faction}]", x, z, yaw=heading)
