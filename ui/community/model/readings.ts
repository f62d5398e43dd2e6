/** Everything that the Community screen reads, a store each. Nothing is cached: each visit asks again. */
import { useEffect } from "react";
import { create, type StoreApi, type UseBoundStore } from "zustand";

import type { AccountOutcome } from "../../../common/community/outcomes.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { bridge, bridgeIfPresent } from "../../bridge/devadidov.ts";
import { newestQuestion } from "../../services/newest-question.ts";
import { askForAccount, resetWithAccount, UNREACHABLE, useAccountId } from "./session-reset.ts";

export type Availability = "loading" | "ready" | "empty" | "signed-out" | "session-invalid" | "unavailable";

export interface Reading<Value> {
  status: "idle" | "loading" | "ready";
  /** Of the last answer: what is shown stays while it is read again. */
  availability: Availability;
  /** Null unless `ready` or `empty`, or kept through an outage. */
  value: Value | null;
  /**
   * False when the service or the account session says that it is not configured, which lets a
   * screen tell this from an outage.
   */
  isConfigured: boolean;
  /** Does nothing while a read is under way. */
  load: () => Promise<void>;
  /**
   * Asks even while a read is under way; the answer to the earlier one is then dropped.
   */
  reload: () => Promise<void>;
  /**
   * Puts in a value that came by another way, such as the answer to a write.
   */
  show: (value: Value) => void;
}

type ReadingStore<Value> = UseBoundStore<StoreApi<Reading<Value>>>;

/**
 * Makes one store for one request. `name` is the key under which the answer carries its value:
 * with "polls", `answer.polls` is what gets stored.
 */
function createReading<Name extends string, Value>(
  request: () => Promise<AccountOutcome<Record<Name, Value>>>,
  name: Name,
  { outlastsOutage = false } = {},
): ReadingStore<Value> {
  // Each call makes the questions before it outdated. The function it returns tells whether its
  // own question is still the newest.
  const ask = newestQuestion();
  const store = create<Reading<Value>>()((set, get) => ({
    status: "idle",
    availability: "loading",
    value: null,
    isConfigured: true,
    load: async () => (get().status === "loading" ? undefined : get().reload()),
    async reload() {
      const isWanted = ask();
      set({ status: "loading" });
      const answer = await askForAccount(request, UNREACHABLE);
      // An outdated answer must not touch the status either, since that now belongs to the newer
      // read.
      if (!answer || !isWanted()) return;
      if (answer.kind === "ok") return get().show((answer as Record<Name, Value>)[name]);
      const availability = absenceOf(answer.kind);
      // An outage keeps the old value only in a store that asked for it. Being signed out or
      // having an expired session clears it in each of them.
      set({
        status: "ready",
        value: outlastsOutage && availability === "unavailable" ? get().value : null,
        availability,
        isConfigured: answer.kind !== "not-configured" && sessionStatus() !== "not-configured",
      });
    },
    show(value) {
      // Called for its effect alone: a read that began before this value was shown can no longer
      // overwrite it. For an answer to `reload` itself it changes nothing, as that was already
      // checked.
      ask();
      // Only an empty array counts as "empty". A score of 0 is a value like any other and is
      // "ready".
      set({
        status: "ready",
        value,
        availability: Array.isArray(value) && value.length === 0 ? "empty" : "ready",
      });
    },
  }));
  // This also takes the status back to "idle". A "loading" left from the former account would make
  // `load` do nothing for the next one.
  resetWithAccount(() => store.setState(store.getInitialState()));
  return store;
}

const sessionStatus = () => useAccountStore.getState().session.status;

function absenceOf(word: string): Availability {
  // Without accounts nobody can sign in.
  const maySignIn = sessionStatus() !== "not-configured";
  // Only these two words call for signing in and pass through. Any other, such as
  // "account-not-active", becomes "unavailable", and so does "signed-out" where accounts are not
  // configured.
  return (word === "signed-out" && maySignIn) || word === "session-invalid" ? word : "unavailable";
}

export const useCommunityAnnouncementsStore = createReading(
  () => bridge().communityAnnouncements(),
  "announcements",
);
export const usePollsStore = createReading(() => bridge().communityPolls(), "polls");
export const useKnownIssuesStore = createReading(() => bridge().communityKnownIssues(), "issues");
export const useMyFeedbackStore = createReading(() => bridge().communityMyFeedback(), "submissions");
export const useScoreStore = createReading(() => bridge().communityScore(), "totalPoints");
export const useBadgesStore = createReading(() => bridge().communityBadges(), "badges");
export const useChallengesStore = createReading(() => bridge().communityChallenges(), "challenges");
export const useProgressStore = createReading(() => bridge().communityProgress(), "progress");
export const useSupportThreadsStore = createReading(() => bridge().communitySupportThreads(), "threads", {
  outlastsOutage: true,
});

/** Reads when the panel opens, when another account signs in, and when something was earned. */
export function useReading<Value>(useStore: ReadingStore<Value>): Reading<Value> {
  const reading = useStore();
  const { load, reload } = reading;
  const accountId = useAccountId();
  // The account id is a dependency only so that a change of account reads again; the effect does
  // not use it.
  useEffect(() => {
    void load();
    // Uses `reload` and not `load`, because a read already under way may have been answered before
    // the achievement counted. What the bridge returns is handed to React as the clean-up; without
    // a bridge there is nothing to clean up.
    return bridgeIfPresent()?.onCommunityAchievementChanged(() => void reload());
  }, [load, reload, accountId]);
  return reading;
}
