/**
 * Takes recorded actions to the community service, one at a time and in the background. A row leaves the outbox only
 * once the service has settled it, so a kill at any moment loses nothing; sending a row again counts nothing twice.
 */
import { randomUUID } from "node:crypto";

import type { AchievementEventType } from "../../common/community/achievement-actions.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import type { AuthenticatedSessionSnapshot } from "../account/access-token.ts";
import {
  type AchievementOutbox,
  type AchievementOutboxEvent,
  communityThingToken,
  eventsForAccount,
} from "./achievement-outbox.ts";
import { type ProductEventOutcome, SETTLING_OUTCOMES } from "./product-events.ts";

/** Delivering takes the disk and the processor for a moment, which the next save of a busy person would wait for. */
const PAUSE_BEFORE_DELIVERY_MS = 1000;
const RETRY_BASE_MS = 30_000;
const RETRY_MAX_MS = 15 * 60_000;
const WRITE_FAILED = "[devadidov] achievement outbox write failed";

export interface DeliveryServices {
  outbox: AchievementOutbox;
  /** Null when nobody is signed in; throws when that cannot be told. */
  readSnapshot: () => Promise<AuthenticatedSessionSnapshot | null>;
  post: (event: AchievementOutboxEvent, accessToken: string) => Promise<ProductEventOutcome>;
  /** The community's figures may have changed. */
  onAchievementStateChanged: () => void;
}

/**
 * Resolves once the action is queued or given up. Never fails, and never waits for the community service. The actions
 * of one save go as a list: they then cost one question to the sign-in service and one write, and land together.
 */
export type RecordAchievement = (
  actions: AchievementEventType | readonly AchievementEventType[],
  localThingId?: string,
) => Promise<void>;

export interface AchievementDelivery {
  recordAchievementCandidate: RecordAchievement;
  /** Starts a pass, or joins the one that runs. Never fails. */
  flushAchievements: () => Promise<void>;
  onAuthTransition: () => void;
}

export function createAchievementDelivery({
  outbox,
  readSnapshot,
  post,
  onAchievementStateChanged,
}: DeliveryServices): AchievementDelivery {
  let inFlight: Promise<void> | undefined;
  let rerunRequested = false;
  let transitionDuringPass = false;
  /** Asking again a little later will not help; only a change of who is signed in can. */
  let waitingForAuthTransition = false;
  let retryDelayMs = RETRY_BASE_MS;
  let retryTimer: NodeJS.Timeout | undefined;
  let pause: NodeJS.Timeout | undefined;

  function flushAchievements(): Promise<void> {
    if (inFlight) rerunRequested = true;
    return (inFlight ??= runPasses());
  }

  /** What is recorded is safe in the outbox. A pass that runs already takes it along. */
  function flushSoon(): void {
    if (inFlight) return void flushAchievements();
    pause ??= setTimeout(() => {
      pause = undefined;
      void flushAchievements();
    }, PAUSE_BEFORE_DELIVERY_MS).unref();
  }

  async function runPasses(): Promise<void> {
    try {
      for (let again = true; again;) {
        rerunRequested = false;
        transitionDuringPass = false;
        const isClean = await flushOnce();
        // What the pass learned was about the sign-in before.
        if (transitionDuringPass) waitingForAuthTransition = false;
        again = transitionDuringPass || (isClean && rerunRequested);
      }
    } catch {
      console.warn("[devadidov] achievement delivery deferred");
      clearTimeout(retryTimer);
      scheduleRetry();
    } finally {
      // In the same turn as the last look at the marks, or a request in between would be lost.
      inFlight = undefined;
    }
  }

  /** Answers whether it ended clean: nothing waits for the timer or for a sign-in. */
  async function flushOnce(): Promise<boolean> {
    const queue = await outbox.load();
    const snapshot = queue.length > 0 ? await readSnapshot() : null;
    const rows = snapshot ? eventsForAccount(queue, snapshot.accountUid) : [];
    if (rows.length === 0) {
      clearTimeout(retryTimer);
      const isParked = queue.length > 0 && !snapshot;
      waitingForAuthTransition ||= isParked;
      return !isParked;
    }

    const { settled, hasCounted, stoppedBy } = await send(rows);
    if (settled.size > 0) {
      await outbox.remove(settled).catch(() => console.warn(WRITE_FAILED));
      retryDelayMs = RETRY_BASE_MS;
    }
    if (hasCounted) onAchievementStateChanged();
    clearTimeout(retryTimer);
    waitingForAuthTransition ||= stoppedBy === "session-invalid" || stoppedBy === "account-not-active";
    if (waitingForAuthTransition) return false;
    if (stoppedBy) scheduleRetry();
    return !stoppedBy;
  }

  async function send(rows: readonly AchievementOutboxEvent[]) {
    const settled = new Set<string>();
    let hasCounted = false;
    for (const row of rows) {
      // Somebody else may have signed in meanwhile, and their token must not carry this row.
      const now = await readSnapshot();
      const outcome =
        now?.accountUid === row.accountUid ? await post(row, now.accessToken) : "account-changed";
      if (!isOneOf(SETTLING_OUTCOMES, outcome)) return { settled, hasCounted, stoppedBy: outcome };
      settled.add(row.eventUid);
      hasCounted ||= outcome === "recorded" || outcome === "already-recorded";
    }
    return { settled, hasCounted, stoppedBy: null };
  }

  function scheduleRetry(): void {
    retryTimer = setTimeout(() => void flushAchievements(), retryDelayMs).unref();
    retryDelayMs = Math.min(2 * retryDelayMs, RETRY_MAX_MS);
  }

  return {
    flushAchievements,

    onAuthTransition() {
      retryDelayMs = RETRY_BASE_MS;
      waitingForAuthTransition = false;
      transitionDuringPass = true;
      void flushAchievements();
    },

    async recordAchievementCandidate(actions, localThingId) {
      const eventTypes = [actions].flat();
      if (eventTypes.length === 0) return;
      try {
        // Nothing is held back for a later sign-in to claim: that would guess at whose work it was.
        const accountUid = (await readSnapshot().catch(() => null))?.accountUid;
        if (!accountUid) return;
        const rows = eventTypes.map((eventType) => ({
          accountUid,
          eventUid: randomUUID(),
          eventType,
          ...(localThingId !== undefined && {
            thingToken: communityThingToken(accountUid, eventType, localThingId),
          }),
        }));
        const wasAdded = await outbox.add(...rows);
        if (!wasAdded) console.warn("[devadidov] achievement outbox full; newest action not queued");
        flushSoon();
      } catch {
        console.warn(WRITE_FAILED);
      }
    },
  };
}
