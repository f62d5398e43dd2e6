import { useCallback, useEffect, useRef, useState } from "react";

import { useAccountStore } from "../../account/account-store.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useEachMinute } from "../../services/each-minute.ts";
import { markWorld, useNewestQuestion } from "../../services/newest-question.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { refreshCollaborationStatus, useCollaborationStore } from "../collaboration-store.ts";
import { confirmWorldHistoryForHosting } from "./history-check.ts";
import type { ActionSuccess, MemberAction } from "./member-actions.ts";
import {
  askMembership,
  type MembershipResult,
  type Overview,
  readMembershipOverview,
} from "./membership-answers.ts";
import { CODE_NOT_SHOWN, membershipNotice, refusedNotice, type RoomNotice } from "./membership-notices.ts";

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
  const served = useRef<Overview | null>(null);
  const lastTurn = useRef<Promise<unknown>>(Promise.resolve());
  const markScreen = useNewestQuestion();
  const account = useAccountStore(({ identity, session }) => identity?.userId ?? session.status);

  // One after the other: the core honours the references of the overview that it finished last.
  const inTurn = useCallback(<Answer>(work: () => Promise<Answer>): Promise<Answer> => {
    const turn = lastTurn.current.then(work);
    lastTurn.current = turn;
    return turn;
  }, []);
  const reload = useCallback(
    () =>
      inTurn(async () => {
        const result = await askMembership(() => bridge().membershipOverview(), readMembershipOverview);
        setRead(result);
        // Through an outage the last roster stays, and with it what was typed below it. Its references still hold.
        if (result.outcome !== "unreachable") {
          served.current = result.outcome === "ok" ? result.value : null;
          setOverview(served.current);
        }
        if (result.outcome === "ok") setInvitation((shown) => shown && withStanding(shown, result.value));
        // The roster may have shown the core that this account's role has changed.
        await refreshCollaborationStatus();
      }),
    [inTurn],
  );
  useEffect(() => void reload(), [reload, account]);
  useEachMinute(() => void reload());
  // The status is asked for every minute, so it is the first to know that this account's role is another, or none.
  const role = useCollaborationStore(({ status }) =>
    status?.state === "active" ? status.role : status?.state === "refused" ? null : undefined,
  );
  const isOutdated = overview !== null && role !== undefined && role !== overview.myRole;
  useEffect(() => {
    if (isOutdated) void reload();
  }, [isOutdated, reload]);
  const isCutOff = read?.outcome === "unreachable";
  useEffect(() => {
    if (!isCutOff) return;
    const comeBack = () => void reload();
    window.addEventListener("online", comeBack);
    return () => window.removeEventListener("online", comeBack);
  }, [reload, isCutOff]);

  async function run(action: MemberAction): Promise<boolean> {
    const [isSameWorld, isShown, to] = [markWorld(), markScreen(), location.hash.slice(1)];
    const tell = (ending: RoomNotice) => {
      setNotice(ending);
      if (!isShown()) tellElsewhere(ending, to);
    };
    try {
      if (action.question) {
        const { text, ...options } = action.question;
        if (!(await confirmDialog(text, { ...options, cancelLabel: "Not now" }))) return false;
      }
      setRunning(action);
      setNotice(null);
      const history = action.hosts && (await confirmWorldHistoryForHosting());
      if (history?.outcome === "refused") tell(refusedNotice(history.sentence));
      if (history && history.outcome !== "proceed") return false;
      const result = await inTurn(async () => {
        // The core acts on whichever world is open, and the person said yes to this one.
        if (!isSameWorld()) return null;
        return askMembership(() => action.send(newestRef(action, served.current)), action.read);
      });
      if (!result) return false;
      if (result.outcome !== "ok") tell(membershipNotice(result));
      else {
        const { invitation: made, notice: done } = result.value;
        tell(made && !isShown() ? CODE_NOT_SHOWN : done);
        // Its code is shown only once, so what is done to others must not take it away.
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

/** Each tab has notices of its own, so even the one beside it would not show what became of the action. */
function tellElsewhere({ tone, headline, detail, whatNow = detail }: RoomNotice, to: string): void {
  const kind = tone === "done" ? "product" : "problem";
  useNotificationStore.getState().push({ kind, message: `${headline} ${whatNow}`, to, isResult: true });
}

/** The roster may have been read again while the person thought. Of a row that has changed, the old one is refused. */
function newestRef({ about }: MemberAction, overview: Overview | null): string {
  if (!about) return "";
  const invitations = overview?.invitations.outcome === "ok" ? overview.invitations.rows : [];
  const isAbout = (row: object) => JSON.stringify({ ...row, ref: about.ref }) === JSON.stringify(about);
  const same = [...(overview?.members ?? []), ...invitations].filter(isAbout);
  return same.length === 1 ? same[0]!.ref : about.ref;
}

/** Once it was listed and is no more, somebody has used it, or taken it back elsewhere. */
function withStanding(
  shown: NonNullable<Membership["invitation"]>,
  { invitations }: Overview,
): Membership["invitation"] {
  if (invitations.outcome !== "ok") return shown;
  const isListed = invitations.rows.some(
    ({ inviteeHint, expiresAt }) => inviteeHint === shown.inviteeHint && expiresAt === shown.expiresAt,
  );
  return isListed || shown.isSpent !== undefined ? { ...shown, isSpent: !isListed } : shown;
}
