/** What one audience receives of a campaign, beside its Scene and its map. What it may not know is absent. */
import type { AccessWord, Condition, KinRelation, Side } from "./table-words.ts";

export interface PublicationPayload {
  entries: readonly SharedEntry[];
  texts: readonly SharedText[];
  media: readonly SharedMedia[];
  recaps?: readonly SharedRecap[];
  /** What this player sent to the table themselves. */
  material?: readonly SharedMaterial[];
  ledger?: readonly LedgerRow[];
  character?: SharedCharacter;
  progress?: SharedProgress;
  encounter?: SharedEncounter;
  /** Only while there is no `encounter`. */
  encounterUpcoming?: true;
}

export interface SharedEntry {
  projectionUid: string;
  /** Its name is the field `name`. Links are plain words here, and so they are in the body. */
  fields: Readonly<Record<string, unknown>>;
  body?: string;
  capability?: "edit";
  kin?: readonly KinLink[];
  /** The player holds the entry whole. */
  complete?: true;
  /** Its picture. */
  artProjectionUid?: string;
  /** Those in its body, which names them as addresses. */
  pictures?: readonly string[];
}

/** `to` is the `relation` of the entry that carries the link: its parent, say. */
export interface KinLink {
  to: string;
  relation: KinRelation;
}

export interface SharedText {
  projectionUid: string;
  text: string;
}

export interface SharedMedia {
  projectionUid: string;
  mediaKind: "image" | "video" | "audio";
  durationMs?: number;
  caption?: string;
}

export interface SharedRecap {
  session: number;
  text: string;
  sharedAtIso?: string;
}

export interface SharedMaterial {
  kind: "note" | "ledger";
  text: string;
  receivedAtIso: string;
  session?: number;
}

export interface LedgerRow {
  by: string;
  session?: number;
  text: string;
}

export interface SharedProgress {
  xp: number;
  milestones: number;
}

export interface HitPoints {
  current: number;
  max: number;
  temp: number;
}

export interface SharedEncounter {
  round: number;
  /** Whose turn it is, as an index into `order`; -1 when nobody's. */
  current: number;
  order: readonly SharedCombatant[];
}

export interface SharedCombatant {
  handle: string;
  shownName: string;
  side: Side;
  /** From 0 to 1. */
  health?: number;
  defeated: boolean;
  isYou: boolean;
  shownConditions?: readonly Condition[];
  yourHp?: HitPoints;
}

/** A player's own class sheet. A part that the game master does not show is absent, never empty. */
export interface SharedCharacter {
  /** The token that a class choice names this character by. */
  character: string;
  name: string;
  classes: readonly { className: string; level?: number }[];
  totalLevel?: number;
  stats?: readonly { label: string; value: string }[];
  heldValues?: readonly { label: string; values: readonly string[] }[];
  heldEntries?: readonly { name: string }[];
  progression?: readonly SharedProgression[];
  choices?: readonly PendingChoice[];
  raised?: { className: string; level: number; atIso?: string };
  requests?: readonly SharedRequest[];
}

export interface SharedProgression {
  className: string;
  levels: readonly { level: number; features: readonly FeatureLine[] }[];
}

export interface FeatureLine {
  label: string;
  detail?: string;
}

export interface PendingChoice {
  assignment: string;
  feature: string;
  className: string;
  level: number;
  label: string;
  count: number;
  candidates?: readonly ChoiceCandidate[];
  values?: readonly string[];
  /** It waits for the game master. */
  sent?: true;
  /** How many times they have answered it: one that they set aside is the player's to decide again. */
  answered?: number;
}

export interface ChoiceCandidate {
  option: string;
  name: string;
  kind?: string;
  access: AccessWord;
}

export interface SharedRequest {
  name?: string;
  status: "waiting" | "refused" | "name-only" | "shared";
  atIso: string;
}

/** The body of a player's `class-choice` contribution. */
export interface ClassChoiceBody {
  v: 1;
  character: string;
  assignment: string;
  feature: string;
  options: readonly string[];
  values: readonly string[];
}
