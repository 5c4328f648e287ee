"""Refuses level faces that lie in one plane and look different: where they overlap, each picture of a walking mech would
show another one of them."""

import json
import math
import struct
from functools import cache

NEAR = 0.004  # metres: what lies this close on the ground can't be told apart from afar
SQUARE = ((-0.5, -0.5), (0.5, -0.5), (0.5, 0.5), (-0.5, 0.5))


@cache
def read_tops(path):
    """The level triangles of a model that face up, each with its material."""
    data = path.read_bytes()
    length = struct.unpack_from("<I", data, 12)[0]
    document, tops = json.loads(data[20:20 + length]), []

    def rows(number, width, code):
        accessor = document["accessors"][number]
        start = 28 + length + document["bufferViews"][accessor["bufferView"]]["byteOffset"]
        row = struct.Struct(f"<{width}{code}")
        return list(row.iter_unpack(data[start:start + accessor["count"] * row.size]))

    for mesh in document["meshes"]:
        for primitive in mesh["primitives"]:
            points = rows(primitive["attributes"]["POSITION"], 3, "f")
            corners = [corner for corner, in rows(primitive["indices"], 1, "H")]
            for k in range(0, len(corners), 3):
                a, b, c = (points[corner] for corner in corners[k:k + 3])
                turn = (b[2] - a[2]) * (c[0] - a[0]) - (b[0] - a[0]) * (c[2] - a[2])
                if turn > 0 and max(a[1], b[1], c[1]) - min(a[1], b[1], c[1]) < 1e-5:
                    tops.append(((a, b, c), primitive.get("material")))
    return tops


def find_tops(entity, assets, place=lambda x, y, z: (x, y, z)):
    """Level faces of an entity and its children that face up: height, corners from above, look and name."""
    transform, mesh = entity["transform"], entity.get("components", {}).get("mesh")
    pitch, yaw, roll = transform.get("rotation", (0, 0, 0))
    if pitch or roll:
        return
    position, scale = transform["position"], transform.get("scale", (1, 1, 1))
    cos, sin = math.cos(math.radians(yaw)), math.sin(math.radians(yaw))

    def outer(x, y, z):
        x, y, z = x * scale[0], y * scale[1], z * scale[2]
        return place(position[0] + x * cos + z * sin, position[1] + y, position[2] + z * cos - x * sin)

    if mesh:
        look = json.dumps([mesh.get(key) for key in ("color", "roughness", "reflectivity", "emission")])
        if "model" in mesh:
            faces = read_tops(assets / mesh["model"])
        else:
            height = {"plane": 0, "sphere": None}.get(mesh.get("mesh"), 0.5)
            faces = [] if height is None else [([(x, height, z) for x, z in SQUARE], None)]
        for corners, material in faces:
            placed = [outer(*corner) for corner in corners]
            own = look if material is None else f"{mesh['model']} {material}"
            yield placed[0][1], [(x, z) for x, _, z in placed], own, entity["name"]
    for child in entity.get("children", ()):
        yield from find_tops(child, assets, outer)


def shared_area(a, b):
    """How much two convex faces have in common."""
    def area(corners):
        return sum(p[0] * q[1] - q[0] * p[1] for p, q in zip(corners, corners[1:] + corners[:1])) / 2

    a, b = (face if area(face) > 0 else face[::-1] for face in (a, b))
    for p, q in zip(b, b[1:] + b[:1]):
        inside = [(q[0] - p[0]) * (z - p[1]) - (q[1] - p[1]) * (x - p[0]) for x, z in a]
        left = []
        for k, (corner, own) in enumerate(zip(a, inside)):
            after, its = a[(k + 1) % len(a)], inside[(k + 1) % len(a)]
            if own >= 0:
                left.append(corner)
            if (own >= 0) != (its >= 0):
                left.append(tuple(c + (d - c) * own / (own - its) for c, d in zip(corner, after)))
        a = left
        if len(a) < 3:
            return 0
    return area(a)


def refuse_shared_planes(entities, assets):
    """Raises a ValueError that names all pairs. What lies under the ground is never seen."""
    faces = sorted((face for entity in entities for face in find_tops(entity, assets) if face[0] > -0.5),
                   key=lambda face: face[0])
    spans = [[(min(axis), max(axis)) for axis in zip(*corners)] for _, corners, _, _ in faces]
    pairs = {}
    for k, (height, corners, look, name) in enumerate(faces):
        for other in range(k + 1, len(faces)):
            if faces[other][0] - height > NEAR:
                break
            if faces[other][2] == look or any(a[0] >= b[1] or b[0] >= a[1] for a, b in zip(spans[k], spans[other])):
                continue
            shared = shared_area(corners, faces[other][1])
            if shared > 0.02:
                pair = f"{name} and {faces[other][3]} at {height:.2f} m"
                pairs[pair] = pairs.get(pair, 0) + shared
    if pairs:
        raise ValueError("level faces in one plane would flicker: " +
                         "; ".join(f"{pair} ({shared:.1f} m²)" for pair, shared in pairs.items()))
