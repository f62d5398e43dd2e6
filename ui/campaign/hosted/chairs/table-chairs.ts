/** The list of chairs while a campaign is open. It is the screen's, and is never saved. */
import { create } from "zustand";

import type {
  KeepOpenAsk,
  SeatRole,
  SessionParticipant,
} from "../../../../common/campaign/hosted/wire-types.ts";
import { createKeyedQueue } from "../../../../common/keyed-queue.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { heldCampaign } from "../../held-campaign.ts";
import {
  askTable,
  type CampaignCallReading,
  confirming,
  type FailedReading,
  readParticipantState,
} from "../answer-reading.ts";
import { wasNeverSent } from "../table-messages.ts";
import {
  applyAdmitAnswer,
  applyRemoveAnswer,
  readBackRoster,
  type ChairList,
  crossOff,
  nameForChair,
  NO_CHAIRS,
  rebased,
  type Seat,
} from "./chair-list.ts";

interface TableChairs {
  campaignUid: string | null;
  sessionUid: string | null;
  list: ChairList;
  /** The accounts about which the table is being asked. */
  inFlight: readonly string[];
  roster: readonly SessionParticipant[];
  keepOpenAsks: readonly KeepOpenAsk[];
  /** Why the last reading of the table failed. */
  trouble: FailedReading | null;
  /** It has been asked for a while. A line that only hangs counts as broken much later. */
  isSilent: boolean;
}

const UNASKED = { inFlight: [], roster: [], keepOpenAsks: [], trouble: null, isSilent: false };
const SILENT_AFTER_MS = 4000;

export const isTableAway = ({ trouble, isSilent }: TableChairs): boolean =>
  isSilent || trouble?.outcome === "unreachable";

export const useTableChairs = create<TableChairs>(() => ({
  campaignUid: null,
  sessionUid: null,
  list: NO_CHAIRS,
  ...UNASKED,
}));
const { getState, setState } = useTableChairs;

export function followChairs(campaignUid: string | null, sessionUid: string | null): void {
  const before = getState();
  if (before.campaignUid === campaignUid && before.sessionUid === sessionUid) return;
  const list = before.campaignUid === campaignUid ? rebased(before.list) : NO_CHAIRS;
  setState({ campaignUid, sessionUid, list, ...UNASKED });
}

/** Whether a line was added. */
export function nameSeat(typed: string, playerUid: string, role: SeatRole): boolean {
  const before = getState().list;
  setState({ list: nameForChair(before, typed, playerUid, role) });
  return getState().list.seats !== before.seats;
}

export function forgetSeat(accountUid: string): void {
  setState(({ list }) => ({ list: crossOff(list, accountUid) }));
}

/** A failure stays out of the list's note, which may be telling of an admission, and goes with the next answer. */
export async function rereadRoster(): Promise<void> {
  const { sessionUid, list: asked } = getState();
  const timer = setTimeout(() => setState({ isSilent: true }), SILENT_AFTER_MS);
  const reading = await askTable(() => bridge().campaignSessionParticipantState(), readParticipantState);
  clearTimeout(timer);
  setState({ isSilent: false });
  const { list, ...now } = getState();
  const wasOvertaken = reading.outcome === "withheld" && !wasNeverSent(reading.because);
  if (now.sessionUid !== sessionUid || wasOvertaken) return;
  if (reading.outcome === "ok") {
    const { roster = [], keepOpenAskedBy = [] } = reading.value;
    setState({
      list: readBackRoster(list, reading.value, asked.writes),
      roster,
      keepOpenAsks: keepOpenAskedBy,
      trouble: null,
    });
  } else setState({ trouble: reading });
}

const changes = createKeyedQueue();

/** One after another: each that succeeds makes the core keep back the answers of all that are under way. */
function changeRoster(
  accountUid: string,
  call: () => Promise<CampaignCallReading>,
  apply: (list: ChairList, reading: CampaignCallReading) => ChairList,
): Promise<void> {
  const { sessionUid } = getState();
  setState(({ inFlight }) => ({ inFlight: [...inFlight, accountUid] }));
  return changes.run("roster", async () => {
    if (getState().sessionUid !== sessionUid) return;
    const reading = await call();
    if (getState().sessionUid !== sessionUid) return;
    setState(({ list, inFlight }) => ({
      list: apply(list, reading),
      inFlight: inFlight.filter((uid) => uid !== accountUid),
    }));
    // After "already here" too, for the chair may be another than the one on the list.
    if (reading.outcome !== "unreachable") await rereadRoster();
  });
}

export function admitSeat(seat: Seat, chairName: string): Promise<void> {
  const admission = { accountUid: seat.accountUid, role: seat.role, playerUid: seat.playerUid || null };
  return changeRoster(
    seat.accountUid,
    () => askTable(() => bridge().campaignSessionAdmit(admission), confirming("admitted", true)),
    (list, reading) => applyAdmitAnswer(list, seat, chairName, reading),
  );
}

/**
 * Whoever left the campaign leaves its table. The keeper asks for it again and again, for the line may be cut at that
 * very moment.
 */
export function clearLostChairs(): void {
  const { campaignUid, list, inFlight } = getState();
  const campaign = heldCampaign();
  if (campaign?.campaign_uid !== campaignUid) return;
  const chairs = new Set(["", ...campaign.players.map(({ playerUid }) => playerUid)]);
  for (const { accountUid, playerUid, standing } of list.seats) {
    if (chairs.has(playerUid) || inFlight.includes(accountUid)) continue;
    if (standing === "waiting") forgetSeat(accountUid);
    else void removeSeat(accountUid);
  }
}

export function removeSeat(accountUid: string): Promise<void> {
  return changeRoster(
    accountUid,
    () => askTable(() => bridge().campaignSessionRemove(accountUid), confirming("removed", true)),
    (list, reading) => applyRemoveAnswer(list, accountUid, reading),
  );
}
