import type { EntryMode } from "../../store/editing-stores.ts";
import { entryAddress } from "../../store/entry-address.ts";

export interface ShownPage {
  entryId: string;
  mode: EntryMode;
}

export type RevealDirection = "forward" | "back" | "over";

/** `stack` holds the routes through which the person came: a page that is earlier in it is gone back to. */
export function revealDirection(
  before: ShownPage,
  now: ShownPage,
  stack: readonly string[],
): RevealDirection {
  if (before.entryId === now.entryId) return "over";
  const placeOf = ({ entryId }: ShownPage) =>
    stack.findIndex((route) => route.split("?", 1)[0] === entryAddress(entryId));
  const [from, to] = [placeOf(before), placeOf(now)];
  return to >= 0 && (from < 0 || to < from) ? "back" : "forward";
}
