"""Puts scene files together: a small vocabulary of solid and decorative things over the three primitives.

Sizes are metres as (width, height, depth) along x, y, z; a thing stands on the ground unless a bottom is given.
"""

import json
import math
import random
from pathlib import Path

from buildings import lit_window, make_building
from levels import refuse_shared_planes
from painting import Painting, shade
from props import LOOKOUT
from shapes import scarp as make_scarp
from shapes import unit, write, write_floor

MODELS = Path(__file__).resolve().parents[2] / "Assets" / "Models"
FLOORS, BUILDINGS = MODELS / "Floors", MODELS / "Buildings"


# What begins like these has no straight edges.
NATURAL = ("Ground: ", "Debris field", "Puddle", "Snow drift", "Brine edge")


# The paint that a facade stands for.
WALLS = {"Brick": (0.21, 0.112, 0.08), "Plaster": (0.42, 0.35, 0.25), "Steel": (0.3, 0.34, 0.36),
         "Concrete": (0.27, 0.26, 0.235), "Timber": (0.2, 0.14, 0.09)}
IRON = 0.88  # the roughness of painted iron, on which the renderer lets rust grow
STONE = 1.0  # the roughness of living rock, which the renderer gives ledges and cracks
TERRACE = 7.5  # metres: how high the land lies around a map


def rounded(values):
    return [int(v) if float(v).is_integer() else round(v, 3) for v in values]


def surface(color, mesh="cube", **more):
    """The mesh component of a coloured primitive."""
    component = {} if mesh == "cube" else {"mesh": mesh}
    component["color"] = rounded([*color, 1])
    component.update({"roughness": 0.9, **more})
    return component


def shaped(color, kind, **more):
    """The mesh component of one of nature's shapes, such as Rock2."""
    return {"model": f"Models/{kind}.glb", "color": rounded([*color, 1]), **more}


class Scene:
    tile = None  # what its ground shows at one's feet, beside the floors
    painted, built = set(), set()  # the floors and buildings that are done: maps share theirs

    def __init__(self, seed):
        self.entities = []
        self.strokes = []  # what has left its colour on the ground, in the order of its brushes
        self.random = random.Random(seed)
        self.dressing = random.Random(seed + 1000)  # for what may come and go without moving everything else
        self.soil = (0.2, 0.17, 0.11)

    # ---- Building blocks ----

    def place(self, name, x, z, size=(1, 1, 1), bottom=None, yaw=0, rotation=None, parent=None, **components):
        """An entity whose box stands on the ground; without a bottom its origin lies at y = 0."""
        y = 0 if bottom is None else bottom + size[1] / 2
        transform = {"position": rounded([x, y, z])}
        if rotation or yaw:
            transform["rotation"] = rounded(rotation or [0, yaw, 0])
        if tuple(size) != (1, 1, 1):
            transform["scale"] = rounded(size)
        entity = {"name": name, "transform": transform}
        if components:
            entity["components"] = components
        if parent is None:
            self.entities.append(entity)
        else:
            parent.setdefault("children", []).append(entity)
        return entity

    def solid(self, name, x, z, size, color, bottom=0, **more):
        """A box that stops mechs and shots."""
        return self.place(name, x, z, size, bottom, mesh=surface(color, **more), collider={"size": rounded(size)})

    def decor(self, name, x, z, size, color, bottom=0, yaw=0, rotation=None, **more):
        """Something to look at only."""
        return self.place(name, x, z, size, bottom, yaw, rotation, mesh=surface(color, **more))

    def post(self, name, x, z, width, height, color, bottom=0, narrowing=False, roughness=0.9):
        """Something round and upright."""
        return self.place(name, x, z, (width, height, width), bottom,
                          mesh=shaped(color, "Tower2" if narrowing else "Tower1", roughness=roughness))

    def part(self, owner, name, offset, size, color, **more):
        """A box on an unturned owner, from the middle of the owner's underside, in metres. It moves with its owner."""
        scale = owner["transform"].get("scale", [1, 1, 1])
        center = (offset[0], offset[1] + size[1] / 2 - scale[1] / 2, offset[2])
        entity = {"name": name,
                  "transform": {"position": rounded(c / s for c, s in zip(center, scale)),
                                "scale": rounded(e / s for e, s in zip(size, scale))},
                  "components": {"mesh": surface(color, **more)}}
        owner.setdefault("children", []).append(entity)
        return entity

    def lamp(self, x, y, z, color=(1, 0.72, 0.42), intensity=40, reach=34, name="Lamp", **more):
        entity = self.place(name, x, z, light={"color": rounded(color), "intensity": intensity, "range": reach, **more})
        entity["transform"]["position"][1] = y

    def window_light(self, x, y, z, out):
        """What falls from a lit window on the ground before it; `out` is the way out along x and z."""
        self.lamp(x, y, z, (1, 0.75, 0.4), 12, 18, "Window light", direction=[out[0], -0.7, out[1]],
                  outerConeDegrees=60, innerConeDegrees=15)

    def smoke(self, x, y, z, effect="Burning Ruin"):
        """A plume that is seen from everywhere."""
        source = self.place("Smoke", x, z, effect={"effect": effect, "activeRange": 2000, "seed": len(self.entities)})
        source["transform"]["position"][1] = y

    def surroundings(self, name, x, z, width, depth):
        """A place with walls or lamps: what shines there mirrors them, and light bounces between them. Its middle is
        looked at from ten metres up and must be free."""
        self.place("Reflections of " + name, x, z, bottom=9.5,
                   reflectionProbe={"size": [width, 40, depth], "blendDistance": 20})

    # ---- What crews leave standing about ----

    def prop(self, kind, x, z, yaw=0):
        """One of the shapes of props.py, in its own size. Mechs walk through it."""
        return self.place(kind.rstrip("123"), x, z, yaw=yaw, mesh={"model": f"Models/{kind}.glb"})

    def lookout(self, x, z):
        """A wooden tower with a cabin."""
        tower = self.solid("Lookout", x, z, LOOKOUT, (1, 1, 1))
        tower["components"]["mesh"] = {"model": "Models/Lookout1.glb"}

    def camp(self, x, z, yaw=0):
        """A tent, two lorries and what they brought, within 25 m."""
        turn = math.radians(yaw)
        for kind, right, ahead, heading in (("Tent1", -7, 3, 0), ("Lorry1", 1, 5, 12), ("Lorry2", 7, -3, -70),
                                            ("Supplies1", 0, -6, 20), ("Supplies2", -8, -7, 0), ("Supplies3", 10, 6, 40)):
            self.prop(kind, x + right * math.cos(turn) + ahead * math.sin(turn),
                      z + ahead * math.cos(turn) - right * math.sin(turn), yaw + heading)

    # ---- Things that a training area is made of ----

    def gabions(self, name, x, z, size):
        """A wall of earth-filled wire baskets, a metre and a half each."""
        earth = (0.36, 0.29, 0.19)
        wall = self.solid(name, x, z, size, earth)
        rows = max(1, round(size[1] / 1.5))
        for row in range(rows):
            height = size[1] / rows
            self.part(wall, "Basket rim", (0, row * height + height - 0.18, 0), (size[0] + 0.16, 0.14, size[2] + 0.16),
                      shade(earth, 0.62))
        for edge in range(1, round(size[0] / 1.5)):
            along = -size[0] / 2 + edge * size[0] / round(size[0] / 1.5)
            self.part(wall, "Basket seam", (along, 0, 0), (0.12, size[1] - 0.05, size[2] + 0.12), shade(earth, 0.7))
        return wall

    def cover(self, name, x, z, size, color=(0.27, 0.26, 0.235)):
        """A concrete block with a foot and a warning edge, tall enough to hide a mech's legs."""
        block = self.solid(name, x, z, size, color)
        self.part(block, "Foot", (0, 0, 0), (size[0] + 0.8, 0.7, size[2] + 0.8), shade(color, 0.8))
        self.part(block, "Warning edge", (0, size[1] - 0.55, 0), (size[0] + 0.06, 0.4, size[2] + 0.06),
                  (0.72, 0.47, 0.06))
        for side in (-1, 1):
            self.part(block, "Buttress", (side * size[0] * 0.3, 0, 0), (0.7, size[1] * 0.75, size[2] + 1.1),
                      shade(color, 0.9))
        return block

    def building(self, name, x, z, size, color, lit=0, storeys=None, roof=None, sign=None):
        """A house or a works, with walls after its colour. A sign is a text, its height, colour and more."""
        width, height, depth = size
        house = self.solid(name, x, z, size, (1, 1, 1))
        house["components"]["mesh"] = {"model": self.house_model(size, color, storeys, roof, sign, lit > 0)}
        if lit:
            sill = 0.45 * height / (storeys or max(1, round(height / 3.8)))
            for side in (-1, 1):
                self.window_light(x + lit_window(width)[1], sill + 0.5, z + side * (depth / 2 + 0.4), (0, side))
        return house

    def house_model(self, size, color, storeys=None, roof=None, sign=None, is_lit=False):
        """Makes the model of a house once for all that are alike. A storey more or less of its own height is no matter."""
        width, height, depth = size
        if not storeys:
            storeys = max(1, round(height / 3.8))
            height = round(storeys * 3.8)
        style, paint = min(WALLS.items(), key=lambda wall: math.dist(unit(wall[1]), unit(color)) +
                           0.2 * math.dist(wall[1], color))
        tint = min(1.2, max(0.8, round(5 * sum(color) / sum(paint)) / 5))
        is_small = max(width, depth) <= 16
        roof = roof or ("gable" if is_small else {"Steel": "barrel", "Brick": "saw", "Timber": "gable"}.get(style, "flat"))
        kind = f"{style}{width}x{height}x{depth}-{storeys}{roof}{'' if tint == 1 else 'Dark' if tint < 1 else 'Pale'}"
        kind += f"-{sign[0]}" if sign else ""
        kind += "-Lit" if is_lit else ""
        if kind not in self.built:
            self.built.add(kind)
            make_building(BUILDINGS / f"{kind}.glb", style, (width, height, depth), storeys, roof, tint, sign, is_lit)
        return f"Models/Buildings/{kind}.glb"

    def container(self, name, x, z, along_x, color, level=0, solid=True):
        """A freight container, 12 m long and 2.5 m tall; level 1 stands on another."""
        size = (12, 2.5, 2.5) if along_x else (2.5, 2.5, 12)
        box = (self.solid if solid else self.decor)(name, x, z, size, color, bottom=level * 2.5, roughness=IRON)
        box["components"]["mesh"]["model"] = f"Models/Container{2 if along_x else 1}.glb"
        return box

    def car(self, name, x, z, color):
        """A parked car, two metres wide and lower than the step of any mech, which flattens the whole of it."""
        size = (2, 1.35, 4.5)
        car = self.place(name, x, z, size, 0, collider={"size": rounded(size)})
        self.part(car, "Body", (0, 0.3, 0), (1.9, 0.55, 4.5), color, roughness=0.3, reflectivity=0.3)
        self.part(car, "Cabin", (0, 0.85, -0.3), (1.6, 0.5, 2.1), (0.05, 0.06, 0.08), roughness=0.1, reflectivity=0.5)
        for end in (-1.4, 1.4):
            self.part(car, "Wheels", (0, 0, end), (2, 0.7, 0.7), (0.03, 0.03, 0.03))
        return car

    def mast(self, x, z, height, name="Radio mast"):
        """A lattice mast with a red light, seen from afar."""
        for k in range(4):
            self.decor(name, x, z, (2.6 - k * 0.6, height / 4, 2.6 - k * 0.6), (0.55, 0.16, 0.1) if k % 2 else
                       (0.7, 0.7, 0.68), bottom=k * height / 4)
        self.decor(name + " light", x, z, (0.9, 0.9, 0.9), (1, 0.1, 0.05), bottom=height, mesh="sphere", emission=6)

    # ---- Ground ----

    def ground(self, size, color, picture):
        """The floor of the map, which shows a picture of that name."""
        self.soil, self.size, self.picture = color, size, picture
        self.place("Ground", 0, 0, (size, 1, size),
                   mesh={"model": f"Models/Floors/{picture}.glb", "color": rounded([*color, 1])})
        self.decor("Land beyond", 0, 0, (size * 4, 1, size * 4), shade(color, 0.92), bottom=-1.7, mesh="plane",
                   castsShadows=False)

    def paint(self, brush, *what, **more):
        """Leaves colour on the ground: see the brushes of Painting."""
        self.strokes.append((brush, what, more))

    def bury(self, name, x, z, width, depth, color, yaw=0):
        """What the ground shows but the briefing's map and the mechs' feet must know as a thing."""
        self.decor(name, x, z, (width, 0.1, depth), color, bottom=-1, yaw=yaw, castsShadows=False)

    def track(self, name, points, width, color, **more):
        """A way that winds through the points."""
        self.paint("line", points, width, color, **more)
        for a, b in zip(points, points[1:]):
            self.bury(name, (a[0] + b[0]) / 2, (a[1] + b[1]) / 2, width, math.dist(a, b), color,
                      math.degrees(math.atan2(b[0] - a[0], b[1] - a[1])))

    def pad(self, name, x, z, width, depth, color, height=0.1, **more):
        """A flat patch of ground; its name may give it a surface."""
        if name.startswith(NATURAL):
            return self.bank(name, x, z, width, depth, color, height, **more)
        return self.decor(name, x, z, (width, height, depth), color, castsShadows=False, **more)

    def bank(self, name, x, z, width, depth, color, height, yaw=0, **more):
        """A patch of another ground. Water lies on the land, between shores that it has soaked; the rest belongs to it."""
        if name == "Puddle":
            puddle = self.place(name, x, z, (width * 1.1, 1, depth * 1.1), yaw=yaw,
                                mesh=shaped(color, f"Soil{self.dressing.randint(1, 3)}", castsShadows=False, **more))
            puddle["transform"]["position"][1] = height
            return puddle
        near = min(width, depth)
        if "water" not in name:
            self.paint("box", x, z, width - 1, depth - 1, color, soft=min(9, 0.3 * near), ragged=min(6, 0.2 * near),
                       yaw=yaw)
            return self.bury(name, x, z, width, depth, color, yaw)
        wide = min(14, 2 + 0.16 * near)
        self.paint("box", x, z, width, depth, shade(self.soil, 1.3), 0.7, soft=wide * 2, ragged=wide / 2, yaw=yaw)
        self.paint("box", x, z, width, depth, shade(self.soil, 0.42), 0.95, soft=wide, ragged=wide / 3, yaw=yaw)
        kind = f"Bank{self.dressing.randint(1, 3)}"

        def tone(deep):
            return [a + (0.55 * b - a) * (1 - deep) for a, b in zip(color, self.soil)]

        for k, (size, deep) in enumerate(((0.93, 0.5), (0.86, 0.75), (0.78, 1)), 1):
            self.place("Deep water", x, z, (width * size, height + 0.02 * k, depth * size), 0, yaw,
                       mesh=shaped(tone(deep), kind, castsShadows=False, **more))
        return self.place(name, x, z, (width, height, depth), 0, yaw,
                          mesh=shaped(tone(0.35), kind, castsShadows=False, **more))

    def concrete(self, name, x, z, width, depth, color, height=0.08):
        """A paved place: slabs with joints between them, and what has dripped onto them."""
        self.pad(name, x, z, width, depth, color, height=height)
        for across in range(1, round(width / 9)):
            self.pad("Joint", x - width / 2 + across * width / round(width / 9), z, 0.14, depth, shade(color, 0.6),
                     height=height + 0.012)
        for along in range(1, round(depth / 9)):
            self.pad("Joint", x, z - depth / 2 + along * depth / round(depth / 9), width, 0.14, shade(color, 0.6),
                     height=height + 0.012)
        stains = []
        for k in range(round(width * depth / 260)):
            size = self.dressing.uniform(1.5, 4.5)
            place = (x + self.dressing.uniform(-0.44, 0.44) * width, z + self.dressing.uniform(-0.4, 0.4) * depth)
            yaw, tone = self.dressing.uniform(0, 360), self.dressing.uniform(0.8, 0.92)
            if any(math.dist(place, other) < 0.9 * (size + its) for other, its in stains):
                continue
            stains.append((place, size))
            stain = self.place("Stain", *place, (size * 1.6, 1, size), yaw=yaw,
                               mesh=shaped(shade(color, tone), f"Soil{k % 3 + 1}", castsShadows=False))
            stain["transform"]["position"][1] = height + 0.022

    def spot(self, region):
        """Somewhere in a region: the lowest x and z, then the highest."""
        return self.random.uniform(region[0], region[2]), self.random.uniform(region[1], region[3])

    def rocks(self, count, region, keep_clear, color=(0.24, 0.2, 0.15)):
        """Low stones for mechs to walk over, none where keep_clear(x, z) holds."""
        for k in range(count):
            x, z = self.spot(region)
            if keep_clear(x, z):
                continue
            size = self.random.uniform(0.5, 1.5) * (1 if k % 9 else 1.7)
            self.place("Rock", x, z, (size * self.random.uniform(1.1, 1.9), size, size * 1.4), -size * 0.3,
                       rotation=[self.random.uniform(-20, 20), self.random.uniform(0, 360), self.random.uniform(-20, 20)],
                       mesh=shaped(shade(color, self.random.uniform(0.75, 1.15)), f"Rock{k % 3 + 1}"))

    def blotches(self, count, region, color, sizes):
        """Patches of grass and bare soil, which show how fast one walks."""
        for _ in range(count):
            x, z = self.spot(region)
            size, yaw = self.random.uniform(*sizes), self.random.uniform(0, 360)
            self.paint("box", x, z, size * 0.8, size * 0.4, shade(color, self.random.uniform(0.8, 1.2)), 0.75,
                       soft=size * 0.5, ragged=size * 0.4, yaw=yaw)

    def ruts(self, count, region, color):
        """Wheel tracks across the country."""
        for k in range(count):
            x, z = self.spot(region)
            yaw, length = math.radians(self.random.gauss(0, 30)), self.random.uniform(50, 190)
            bend = self.random.uniform(-0.2, 0.2) * length
            points = [(x + math.sin(yaw) * length * t + math.cos(yaw) * bend * (1 - 4 * t * t),
                       z + math.cos(yaw) * length * t - math.sin(yaw) * bend * (1 - 4 * t * t)) for t in (-0.5, 0, 0.5)]
            self.paint("line", points, 2.5, shade(color, 0.62 + k % 3 * 0.1), 0.6, soft=2.5, ragged=0.8)

    def shrubs(self, count, region, keep_clear, color=(0.15, 0.17, 0.06)):
        """Knee-high bushes for a mech to walk through."""
        for k in range(count):
            x, z = self.spot(region)
            if keep_clear(x, z):
                continue
            size = self.random.uniform(1.1, 2.6)
            tone = shade(color, self.random.uniform(0.7, 1.3))
            self.place("Shrub", x, z, (size * 1.5, size, size * 1.3), yaw=self.random.uniform(0, 360),
                       mesh=shaped(tone, f"Shrub{k % 3 + 1}", castsShadows=False))

    def groves(self, count, region, keep_clear, color=(0.075, 0.1, 0.045)):
        """Stands of young conifers, lower than a mech's hip, which it walks through."""
        for k in range(count):
            x = self.dressing.uniform(region[0], region[2])
            z = self.dressing.uniform(region[1], region[3])
            if keep_clear(x, z):
                continue
            size, tone = self.dressing.uniform(16, 40), self.dressing.uniform(0.75, 1.3)
            self.place("Grove", x, z, (size, self.dressing.uniform(5, 8.5), size * self.dressing.uniform(0.6, 1)),
                       yaw=self.dressing.uniform(0, 360),
                       mesh=shaped(shade(color, tone), f"Grove{k % 3 + 1}", castsShadows=False))

    def hills(self, height, color):
        """What ends the map: a bank too steep for mechs along its edge, and mountains all around."""
        scarp = f"Scarps/{self.size}"
        if scarp not in self.built:
            self.built.add(scarp)
            write(MODELS / f"{scarp}.glb", make_scarp(self.size))
        self.place("Scarp", 0, 0, mesh=shaped(shade(color, 1.2), scarp, roughness=STONE, castsShadows=False))
        hills = self.place("Hills", 0, 0, (self.size / 2, height, self.size / 2), yaw=90 * int(self.random.uniform(0, 4)),
                           mesh=shaped(color, "Hills", castsShadows=False))
        hills["transform"]["position"][1] = TERRACE

    def beyond(self, heading, distance):
        """A place on the terrace that begins at the map's edge, so many metres behind it."""
        x, z = math.sin(math.radians(heading)), math.cos(math.radians(heading))
        out = self.size / 2 / max(abs(x), abs(z)) + distance
        return x * out, z * out

    # ---- The file ----

    def write_ground(self):
        """Paints the floor, with the shade and dirt around what stands on it."""
        if self.picture in self.painted:
            return
        self.painted.add(self.picture)
        painting = Painting(self.size, self.soil, self.picture)
        for brush, what, more in self.strokes:
            getattr(painting, brush)(*what, **more)
        for entity in self.entities:
            size = entity.get("components", {}).get("collider", {}).get("size")
            if size and size[1] > 1.6:
                x, _, z = entity["transform"]["position"]
                painting.box(x, z, size[0], size[2], shade(self.soil, 0.25), 0.62, soft=min(11, 2 + 0.35 * size[1]))
        painting.box(0, 0, self.size * 0.84, self.size * 0.84, self.soil, soft=self.size * 0.08, outside=True)
        painting.write(FLOORS / f"{self.picture}.png")
        write_floor(FLOORS / f"{self.picture}.glb", f"{self.picture}.png", self.tile)

    def write(self, path, **members):
        refuse_shared_planes(self.entities, MODELS.parent)
        self.write_ground()
        compact = {"separators": (", ", ": "), "ensure_ascii": False}

        def text(entity, indent):
            children = entity.pop("children", None)
            line = indent + json.dumps(entity, **compact)
            if children:
                inner = ",\n".join(text(child, indent + "\t") for child in children)
                line = f'{line[:-1]}, "children": [\n{inner}\n{indent}]}}'
            return line

        entities = ",\n".join(text(entity, "\t\t") for entity in self.entities)
        head = "".join(f"\t{json.dumps(key)}: {json.dumps(value, **compact)},\n" for key, value in members.items())
        path.write_text(f'{{\n\t"schemaVersion": 1,\n{head}\t"entities": [\n{entities}\n\t]\n}}\n', encoding="utf-8")
