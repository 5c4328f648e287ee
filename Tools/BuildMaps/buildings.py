"""Makes houses, works and sheds. Their walls fill the box that stops mechs and shots and show a painted facade; roofs,
stairs, tanks, chimneys and signs give each its outline."""

import math
import random

from facades import LIT_WINDOWS
from lettering import bars
from painting import shade
from shapes import facing, unit, write

DIRTY, IRON = 0.9, 0.88  # roughness that the renderer lets rain stain, and that it lets rust
TRIM = {"Seawall": (0.2, 0.19, 0.165), "Ship": (0.4, 0.385, 0.34), "Brick": (0.2, 0.18, 0.145), "Plaster": (0.42, 0.38, 0.3), "Steel": (0.15, 0.165, 0.17),
        "Concrete": (0.25, 0.24, 0.21), "Timber": (0.085, 0.06, 0.04)}
TILES, TAR, SHEET = (0.19, 0.085, 0.055), (0.075, 0.075, 0.075), (0.17, 0.19, 0.195)
PIPE, RAIL = (0.13, 0.15, 0.15), (0.4, 0.28, 0.04)
LAMP = ((1, 0.72, 0.4), 0.5, 3)  # it shines


class Shape:
    """Faces of several surfaces, in metres from the middle of the building's foot. Here x is east, z is south."""

    def __init__(self):
        self.parts = {}  # points, normals, triangles and places in the picture, by surface

    def face(self, surface, *corners, places=None, behind=None):
        """A flat polygon, its corners anticlockwise as seen from outside, or any way round with a point behind it."""
        if behind and sum(n * (p - q) for n, p, q in zip(facing(corners, 0, 1, 2), corners[0], behind)) < 0:
            corners = corners[::-1]
        points, normals, triangles, uvs = self.parts.setdefault(surface, ([], [], [], []))
        first = len(points)
        points += corners
        normals += [unit(facing(corners, 0, 1, 2))] * len(corners)
        triangles += [(first, first + k, first + k + 1) for k in range(1, len(corners) - 1)]
        uvs += places or ()

    def box(self, surface, x, z, size, low, yaw=0, closed=False):
        """An upright box; without a floor unless closed."""
        width, height, depth = size
        cos, sin = math.cos(math.radians(yaw)), math.sin(math.radians(yaw))
        foot = [(x + a * width / 2 * cos + b * depth / 2 * sin, z - a * width / 2 * sin + b * depth / 2 * cos)
                for a, b in ((-1, 1), (1, 1), (1, -1), (-1, -1))]
        low, high = [(a, low, b) for a, b in foot], [(a, low + height, b) for a, b in foot]
        for k in range(4):
            self.face(surface, low[k], low[(k + 1) % 4], high[(k + 1) % 4], high[k])
        self.face(surface, *high)
        if closed:
            self.face(surface, *reversed(low))

    def post(self, surface, x, z, width, height, low, sides=8, top=1.0, lid=True):
        """Something round; the top is its width there as a share of that below."""
        ring = [(math.cos(2 * math.pi * k / sides), -math.sin(2 * math.pi * k / sides)) for k in range(sides)]
        lower = [(x + a * width / 2, low, z + b * width / 2) for a, b in ring]
        upper = [(x + a * width / 2 * top, low + height, z + b * width / 2 * top) for a, b in ring]
        for k in range(sides):
            after = (k + 1) % sides
            self.face(surface, lower[k], lower[after], upper[after], upper[k])
        if lid:
            self.face(surface, *upper)

    def beam(self, surface, a, b, thick):
        """A square bar between two points."""
        along = unit([q - p for p, q in zip(a, b)])
        side = unit((along[2], 0, -along[0])) if abs(along[1]) < 0.95 else (1, 0, 0)
        up = (along[1] * side[2] - along[2] * side[1], along[2] * side[0] - along[0] * side[2],
              along[0] * side[1] - along[1] * side[0])
        ends = [[tuple(p + thick / 2 * (s * m + t * n) for p, m, n in zip(end, side, up))
                 for s, t in ((-1, -1), (1, -1), (1, 1), (-1, 1))] for end in (a, b)]
        for k in range(4):
            after = (k + 1) % 4
            self.face(surface, ends[0][k], ends[0][after], ends[1][after], ends[1][k])

    def write(self, path, size=None, quarters=0):
        """With a size the shape is written for a box a metre wide around its middle, which its entity stretches. It may
        be turned by quarters: the first takes east to south."""
        width, height, depth = size or (1, 1, 1)
        lift = 0.5 if size else 0

        def turned(rows):
            for x, y, z in rows:
                yield ((x, y, z), (-z, y, x), (-x, y, -z), (z, y, -x))[quarters]

        write(path, [([(x / width, y / height - lift, z / depth) for x, y, z in turned(points)],
                      [unit((x * width, y * height, z * depth)) for x, y, z in turned(normals)], triangles, surface,
                      *([uvs] if uvs else []))
                     for surface, (points, normals, triangles, uvs) in self.parts.items()])


def lit_window(width):
    """Where a house with lights has a lit window on the ground floor, in the north and in the south: its bay from the
    west, and how far east of the middle that lies."""
    bays = max(1, round(width / 4))
    return bays // 4, ((bays // 4 + 0.5) / bays - 0.5) * width


class Building(Shape):
    def __init__(self, style, size, storeys, tint=1.0, seed="", bay=4):
        super().__init__()
        self.bay = bay  # metres
        self.style, self.size, self.storeys = style, size, storeys
        self.chance = random.Random(f"{style} {size} {seed}")
        self.wall = ((tint, tint, tint), 0.86, f"{style}.png", f"{style}Lights.png")
        self.trim = (tuple(shade(TRIM[style], tint)), DIRTY)
        self.tar, self.metal, self.pipe, self.rail = (TAR, DIRTY), (SHEET, IRON), (PIPE, IRON), (RAIL, IRON)

    def walls(self, is_lit=False):
        width, height, depth = self.size
        # A foot without windows, a row for each storey, and a course between them.
        for length, out, along in ((width, (0, depth / 2), (1, 0)), (depth, (width / 2, 0), (0, -1)),
                                   (width, (0, -depth / 2), (-1, 0)), (depth, (-width / 2, 0), (0, 1))):
            bays, cuts = max(1, round(length / self.bay)), [0]
            while cuts[-1] < bays:
                cuts.append(min(bays, cuts[-1] + self.chance.randint(2, 5)))
            ends = [(out[0] + side * along[0] * length / 2, out[1] + side * along[1] * length / 2) for side in (-1, 1)]
            for storey in range(self.storeys):
                row = 3 if storey == 0 else 0 if storey == self.storeys - 1 else 1 + storey % 2
                low, high = (height * (storey + k) / self.storeys for k in (0, 1))
                runs = []
                for cut, after in zip(cuts, cuts[1:]):
                    # Each run of bays comes from elsewhere in the picture, so that no two storeys are alike.
                    shown = self.chance.randint(0, 3)
                    runs.append((cut, after, shown, row))
                    window = lit_window(width)[0] if along[0] > 0 else bays - 1 - lit_window(width)[0]
                    if is_lit and storey == 0 and along[0] and cut <= window < after:
                        runs[-1:] = ((cut, window, shown, row), (window, window + 1, *LIT_WINDOWS[self.style]),
                                     (window + 1, after, shown + window + 1 - cut, row))
                for cut, after, shown, row in runs:
                    if cut == after:
                        continue
                    a, b = ([p + (q - p) * bay / bays for p, q in zip(*ends)] for bay in (cut, after))
                    left, right = shown / 4, (shown + after - cut) / 4
                    top, foot = row / 4 + 0.001, (row + 1) / 4 - 0.001
                    self.face(self.wall, (a[0], low, a[1]), (b[0], low, b[1]), (b[0], high, b[1]), (a[0], high, a[1]),
                              places=[(left, foot), (right, foot), (right, top), (left, top)])

    def ring(self, surface, low, height, out, thick=0.5):
        """A course around the walls that stands out."""
        width, _, depth = self.size
        for side in (-1, 1):
            self.box(surface, 0, side * (depth / 2 + out - thick / 2), (width + 2 * out, height, thick), low, closed=True)
            self.box(surface, side * (width / 2 + out - thick / 2), 0, (thick, height, depth + 2 * out - 2 * thick), low,
                     closed=True)

    # ---- Roofs ----

    def flat_roof(self):
        width, height, depth = self.size
        self.face(self.tar, *((a * width / 2, height + 0.05, b * depth / 2) for a, b in ((-1, 1), (1, 1), (1, -1), (-1, -1))))
        self.ring(self.trim, height - 0.45, 0.47, 0.45, 0.6)
        self.ring(self.trim, height, 1.0, 0.12, 0.4)
        chance = self.chance
        spots = [(a, b) for a in (-0.32, 0, 0.32) for b in (-0.28, 0.28)]
        chance.shuffle(spots)
        spots = [(a * width, b * depth) for a, b in spots]
        x, z = spots.pop()  # the head of the stairs
        self.box(self.trim, x, z, (min(5, width * 0.3), 3.1, min(4, depth * 0.3)), height)
        self.box(self.metal, x, z, (min(5, width * 0.3) + 0.5, 0.25, min(4, depth * 0.3) + 0.5), height + 3.1, closed=True)
        if min(width, depth) > 12:
            self.water_tank(*spots.pop(), height)
        for x, z in spots[:2 + (width * depth > 500) * 2]:
            self.box(self.metal, x, z, (chance.uniform(1.6, 3.4), chance.uniform(1, 1.9), chance.uniform(1.6, 2.6)), height)
            self.post(self.pipe, x + 2.3, z, 0.9, chance.uniform(1.2, 2.6), height, 6)
        x = chance.choice((-0.44, 0.44)) * width
        self.beam(self.pipe, (x, height, 0), (x, height + 7, 0), 0.16)
        for k in range(3):
            self.beam(self.pipe, (x - 1 + 0.2 * k, height + 6.4 - k, 0), (x + 1 - 0.2 * k, height + 6.4 - k, 0), 0.1)

    def water_tank(self, x, z, low):
        """On legs, with a pointed roof: the outline of every old works."""
        for a in (-1.3, 1.3):
            for b in (-1.3, 1.3):
                self.beam(self.pipe, (x + a, low, z + b), (x + a * 0.8, low + 3.4, z + b * 0.8), 0.24)
            self.beam(self.pipe, (x + a, low + 0.4, z - a), (x + a * 0.8, low + 3, z + a), 0.14)
        self.post((TRIM["Timber"], DIRTY), x, z, 3.8, 3.4, low + 3.3, 10, lid=False)
        self.post(self.metal, x, z, 4.2, 1.3, low + 6.7, 10, 0.05)

    def gable_roof(self, across, rise=0.34, over=0.6):
        """Tiles over the ridge, boards in the gables, a chimney and a dormer."""
        width, height, depth = self.size
        long, wide = (depth, width) if across else (width, depth)
        top, eaves = height + rise * wide, height - rise * over * 2

        def at(along, y, out):
            return (out, y, along) if across else (along, y, -out)

        tiles = (tuple(shade(TILES if self.style != "Steel" else SHEET, self.chance.uniform(0.8, 1.2))),
                 DIRTY if self.style != "Steel" else 0.875)
        half, reach = long / 2 + over, wide / 2 + over
        for side in (-1, 1):
            corners = [at(half, eaves, side * reach), at(-half, eaves, side * reach), at(-half, top, 0), at(half, top, 0)]
            self.face(tiles, *corners, behind=(0, 0, 0))
            under = [(x, y - 0.22, z) for x, y, z in corners]
            self.face(self.trim, *under, behind=(0, top + 99, 0))
            self.face(self.trim, under[1], under[0], corners[0], corners[1], behind=(0, height, 0))
            self.face(self.wall, *(at(side * long / 2, y, out)
                                   for y, out in ((height, wide / 2), (height, -wide / 2), (top - 0.2, 0))),
                      places=[(0.24, 0.02), (0.26, 0.02), (0.25, 0.01)], behind=(0, height, 0))
            verge = [at(side * half, eaves, reach), at(side * half, eaves, -reach), at(side * half, top, 0)]
            for a, b in ((0, 2), (1, 2)):
                self.beam(self.trim, verge[a], verge[b], 0.3)
        along = self.chance.choice((-0.3, 0.3)) * long
        x, _, z = at(along, 0, wide * 0.2)
        self.box((TILES, DIRTY), x, z, (1.1, top - height + 0.9, 1.1), height)
        self.box(self.trim, x, z, (1.4, 0.3, 1.4), top + 0.9, closed=True)
        for k in (-0.22, 0.22) if long > 10 else ():
            x, _, z = at(k * long, 0, -wide * 0.26)
            self.box(self.trim, x, z, (1.7, 1.7, 1.7), height + rise * wide * 0.3)
            self.box(tiles, x, z, (2.2, 0.3, 2.2), height + rise * wide * 0.3 + 1.7, closed=True)

    def spire_roof(self):
        """Steep and pointed, over a gallery."""
        width, height, depth = self.size
        self.ring(self.trim, height - 0.6, 0.8, 0.9, 1.1)
        for side in (-1, 1):
            for x, z in ((side * (width / 2 + 0.7), depth / 2 + 0.7), (side * (width / 2 + 0.7), -depth / 2 - 0.7)):
                self.beam(self.pipe, (x, height, z), (x, height + 1.2, z), 0.2)
        self.ring(self.pipe, height + 1.1, 0.16, 0.8, 0.16)
        foot = [(a * width * 0.46, height, b * depth * 0.46) for a, b in ((-1, 1), (1, 1), (1, -1), (-1, -1))]
        copper = ((0.09, 0.17, 0.14), DIRTY)
        for k in range(4):
            self.face(copper, foot[k], foot[(k + 1) % 4], (0, height + 0.75 * width, 0))

    def saw_roof(self):
        """A row of skylights that all face north."""
        width, height, depth = self.size
        teeth = max(2, round(depth / 9))
        glass = ((0.05, 0.075, 0.09), 0.2)
        for k in range(teeth):
            low, high = -depth / 2 + k * depth / teeth, -depth / 2 + (k + 1) * depth / teeth
            rise, a, b = 0.42 * depth / teeth, -width / 2, width / 2
            self.face(glass, (b, height, low), (a, height, low), (a, height + rise, low + 0.8), (b, height + rise, low + 0.8))
            self.face(self.metal, (a, height, high), (b, height, high), (b, height + rise, low + 0.8),
                      (a, height + rise, low + 0.8))
            for x in (a, b):
                self.face(self.trim, (x, height, low), (x, height, high), (x, height + rise, low + 0.8),
                          behind=(0, height, 0))
            for bar in range(1, round(width / 5)):
                x = a + bar * width / round(width / 5)
                self.beam(self.trim, (x, height, low - 0.06), (x, height + rise, low + 0.74), 0.22)
            self.beam(self.trim, (a - 0.2, height + rise, low + 0.8), (b + 0.2, height + rise, low + 0.8), 0.4)
        self.ring(self.trim, height - 0.4, 0.6, 0.3)

    def barrel_roof(self, along_x):
        """A round shell of sheets with a vent along its ridge."""
        width, height, depth = self.size
        long, wide = (width, depth) if along_x else (depth, width)
        rise, steps, shell = 0.24 * wide, 8, (tuple(shade(SHEET, 1.15)), IRON)

        def at(along, y, out):
            return (along, y, out) if along_x else (out, y, -along)

        arc = [(-math.cos(math.pi * k / steps) * (wide / 2 + 0.4), height - 0.1 + math.sin(math.pi * k / steps) * rise)
               for k in range(steps + 1)]
        half = long / 2 + 0.5
        for (out, low), (after, high) in zip(arc, arc[1:]):
            self.face(shell, at(-half, high, after), at(half, high, after), at(half, low, out), at(-half, low, out))
        for side in (-1, 1):
            self.face(self.trim, *(at(side * long / 2, y, out) for out, y in arc), behind=(0, height, 0))
        for k in range(max(2, round(long / 11))):
            x, _, z = at((k + 0.5) * long / max(2, round(long / 11)) - long / 2, 0, 0)
            self.post(self.pipe, x, z, 1.5, 1.4, height + rise - 0.3, 8)
            self.post(self.metal, x, z, 2.2, 0.7, height + rise + 1.1, 8, 0.1)
        self.ring(self.trim, height - 0.4, 0.45, 0.3)

    # ---- What hangs on the walls ----

    def fire_stairs(self, side=1):
        """Landings and flights on the side towards the east or the west."""
        width, height, depth = self.size
        out, run = side * (width / 2 + 0.8), min(5, depth * 0.4)
        middle, step = self.chance.uniform(-0.2, 0.2) * depth, height / self.storeys
        for storey in range(1, self.storeys + 1):
            low = storey * step - (0.3 if storey == self.storeys else 0.6)
            self.box(self.pipe, out, middle, (1.6, 0.14, run + 1.6), low, closed=True)
            self.beam(self.rail, (out + side * 0.75, low + 1.1, middle - run / 2 - 0.8),
                      (out + side * 0.75, low + 1.1, middle + run / 2 + 0.8), 0.1)
            for end in (-1, 0, 1):
                self.beam(self.rail, (out + side * 0.75, low, middle + end * (run / 2 + 0.7)),
                          (out + side * 0.75, low + 1.1, middle + end * (run / 2 + 0.7)), 0.1)
            turn = 1 if storey % 2 else -1
            self.beam(self.pipe, (out, low - step + (0.6 if storey == 1 else 0), middle - turn * run / 2),
                      (out, low, middle + turn * run / 2), 0.45)

    def pipes(self):
        """Down the corners, and a duct that leaves the wall and climbs over the roof's edge."""
        width, height, depth = self.size
        for a in (-1, 1):
            for b in (-1, 1):
                self.box(self.pipe, a * (width / 2 - 0.7), b * (depth / 2 + 0.14), (0.24, height - 0.4, 0.24), 0)
        x = self.chance.uniform(0.15, 0.35) * width * self.chance.choice((-1, 1))
        for b in (-1, 1):
            low = height * self.chance.choice((0.3, 0.5))
            self.box(self.metal, x, b * (depth / 2 + 0.5), (1.1, height + 1.4 - low, 1), low, closed=True)
            self.box(self.metal, x, b * (depth / 2 - 0.4), (1.3, 1.2, 2.8), height + 1.1, closed=True)

    def canopies(self):
        """A roof over the doors, with a lamp under it."""
        width, height, depth = self.size
        low = min(4.2, height / self.storeys * 0.86)
        for b in (-1, 1):
            x = self.chance.uniform(-0.25, 0.25) * width
            wide = min(9, width * 0.4)
            self.box(self.metal, x, b * (depth / 2 + 1.1), (wide, 0.24, 2.2), low, closed=True)
            for a in (-1, 1):
                self.beam(self.pipe, (x + a * wide * 0.44, low, b * (depth / 2 + 2)),
                          (x + a * wide * 0.44, low + 1.6, b * depth / 2), 0.12)
            self.box(LAMP, x, b * (depth / 2 + 1.2), (wide * 0.5, 0.1, 0.4), low - 0.1, closed=True)

    def balconies(self):
        width, height, depth = self.size
        bays = max(1, round(width / self.bay))
        for storey in range(1, self.storeys):
            for bay in range(bays):
                if self.chance.random() < 0.42:
                    x, low = (bay + 0.5) * width / bays - width / 2, storey * height / self.storeys + 0.1
                    for b in (-1, 1):
                        z = b * (depth / 2 + 0.6)
                        self.box(self.trim, x, z, (3, 0.2, 1.2), low, closed=True)
                        self.box(self.pipe, x, z + b * 0.55, (3, 0.9, 0.08), low + 0.2)
                        if self.chance.random() < 0.5:  # washing, or an awning
                            color = self.chance.choice(((0.5, 0.09, 0.06), (0.1, 0.24, 0.3), (0.6, 0.55, 0.44)))
                            self.box((color, DIRTY), x, z + b * 0.65, (1.3, 1.0, 0.06), low + 0.05)

    def sign(self, text, letter, color, right=0):
        """Letters on a frame above the roof's south side, as far right of its middle as it says."""
        _, height, depth = self.size
        dot, z, low = letter / 7, depth / 2 - 0.6, height + 2.2
        half = len(text) * dot * 3
        for left, bottom, end, top in bars(text):
            # Dark at the edges, or all letters would run together as seen from the side.
            x, foot = right - half + (left + end) / 2 * dot, low + bottom * dot
            wide, tall = (end - left) * dot * 1.02, (top - bottom) * dot * 1.02
            self.box(self.pipe, x, z, (wide, tall, 0.28), foot)
            for side in (-1, 1):
                self.face((color, 0.6, 1.2), *((x + a * wide / 2, foot + b * tall, z + side * 0.15)
                                               for a, b in ((-1, 0), (1, 0), (1, 1), (-1, 1))), behind=(x, foot, z))
        back = z - 0.35
        for level in (low - 0.4, low + letter + 0.2):
            self.beam(self.pipe, (right - half, level, back), (right + half, level, back), 0.22)
        for k in range(5):
            x = right + half * (k / 2 - 1)
            self.beam(self.pipe, (x, height, back), (x, low + letter + 0.2, back), 0.24)
            self.beam(self.pipe, (x, height, z - 3), (x, low + letter * 0.7, back), 0.18)


def make_building(path, style, size, storeys, roof, tint=1.0, sign=None, is_lit=False):
    """Writes a building to its file, for an entity of its size."""
    width, height, depth = size
    house = Building(style, size, storeys, tint, roof)
    house.walls(is_lit)
    house.ring(house.trim, 0, 0.7, 0.14)
    if roof == "gable":
        house.gable_roof(width < depth)
    elif roof == "saw":
        house.saw_roof()
    elif roof == "spire":
        house.spire_roof()
    elif roof == "barrel":
        house.barrel_roof(width >= depth)
    else:
        house.flat_roof()
    if max(width, depth) > 16:
        house.pipes()
        house.canopies()
    if style == "Plaster" and storeys > 1:
        house.balconies()
    elif storeys > 1 and height >= 10:
        house.fire_stairs(1)
        if width > 30:
            house.fire_stairs(-1)
    if sign:
        house.sign(*sign)
    house.write(path, size)


def make_seawall(path, size):
    """A piece of a great wall: masonry between sloping buttresses, a lit gallery, and a road with a crane on top."""
    width, height, depth = size
    wall = Building("Seawall", size, 4, bay=width / 8)
    wall.walls()
    wall.ring(wall.trim, 0, 2.4, 1.2, 1.4)
    wall.ring(wall.trim, height * 0.74, 1.1, 0.8, 1)
    wall.ring(wall.trim, height - 1.2, 2.6, 1.4, 1.6)
    ends = width / 2 - 2.4
    for k in range(9):
        x = -ends + k * ends / 4
        for side in (-1, 1):
            foot, face = side * (depth / 2 + 3.4), side * (depth / 2)
            a, b, low, high = x - 1.5, x + 1.5, 0, height * 0.74
            behind = (x, low, 0)
            wall.face(wall.trim, (a, low, foot), (b, low, foot), (b, high, face + side), (a, high, face + side), behind=behind)
            for edge in (a, b):
                wall.face(wall.trim, (edge, low, foot), (edge, high, face + side), (edge, high, face), (edge, low, face),
                          behind=(x, high / 2, face))
    for side in (-1, 1):  # lamps of the road, and a rail
        wall.beam(wall.pipe, (-width / 2, height + 2.6, side * (depth / 2 + 1)), (width / 2, height + 2.6, side * (depth / 2 + 1)), 0.2)
        for k in range(6):
            x = (k + 0.5) * width / 6 - width / 2
            wall.beam(wall.pipe, (x, height + 1, side * depth * 0.42), (x, height + 6.4, side * depth * 0.42), 0.3)
            wall.box(LAMP, x, side * depth * 0.36, (0.7, 0.3, 1.8), height + 6.3, closed=True)
    wall.write(path, size)
