"""Paints the ground of a map as it looks from above: what water, wind, wheels and feet have left on it.

Colours are linear. The picture holds what is wider than a few steps; the renderer adds the grain and frays the edges.
"""

import math
import random
import struct
import zlib
from array import array


def smooth_step(low, high, value):
    t = min(1.0, max(0.0, (value - low) / (high - low)))
    return t * t * (3 - 2 * t)


def shade(color, factor):
    return [min(1.0, channel * factor) for channel in color]


def write_png(path, size, lines):
    """A square picture, from the bytes of its lines."""
    data, before = bytearray(), bytes(3 * size)
    for line in lines:
        data.append(2)  # what follows is the difference from the row above
        data += bytes((a - b) & 255 for a, b in zip(line, before))
        before = line

    def chunk(kind, content):
        return struct.pack(">I", len(content)) + kind + content + struct.pack(">I", zlib.crc32(kind + content))

    path.write_bytes(b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", size, size, 8, 2, 0, 0, 0)) +
                     chunk(b"IDAT", zlib.compress(bytes(data), 9)) + chunk(b"IEND", b""))


def write_picture(path, size, rows):
    """A square picture of few tones: the renderer blends between them, and the file stays small."""
    def tone(linear):
        bright = linear * 12.92 if linear < 0.0031 else 1.055 * linear ** (1 / 2.4) - 0.055
        return min(255, round(bright * 64) * 4)

    tones = bytes(tone(k / 4095) for k in range(4096))
    write_png(path, size, (bytes(tones[min(4095, int(c * 4095))] for pixel in row for c in pixel) for row in rows))


class Noise:
    """Smooth noise from -1 to 1, the same for a seed."""

    def __init__(self, seed):
        chance = random.Random(seed)
        self.values = [chance.uniform(-1, 1) for _ in range(65536)]

    def __call__(self, x, y):
        column, row = math.floor(x), math.floor(y)
        s, t = x - column, y - row
        s, t = s * s * (3 - 2 * s), t * t * (3 - 2 * t)
        left, right = column & 255, (column + 1) & 255
        low, high = (row & 255) << 8, ((row + 1) & 255) << 8
        v = self.values
        near = v[low | left] + (v[low | right] - v[low | left]) * s
        far = v[high | left] + (v[high | right] - v[high | left]) * s
        return near + (far - near) * t

    def rough(self, x, y, octaves=3):
        """With finer and finer detail, each layer turned against the last so that no grid shows."""
        total, weight = 0.0, 0.55
        for _ in range(octaves):
            total += weight * self(x, y)
            x, y, weight = 1.64 * x - 1.2 * y + 17.3, 1.2 * x + 1.64 * y + 5.1, weight * 0.55
        return total


def along_curve(points, step=4):
    """Places every few metres along a curve through the points."""
    ends = [[2 * a - b for a, b in zip(points[0], points[1])], *points,
            [2 * a - b for a, b in zip(points[-1], points[-2])]]
    places = []
    for p, a, b, n in zip(ends, ends[1:], ends[2:], ends[3:]):
        count = max(1, math.ceil(math.dist(a, b) / step))
        for t in (k / count for k in range(count)):
            places.append([0.5 * (2 * y + t * (z - x + t * (2 * x - 5 * y + 4 * z - w + t * (3 * (y - z) + w - x))))
                           for x, y, z, w in zip(p, a, b, n)])
    return [*places, list(points[-1])]


class Painting:
    def __init__(self, size, color, seed, pixels=1024):
        self.size, self.pixels, self.color = size, pixels, color
        self.noise = Noise(seed)
        self.channels = [array("f", [channel]) * (pixels * pixels) for channel in color]

    def column(self, x):
        return (x / self.size + 0.5) * self.pixels

    def place(self, column, row):
        return ((column + 0.5) / self.pixels - 0.5) * self.size, (0.5 - (row + 0.5) / self.pixels) * self.size

    def mix(self, row, left, shares, color):
        """Blends a colour into a part of a row."""
        at = row * self.pixels + left
        for channel, aim in zip(self.channels, color):
            for k, share in enumerate(shares, at):
                if share:
                    channel[k] += (aim - channel[k]) * share

    # ---- Brushes ----

    def blend(self, region, color, cover):
        """Covers a region with a colour as far as cover(x, z) says, from 0 to 1."""
        left, top = (max(0, math.floor(self.column(low))) for low in (region[0], -region[3]))
        right, bottom = (min(self.pixels, math.ceil(self.column(high))) for high in (region[2], -region[1]))
        for row in range(top, bottom):
            self.mix(row, left, [cover(*self.place(column, row)) for column in range(left, right)], color)

    def everywhere(self, color, cover, step=4):
        """The same for the whole ground and what changes slowly."""
        n = self.pixels
        ways = [k / step for k in range(step)]
        below = [cover(*self.place(column, 0)) for column in range(0, n + step, step)]
        for start in range(0, n, step):
            above, below = below, [cover(*self.place(column, start + step)) for column in range(0, n + step, step)]
            if not any(above) and not any(below):
                continue
            for down, way in enumerate(ways):
                line = [a + (b - a) * way for a, b in zip(above, below)]
                self.mix(start + down, 0, [a + (b - a) * t for a, b in zip(line, line[1:]) for t in ways], color)

    def line(self, points, width, color, strength=1.0, soft=2.0, ragged=1.0):
        """A track along a curve through the points, with worn edges."""
        places, reach, noise, cell = along_curve(points), width / 2 + soft + ragged, self.noise, 16
        parts = {}  # of the curve, by the squares that they reach
        for a, b in zip(places, places[1:]):
            spans = [range(math.floor((min(p, q) - reach) / cell), math.floor((max(p, q) + reach) / cell) + 1)
                     for p, q in zip(a, b)]
            for where in ((i, j) for i in spans[0] for j in spans[1]):
                parts.setdefault(where, []).append((*a, b[0] - a[0], b[1] - a[1]))

        def cover(x, z):
            least = 1e9
            for px, pz, dx, dz in parts.get((math.floor(x / cell), math.floor(z / cell)), ()):
                ox, oz = x - px, z - pz
                t = min(1.0, max(0.0, (ox * dx + oz * dz) / (dx * dx + dz * dz or 1)))
                least = min(least, (ox - t * dx) ** 2 + (oz - t * dz) ** 2)
            if least > reach * reach:
                return 0
            edge = math.sqrt(least) - width / 2 + ragged * noise(x * 0.11, z * 0.11)
            return strength * smooth_step(soft / 2, -soft / 2, edge)

        columns = sorted({i for i, _ in parts})
        for i in columns:
            rows = [j for column, j in parts if column == i]
            self.blend((i * cell, min(rows) * cell, (i + 1) * cell, (max(rows) + 1) * cell), color,
                       lambda x, z: cover(x, z) if i * cell <= x < (i + 1) * cell else 0)

    def box(self, x, z, width, depth, color, strength=1.0, soft=2.0, ragged=0.6, yaw=0, outside=False):
        """A rectangle that ends softly, or everything around it."""
        turn, noise, grain = math.radians(yaw), self.noise, 0.25 / max(1.6, ragged)
        cos, sin = math.cos(turn), math.sin(turn)

        def cover(px, pz):
            ox, oz = px - x, pz - z
            a, b = abs(ox * cos - oz * sin) - width / 2, abs(ox * sin + oz * cos) - depth / 2
            edge = math.hypot(max(a, 0), max(b, 0)) + min(0, max(a, b)) + ragged * noise(px * grain, pz * grain)
            return strength * (smooth_step(0, soft, edge) if outside else smooth_step(soft, 0, edge))

        if outside:
            return self.everywhere(color, cover)
        far = soft + ragged
        across = abs(width * cos) + abs(depth * sin), abs(width * sin) + abs(depth * cos)
        self.blend((x - across[0] / 2 - far, z - across[1] / 2 - far, x + across[0] / 2 + far, z + across[1] / 2 + far),
                   color, cover)

    # ---- Whole grounds ----

    def tideland(self):
        """A sea's floor: pale bars, damp flats, and the channels that the last water ran through."""
        noise, color = self.noise, self.color

        def channel(x, z):
            bend = 38 * noise(x / 90, z / 90) + 14 * noise(x / 31 + 9, z / 31)
            deep = 1 - abs(1.6 * noise((x + bend) / 120, (z + 38 * noise(x / 90 + 40, z / 90)) / 210))
            creek = 1 - abs(1.6 * noise((x + 0.4 * bend) / 47 + 80, (z - 0.6 * bend) / 74))
            return max(deep, 0.94 * creek - 0.03)

        self.everywhere([c * t for c, t in zip(color, (1.5, 1.46, 1.38))],
                        lambda x, z: 0.9 * smooth_step(-0.1, 0.45, noise.rough(x / 170, z / 120)))
        self.everywhere(shade(color, 0.6), lambda x, z: 0.8 * smooth_step(0, 0.45, noise.rough(x / 60 + 70, z / 45)))
        self.everywhere([c * t for c, t in zip(color, (1.75, 1.8, 1.85))],
                        lambda x, z: 0.55 * smooth_step(0.6, 0.8, channel(x, z)))
        self.everywhere([c * t for c, t in zip(color, (0.4, 0.43, 0.47))],
                        lambda x, z: 0.85 * smooth_step(0.82, 0.94, channel(x, z)))

    def steppe(self):
        """Dry grass that the wind has combed, with bare soil between."""
        noise, color = self.noise, self.color
        self.everywhere([c * t for c, t in zip(color, (1.45, 1.3, 1.15))],
                        lambda x, z: 0.9 * smooth_step(-0.05, 0.5, noise.rough(x / 150, z / 110, 4)))
        self.everywhere([c * t for c, t in zip(color, (0.62, 0.78, 0.55))],
                        lambda x, z: 0.9 * smooth_step(0, 0.4, noise.rough(x / 70 + 30, z / 70, 4)))
        self.everywhere([c * t for c, t in zip(color, (1.25, 1.2, 0.9))],
                        lambda x, z: 0.6 * smooth_step(0.1, 0.5, noise((x + z) / 42, (x - z) / 13)))

    def paving(self, x, z, width, depth, color):
        """A yard of cast slabs: each has its own age, some are patched, and oil has dripped on all of them."""
        noise, chance = self.noise, random.Random(f"{x} {z}")
        self.box(x, z, width, depth, color, soft=5, ragged=3)
        for _ in range(int(width * depth / 700)):
            where = x + chance.uniform(-0.47, 0.47) * width, z + chance.uniform(-0.47, 0.47) * depth
            size = chance.choice((8, 12, 16, 24)), chance.choice((8, 12, 16))
            age = chance.choice((0.62, 0.72, 0.84, 1.16, 1.28))
            self.box(*where, *size, shade(color, age), 0.8, soft=0.8, ragged=0.3)
        for _ in range(int(width * depth / 900)):
            where = x + chance.uniform(-0.47, 0.47) * width, z + chance.uniform(-0.47, 0.47) * depth
            self.box(*where, chance.uniform(1, 4), chance.uniform(1, 4), shade(color, 0.25), 0.7, soft=3, ragged=1.5)
        self.blend((x - width / 2, z - depth / 2, x + width / 2, z + depth / 2), shade(color, 0.55),
                   lambda px, pz: 0.55 * smooth_step(0.05, 0.5, noise.rough(px / 40, pz / 40)))

    def crust(self):
        """Salt that has dried in plates, each with a raised rim, on ground that is still damp here and there."""
        noise, color, wide = self.noise, self.color, 26
        chance = random.Random(7)
        middles = {(i, j): ((i + chance.uniform(0.1, 0.9)) * wide, (j + chance.uniform(0.1, 0.9)) * wide)
                   for i in range(-40, 41) for j in range(-40, 41)}

        def rim(x, z):
            x, z = x + 5 * noise(x / 14, z / 14), z + 5 * noise(x / 14 + 50, z / 14)
            i, j = math.floor(x / wide), math.floor(z / wide)
            near = sorted(math.dist((x, z), middles.get((i + a, j + b), (1e6, 0)))
                          for a in (-1, 0, 1) for b in (-1, 0, 1))
            return smooth_step(3.2, 0.4, near[1] - near[0])

        self.everywhere([c * t for c, t in zip(color, (0.72, 0.68, 0.62))],
                        lambda x, z: 0.85 * smooth_step(0, 0.5, noise.rough(x / 190, z / 120, 4)))
        self.everywhere([c * t for c, t in zip(color, (0.85, 0.62, 0.58))],
                        lambda x, z: 0.6 * smooth_step(0.2, 0.55, noise.rough(x / 90 + 60, z / 60, 4)))
        self.everywhere(shade(color, 0.66), lambda x, z: 0.8 * rim(x, z), step=2)

    # ---- The file ----

    def write(self, path):
        n = self.pixels
        write_picture(path, n, (zip(*(channel[row * n:row * n + n] for channel in self.channels)) for row in range(n)))
