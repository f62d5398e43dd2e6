/*
 * Saves the badges a person shows and their profile. Both go through `askForAccount`, and a
 * success is written straight into the badges store or the account store, so the screens change
 * without another read. The showcase keeps its progress here and is reset with the account, while
 * `saveProfile` keeps no state and hands its refusal to the caller.
 */
import { create } from "zustand";

import { useAccountStore } from "../../account/account-store.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useBadgesStore } from "./readings.ts";
import { askForAccount, REFUSED_UNREACHABLE, resetWithAccount } from "./session-reset.ts";

interface ProfileState {
  showcaseFlash: { kind: "idle" | "saving" | "saved" } | { kind: "refused"; refusal: string };
  /** A second save while one runs is dropped. */
  saveShowcase: (badgeUids: readonly string[]) => Promise<void>;
}

export const useCommunityProfileStore = create<ProfileState>()((set, get) => ({
  showcaseFlash: { kind: "idle" },
  async saveShowcase(badgeUids) {
    if (get().showcaseFlash.kind === "saving") return;
    set({ showcaseFlash: { kind: "saving" } });
    const answer = await askForAccount(
      () => bridge().communitySetBadgeShowcase(badgeUids),
      REFUSED_UNREACHABLE,
    );
    // `show` also outdates a read of the badges that is still under way, so an older list cannot
    // replace the saved one.
    if (answer?.kind === "ok") useBadgesStore.getState().show(answer.badges);
    if (answer) set({ showcaseFlash: answer.kind === "ok" ? { kind: "saved" } : answer });
  },
}));

resetWithAccount(() => useCommunityProfileStore.setState({ showcaseFlash: { kind: "idle" } }));

/** Answers the refusal, or null. */
export async function saveProfile(displayName: string, handle: string): Promise<string | null> {
  // A field that is empty or holds only spaces is sent as null, not as an empty string.
  const answer = await askForAccount(
    () => bridge().accountProfileUpdate(displayName.trim() || null, handle.trim() || null),
    REFUSED_UNREACHABLE,
  );
  if (answer?.kind === "ok") useAccountStore.setState({ profile: answer.profile });
  return answer?.kind === "refused" ? answer.refusal : null;
}
