/** What is sent to a hosted table and what comes back, for the game master's core and for a player's browser alike. */

export type SeatRole = "player" | "co-dm";

export interface AdmissionDto {
  accountUid: string;
  role: SeatRole;
  /** The chair. Null for a Co-DM who does not also play. */
  playerUid: string | null;
}

/** What one audience may see in one generation. It is filtered already. */
export interface ShareUploadDto {
  generation: number;
  audienceKey: string;
  bytes: string;
  sceneBytes?: string;
  mapBytes?: string;
  tileUids?: readonly string[];
}

export interface MediaUploadDto {
  /** Unique in the session, so two audiences never share one. */
  sessionMediaUid: string;
  audienceKey: string;
  /** `tile` for a part of a map; the service lists and revokes those. */
  mediaKind: string;
  contentType?: string;
  body: Uint8Array | ArrayBuffer | readonly number[];
}

/** Both offsets are inclusive. */
export interface ByteRange {
  start: number;
  end: number;
}

export interface MediaBytesDto extends ByteRange {
  sessionMediaUid: string;
  totalBytes: number;
  body: Uint8Array;
}

export interface PlaybackSetting {
  sessionMediaUid: string;
  playing: boolean;
  positionMs: number;
  loop: boolean;
  /** From 0 to 1. */
  volume: number;
}

export interface ContributionDto {
  /** Kept across retries, so that two attempts at one note cannot become two notes. */
  contributionUid: string;
  participantUid: string;
  kind: string;
  body: string;
}

export interface HeldContribution extends ContributionDto {
  writtenAtIso: string;
}

export interface TokenDeclaration {
  generation: number;
  tokenProjectionUid: string;
  ownerAudienceKey: string;
}

export interface TokenMove {
  tokenProjectionUid: string;
  toCol: number;
  toRow: number;
  fromCol?: number;
  fromRow?: number;
}

export interface RuntimeBoardToken {
  logicalUid: string;
  ownerAudienceKey: string;
  col: number;
  row: number;
  /** The name under which each audience knows the piece. */
  projections: readonly { tokenUid: string; audienceKey: string }[];
}

export interface RuntimeBoardDto {
  generation: number;
  cols: number;
  rows: number;
  tokens: readonly RuntimeBoardToken[];
}

export interface SessionParticipant {
  accountUid: string;
  role: "gm" | SeatRole;
  playerUid: string | null;
  joinedAtIso: string;
}

export interface KeepOpenAsk {
  accountUid: string;
  role: SeatRole;
  playerUid: string | null;
  askedAtIso: string;
}

/** When the table closes, as a player or a Co-DM is told. */
export interface Closing {
  expiresAtIso: string | null;
  keptAtIso: string | null;
  /** This person has asked the game master to keep the table open. */
  asked: boolean;
}

/** A participant learns nothing about anybody else: the members after `closing` are the owner's alone. */
export interface ParticipantStateDto {
  participantUid: string;
  /** Empty for a Co-DM without a chair, who belongs to no audience. */
  audienceKey: string;
  state: "joined" | "playing";
  rosterEpoch: number;
  /** A guest's alone. */
  closing?: Closing;
  roster?: SessionParticipant[];
  keepOpenAskedBy?: KeepOpenAsk[];
  seatAllowance?: number;
  expiresAtIso?: string;
}

export type CurrentGenerationDto =
  | { generation: null }
  | { generation: number; audienceKey: string; bytes: null }
  | { generation: number; audienceKey: string; bytes: string; sceneBytes?: string; mapBytes?: string };

export interface SessionSnapshotDto {
  generation: number | null;
  /** Where the pieces stand now, which may differ from what was published. */
  tokens: { tokenUid: string; col: number; row: number }[];
  playersMayMove: boolean;
  playback: (PlaybackSetting & { atIso: string })[];
}

/** The stage that a Co-DM may drive: handles, numbers and one switch, never a word that the game master wrote. */
export interface ControlManifestDto {
  itemUids: readonly string[];
  shown: readonly string[];
  spotlightItemUid: string | null;
  blackout: boolean;
  /** How many pieces a press on a grouped item moves. */
  movesWith: Readonly<Record<string, number>>;
  sceneUids: readonly string[];
  liveSceneUid: string | null;
  combatantUids?: readonly string[];
}

export const CAPABILITY_NAMES = [
  "mayReceive",
  "mayMoveOwnToken",
  "mayContribute",
  "seesGmSide",
  "mayRevealItems",
  "mayDriveLiveScene",
  "mayMoveAnyToken",
] as const;

export type SeatCapabilities = Record<(typeof CAPABILITY_NAMES)[number], boolean>;

export interface ControlBoardDto {
  capabilities: SeatCapabilities;
  rosterEpoch: number;
  /** Null while nothing is staged, and the revision is null with it. */
  manifest: ControlManifestDto | null;
  controlRevision: number | null;
}

export interface PressedCondition {
  name: string;
  value?: number;
}

export interface ControlPress {
  verb: string;
  itemUid: string | null;
  controlRevision: number;
  clientOpUid: string;
  condition?: PressedCondition;
}

/** A press as the game master's machine receives it. */
export interface ControlIntentDto {
  intentUid: string;
  participantUid: string;
  verb: string;
  itemUid: string | null;
  controlRevision: number;
  raisedAtIso: string;
  condition?: PressedCondition;
}

export interface CampaignPing {
  /** The sender's audience key. */
  fromChair: string;
  col: number;
  row: number;
  atIso: string;
}
