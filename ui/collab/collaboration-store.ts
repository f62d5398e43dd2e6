/*
 * Keeps the last collaboration status the core gave for the open world, and derives from it the
 * view that screens show. A refresh asks the core, turns the answer or the error into a status,
 * and stores it if it is still wanted; a change of world sets it back to null.
 */
import { useMemo } from "react";
import { create } from "zustand";

import { messageOf } from "../../common/unknown-values.ts";
import { useAccountStore } from "../account/account-store.ts";
import { bridge } from "../bridge/devadidov.ts";
import { newestInWorld } from "../services/newest-question.ts";
import { resetWithWorld } from "../store/world-reset.ts";
import {
  type CollaborationView,
  collaborationViewOf,
  readCollaborationStatus,
  type StatusRead,
} from "./collaboration-view.ts";

/** Null until the core has answered for the open world. */
export const useCollaborationStore = create<{ status: StatusRead | null }>(() => ({ status: null }));

const ask = newestInWorld();

resetWithWorld(() => useCollaborationStore.setState({ status: null }));

export async function refreshCollaborationStatus(): Promise<void> {
  // Taken before the request, so that it can tell afterwards whether this answer still counts.
  const isWanted = ask();
  const status = await bridge()
    .collaborationStatus()
    .then(
      readCollaborationStatus,
      (error: unknown) => ({ state: "failure", reason: messageOf(error) }) as const,
    );
  // This check stands before both effects, so an outdated "signed-out" does not trigger an account
  // refresh either.
  if (!isWanted()) return;
  // If the session has ended, the account store finds out, and the screen then asks again.
  if (status.state === "signed-out") void useAccountStore.getState().refreshAccount();
  useCollaborationStore.setState({ status });
}

export function useCollaborationView(): CollaborationView {
  const status = useCollaborationStore((store) => store.status);
  // The view is a new object each time it is built; the memo keeps the same one for as long as the
  // status is the same.
  return useMemo(() => collaborationViewOf(status), [status]);
}
