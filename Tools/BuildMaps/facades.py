"""Paints the walls of buildings: pictures of four bays side by side, with a row for each kind of storey.

A bay is four metres wide. The rows are, from above: under the roof, two ordinary storeys, and the ground floor. All of
them wrap round sideways.
"""

import random

from painting import Noise, shade, smooth_step, write_picture

SIZE, BAY, ROW = 512, 128, 128  # pixels

GLASS = (0.018, 0.026, 0.036)
SKY = (0.11, 0.16, 0.21)
CURTAIN = (0.3, 0.25, 0.18)
LAMPLIGHT = (0.62, 0.4, 0.16)
SOOT = (0.02, 0.018, 0.016)

# The bay and row of a window in each picture that is always lit: walls with a light before them show it there.
LIT_WINDOWS = {"Brick": (0, 2), "Plaster": (0, 1), "Steel": (0, 2), "Concrete": (1, 2), "Timber": (1, 2)}


class Facade:
    def __init__(self, name, color):
        self.chance, self.noise = random.Random(name), Noise(name)
        self.lit_window = LIT_WINDOWS.get(name)
        self.rows = [[tuple(color)] * SIZE for _ in range(SIZE)]
        self.lights = [[(0, 0, 0)] * SIZE for _ in range(SIZE)]

    # ---- Brushes, in pixels from the upper left corner ----

    def each(self, x, y, width, height, change):
        """Gives every pixel of a rectangle the colour that change(colour, across, down) returns."""
        for row in range(max(0, int(y)), min(SIZE, int(y + height))):
            line = self.rows[row]
            for column in range(int(x), int(x + width)):
                line[column % SIZE] = change(line[column % SIZE], column - x, row - y)

    def fill(self, x, y, width, height, color, strength=1.0):
        self.each(x, y, width, height, lambda old, *_: tuple(a + (b - a) * strength for a, b in zip(old, color)))

    def darken(self, x, y, width, height, factor):
        self.each(x, y, width, height, lambda old, *_: tuple(c * factor for c in old))

    def streak(self, x, y, width, height, color, strength):
        """What has run down from somewhere: it fades on its way."""
        self.each(x, y, width, height, lambda old, _, down: tuple(
            a + (b - a) * strength * (1 - down / height) for a, b in zip(old, color)))

    # ---- What walls are made of ----

    def bricks(self, mortar, spread=0.16):
        """Courses two pixels high: close by they are bricks, from afar a lively surface."""
        for course in range(0, SIZE, 4):
            for k in range(0, SIZE, 8):
                tone, x = 1 + self.chance.uniform(-spread, spread), k + (course // 4 % 2) * 4
                self.darken(x, course, 7, 3, tone)
                self.fill(x + 7, course, 1, 3, mortar, 0.45)
            self.fill(0, course + 3, SIZE, 1, mortar, 0.45)

    def weather(self, color=SOOT, most=0.45):
        """Dirt that the rain has drawn into long streaks; more of it at the foot."""
        def cover(x, y):
            # The pattern must close at the picture's sides.
            way = x / SIZE
            streaks = self.noise(x * 0.09, y * 0.008) * (1 - way) + self.noise((x - SIZE) * 0.09, y * 0.008) * way
            spots = self.noise(x * 0.035, y * 0.03) * (1 - way) + self.noise((x - SIZE) * 0.035, y * 0.03) * way
            return most * smooth_step(-0.15, 0.75, 0.6 * streaks + 0.6 * spots)

        self.each(0, 0, SIZE, SIZE, lambda old, x, y: tuple(a + (b - a) * cover(x, y) for a, b in zip(old, color)))

    def window(self, x, y, width, height, frame, panes=(2, 3), sill=None, arch=0):
        """A window in its reveal: what stands behind the glass differs from one to the next."""
        self.fill(x - 3, y - 3, width + 6, height + 5, frame)
        self.fill(x - 3, y - 3, width + 6, 2, shade(frame, 0.45))
        behind = self.chance.random()
        is_lit = behind < 0.14 or (x // BAY, y // ROW) == self.lit_window
        low = shade(LAMPLIGHT, 0.35) if is_lit else CURTAIN if behind < 0.3 else GLASS
        high = shade(LAMPLIGHT, 0.3) if is_lit else CURTAIN if behind < 0.24 else SKY
        bright = self.chance.uniform(0.5, 1.1)
        self.each(x, y, width, height, lambda old, across, down: tuple(
            (a + (b - a) * max(0, 1 - 1.6 * down / height)) * bright for a, b in zip(low, high)))
        columns, rows = panes
        for k in range(columns):
            for j in range(rows):
                left, top = x + k * width // columns, y + j * height // rows
                if self.chance.random() < 0.06:  # broken, or boarded up
                    self.fill(left, top, width // columns, height // rows,
                              self.chance.choice((SOOT, (0.15, 0.105, 0.065))))
                elif is_lit:
                    for row in range(top + 2, top + height // rows):
                        self.lights[row][left + 2:left + width // columns] = [LAMPLIGHT] * (width // columns - 2)
                self.fill(left, top, 2 if k else 0, height // rows, shade(frame, 0.8))
                self.fill(left, top, width // columns, 2 if j else 0, shade(frame, 0.8))
        self.darken(x, y, width, 5, 0.35)  # the shade of the lintel
        if sill:
            self.fill(x - 6, y + height + 1, width + 12, 4, sill)
            self.darken(x - 6, y + height + 5, width + 12, 3, 0.5)
            for side in (x - 5, x + width + 1):
                self.streak(side, y + height + 5, self.chance.randint(2, 5), self.chance.randint(14, 40), SOOT, 0.5)
        for k in range(arch):
            inset = round((1 - (1 - ((k + 0.5) / arch) ** 2) ** 0.5) * width / 2)
            row = y + arch - 1 - k
            for left in (x - 3, x + width + 3 - inset):
                self.each(left, row - 3, inset, 1, lambda old, across, _, row=row, left=left:
                          self.rows[row - 4 if row > 4 else 0][int(x - 8) % SIZE])

    def door(self, x, y, width, color, ribs=0):
        """It stands on the ground floor's lower edge."""
        height = SIZE - y
        self.fill(x - 4, y - 4, width + 8, height + 4, shade(color, 0.4))
        self.fill(x, y, width, height, color)
        for k in range(ribs):
            self.darken(x, y + k * height // ribs, width, 2, 0.55)
        self.darken(x, y, width, 6, 0.4)
        self.fill(x + width // 2, y, 1, height, shade(color, 0.4))

    def write(self, folder, name):
        write_picture(folder / f"{name}.png", SIZE, self.rows)
        write_picture(folder / f"{name}Lights.png", SIZE // 2, (row[::2] for row in self.lights[::2]))


def brick():
    """A works of the founders' time: piers, tall windows of many panes, soot."""
    wall = Facade("Brick", (0.23, 0.105, 0.068))
    stone, frame = (0.3, 0.27, 0.22), (0.055, 0.075, 0.07)
    wall.bricks((0.2, 0.17, 0.14))
    wall.weather(most=0.55)
    for bay in range(4):
        x = bay * BAY
        wall.darken(x, 0, 14, SIZE, 1.16)
        wall.darken(x + 14, 0, 3, SIZE, 0.5)
        for row, (top, height) in enumerate(((40, 70), (22, 88), (22, 88))):
            wall.window(x + 34, row * ROW + top, 76, height, frame, (4, 4), stone)
            wall.fill(x + 30, row * ROW + top - 10, 84, 7, shade(stone, 0.75))
        if bay == 1:
            wall.door(x + 28, 3 * ROW + 30, 86, (0.07, 0.12, 0.105), 3)
        else:
            wall.window(x + 34, 3 * ROW + 26, 76, 62, frame, (4, 3), stone)
    for k in range(0, SIZE, 16):  # a toothed course under the roof
        wall.darken(k, 6, 8, 8, 0.5)
    for row in range(3):
        wall.fill(0, (row + 1) * ROW - 7, SIZE, 5, shade(stone, 0.7))
        wall.darken(0, (row + 1) * ROW - 2, SIZE, 3, 0.5)
    return wall


def plaster():
    """A harbour town's house: lime wash that has come off in places, and shutters."""
    wall = Facade("Plaster", (0.56, 0.44, 0.29))
    wall.weather((0.28, 0.21, 0.13), 0.5)
    for _ in range(11):  # the bricks behind it
        x, y = wall.chance.randint(0, SIZE), wall.chance.randint(0, SIZE - 40)
        wide, high = wall.chance.randint(14, 52), wall.chance.randint(10, 34)
        wall.each(x, y, wide, high, lambda old, a, d: (0.25, 0.125, 0.085) if (
            (2 * a / wide - 1) ** 2 + (2 * d / high - 1) ** 2 + 0.5 * wall.noise(a * 0.21, d * 0.3) < 0.7 and d % 4 != 3)
            else old)
    frame, shutter = (0.5, 0.47, 0.4), ((0.05, 0.14, 0.15), (0.045, 0.12, 0.09))
    for bay in range(4):
        x = bay * BAY
        for row in range(3):
            top = row * ROW + (36 if row == 0 else 30)
            wall.window(x + 42, top, 44, 66, frame, (2, 3), (0.42, 0.39, 0.33))
            color = shutter[row % 2]
            for side in (x + 17, x + 90) if wall.chance.random() < 0.8 else (x + 90,):
                wall.fill(side, top - 2, 21, 70, color)
                for k in range(0, 70, 5):
                    wall.darken(side + 2, top - 2 + k, 17, 2, 0.6)
                wall.darken(side, top + 68, 21, 3, 0.6)
        if bay % 2:
            wall.door(x + 40, 3 * ROW + 40, 48, (0.16, 0.07, 0.04), 1)
        else:
            wall.window(x + 26, 3 * ROW + 36, 76, 56, (0.07, 0.13, 0.13), (3, 1), (0.42, 0.39, 0.33))
    for row in range(3):
        wall.fill(0, (row + 1) * ROW - 8, SIZE, 6, (0.62, 0.55, 0.43))
        wall.darken(0, (row + 1) * ROW - 2, SIZE, 3, 0.6)
    wall.darken(0, SIZE - 22, SIZE, 22, 0.55)
    return wall


def steel():
    """A shed of ribbed sheets: some were replaced, all of them rust, and a band of glass lets in light."""
    wall = Facade("Steel", (0.27, 0.31, 0.32))
    for x in range(0, SIZE, 32):
        for row in range(0, SIZE, 64):
            tone = wall.chance.choice((0.8, 0.92, 1, 1, 1.12))
            wall.darken(x, row, 32, 64, tone)
            if wall.chance.random() < 0.07:
                wall.fill(x, row, 32, 64, wall.chance.choice(((0.06, 0.14, 0.2), (0.3, 0.27, 0.2), (0.26, 0.1, 0.05))), 0.7)
            wall.darken(x, row + 62, 32, 2, 0.6)
    for x in range(0, SIZE, 8):
        wall.darken(x, 0, 3, SIZE, 0.74)
        wall.darken(x + 4, 0, 2, SIZE, 1.14)
    wall.weather((0.17, 0.07, 0.035), 0.75)
    for bay in range(4):
        x = bay * BAY
        for row in (0, 1, 2):
            if row != 1:
                wall.window(x + 6, row * ROW + 30, 116, 42, (0.1, 0.11, 0.11), (6, 2), (0.16, 0.17, 0.17))
            for _ in range(5):
                wall.streak(x + wall.chance.randint(0, 120), row * ROW + 80, wall.chance.randint(2, 5),
                            wall.chance.randint(30, 90), (0.15, 0.055, 0.025), 0.7)
        if bay == 2:
            wall.door(x + 16, 3 * ROW + 26, 96, (0.3, 0.2, 0.05), 9)
        else:
            wall.window(x + 30, 3 * ROW + 30, 66, 34, (0.1, 0.11, 0.11), (4, 1), (0.16, 0.17, 0.17))
    wall.fill(0, SIZE - 14, SIZE, 14, (0.16, 0.155, 0.14))
    return wall


def concrete():
    """Cast slabs with deep windows: what the Authority builds."""
    wall = Facade("Concrete", (0.33, 0.315, 0.28))
    for x in range(0, SIZE, 64):
        for row in range(0, SIZE, 64):
            wall.darken(x, row, 64, 64, wall.chance.uniform(0.88, 1.1))
            wall.darken(x, row, 2, 64, 0.5)
            wall.darken(x, row, 64, 2, 0.5)
            for corner in ((10, 10), (52, 10), (10, 52), (52, 52)):
                wall.darken(x + corner[0], row + corner[1], 2, 2, 0.5)
    wall.weather((0.09, 0.08, 0.065), 0.65)
    for bay in range(4):
        x = bay * BAY
        for row in range(3):
            top = row * ROW + 36
            wall.darken(x + 14, top - 8, 100, 62, 0.5)
            wall.window(x + 22, top, 84, 46, (0.07, 0.08, 0.08), (3, 1), (0.4, 0.38, 0.34))
            if wall.chance.random() < 0.3:  # a cooler that somebody has hung out
                wall.fill(x + 76, top + 30, 26, 20, (0.45, 0.44, 0.4))
                wall.darken(x + 80, top + 34, 18, 12, 0.45)
        if bay == 1:
            wall.door(x + 20, 3 * ROW + 34, 88, (0.09, 0.13, 0.15), 5)
        else:
            wall.window(x + 30, 3 * ROW + 40, 68, 24, (0.07, 0.08, 0.08), (4, 1), (0.4, 0.38, 0.34))
    return wall


def timber():
    """Tarred boards, and loading hatches under their hoods."""
    wall = Facade("Timber", (0.15, 0.1, 0.065))
    for x in range(0, SIZE, 8):
        for row in range(0, SIZE, ROW):
            wall.darken(x, row, 8, ROW, wall.chance.uniform(0.65, 1.35))
        wall.darken(x, 0, 1, SIZE, 0.35)
    wall.weather((0.2, 0.17, 0.13), 0.5)
    for bay in range(4):
        x = bay * BAY
        for row in range(3):
            if (bay + row) % 2:
                wall.window(x + 44, row * ROW + 40, 40, 44, (0.36, 0.33, 0.27), (2, 2), (0.36, 0.33, 0.27))
            for post in (x, x + 4):
                wall.darken(post, row * ROW, 4, ROW, 1.3)
        if bay % 2:
            wall.door(x + 18, 3 * ROW + 28, 92, (0.24, 0.06, 0.04), 4)
    for row in range(4):
        wall.fill(0, row * ROW, SIZE, 6, (0.1, 0.07, 0.045))
    return wall


def seawall():
    """Great blocks with weed and barnacles up to where the water stood; a gallery with lamps under the top."""
    wall = Facade("Seawall", (0.3, 0.285, 0.25))
    for course in range(0, SIZE, 16):
        start = course // 16 % 2 * 16
        for x in range(0, SIZE, 32):
            wall.darken(x + start, course, 32, 16, wall.chance.uniform(0.76, 1.16))
            wall.darken(x + start, course, 1, 16, 0.5)
        wall.darken(0, course, SIZE, 1, 0.5)
    wall.weather((0.085, 0.075, 0.055), 0.75)
    for k in range(16):  # drains
        x, y = k * 32 + 12, ROW + 60 + k % 3 * 48
        wall.fill(x, y, 7, 6, SOOT)
        wall.streak(x - 1, y + 6, 9, wall.chance.randint(50, 130), (0.2, 0.085, 0.04), 0.65)
        wall.streak(x + 1, y + 6, 5, wall.chance.randint(30, 90), SOOT, 0.5)
    line = SIZE - 116  # ten metres up
    wall.each(0, line, SIZE, SIZE - line, lambda old, x, y: tuple(
        a + (b - a) * min(0.85, 0.3 + y / 110 + 0.5 * wall.noise(x * 0.08 * (1 - x / SIZE), y * 0.02))
        for a, b in zip(old, (0.055, 0.075, 0.045))))
    wall.fill(0, line - 9, SIZE, 9, (0.5, 0.52, 0.52), 0.8)
    for k in range(8):
        x = k * 64 + 12
        wall.fill(x, 38, 40, 56, SOOT)
        if k % 4 != 2:
            wall.each(x + 2, 42, 36, 50, lambda old, a, d: shade(LAMPLIGHT, 0.25 + 0.75 * max(0, 1 - d / 50)))
            for row in range(42, 78):
                wall.lights[row][x + 2:x + 38] = [tuple(shade(LAMPLIGHT, 1 - (row - 42) / 38))] * 36
        wall.fill(x + 18, 38, 4, 56, shade(SOOT, 2))
        wall.fill(x - 3, 94, 46, 4, (0.38, 0.36, 0.31))
    return wall


def ship():
    """The white upper works of a freighter: the bridge's windows, cabins, portholes, and doors on the lowest deck."""
    wall = Facade("Ship", (0.52, 0.5, 0.44))
    for x in range(0, SIZE, 64):
        wall.darken(x, 0, 1, SIZE, 0.7)
    wall.weather((0.22, 0.1, 0.05), 0.6)
    frame = (0.25, 0.24, 0.21)
    for bay in range(4):
        x = bay * BAY
        wall.window(x + 8, 26, 112, 48, frame, (4, 1))
        for side in (20, 78):
            wall.window(x + side, ROW + 40, 30, 34, frame, (1, 1), frame)
        for low in (2, 3):
            for side in (24, 84) if low == 2 or bay % 2 else (84,):
                wall.each(x + side - 4, low * ROW + 36, 28, 28, lambda old, a, d: (
                    GLASS if (a - 13.5) ** 2 + (d - 13.5) ** 2 < 90 else frame
                    if (a - 13.5) ** 2 + (d - 13.5) ** 2 < 180 else old))
                wall.streak(x + side + 6, low * ROW + 64, 7, wall.chance.randint(20, 60), (0.2, 0.08, 0.04), 0.7)
        if bay % 2 == 0:
            wall.door(x + 14, 3 * ROW + 34, 40, (0.3, 0.29, 0.25), 1)
    for row in range(4):
        wall.streak(0, row * ROW, SIZE, 14, SOOT, 0.5)
    return wall


STYLES = {"Seawall": seawall, "Ship": ship, "Brick": brick, "Plaster": plaster, "Steel": steel, "Concrete": concrete,
          "Timber": timber}


def write_facades(folder):
    folder.mkdir(parents=True, exist_ok=True)
    for name, paint in STYLES.items():
        paint().write(folder, name)
