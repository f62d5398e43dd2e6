/** Who is signed in, as the page knows it. It decides what is drawn; the core decides what may be done. */
import { create } from "zustand";

import {
  type AccountBackendStatus,
  type AccountIdentity,
  type AccountSnapshot,
  type SessionRestoreOutcome,
  SIGNED_OUT_SNAPSHOT,
} from "../../common/account/account.ts";
import type { AccountProfile } from "../../common/account/profile.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";

type Progress = "idle" | "loading" | "ready";

interface AccountState {
  status: Progress;
  backend: AccountBackendStatus | null;
  /** With `backend-unavailable` somebody is signed in, and the service cannot be reached to say who. */
  session: SessionRestoreOutcome;
  identity: AccountIdentity | null;
  /** `ready` once the snapshot of this session has been asked for, whatever came of it. */
  snapshotStatus: Progress;
  snapshot: AccountSnapshot;
  profile: AccountProfile | null;
  /** Somebody is signed in, and the service did not answer when it was last asked about them. */
  isAway: boolean;
  /** Restores the stored session. */
  load: () => Promise<void>;
  /** Reads standing, roles and profile again, and notices a session that was ended elsewhere. */
  refreshAccount: () => Promise<void>;
  /** After an operation that signed somebody in or out. */
  setSession: (session: SessionRestoreOutcome) => void;
  setSignedIn: (identity: AccountIdentity) => void;
}

const NOBODY = { identity: null, snapshot: SIGNED_OUT_SNAPSHOT, profile: null, isAway: false } as const;

/** Refreshes overlap, and a slow old answer must not take the place of a newer one. */
const refreshes = { asked: 0, answered: 0 };

export const useAccountStore = create<AccountState>()((set, get) => ({
  status: "idle",
  backend: null,
  session: { status: "signed-out" },
  snapshotStatus: "idle",
  ...NOBODY,

  async load() {
    const before = get().session;
    if (get().status === "idle") set({ status: "loading" });
    try {
      const [backend, session] = await Promise.all([
        bridge().accountStatus(),
        bridge().accountRestoreSession(),
      ]);
      set({ backend });
      // A mail's link may have signed somebody in while we asked.
      if (get().session === before) get().setSession(session);
    } catch (error) {
      console.warn("[devadidov] the account could not be read:", error);
      if (get().session === before) get().setSession(before);
    }
  },

  async refreshAccount() {
    const { session, identity } = get();
    if (!identity) return;
    const turn = ++refreshes.asked;
    const isStale = () => get().session !== session || turn < refreshes.answered;
    try {
      const [snapshot, profile, verified] = await Promise.all([
        bridge().accountSnapshot(),
        bridge().accountProfileGet(),
        bridge().accountGetIdentity(),
      ]);
      // The second can mean an account that is no more, or a proxy on the way.
      const isRefused = !verified.ok && isOneOf(["session-revoked", "invalid-credentials"], verified.code);
      const hasEnded = isRefused && !isStale() && (await hasSessionEnded());
      if (isStale()) return;
      refreshes.answered = turn;
      if (hasEnded) return get().setSession({ status: "revoked" });
      set(
        verified.ok
          ? { identity: verified.value, isAway: false }
          : { isAway: verified.code !== "session-revoked" },
      );
      // What could not be asked just now stays as it was known.
      if (snapshot.userId !== "") set({ snapshot });
      if (profile.kind === "ok") set({ profile: profile.profile });
    } catch (error) {
      console.warn("[devadidov] the account could not be read:", error);
    }
    if (!isStale()) set({ snapshotStatus: "ready" });
  },

  setSession(session) {
    const identity = session.status === "authenticated" ? session.identity : null;
    const isSamePerson = identity !== null && identity.userId === get().identity?.userId;
    if (isSamePerson) set({ session, identity });
    else
      set({ ...NOBODY, status: "ready", session, identity, snapshotStatus: identity ? "loading" : "ready" });
    void get().refreshAccount();
  },

  setSignedIn: (identity) => get().setSession({ status: "authenticated", identity, refreshed: false }),
}));

/** A refused token may only have run out. The renewal decides, and the core removes a session that cannot be renewed. */
async function hasSessionEnded(): Promise<boolean> {
  const renewed = await bridge().accountRefreshSession();
  if (renewed.ok || renewed.code !== "session-revoked") return false;
  return (await bridge().accountRestoreSession()).status !== "authenticated";
}

/** Only whether the way to the console is drawn; its service judges every operation. */
export function mayOfferOwnerConsole(snapshot: AccountSnapshot): boolean {
  return snapshot.platformRoles.includes("platform_owner");
}
