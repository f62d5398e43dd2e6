/** Going live, starting play, keeping the table open and ending it. The state itself always comes from the core's push. */
import { create } from "zustand";

import { isMapping } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { askTable, type HostedOpenReading, readHostedOpen, saysItIsOver } from "./answer-reading.ts";
import { campaignSaved, changeCampaign, heldCampaign } from "../held-campaign.ts";
import { rereadRoster, useTableChairs } from "./chairs/table-chairs.ts";
import { endSessionSentence, keepOpenSentence, SHARING_NOT_CONFIGURED } from "./closing-warnings.ts";
import { followHostedSession } from "./hosted-session-follow.ts";
import { liveSessionOf, refreshLiveState, useTableState } from "./live-state-watch.ts";
import { pullPostbox, usePostbox } from "./postbox.ts";
import { readPlaces } from "./publishing/stage-changes.ts";
import {
  CANNOT_REACH,
  noteAbout,
  OUTAGE_SENTENCE,
  tableCallMessage,
  type TableNote,
  UNREADABLE_SENTENCE,
} from "./table-messages.ts";

type Action = "open" | "start" | "keep" | "end" | "dismiss";

export interface SessionNote extends TableNote {
  needsSignIn?: boolean;
}

interface SessionActions {
  doing: Action | null;
  /** Shown in the campaign that it happened to alone, or "Try again" would open a table for another one. */
  failure: {
    action: Action;
    campaignUid: string | undefined;
    note: SessionNote;
    again: () => Promise<void>;
  } | null;
  keptAtIso: string | null;
  dismissedFor: string | null;
}

export const useSessionActions = create<SessionActions>(() => ({
  doing: null,
  failure: null,
  keptAtIso: null,
  dismissedFor: null,
}));

async function perform(action: Action, work: () => Promise<SessionNote | null>): Promise<void> {
  // Only the same press is ignored: ending must not wait for a keep-open that hangs on a dead line.
  if (useSessionActions.getState().doing === action) return;
  const campaignUid = heldCampaign()?.campaign_uid;
  useSessionActions.setState({ doing: action, failure: null });
  const note = await work();
  await refreshLiveState();
  if (useSessionActions.getState().doing === action) useSessionActions.setState({ doing: null });
  if (note)
    useSessionActions.setState({
      failure: { action, campaignUid, note, again: () => perform(action, work) },
    });
}

const anyValue = (value: unknown) => (isMapping(value) ? value : null);

const NOT_OPENED = "Your table was not opened.";

function openingNote(reading: HostedOpenReading): SessionNote | null {
  switch (reading.outcome) {
    case "ok":
      return null;
    case "refused": {
      const needsSignIn = reading.code === "not-signed-in" || reading.code === "unauthenticated";
      if (needsSignIn) return { tone: "info", headline: NOT_OPENED, detail: reading.reason, needsSignIn };
      return noteAbout(reading, NOT_OPENED, reading.reason.replaceAll("`", ""));
    }
    case "unreachable": {
      const orphan =
        " A table may have been opened all the same; nobody can join it, and it closes by itself.";
      return noteAbout(reading, CANNOT_REACH, `${OUTAGE_SENTENCE}${reading.possiblyOrphaned ? orphan : ""}`);
    }
    case "unreadable-reply":
      return noteAbout(reading, "Tavro could not tell whether your table was opened.", UNREADABLE_SENTENCE);
  }
}

/** Tavro runs one table at a time. */
async function mayLeaveOtherTable(): Promise<boolean> {
  await refreshLiveState();
  if (!useTableState.getState().state.isLiveElsewhere) return true;
  return confirmDialog(
    "Your table in another world is still open. If you go live here, its players sit at a table that nobody runs until it closes by itself. To end it first, open that world and end its session there.",
    { title: "Leave your other table?", okLabel: "Go live here", cancelLabel: "Not now", danger: true },
  );
}

export function goLive(campaignUid: string): Promise<void> {
  return perform("open", async () => {
    if (!useTableState.getState().state.serviceConfigured)
      return { tone: "info", headline: "", detail: SHARING_NOT_CONFIGURED };
    if (!(await mayLeaveOtherTable())) return null;
    return openingNote(
      readHostedOpen(
        await bridge()
          .campaignSessionOpen(campaignUid)
          .catch(() => null),
      ),
    );
  });
}

export function startPlay(): Promise<void> {
  return perform("start", async () =>
    tableCallMessage(await askTable(() => bridge().campaignSessionStart(), anyValue)),
  );
}

export function keepOpen(): Promise<void> {
  return perform("keep", async () => {
    const reading = await askTable(() => bridge().campaignSessionExtend(), anyValue);
    if (reading.outcome !== "ok") return noteAbout(reading, "", keepOpenSentence(reading) ?? "");
    useSessionActions.setState({ keptAtIso: new Date().toISOString() });
    await rereadRoster();
    return null;
  });
}

export function dismissRequest(): Promise<void> {
  return perform("dismiss", async () => {
    const reading = await askTable(() => bridge().campaignSessionDismissKeepOpen(), anyValue);
    if (reading.outcome === "ok") useTableChairs.setState({ keepOpenAsks: [] });
    return tableCallMessage(reading);
  });
}

export async function askToEnd(): Promise<void> {
  const isSure = await confirmDialog(
    "Your players lose the table, and its links stop working. Your campaign, the journal and what they sent you stay on this computer.",
    { title: "End this session?", okLabel: "End session", cancelLabel: "Keep playing", danger: true },
  );
  if (isSure) await endTable();
}

/** Nobody can fetch them once the table is gone. A table that has closed by itself holds none any more. */
async function mayLoseLetters(): Promise<boolean> {
  const hasClosed = [usePostbox.getState().failure, useTableChairs.getState().trouble].some(saysItIsOver);
  // Without a failure the answer was kept back, as when somebody was admitted in the same moment.
  if (hasClosed || liveSessionOf(useTableState.getState(), heldCampaign()?.campaign_uid) === null)
    return true;
  return confirmDialog(
    "Tavro could not fetch what your players sent you last. If the table ends now, those notes are lost.",
    {
      title: "End without the last notes?",
      okLabel: "End without them",
      cancelLabel: "Keep the table open",
      danger: true,
    },
  );
}

export function endTable(): Promise<void> {
  return perform("end", async () => {
    // The postbox closes with the table, and a note may have come in the last seconds.
    if (!(await pullPostbox()) && !(await mayLoseLetters())) return null;
    const keepPlaces = await readPlaces();
    // Written first: whoever quits now must not find the evening still running tomorrow.
    const sessionUid = liveSessionOf(useTableState.getState(), heldCampaign()?.campaign_uid);
    const atIso = new Date().toISOString();
    changeCampaign((campaign) => followHostedSession(keepPlaces(campaign), sessionUid, null, atIso));
    await campaignSaved();
    const reading = await askTable(() => bridge().campaignSessionEnd(), anyValue);
    if (reading.outcome === "ok" || saysItIsOver(reading)) return null;
    if (sessionUid !== null)
      changeCampaign((campaign) => followHostedSession(campaign, sessionUid, sessionUid, atIso));
    // Only the answer may have been lost, and then the table must not be called live.
    if (reading.outcome === "unreachable") await rereadRoster();
    return noteAbout(reading, "", endSessionSentence(reading) ?? "");
  });
}

/** Once the table says that it is over: the end had arrived, and only its answer was lost. */
export async function finishEnding(): Promise<void> {
  const { failure } = useSessionActions.getState();
  if (failure?.action === "end" && failure.campaignUid === heldCampaign()?.campaign_uid)
    await failure.again();
}
