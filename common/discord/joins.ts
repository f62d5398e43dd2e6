/**
 * What may follow when somebody presses Join in Discord. Anybody can send such a join, so it leads at most to the screen
 * that a real invitation opens. It admits nobody, accepts nothing and puts nobody into a call.
 */
import { isMapping, isOneOf } from "../unknown-values.ts";
import { isUuid } from "./ids.ts";
import { type DiscordVoiceProduct, VOICE_PRODUCTS } from "./voice.ts";

export interface JoinIntent {
  readonly product: DiscordVoiceProduct;
  readonly targetUid: string;
  readonly receivedAt: number;
}

/**
 * Used twice: for the oldest join that passes the screening, and for how long the replay guard
 * remembers a target.
 */
const JOIN_INTENT_MAX_AGE_MS = 300_000;
const JOIN_INTENT_MAX_FUTURE_SKEW_MS = 5000;
export const CAMPAIGN_JOIN_DESTINATION = "/play/scene";
const VODEZIZ_EVIZ_JOIN_DESTINATION = "/vodeziz-eviz";

type ScreenRefusal = "malformed" | "wrong-product" | "from-the-future" | "stale";

export type JoinRefusal =
  | ScreenRefusal
  | "replayed"
  | "own-session"
  | "removed-from-session"
  | "no-invitation";

export type JoinDecision =
  | { readonly kind: "navigate"; readonly product: DiscordVoiceProduct; readonly route: string }
  | { readonly kind: "ignore"; readonly reason: JoinRefusal };

export function screenJoinIntent(
  raw: unknown,
  product: DiscordVoiceProduct,
  nowMs: number,
): { ok: true; intent: JoinIntent } | { ok: false; reason: ScreenRefusal } {
  // Whatever is no mapping becomes an empty object, so null ends as `malformed` below instead of
  // throwing here.
  const { product: named, targetUid, receivedAt } = isMapping(raw) ? raw : ({} as Record<string, unknown>);
  const hasTime = typeof receivedAt === "number" && Number.isFinite(receivedAt);
  if (!isOneOf(VOICE_PRODUCTS, named) || !isUuid(targetUid) || !hasTime)
    return { ok: false, reason: "malformed" };
  if (named !== product) return { ok: false, reason: "wrong-product" };
  // Both limits are inclusive. With `nowMs` at 1,000,000, times from 700,000 to 1,005,000 pass;
  // 1,005,001 is `from-the-future` and 699,999 is `stale`.
  if (receivedAt - nowMs > JOIN_INTENT_MAX_FUTURE_SKEW_MS) return { ok: false, reason: "from-the-future" };
  if (nowMs - receivedAt > JOIN_INTENT_MAX_AGE_MS) return { ok: false, reason: "stale" };
  // `isUuid` takes either case, so the uid is lowered here for the exact comparisons that follow.
  return { ok: true, intent: { product, targetUid: targetUid.toLowerCase(), receivedAt } };
}

export interface JoinReplayGuard {
  /** False for a target that was admitted in the last five minutes. */
  admitOnce(intent: JoinIntent, nowMs: number): boolean;
}

/**
 * The memory lives in this closure, so decisions must share one guard for a repeat to be noticed.
 */
export function createJoinReplayGuard(maxEntries = 64): JoinReplayGuard {
  const admittedAt = new Map<string, number>();
  return {
    admitOnce({ product, targetUid }, nowMs) {
      // Either way: the clock may have been set back.
      for (const [key, at] of admittedAt)
        if (Math.abs(nowMs - at) > JOIN_INTENT_MAX_AGE_MS) admittedAt.delete(key);
      const key = `${product}:${targetUid.toLowerCase()}`;
      // A refused repeat does not renew the stored time: the five minutes run from the admission.
      if (admittedAt.has(key)) return false;
      // A Map yields its keys in the order of insertion, and a key is set only while absent, so
      // the first is the earliest admitted. With the default of 64, the 65th target pushes out the
      // first.
      const [earliest] = admittedAt.keys();
      if (earliest !== undefined && admittedAt.size >= maxEntries) admittedAt.delete(earliest);
      admittedAt.set(key, nowMs);
      return true;
    },
  };
}

export interface CampaignJoinFacts {
  hostedSessionUid(): string | null;
  wasRemovedFrom(targetUid: string): boolean;
}

export interface VodezizEvizJoinFacts {
  hasPendingInvitation(): boolean;
}

const ignore = (reason: JoinRefusal): JoinDecision => ({ kind: "ignore", reason });

export function decideCampaignJoin(
  raw: unknown,
  facts: CampaignJoinFacts,
  guard: JoinReplayGuard,
  nowMs: number,
): JoinDecision {
  const screened = screenJoinIntent(raw, "campaign", nowMs);
  if (!screened.ok) return ignore(screened.reason);
  // Asked only after the screening, so a malformed or stale join takes no place in the guard. The
  // target is recorded even if a check below refuses it: a second press soon after `own-session`
  // is answered with `replayed`.
  if (!guard.admitOnce(screened.intent, nowMs)) return ignore("replayed");
  const { targetUid } = screened.intent;
  // The screened uid is already in lower case, so only the hosted one is lowered. Without a hosted
  // session the left side is undefined and never matches.
  if (facts.hostedSessionUid()?.toLowerCase() === targetUid) return ignore("own-session");
  if (facts.wasRemovedFrom(targetUid)) return ignore("removed-from-session");
  // The uid holds only hexadecimal digits and hyphens by now, so it needs no encoding in the
  // query.
  return {
    kind: "navigate",
    product: "campaign",
    route: `${CAMPAIGN_JOIN_DESTINATION}?session=${targetUid}`,
  };
}

export function decideVodezizEvizJoin(
  raw: unknown,
  facts: VodezizEvizJoinFacts,
  guard: JoinReplayGuard,
  nowMs: number,
): JoinDecision {
  const screened = screenJoinIntent(raw, "vodeziz-eviz", nowMs);
  if (!screened.ok) return ignore(screened.reason);
  if (!guard.admitOnce(screened.intent, nowMs)) return ignore("replayed");
  if (!facts.hasPendingInvitation()) return ignore("no-invitation");
  // The route is fixed: the target named by the join serves the screening and the guard only.
  return { kind: "navigate", product: "vodeziz-eviz", route: VODEZIZ_EVIZ_JOIN_DESTINATION };
}
