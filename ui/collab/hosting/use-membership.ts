import { useCallback, useEffect, useRef, useState } from "react";

import { useAccountStore } from "../../account/account-store.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useWorldStore } from "../../store/world-store.ts";
import { refreshCollaborationStatus } from "../collaboration-store.ts";
import { confirmWorldHistoryForHosting } from "./history-check.ts";
import type { ActionSuccess, MemberAction } from "./member-actions.ts";
import {
  askMembership,
  type MembershipResult,
  type Overview,
  readMembershipOverview,
} from "./membership-answers.ts";
import { membershipNotice, refusedNotice, type RoomNotice } from "./membership-notices.ts";

export interface Membership {
  /** The last answer; null until there is one. */
  readonly read: MembershipResult<Overview> | null;
  /** Every reference on the screen comes from this one. */
  readonly overview: Overview | null;
  /** What became of the last action. */
  readonly notice: RoomNotice | null;
  readonly invitation: ActionSuccess["invitation"] | null;
  readonly running: MemberAction | null;
  readonly reload: () => Promise<void>;
  /** True when it went through. */
  readonly run: (action: MemberAction) => Promise<boolean>;
}

/** The roster of the open world, and one action on it at a time. */
export function useMembership(): Membership {
  const [read, setRead] = useState<Membership["read"]>(null);
  const [overview, setOverview] = useState<Overview | null>(null);
  const [notice, setNotice] = useState<RoomNotice | null>(null);
  const [invitation, setInvitation] = useState<Membership["invitation"]>(null);
  const [running, setRunning] = useState<MemberAction | null>(null);
  const lastRead = useRef<Promise<void>>(Promise.resolve());
  const account = useAccountStore(({ identity, session }) => identity?.userId ?? session.status);

  // One after the other: the core honours the references of the overview that it finished last.
  const reload = useCallback(() => {
    lastRead.current = lastRead.current.then(async () => {
      const result = await askMembership(() => bridge().membershipOverview(), readMembershipOverview);
      setRead(result);
      // Through an outage the last roster stays, and with it what was typed below it. Its references still hold.
      if (result.outcome !== "unreachable") setOverview(result.outcome === "ok" ? result.value : null);
      // The roster may have shown the core that this account's role has changed.
      await refreshCollaborationStatus();
    });
    return lastRead.current;
  }, []);
  useEffect(() => void reload(), [reload, account]);
  const isCutOff = read?.outcome === "unreachable";
  useEffect(() => {
    if (!isCutOff) return;
    const comeBack = () => void reload();
    window.addEventListener("online", comeBack);
    return () => window.removeEventListener("online", comeBack);
  }, [reload, isCutOff]);

  async function run(action: MemberAction): Promise<boolean> {
    const { path } = useWorldStore.getState();
    if (action.question) {
      const { text, ...options } = action.question;
      if (!(await confirmDialog(text, { ...options, cancelLabel: "Not now" }))) return false;
    }
    setRunning(action);
    setNotice(null);
    try {
      const history = action.hosts && (await confirmWorldHistoryForHosting());
      if (history?.outcome === "refused") setNotice(refusedNotice(history.sentence));
      if (history && history.outcome !== "proceed") return false;
      // The core acts on whichever world is open, and the person said yes to this one.
      if (useWorldStore.getState().path !== path) return false;
      const result = await askMembership(action.send, action.read);
      setNotice(result.outcome === "ok" ? result.value.notice : membershipNotice(result));
      if (result.outcome === "ok") {
        const { invitation: made } = result.value;
        // Its code is shown only once, so a changed role must not take it away.
        setInvitation((shown) => made ?? (action.endsInvitations ? null : shown));
      }
      // After a failure too: a lost answer does not mean that nothing happened.
      await reload();
      return result.outcome === "ok";
    } finally {
      setRunning(null);
    }
  }

  return {
    read,
    overview,
    notice,
    invitation,
    running,
    reload,
    run,
  };
}
