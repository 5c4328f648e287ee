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
    """A binary glTF file with a node for each (points, normals, triangles), so that those out of sight aren't drawn."""
    data, views, accessors, entries = b"", [], [], []

    def add(rows, kind, code, component, **more):
        nonlocal data
        packed = b"".join(struct.pack("<" + code * len(row), *row) for row in rows)
        views.append({"buffer": 0, "byteOffset": len(data), "byteLength": len(packed)})
        count = len(rows) * (3 if kind == "SCALAR" else 1)
        accessors.append({"bufferView": len(views) - 1, "componentType": component, "count": count, "type": kind, **more})
        data += packed + b"\0" * (-len(packed) % 4)
        return len(accessors) - 1

    for points, normals, triangles in meshes:
        limits = {"min": [min(axis) for axis in zip(*points)], "max": [max(axis) for axis in zip(*points)]}
        entries.append({"primitives": [{"attributes": {"POSITION": add(points, "VEC3", "f", 5126, **limits),
                                                       "NORMAL": add(normals, "VEC3", "f", 5126)},
                                        "indices": add(triangles, "SCALAR", "H", 5123)}]})
    nodes = [{"mesh": k} for k in range(len(entries))]
    text = json.dumps({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": list(range(len(nodes)))}],
                       "nodes": nodes, "meshes": entries, "accessors": accessors, "bufferViews": views,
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


def hills(sectors=12, steps=18):
    """A ring of mountains around a level place of radius 1: foothills first, the highest crests behind."""
    rings = (0.9, 0.96, 1.01, 1.05, 1.09, 1.13, 1.17, 1.22, 1.27, 1.32, 1.38, 1.45, 1.53, 1.62)
    shape = []
    for sector in range(sectors):
        # A row more on every side gives neighbours the same normals along their seam.
        points = []
        for step in range(-1, steps + 2):
            angle = 2 * math.pi * (sector + step / steps) / sectors
            for ring in rings:
                rise = min(1, max(0, (ring - 0.93) / 0.5))
                height = rise ** 0.8 * (0.12 + 1.1 * ridges(5, angle % (2 * math.pi), ring)) - 0.03
                points.append((math.sin(angle) * ring, height, math.cos(angle) * ring))
        count = len(rings)
        triangles = [t for a in range(steps + 2) for r in range(count - 1)
                     for t in ((a * count + r, a * count + r + 1, a * count + count + r),
                               (a * count + r + 1, a * count + count + r + 1, a * count + count + r))]
        normals = smooth(points, triangles)
        inner = triangles[2 * (count - 1):-2 * (count - 1)]
        shape.append((points[count:-count], normals[count:-count], [tuple(c - count for c in t) for t in inner]))
    return shape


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


def make_shapes(folder):
    write(folder / "Hills.glb", hills())
    for kind, shape in (("Rock", rock), ("Soil", patch), ("Shrub", tuft)):
        for k in range(3):
            write(folder / f"{kind}{k + 1}.glb", shape(k))
