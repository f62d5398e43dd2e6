/** What a device knows of its table, and the view of it that every page draws from. */
import { isRevealed } from "../../../../common/campaign/board/fog-rects.ts";
import type { MapProjection } from "../../../../common/campaign/board/projected-map.ts";
import type { Closing, ControlBoardDto } from "../../../../common/campaign/hosted/wire-types.ts";
import type { Seat, Standing, TokenControls } from "../client/table-client.ts";
import { applyReading, isFinal, JOINING, type PlayerSessionState } from "./player-state.ts";
import {
  type PlaybackTrack,
  type Publication,
  publicationDecision,
  seatStanding,
  type TableReading,
} from "./table-reading.ts";

export interface SentContribution {
  kind: "note" | "ledger";
  text: string;
}

export interface CompanionHostModel {
  state: PlayerSessionState;
  /** The service knows this account at the table, whether or not play has started. */
  isAdmitted: boolean;
  /** The last that the service told. */
  standing: Standing | null;
  seat: Seat | null;
  publication: Publication | null;
  closing: Closing | null;
  playback: readonly PlaybackTrack[];
  /** From this device, since the page was opened. */
  sent: readonly SentContribution[];
  /** A Co-DM's alone. */
  controls: ControlBoardDto | null;
  tokenControls: TokenControls | null;
}

export const NOTHING_READ: CompanionHostModel = {
  state: JOINING,
  isAdmitted: false,
  standing: null,
  seat: null,
  publication: null,
  closing: null,
  playback: [],
  sent: [],
  controls: null,
  tokenControls: null,
};

export function applyReadingToHost(model: CompanionHostModel, reading: TableReading): CompanionHostModel {
  if (isFinal(model.state.phase)) return model;
  const { standing } = reading;
  const isAbsent = publicationDecision(reading) === "absent";
  const isUnseated = seatStanding(reading) === "unseated";
  return {
    ...model,
    state: applyReading(isAbsent ? { ...model.state, generation: null } : model.state, reading),
    standing: standing.outcome === "ok" ? standing.value : model.standing,
    isAdmitted: standing.outcome === "ok" || (model.isAdmitted && !isUnseated),
    seat: reading.seat ?? (isUnseated ? null : model.seat),
    publication: reading.publication ?? (isAbsent ? null : model.publication),
    closing: (standing.outcome === "ok" && standing.value.closing) || model.closing,
    playback: reading.playback ?? model.playback,
  };
}

/** A Co-DM does not see the fog, and may take one of the game master's pieces into it. */
function liveMap({ map, snapshot }: Publication): MapProjection | null {
  if (!map || !snapshot) return map;
  const cells = new Map(snapshot.tokens.map(({ tokenUid, col, row }) => [tokenUid, { cx: col, cy: row }]));
  return {
    ...map,
    tokens: map.tokens
      .map((token) => ({ ...token, cell: cells.get(token.id) ?? token.cell }))
      .filter(({ side, cell }) => side === "party" || isRevealed(map.revealed, cell)),
    permissions: { playersMayMoveOwnTokens: snapshot.playersMayMove },
  };
}

export interface WrittenLine {
  text: string;
  by?: string;
  session?: number;
  /** The game master has not sent it back yet. */
  isEcho?: true;
}

/** Each kept line stands for one sending of the same words. */
function withEchoes(kept: readonly WrittenLine[], sent: readonly SentContribution[]): WrittenLine[] {
  const unmatched = kept.map(({ text }) => text.trim());
  const echoes = sent.filter(({ text }) => {
    const at = unmatched.indexOf(text.trim());
    if (at >= 0) unmatched.splice(at, 1);
    return at < 0;
  });
  return [...kept, ...echoes.map(({ text }) => ({ text, isEcho: true as const }))];
}

export function companionView({ state, seat, publication, sent }: CompanionHostModel) {
  const payload = publication?.payload;
  const isNote = ({ kind }: SentContribution) => kind === "note";
  return {
    state,
    chairKey: seat?.chairKey ?? "",
    scene: publication?.scene ?? null,
    map: publication && liveMap(publication),
    known: payload?.entries ?? [],
    texts: payload?.texts ?? [],
    myMaterial: withEchoes(payload?.material?.filter(isNote) ?? [], sent.filter(isNote)),
    partyLedger: withEchoes(
      payload?.ledger ?? [],
      sent.filter(({ kind }) => kind === "ledger"),
    ),
    character: payload?.character ?? null,
    progress: payload?.progress ?? null,
    encounter: payload?.encounter ?? null,
    encounterUpcoming: payload?.encounterUpcoming === true,
    recaps: payload?.recaps ?? [],
  };
}

export type CompanionView = ReturnType<typeof companionView>;
