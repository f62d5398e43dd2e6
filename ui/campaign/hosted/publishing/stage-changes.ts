/**
 * The stage of the hosted table. Every press, the game master's or a Co-DM's, waits in one line and is published in its
 * turn. The stage here moves only once the table is known to hold the change, and after a failure the presses behind it
 * are dropped, so that nothing is ever published on top of an unknown state.
 */
import { create } from "zustand";

import { type Cell, isSameCell } from "../../../../common/campaign/board/cells.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { closeAfter, watchUnsavedWork } from "../../../services/close-guard.ts";
import { markWorld } from "../../../services/newest-question.ts";
import { campaignWorld } from "../../campaign-world.ts";
import { changeAnywhere } from "../../files/entry-rename.ts";
import { changeCampaign, heldCampaign, heldRegistry } from "../../held-campaign.ts";
import {
  buildRuntimeBoard,
  type Places,
  placesAcrossFog,
  placesOf,
  readLiveSnapshot,
  tokenHandle,
  withPlaces,
} from "../../scenes/live-board.ts";
import { emptyLiveStage } from "../../scenes/live-stage.ts";
import { sceneMapOf, type ScenePreview } from "../../scenes/scene-projection.ts";
import { deliverEntryArt, holdingsToKeep, takeUpHoldings } from "../../scenes/stage-media.ts";
import type { BattleMap } from "../../store/battle-maps.ts";
import type { Campaign } from "../../store/campaign-record.ts";
import { sharingAvailability } from "../closing-warnings.ts";
import { useTableState } from "../live-state-watch.ts";
import { askTable } from "../answer-reading.ts";
import type { TableNote } from "../table-messages.ts";
import type { Publication } from "./generation-store.ts";
import type { BuiltStage } from "./publication.ts";
import {
  campaignAt,
  type From,
  type Meanwhile,
  prepare,
  type Resumed,
  SEND_MAP,
  type StageLine,
  watchMeanwhile,
} from "./press-on-its-way.ts";
import { advancedElsewhere, readCommitVerdict } from "./publish-generation.ts";
import {
  declarePieces,
  type Generations,
  NO_GENERATIONS,
  publishLiveStage,
  storeAt,
} from "./publish-live-stage.ts";
import { notShown, PENDING_NOTE, publishFailureNote, UNCONFIRMED_NOTE } from "./publish-notes.ts";
import { type PlannedPress, type Press, recordPublished, type ShownStage } from "./stage-presses.ts";
import { keepSentStage, readSentStage } from "./sent-stage.ts";
import { stageFrom } from "./stage-receipt.ts";
import { tableClients } from "./table-clients.ts";

export interface StageFailure {
  note: TableNote;
  press: Press;
  /** How many presses waited behind it. */
  dropped: number;
}

interface StageState {
  /** What the table last confirmed. */
  shown: ShownStage | null;
  previews: readonly ScenePreview[];
  /** A press is on its way. A refresh in the background is none. */
  busy: boolean;
  failure: StageFailure | null;
  /** The Scene is shown, but its pieces may not be movable. */
  runtimeCaveat: string | null;
}

const UNTAKEN: StageState = { shown: null, previews: [], busy: false, failure: null, runtimeCaveat: null };

export const useStageState = create<StageState>(() => UNTAKEN);

interface Sent {
  campaignUid: string;
  press: Press;
  plan: PlannedPress;
  built: BuiltStage;
  publication: Publication;
  /** The table has been told whose pieces are whose. */
  isDeclared: boolean;
  isSameWorld: () => boolean;
}

type TableHas =
  /** It may still lack a part of the map that could not be sent. */
  | { kind: "known"; fingerprint: string; lacksPart?: true }
  /** Heals where another refresh would bring the table up to the campaign. */
  | { kind: "unknown"; heals: boolean }
  /** Sent, and the table could not be asked whether it has it. */
  | { kind: "pending"; sent: Sent };

interface Line extends StageLine {
  generations: Generations;
  table: TableHas;
  /** What was uncovered since is to be sent as soon as nothing else waits. */
  isMapBehind: boolean;
  /** The work through what waits. */
  running: Promise<void> | null;
  /** By map: where its pieces stood when it was last on the stage. */
  places: Map<string, Places>;
  /** By handle: the cell that the table was told of a piece before its players took it across the fog. */
  toldBefore: Map<string, Cell>;
  /** Since the entries' pictures were last sent. Another world that is opened cuts that short. */
  isSameWorld: () => boolean;
}

let line: Line | null = null;

/** What players were shown while the game master was already looking at another campaign. */
let unrecorded: { campaignUid: string; record: (campaign: Campaign) => Campaign }[] = [];

/** For a campaign that was just opened. */
export function recordMissed(campaign: Campaign): Campaign {
  const own = unrecorded.filter(({ campaignUid }) => campaignUid === campaign.campaign_uid);
  unrecorded = unrecorded.filter((missed) => !own.includes(missed));
  noteUnrecorded(unrecorded.length > 0);
  return own.reduce((now, { record }) => record(now), campaign);
}

/** Before the window or the world goes, while that campaign is still closed. */
async function recordInFiles(): Promise<boolean> {
  const missed = unrecorded;
  for (const campaignUid of new Set(missed.map((one) => one.campaignUid))) {
    if ((await changeAnywhere(campaignUid, recordMissed)) !== "not-saved") continue;
    unrecorded = missed;
    noteUnrecorded(true);
    return false;
  }
  return true;
}

const noteUnrecorded = watchUnsavedWork({
  confirmLeave: () => recordInFiles().then(() => true),
  save: recordInFiles,
  discard: () => noteUnrecorded(false),
});

/** The stage outlives a look at another campaign or world, and ends with its table. */
export function takeStage(sessionUid: string): void {
  if (line?.sessionUid === sessionUid) return;
  const shown = { live: emptyLiveStage(sessionUid), scene: null };
  line = {
    sessionUid,
    shown,
    generations: NO_GENERATIONS,
    table: { kind: "unknown", heals: false },
    waiting: [],
    board: null,
    isMapBehind: false,
    running: null,
    places: new Map(),
    toldBefore: new Map(),
    isSameWorld: markWorld(),
  };
  useStageState.setState({ ...UNTAKEN, shown });
}

function show(own: Line, state: Partial<StageState>): void {
  if (line === own) useStageState.setState(state);
}

/** Resolves when the line is empty again. */
export function pressStage(press: Press): Promise<void> {
  const own = line;
  if (!own) return Promise.resolve();
  if (press.kind !== "refresh") show(own, { busy: true });
  if (press.kind !== "refresh" || own.waiting.at(-1)?.kind !== "refresh") own.waiting.push(press);
  own.running ??= workThrough(own);
  followClosing();
  return own.running;
}

export const pressesWaiting = (): number => line?.waiting.length ?? 0;

const isToHeal = ({ table }: Line): boolean =>
  table.kind === "pending" || (table.kind === "known" ? table.lacksPart === true : table.heals);

/** For the keeper, whenever the table has answered something. */
export function healStage(): void {
  if (line && !line.running && isToHeal(line)) void pressStage({ kind: "refresh" });
}

let isRefreshDue = false;

/** From a change of the campaign until its refresh is pressed. */
export function expectRefresh(isDue: boolean): void {
  isRefreshDue = isDue;
  followClosing();
}

/** Whoever covers a room and closes Tavro at once would leave it on the players' screens. */
function followClosing(): void {
  const isBehind = line?.running || (line && campaignAt(line) && (isRefreshDue || isToHeal(line)));
  closeAfter(
    isBehind
      ? "Your players may not have your last change yet, and may still see what you have just covered."
      : null,
  );
}

export function retryStage(): Promise<void> {
  return pressStage(useStageState.getState().failure?.press ?? { kind: "refresh" });
}

/** A doubt cannot be put away, only answered. */
export function mayDismiss({ note }: StageFailure): boolean {
  return note !== PENDING_NOTE;
}

function mapOnStage(): BattleMap | null {
  const { shown, previews } = useStageState.getState();
  const isSent = previews.some((preview) => preview.map);
  return isSent && shown?.scene ? sceneMapOf(shown.scene, heldCampaign()?.maps ?? []) : null;
}

/** Only the table knows where players moved their pieces, and it tells of no map that has left its stage. */
async function notePlaces(own: Line): Promise<void> {
  const map = mapOnStage();
  const { previews } = useStageState.getState();
  const answer =
    map &&
    (await bridge()
      .campaignSessionSnapshot()
      .catch(() => null));
  const snapshot = readLiveSnapshot(answer);
  // For a moment after each publication the table has been told of no piece.
  if (map && snapshot?.tokens.length) own.places.set(map.map_uid, placesOf(snapshot, previews));
}

/**
 * For each look at the table. A piece that came out of the dark is everybody's to see again, and a table that closes by
 * itself is asked nothing afterwards.
 */
export async function followPieces(): Promise<void> {
  const own = line;
  if (!own || own.running) return;
  await notePlaces(own);
  const map = mapOnStage();
  // A press that came meanwhile settles them itself.
  if (map && line === own && !own.running) settlePieces(own, map);
}

/** To be asked before the table ends. The next evening goes on from where the players left their pieces. */
export async function readPlaces(): Promise<(campaign: Campaign) => Campaign> {
  const own = line;
  if (!own) return (campaign) => campaign;
  await notePlaces(own);
  return (campaign) =>
    [...own.places.keys()].reduce(
      (now, mapUid) => withPlaces(now, mapUid, placesLeft(own, mapUid)),
      campaign,
    );
}

/** Where players left its pieces, but for those that the game master has put back since: the table is yet to hear of it. */
function placesLeft({ sessionUid, places, toldBefore }: Line, mapUid: string): Places {
  return new Map(
    [...(places.get(mapUid) ?? [])].filter(([id, { published }]) => {
      const told = toldBefore.get(tokenHandle(sessionUid, mapUid, id));
      return !told || !isSameCell(told, published);
    }),
  );
}

/** Answers whether the campaign has changed. */
function settlePieces(own: Line, map: BattleMap): boolean {
  const before = heldCampaign();
  const crossing = placesAcrossFog(map, placesLeft(own, map.map_uid));
  for (const [id, { published }] of crossing)
    own.toldBefore.set(tokenHandle(own.sessionUid, map.map_uid, id), published);
  changeCampaign((campaign) => withPlaces(campaign, map.map_uid, crossing));
  return heldCampaign() !== before;
}

/**
 * The table leaves a piece where players put it for as long as it is told the same cell, also when it was told nothing
 * of the piece in between. One that the game master put back there has to be moved. False when the line was cut first.
 */
async function returnPieces(own: Line, { map, previews }: BuiltStage): Promise<boolean> {
  const { sessionUid, toldBefore } = own;
  // The next look at the table may fail, and what is known until then must not take them away again.
  if (map) own.places.set(map.map_uid, placesLeft(own, map.map_uid));
  for (const { logicalUid, col, row } of buildRuntimeBoard({ map, previews, sessionUid })?.tokens ?? []) {
    const told = toldBefore.get(logicalUid);
    if (told && isSameCell(told, { cx: col, cy: row })) {
      const move = { tokenProjectionUid: logicalUid, toCol: col, toRow: row };
      const { outcome } = await askTable(
        () => bridge().campaignSessionMoveToken(move),
        () => true,
      );
      if (outcome === "unreachable" || outcome === "withheld") return false;
    }
    toldBefore.delete(logicalUid);
  }
  return true;
}

function nextPress(own: Line): Press | undefined {
  if (own.waiting.length > 0 || !own.isMapBehind) return own.waiting.shift();
  own.isMapBehind = false;
  return SEND_MAP;
}

async function workThrough(own: Line): Promise<void> {
  // So that `running` is set before anything below can end.
  await Promise.resolve();
  for (let press = nextPress(own); press; press = nextPress(own)) {
    try {
      await carryOut(own, press);
    } catch (error) {
      console.warn("[devadidov] a change of the stage was not published:", error);
      own.table = { kind: "unknown", heals: false };
      fail(own, press, UNCONFIRMED_NOTE);
    }
    show(own, { busy: own.waiting.some(({ kind }) => kind !== "refresh") });
  }
  own.running = null;
  followClosing();
}

/** False when it failed. What waited behind it has been dropped then. */
async function carryOut(own: Line, press: Press, resumed?: Resumed): Promise<boolean> {
  const from = await askWhetherReady(own);
  if ("note" in from) return (press.kind === "refresh" && from.mayWait) || fail(own, press, from.note);
  const prepared = prepare(own, press, from, resumed);
  if (!prepared) return true;
  if ("refusal" in prepared)
    return fail(own, press, { ...notShown(sentenceOf(prepared.refusal)), retryable: false });
  const { plan, input, whole, built } = prepared;
  const { isSameWorld } = from;
  own.isMapBehind = built !== whole;
  if (press.kind !== "refresh") show(own, { failure: null });
  else if (own.table.kind === "known" && built.fingerprint === own.table.fingerprint) {
    if (!own.isSameWorld()) sendEntryArt(own, built, isSameWorld);
    own.table = (await returnPieces(own, built))
      ? { kind: "known", fingerprint: built.fingerprint }
      : { kind: "unknown", heals: true };
    forgetFailure(own, press);
    return true;
  }

  // A resumed press has asked a moment ago, and on a slow line somebody who writes would always be quicker than the answer.
  if (!resumed && mapOnStage()) await notePlaces(own);
  if (whole.map && settlePieces(own, whole.map)) return carryOut(own, press, resumed);

  const meanwhile = watchMeanwhile(own, press, from, prepared);
  const report = await publishLiveStage(input, built, own.generations, {
    isDarkForNow: plan.after.live.blackout,
    isSameWorld,
    ...meanwhile,
  });
  own.generations = report.generations;
  if (report.outcome === "outdated") return meanwhile.isReplaced() || giveWay(own, press, meanwhile);
  if (report.outcome === "not-shown") {
    if (press !== SEND_MAP || !report.isUnsent) own.table = { kind: "unknown", heals: report.mayHeal };
    return fail(own, press, report.note);
  }
  const { publication, isDeclared } = report;
  const { campaign_uid: campaignUid } = from.campaign;
  const sent = { campaignUid, press, plan, built, publication, isDeclared, isSameWorld };
  if (report.outcome === "pending") {
    own.table = { kind: "pending", sent };
    return fail(own, press, PENDING_NOTE);
  }
  await adopt(own, sent);
  return true;
}

/** What a press is made from, or why it cannot be sent now. */
async function askWhetherReady(own: Line): Promise<From | { note: TableNote; mayWait?: true }> {
  if (own.table.kind === "pending" && !(await settlePending(own, own.table.sent)))
    return { note: PENDING_NOTE };
  const campaign = campaignAt(own);
  const world = campaignWorld();
  const isSameWorld = markWorld();
  if (!campaign) return { note: notShown("You left this campaign before it was sent."), mayWait: true };
  // Without the world nobody could tell which names are secret.
  if (!world.loaded)
    return {
      note: notShown("Tavro is still reading this world. Wait a moment, then try again."),
      mayWait: true,
    };
  const atIso = new Date().toISOString();
  const sharing = sharingAvailability(useTableState.getState().state, atIso);
  if (!sharing.available) return { note: notShown(sharing.because) };
  if (own.generations === NO_GENERATIONS) {
    const told = await tableClients(String).readPointer();
    if (told.kind === "unknown") {
      own.table = { kind: "unknown", heals: true };
      return { note: publishFailureNote({ outcome: "unreachable", reason: told.reason }) };
    }
    await pickUp(own, told, campaign);
  }
  return { campaign, world, registry: heldRegistry(), atIso, isSameWorld };
}

/** Something came up while the pictures of this press were on their way. */
async function giveWay(own: Line, press: Press, { goFirst, again }: Meanwhile): Promise<boolean> {
  const first = goFirst();
  if (press.kind === "refresh" && first.length > 0) {
    own.isMapBehind = true;
    return true;
  }
  own.waiting = own.waiting.filter((one) => !first.includes(one));
  for (let one = first.shift(); one; one = first.shift()) {
    const isDone = await carryOut(own, one);
    const { failure } = useStageState.getState();
    // A refresh may fail, unless a press was dropped with it.
    if (isDone || (one.kind === "refresh" && !failure?.dropped)) continue;
    // What could not be taken off would be seen now.
    const dropped = drop(own, [...first, press]);
    if (failure) show(own, { failure: { ...failure, dropped: failure.dropped + dropped } });
    return false;
  }
  return carryOut(own, press, again);
}

/** After a restart the table still has its stage, and the first refresh must not clear it. */
async function pickUp(own: Line, told: Parameters<typeof storeAt>[0], campaign: Campaign): Promise<void> {
  const { sessionUid } = own;
  const sent = await readSentStage(sessionUid);
  own.generations = { store: storeAt(told), last: 0 };
  if (sent) {
    own.board = sent.board;
    takeUpHoldings(sent);
  }
  const receipt = told.kind === "current" ? told.receipt : undefined;
  const shown = receipt && stageFrom(receipt, campaign, sessionUid, sent?.scene);
  if (!shown) return;
  own.shown = shown;
  show(own, { shown });
}

async function adopt(own: Line, sent: Sent): Promise<void> {
  const { campaignUid, press, plan, built, publication, isDeclared, isSameWorld } = sent;
  const before = own.shown;
  own.shown = plan.after;
  if (built.map && !plan.after.live.blackout) own.board = built.map;
  keepSentStage({ ...holdingsToKeep(own.sessionUid), scene: plan.after.scene, board: own.board });
  show(own, { shown: plan.after, previews: plan.after.scene ? built.previews : [] });
  forgetFailure(own, press);
  // The same stage again is nothing new to record.
  if (press.kind !== "refresh") {
    unrecorded.push({ campaignUid, record: (campaign) => recordPublished(campaign, before, plan) });
    changeCampaign(recordMissed);
    noteUnrecorded(unrecorded.length > 0);
  }

  const runtimeCaveat = isDeclared
    ? null
    : await declarePieces(own.sessionUid, publication.generation, built);
  const areBack = await returnPieces(own, built);
  own.table =
    runtimeCaveat === null && areBack
      ? { kind: "known", fingerprint: built.fingerprint }
      : { kind: "unknown", heals: runtimeCaveat === null };
  show(own, { runtimeCaveat });
  sendEntryArt(own, built, isSameWorld);
}

function sendEntryArt(own: Line, { entryArt }: BuiltStage, isSameWorld: () => boolean): void {
  own.isSameWorld = isSameWorld;
  void deliverEntryArt(own.sessionUid, entryArt, isSameWorld);
}

/** Whether it is now known what the table holds. */
async function settlePending(own: Line, pending: Sent): Promise<boolean> {
  const verdict = await readCommitVerdict(pending.publication, tableClients(String));
  if (verdict === "undetermined") return false;
  own.table = { kind: "unknown", heals: false };
  if (verdict === "committed") {
    await adopt(own, pending);
    return true;
  }
  const { failure } = useStageState.getState();
  const note =
    verdict === "moved-elsewhere"
      ? publishFailureNote(advancedElsewhere())
      : notShown("Your table answers again, and it stayed on what it had.");
  if (failure?.press === pending.press) show(own, { failure: { ...failure, note } });
  return true;
}

/** A refresh that works says nothing about a press that did not, and must not take its notice away. */
function forgetFailure(own: Line, press: Press): void {
  const failed = useStageState.getState().failure?.press;
  if (failed === press || (failed?.kind === "refresh" && !own.isMapBehind)) show(own, { failure: null });
}

/** Answers how many presses are among them. */
function drop(own: Line, behind: readonly Press[]): number {
  const dropped = behind.filter(({ kind }) => kind !== "refresh").length;
  // A fog that was drawn back, or a grant that was revoked, must not be lost with somebody else's press.
  if (dropped < behind.length && own.table.kind !== "pending") own.table = { kind: "unknown", heals: true };
  return dropped;
}

function fail(own: Line, press: Press, note: TableNote): false {
  if ((own.isMapBehind || press === SEND_MAP) && own.table.kind === "known") own.table.lacksPart = true;
  own.isMapBehind = false;
  const dropped = drop(own, own.waiting.splice(0));
  const earlier = useStageState.getState().failure;
  const keepsEarlier =
    earlier &&
    earlier.press.kind !== "refresh" &&
    (press.kind === "refresh" || (own.table.kind === "pending" && own.table.sent.press === earlier.press));
  const isOneMore = press.kind !== "refresh" && press !== earlier?.press;
  const failure = keepsEarlier
    ? { ...earlier, dropped: earlier.dropped + dropped + Number(isOneMore) }
    : { note, press, dropped };
  show(own, { failure });
  return false;
}

const sentenceOf = (detail: string) =>
  detail.replace(/^./, (first) => first.toUpperCase()).replace(/\.?$/, ".");
