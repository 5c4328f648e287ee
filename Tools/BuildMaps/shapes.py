"""Makes the shapes of nature that maps place: hills, rocks, patches of soil and tufts, as models without a material."""

import json
import math
import random
import struct


def cross(a, b):
    return a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]


def unit(v):
    length = math.sqrt(sum(c * c for c in v)) or 1
    return tuple(c / length for c in v)


def facing(points, a, b, c):
    """The normal of a triangle, as long as the triangle is large."""
    return cross([q - p for p, q in zip(points[a], points[b])], [q - p for p, q in zip(points[a], points[c])])


def smooth(points, triangles):
    """Normals that blend the faces around each point."""
    sums = [[0, 0, 0] for _ in points]
    for triangle in triangles:
        normal = facing(points, *triangle)
        for corner in triangle:
            sums[corner] = [s + n for s, n in zip(sums[corner], normal)]
    return [unit(s) for s in sums]


def faceted(points, triangles):
    """The same shape with a point of its own, and so an edge, at each corner of every face."""
    corners = [points[corner] for triangle in triangles for corner in triangle]
    normals = [unit(facing(points, *triangle)) for triangle in triangles for _ in triangle]
    return corners, normals, [(k, k + 1, k + 2) for k in range(0, len(corners), 3)]


def write(path, meshes):
    """A binary glTF file with a node for each (points, normals, triangles), so that those out of sight aren't drawn. What
    doesn't take its surface from its entity has more: (colour, roughness) and, if it shines, how much. A surface may show
    a picture that lies beside the file, another of its lights and one of its shade; then it has the place in them of each
    point too."""
    data, views, accessors, entries, materials, images = b"", [], [], [], [], []

    def add(rows, kind, code, component, **more):
        nonlocal data
        packed = b"".join(struct.pack("<" + code * len(row), *row) for row in rows)
        views.append({"buffer": 0, "byteOffset": len(data), "byteLength": len(packed)})
        count = len(rows) * (3 if kind == "SCALAR" else 1)
        accessors.append({"bufferView": len(views) - 1, "componentType": component, "count": count, "type": kind, **more})
        data += packed + b"\0" * (-len(packed) % 4)
        return len(accessors) - 1

    def texture(name):
        if name not in images:
            images.append(name)
        return {"index": images.index(name)}

    for points, normals, triangles, *look in meshes:
        limits = {"min": [min(axis) for axis in zip(*points)], "max": [max(axis) for axis in zip(*points)]}
        primitive = {"attributes": {"POSITION": add(points, "VEC3", "f", 5126, **limits),
                                    "NORMAL": add(normals, "VEC3", "f", 5126)}}
        weathers = True
        if look:
            (color, roughness, *shown), *places = look
            paint = {"baseColorFactor": [round(c, 3) for c in (*color, 1)], "metallicFactor": 0,
                     "roughnessFactor": roughness}
            material = {"pbrMetallicRoughness": paint}
            glow, strength = color, shown[0] if shown else 0
            if places:
                primitive["attributes"]["TEXCOORD_0"] = add(places[0], "VEC2", "f", 5126)
                picture, lights, shade = (*shown, None, None)[:3]
                paint["baseColorTexture"] = texture(picture)
                glow, strength = (1, 1, 1), 0.4 if lights else 0  # by day lit windows hardly show
                if lights:
                    material["emissiveTexture"] = texture(lights)
                if shade:
                    material["occlusionTexture"] = texture(shade)
            if strength:
                material |= {"emissiveFactor": list(glow), "extensions": {
                    "KHR_materials_emissive_strength": {"emissiveStrength": strength}}}
            weathers = not strength and roughness > (0.98 if places else 0.87)  # pictures show their own dirt
            primitive["material"] = len(materials)
            materials.append(material)
        entries.append({"primitives": [{**primitive, "indices": add(triangles, "SCALAR", "H", 5123)}],
                        **({"extras": {"ground": True}} if weathers else {})})
    nodes = [{"mesh": k} for k in range(len(entries))]
    paint = {"materials": materials} if materials else {}
    if any("extensions" in material for material in materials):
        paint["extensionsUsed"] = ["KHR_materials_emissive_strength"]
    if images:
        paint |= {"textures": [{"source": k} for k in range(len(images))], "images": [{"uri": name} for name in images]}
    text = json.dumps({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": list(range(len(nodes)))}],
                       "nodes": nodes, "meshes": entries, **paint, "accessors": accessors, "bufferViews": views,
                       "buffers": [{"byteLength": len(data)}]}, separators=(",", ":")).encode()
    text += b" " * (-len(text) % 4)
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(struct.pack("<4sII", b"glTF", 2, 28 + len(text) + len(data)) +
                     struct.pack("<I4s", len(text), b"JSON") + text + struct.pack("<I4s", len(data), b"BIN\0") + data)


def ridges(seed, angle, radius):
    """Crests and gullies between 0 and 1, the same again after a full turn."""
    total, weight, carried = 0, 0.55, 1
    for octave in range(5):
        cells = 14 * 2 ** octave
        along, across = angle / (2 * math.pi) * cells, radius * cells / (2 * math.pi)
        a, r = math.floor(along), math.floor(across)
        s, t = (u * u * (3 - 2 * u) for u in (along - a, across - r))

        def lattice(i, j):
            return random.Random(f"{seed} {octave} {i % cells} {j}").random()

        low = lattice(a, r) * (1 - s) + lattice(a + 1, r) * s
        high = lattice(a, r + 1) * (1 - s) + lattice(a + 1, r + 1) * s
        crest = (1 - abs(2 * (low * (1 - t) + high * t) - 1)) ** 2
        total += weight * crest * carried
        carried, weight = min(1, 0.25 + crest), weight * 0.5
    return total


def hills(sectors=12, steps=16):
    """Mountains around a level square that reaches from -1 to 1: a terrace first, the highest crests behind."""
    rings = (0.02, 0.08, 0.15, 0.22, 0.28, 0.34, 0.41, 0.49, 0.57, 0.66, 0.76, 0.88, 1)
    shape = []
    for sector in range(sectors):
        # A row more on every side gives neighbours the same normals along their seam.
        points = []
        for step in range(-1, steps + 2):
            angle = 2 * math.pi * (sector + step / steps) / sectors
            x, z = math.sin(angle), math.cos(angle)
            edge = 1 / max(abs(x), abs(z))
            for ring in rings:
                rise = min(1, max(0, (ring - 0.22) / 0.66))
                height = rise ** 0.8 * (0.12 + 1.1 * ridges(5, angle % (2 * math.pi), 0.93 + 0.75 * ring))
                points.append((x * (edge + ring), height, z * (edge + ring)))
        count = len(rings)
        triangles = strips(steps + 2, count)
        normals = smooth(points, triangles)
        inner = triangles[2 * (count - 1):-2 * (count - 1)]
        shape.append((points[count:-count], normals[count:-count], [tuple(c - count for c in t) for t in inner]))
    return shape


def strips(columns, rows):
    """Triangles between neighbouring columns of points, which lead outwards and follow each other clockwise from above."""
    return [t for a in range(columns) for r in range(rows - 1)
            for t in ((a * rows + r, a * rows + r + 1, a * rows + rows + r),
                      (a * rows + r + 1, a * rows + rows + r + 1, a * rows + rows + r))]


def scarp(size):
    """The broken bank around a map so wide in metres, a mesh for each side: no mech climbs it. Its foot is the map's edge."""
    chance, half = random.Random(size), size / 2
    count, columns = round(size / (8 + size / 400)), []
    for side in range(4):
        for k in range(count):
            along = (k + (chance.uniform(-0.3, 0.3) if k else 0)) / count * size - half
            foot, crest = chance.uniform(0, 1.2), chance.uniform(2.6, 5)
            ledge = chance.uniform(2.5, 6)
            column = []
            for out, height in ((foot, -0.6), (foot + 0.7, ledge), (crest - 0.6, ledge + chance.uniform(0.2, 0.9)),
                                (crest, chance.uniform(8, 10.6)), (0.03 * half + 5, 6.5)):
                x, z = along if k else -half - out, half + out
                for _ in range(side):
                    x, z = z, -x
                column.append((x, height, z))
            columns.append(column)
    sides = []
    for side in range(4):
        own = [columns[k % len(columns)] for k in range(side * count, (side + 1) * count + 1)]
        sides.append(faceted([point for column in own for point in column], strips(count, len(own[0]))))
    return sides


def write_floor(path, picture, tile=None):
    """A level square metre that shows a picture, north up, and nearby a tile that repeats."""
    corners = [(x, 0, z) for x, z in ((-0.5, 0.5), (0.5, 0.5), (0.5, -0.5), (-0.5, -0.5))]
    write(path, [(corners, [(0, 1, 0)] * 4, [(0, 1, 2), (0, 2, 3)], ((1, 1, 1), 1, picture, None, tile),
                  [(x + 0.5, z + 0.5) for x, _, z in corners])])


def rock(seed):
    """A boulder a metre wide, with flat faces."""
    chance = random.Random(seed)
    rows = ((-0.5, 0.3, 5), (-0.12, 0.52, 7), (0.24, 0.42, 6), (0.46, 0.16, 4))
    points, starts = [], []
    for height, radius, count in rows:
        starts.append(len(points))
        lean = chance.uniform(0, 0.6)
        for k in range(count):
            angle, size = lean + 2 * math.pi * k / count, radius * chance.uniform(0.8, 1.15)
            points.append((math.sin(angle) * size, height + chance.uniform(-0.07, 0.07), math.cos(angle) * size))
    triangles = [(starts[3], starts[3] + 1, starts[3] + 2), (starts[3], starts[3] + 2, starts[3] + 3)]

    def turn(point, start):
        return (math.atan2(point[0], point[2]) - math.atan2(points[start][0], points[start][2])) % (2 * math.pi)

    for row in range(3):
        low, high = starts[row], starts[row + 1]
        lows, highs = rows[row][2], rows[row + 1][2]
        i = j = 0
        while i < lows or j < highs:
            a, b = low + i % lows, high + j % highs
            if j == highs or (i < lows and (i + 1) / lows <= (j + 1) / highs):
                triangles.append((a, low + (i + 1) % lows, b))
                i += 1
            else:
                triangles.append((a, high + (j + 1) % highs, b))
                j += 1
    return [faceted(points, triangles)]


def patch(seed, corners=18):
    """A level stain about a metre wide, with a winding edge."""
    chance = random.Random(seed)
    points, waves = [(0, 0, 0)], [(n, chance.uniform(0, 6.3)) for n in (2, 3, 5, 7)]
    for k in range(corners):
        angle = 2 * math.pi * k / corners
        size = 0.5 + sum(0.1 / n * math.sin(n * angle + start) for n, start in waves) + chance.uniform(-0.012, 0.012)
        points.append((math.sin(angle) * size, 0, math.cos(angle) * size))
    return [(points, [(0, 1, 0)] * len(points), [(0, 1 + k, 1 + (k + 1) % corners) for k in range(corners)])]


def tuft(seed, blades=9):
    """Stiff leaves that fan out from one root."""
    chance = random.Random(seed)
    points, triangles = [], []
    for k in range(blades):
        angle = 2 * math.pi * (k + chance.uniform(-0.3, 0.3)) / blades
        out, up = chance.uniform(0.2, 0.6), chance.uniform(0.55, 1)
        x, z = math.sin(angle), math.cos(angle)
        first = len(points)
        points += [(x * 0.05 - z * 0.11, -0.1, z * 0.05 + x * 0.11), (x * 0.05 + z * 0.11, -0.1, z * 0.05 - x * 0.11),
                   (x * out, up, z * out)]
        triangles += [(first, first + 1, first + 2), (first + 1, first, first + 2)]
    corners, _, triangles = faceted(points, triangles)
    # Lit like the round bush that they make up.
    return [(corners, [unit((p[0], p[1] + 0.3, p[2])) for p in corners], triangles)]


def bank(seed, corners=96):
    """What fills the square a metre wide around it up to its upper side: a level place with a winding shore that runs
    out into the land."""
    chance = random.Random(seed + 50)
    waves = [(n, chance.uniform(0, 6.3), 0.06 / n ** 0.7) for n in (3, 4, 7, 11)]
    points = [(0, 0.5, 0)]
    for share, height in ((0.985, 0.5), (1.06, -0.62)):
        for k in range(corners):
            angle = 2 * math.pi * k / corners
            x, z = math.sin(angle), math.cos(angle)
            # A square with round corners.
            reach = 0.5 / (abs(x) ** 3.5 + abs(z) ** 3.5) ** (1 / 3.5)
            reach *= 1 + sum(size * math.sin(n * angle + start) for n, start, size in waves)
            points.append((x * reach * share, height, z * reach * share))
    triangles = []
    for k in range(1, corners + 1):
        after = k % corners + 1
        triangles += [(0, k, after), (k, corners + k, corners + after), (k, corners + after, after)]
    # Lit like the land around it, or its rim would show as an edge.
    return [(points, [(0, 1, 0)] * len(points), triangles)]


def grove(seed, trees=6):
    """Young conifers that stand together, within a place a metre wide and as high as the tallest."""
    chance = random.Random(seed + 80)
    points, triangles = [], []
    for k in range(trees):
        angle, out = chance.uniform(0, 6.3), 0.5 * math.sqrt((k + 0.3) / trees)
        x, z = math.sin(angle) * out, math.cos(angle) * out
        height, lean = chance.uniform(0.5, 1), chance.uniform(-0.02, 0.02)
        for tier, low in enumerate((0.06, 0.42)):
            wide = (0.13 - tier * 0.045) * chance.uniform(0.85, 1.15)
            turn, first, sides = chance.uniform(0, 6.3), len(points), 4
            for side in range(sides):
                at = turn + 2 * math.pi * side / sides
                points.append((x + lean * low + math.sin(at) * wide, low * height, z + math.cos(at) * wide))
            points.append((x + lean, min(1, low + 0.6) * height, z))
            triangles += [(first + side, first + (side + 1) % sides, first + sides) for side in range(sides)]
    return [faceted(points, triangles)]


def ribs(seed, frames=9):
    """What is left of a wooden ship: a keel with the frames that still stand, a metre long."""
    chance = random.Random(seed + 20)
    points, triangles = [], []

    def beam(path, thick):
        """A square timber along points that lie in one plane across the ship, or along it."""
        first = len(points)
        for x, y, z in path:
            points.extend([(x - thick, y, z - thick), (x + thick, y, z - thick), (x + thick, y, z + thick),
                           (x - thick, y, z + thick)])
        for step in range(len(path) - 1):
            at = first + step * 4
            for side in range(4):
                after = (side + 1) % 4
                triangles.extend([(at + side, at + after, at + 4 + after), (at + side, at + 4 + after, at + 4 + side)])
        end = first + (len(path) - 1) * 4
        triangles.extend([(end, end + 1, end + 2), (end, end + 2, end + 3)])

    for k in range(frames):
        z = (k + 0.5) / frames - 0.5
        beamy = 0.15 * math.sqrt(max(0.05, 1 - (2 * z) ** 2))
        for side in (-1, 1):
            left = chance.choice((1, 1, 0.9, 0.75, 0.5, 0.3))
            path = []
            for step in range(4):
                t = step / 3 * left
                path.append((side * beamy * math.sin(min(1, t * 1.25) * 1.7), 0.24 * t ** 1.6, z + 0.02 * t))
            beam([(x, y - 0.01, at) for x, y, at in path], 0.0065)
    for end in (-1, 1):  # stem and stern
        beam([(0, -0.02, end * 0.42), (0, 0.05, end * 0.49), (0, 0.17, end * 0.54), (0, 0.3, end * 0.56)], 0.009)
    corners, normals, faces = faceted(points, triangles)
    return [(corners, normals, faces)]


def loft(outline, rows):
    """A solid whose cross-sections are one outline of (x, z), each row at a height and a size across and along."""
    points = [(x * across, height, z * along) for height, across, along in rows for x, z in outline]
    count, triangles = len(outline), []
    for row in range(len(rows) - 1):
        for k in range(count):
            low, after = row * count + k, row * count + (k + 1) % count
            triangles += [(low, after, after + count), (low, after + count, low + count)]
    for first, turn in ((0, 1), ((len(rows) - 1) * count, -1)):
        triangles += [(first, first + k + (turn < 0), first + k + (turn > 0)) for k in range(1, count - 1)]
    return points, triangles


def facing_out(points, triangles):
    """The triangles of a solid that has its middle inside, all turned outwards."""
    middle = [sum(axis) / len(points) for axis in zip(*points)]
    turned = []
    for a, b, c in triangles:
        outward = [p - m for p, m in zip(points[a], middle)]
        flip = sum(o * n for o, n in zip(outward, facing(points, a, b, c))) < 0
        turned.append((a, c, b) if flip else (a, b, c))
    return turned


BOW = ((-0.5, -0.28), (-0.5, 0.1), (-0.5, 0.28), (-0.5, 0.38), (-0.46, 0.43), (-0.34, 0.467), (-0.16, 0.493), (0, 0.5),
       (0.16, 0.493), (0.34, 0.467), (0.46, 0.43), (0.5, 0.38), (0.5, 0.28), (0.5, 0.1), (0.5, -0.28))
STERN = ((0.5, -0.455), (0.42, -0.485), (0.25, -0.5), (-0.25, -0.5), (-0.42, -0.485), (-0.5, -0.455))


def hull(seed):
    """A freighter's sides, which fill their box but for the corners and rise at both ends; the second lies along x."""
    points, triangles = loft(BOW + STERN, ((-0.5, 1, 1), (0.5, 1, 1)))
    points = [(x, y + (0.16 if z > 0 else 0.08) * max(0, abs(z) * 4 - 1) ** 1.6 * (y > 0), z) for x, y, z in points]
    triangles = facing_out(points, triangles)
    if seed == 1:
        points, triangles = [(z, y, x) for x, y, z in points], [(a, c, b) for a, b, c in triangles]
    return [faceted(points, triangles)]


def boat(seed):
    """A fishing boat, pointed ahead and narrow below, with its wheelhouse, mast and keel."""
    outline = ((-0.5, 0.1), (-0.4, 0.3), (-0.2, 0.44), (0, 0.5), (0.2, 0.44), (0.4, 0.3), (0.5, 0.1), (0.46, -0.5),
               (-0.46, -0.5))
    points, triangles = loft(outline, ((-0.5, 0.25, 0.8), (-0.1, 0.8, 0.92), (0.5, 1, 1), (0.36, 0.86, 0.9)))
    house, glass, wood = Clutter(), Clutter(), Clutter()
    house.box(0, -0.2, (0.6, 0.9, 0.2), 0.4)
    house.box(0, -0.2, (0.72, 0.08, 0.25), 1.3)
    glass.box(0, -0.2, (0.62, 0.3, 0.17), 0.85)
    glass.box(0, -0.2, (0.5, 0.3, 0.208), 0.85)
    wood.box(0, 0.12, (0.05, 2.6, 0.016), 0.3)
    wood.box(0, 0.2, (0.04, 0.05, 0.3), 1.5)
    wood.box(0, 0, (0.12, 0.2, 0.86), -0.62)
    return [faceted(points, facing_out(points, triangles)), (*house.shape()[0], ((0.42, 0.4, 0.35), 0.9)),
            (*glass.shape()[0], ((0.03, 0.04, 0.05), 0.3)), (*wood.shape()[0], ((0.14, 0.1, 0.065), 0.9))]


class Clutter:
    """Boxes and posts of one colour, for the top of something. Each is closed on its sides and above."""

    def __init__(self, along_x=False):
        self.along_x, self.points, self.triangles = along_x, [], []

    def box(self, x, z, size, low=0.0, lean=0.0):
        width, height, depth = size
        corners = [(x + sx * width / 2 + lean * up, low + up * height, z + sz * depth / 2)
                   for up in (0, 1) for sx, sz in ((-1, -1), (1, -1), (1, 1), (-1, 1))]
        faces = [(k, (k + 1) % 4, 4 + (k + 1) % 4) for k in range(4)] + [(k, 4 + (k + 1) % 4, 4 + k) for k in range(4)]
        faces += [(4, 5, 6), (4, 6, 7)]
        if self.along_x:
            corners = [(b, y, a) for a, y, b in corners]
        first = len(self.points)
        self.points += corners
        self.triangles += [tuple(first + c for c in face) for face in facing_out(corners, faces)]

    def shape(self):
        return [faceted(self.points, self.triangles)]


def container(seed, waves=6):
    """A freight container's box with waved sides; the second lies along x."""
    profile, deep = [], 0.478
    for k in range(waves):
        at, step = -0.44 + k * 0.88 / waves, 0.88 / waves
        profile += [(at, deep), (at + 0.2 * step, 0.5), (at + 0.6 * step, 0.5), (at + 0.8 * step, deep)]
    profile = [(-0.5, 0.5), (-0.45, 0.5), *profile, (0.45, 0.5), (0.5, 0.5)]
    outline = [(x, z) for z, x in profile] + [(-x, z) for z, x in reversed(profile)]
    points, triangles = [], []
    for height in (-0.5, 0.5):
        points += [(x, height, z) for x, z in outline]
    count = len(outline)
    for k in range(count):
        after = (k + 1) % count
        triangles += [(k, after, after + count), (k, after + count, k + count)]
    first = len(points)
    points += [(-0.5, 0.5, -0.5), (0.5, 0.5, -0.5), (0.5, 0.5, 0.5), (-0.5, 0.5, 0.5)]
    triangles += [(first, first + 1, first + 2), (first, first + 2, first + 3)]
    if seed == 1:
        points = [(z, y, x) for x, y, z in points]
    return [faceted(points, facing_out(points, triangles))]


def deck(seed):
    """What stands on a freighter's deck: hatches, posts with their booms, and the rail; the second lies along x."""
    top = Clutter(along_x=seed == 1)
    for k in range(4):
        z = -0.12 + k * 0.15
        top.box(0, z, (0.56, 0.1, 0.1))
        if k % 2 == 0:
            for side in (-1, 1):
                top.box(side * 0.3, z + 0.075, (0.035, 0.95, 0.006))
                top.box(side * 0.3, z + 0.075, (0.02, 0.6, 0.004), 0.1, lean=-side * 0.5)
            top.box(0, z + 0.075, (0.64, 0.04, 0.004), 0.84)
    for side in (-1, 1):
        for height in (0.05, 0.1):
            top.box(side * 0.485, -0.02, (0.006, 0.012, 0.86), height)
        for k in range(5):
            top.box(side * 0.42, -0.4 + k * 0.025, (0.07, 0.07, 0.018), 0.12)
    return top.shape()


def make_shapes(folder):
    write(folder / "Hills.glb", hills())
    for kind, shape, count in (("Rock", rock, 3), ("Soil", patch, 3), ("Shrub", tuft, 3), ("Bank", bank, 3),
                               ("Grove", grove, 3), ("Ribs", ribs, 3), ("Hull", hull, 2),
                               ("Boat", boat, 1), ("Deck", deck, 2), ("Container", container, 2)):
        for k in range(count):
            write(folder / f"{kind}{k + 1}.glb", shape(k))
