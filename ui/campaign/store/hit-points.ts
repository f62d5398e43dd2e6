/** What a game master types about hit points, and what it does to them. */
import type { HitPoints } from "../../../common/campaign/shared-payload.ts";

/** Keeps the digits and both minus signs. */
export function numericText(typed: string): string {
  return typed.replaceAll(/[^0-9\u2212-]/g, "");
}

export function wholeNumberOf(typed: string): number | null {
  const text = typed.trim().replace("\u2212", "-");
  return /^-?\d{1,9}$/.test(text) ? Number(text) + 0 : null;
}

export interface HitPointChange {
  kind: "damage" | "healing" | "total";
  amount: number;
}

/** "-7" is damage, "+4" is healing, "12" is the new total. */
export function parseHitPointChange(typed: string): HitPointChange | null {
  const [, sign, digits] =
    /^([+\u2212\u2013-]?)\s*(\d{1,9}|\d{1,3}(?:,\d{3}){1,2})$/.exec(typed.trim()) ?? [];
  if (digits === undefined) return null;
  const kind = sign === "" ? "total" : sign === "+" ? "healing" : "damage";
  return { kind, amount: Number(digits.replaceAll(",", "")) };
}

/** Damage takes the temporary points first and stops at 0. Healing stops at the maximum. */
export function applyHitPointChange(hp: HitPoints, { kind, amount }: HitPointChange): HitPoints {
  if (kind === "total") return { ...hp, current: amount };
  if (kind === "healing")
    return { ...hp, current: Math.max(hp.current, Math.min(hp.max, hp.current + amount)) };
  const absorbed = Math.min(hp.temp, amount);
  const current = Math.min(hp.current, Math.max(0, hp.current - (amount - absorbed)));
  return { ...hp, temp: hp.temp - absorbed, current };
}

/** The same hit points when the fields are not whole numbers, or change nothing. */
export function withHitPointFields(
  hp: HitPoints | undefined,
  fields: Partial<HitPoints>,
): HitPoints | undefined {
  if (!Object.values(fields).every(Number.isSafeInteger)) return hp;
  if (!hp && fields.max === undefined && fields.current === undefined) return hp;
  const from = hp ?? { current: fields.max ?? 0, max: 0, temp: 0 };
  const max = Math.max(0, fields.max ?? from.max);
  const current = fields.current ?? (fields.max === undefined ? from.current : Math.min(from.current, max));
  const temp = Math.max(0, fields.temp ?? from.temp);
  return hp && hp.max === max && hp.current === current && hp.temp === temp ? hp : { current, max, temp };
}

/** From 0 to 1; null when it is not known. */
export function healthOf(hp: HitPoints | undefined): number | null {
  return hp && hp.max > 0 ? Math.min(1, Math.max(0, hp.current / hp.max)) : null;
}
