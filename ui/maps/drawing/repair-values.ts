/** Single values of a drawing that anyone may have written. */
import { isFiniteNumber, isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { clamp, type Point } from "./drawing.ts";

export type Raw = Record<string, unknown>;

export const numberOr = (value: unknown, other: number, least = -Infinity): number =>
  Math.max(least, isFiniteNumber(value) ? value : other);
export const opacityOr = (value: unknown, other: number): number => clamp(numberOr(value, other), 0, 1);
export const wordsOr = (value: unknown, other: string): string =>
  typeof value === "string" && value.trim() ? value : other;
export const recordOrEmpty = (value: unknown): Raw => (isMapping(value) ? value : {});

export function oneOf<Word extends string>(value: unknown, words: readonly [Word, ...Word[]]): Word {
  return words.find((word) => word === value) ?? words[0];
}

export function pointsIn(value: unknown): Point[] {
  return listOrNone(value).flatMap((point): Point[] => {
    const [x, y] = isMapping(point) ? [point["x"], point["y"]] : listOrNone(point);
    return isFiniteNumber(x) && isFiniteNumber(y) ? [[x, y]] : [];
  });
}

/** For a warning. A record is not spelled out: it may be of any depth. */
export function quoted(value: unknown): string {
  return `"${typeof value === "object" && value !== null ? "…" : String(value as string)}"`;
}
