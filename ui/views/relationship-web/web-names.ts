/** Where the names of a web go: only where they cover neither a dot nor each other. */

export interface Dot {
  x: number;
  y: number;
  radius: number;
}

export interface NameWish {
  dot: Dot;
  width: number;
  height: number;
  /** Pointed at, or chosen: it is written even where there is no room. */
  isWanted: boolean;
}

export interface NameBox {
  left: number;
  top: number;
  width: number;
  height: number;
}

const GAP = 4;

/** For each wish, the most important first, the place of its name; null where it has none. */
export function placeNames(
  wishes: readonly NameWish[],
  dots: readonly Dot[],
  { most, room }: { most: number; room: NameBox },
): (NameBox | null)[] {
  const taken: NameBox[] = [];
  const isInside = ({ left, top, width, height }: NameBox) =>
    left >= room.left &&
    top >= room.top &&
    left + width <= room.left + room.width &&
    top + height <= room.top + room.height;
  const isFree = (box: NameBox) =>
    isInside(box) && !taken.some((other) => overlap(box, other)) && !dots.some((dot) => touches(box, dot));
  return wishes.map((wish) => {
    if (taken.length >= most && !wish.isWanted) return null;
    const places = placesAround(wish);
    const box = places.find(isFree) ?? (wish.isWanted ? (places.find(isInside) ?? places[0]) : undefined);
    if (box) taken.push(box);
    return box ?? null;
  });
}

/** Below the dot, above it, at its right and at its left. */
function placesAround({ dot: { x, y, radius }, width, height }: NameWish): NameBox[] {
  const away = radius + GAP;
  return [
    { left: x - width / 2, top: y + away, width, height },
    { left: x - width / 2, top: y - away - height, width, height },
    { left: x + away, top: y - height / 2, width, height },
    { left: x - away - width, top: y - height / 2, width, height },
  ];
}

function overlap(one: NameBox, other: NameBox): boolean {
  return (
    one.left < other.left + other.width + GAP &&
    other.left < one.left + one.width + GAP &&
    one.top < other.top + other.height &&
    other.top < one.top + one.height
  );
}

function touches({ left, top, width, height }: NameBox, { x, y, radius }: Dot): boolean {
  const across = Math.max(left - x, 0, x - left - width);
  const down = Math.max(top - y, 0, y - top - height);
  return across * across + down * down < radius * radius;
}
