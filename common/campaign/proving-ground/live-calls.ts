/** The routes of a live play-test table, on the campaign service. */
export const PROVING_GROUND_LIVE_PATHS = {
  open: "/proving-ground/live/open",
  join: "/proving-ground/live/join",
  publish: "/proving-ground/live/publish",
  read: "/proving-ground/live/table",
  act: "/proving-ground/live/action",
  pull: "/proving-ground/live/actions",
  leave: "/proving-ground/live/leave",
} as const;

/** `value` is the service's answer, unread. `error` is one word, ours or the service's. */
export type ProvingGroundLiveAnswer =
  | { ok: true; value: Record<string, unknown> }
  | { ok: false; error: string };

export const LONGEST_ACTION = 4000;

export const isCursor = (value: unknown): value is number =>
  typeof value === "number" && Number.isSafeInteger(value) && value >= 0;

export const sameSeatName = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();
