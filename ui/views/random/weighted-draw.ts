import type { EnumList, EnumListValue } from "../../../common/one-file.ts";
import { enumValueWeight } from "../../store/rules/pick-lists.ts";

export interface Weighted<Item> {
  item: Item;
  /** Its share among all that can come up; above 0. */
  weight: number;
}

/** Answers numbers from 0 up to, but without, 1. */
export type RandomSource = () => number;

/** Draws one item after the other, each as often as its weight says. Without repeats an item can come up once. */
export function weightedDraw<Item>(
  items: readonly Weighted<Item>[],
  count: number,
  { repeats }: { repeats: boolean },
  random: RandomSource = Math.random,
): Item[] {
  const pool = items.filter(({ weight }) => weight > 0);
  const drawn: Item[] = [];
  while (drawn.length < count && pool.length > 0) {
    const place = drawnPlace(pool, random());
    drawn.push(pool[place]!.item);
    if (!repeats) pool.splice(place, 1);
  }
  return drawn;
}

function drawnPlace(pool: readonly Weighted<unknown>[], share: number): number {
  const total = pool.reduce((sum, { weight }) => sum + weight, 0);
  let left = share * total;
  const place = pool.findIndex(({ weight }) => (left -= weight) < 0);
  // Sums of fractions can fall short of their total by a hair.
  return place < 0 ? pool.length - 1 : place;
}

/** What a pick list can give in a roll. */
export function rollValues({ values }: Pick<EnumList, "values">): Weighted<EnumListValue>[] {
  return values.map((value) => ({ item: value, weight: enumValueWeight(value) }));
}

export function hasWeights({ values }: Pick<EnumList, "values">): boolean {
  return values.some((value) => enumValueWeight(value) !== 1);
}
