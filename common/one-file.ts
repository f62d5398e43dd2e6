/**
 * What a world keeps beside its entries: objects with a file of their own (entry types, pick lists, calendars,
 * relationships, words), and settings files, each of which exists once.
 */
import type { ByteToken, PersistenceStatus, ProducedBy, UserDerivation } from "./persistence.ts";

/** The families whose objects are stored one object to one file. Removal records list the same names in this order. */
export const ONE_FILE_OBJECT_KINDS = ["vocabulary", "edge", "schema", "calendar", "enum_list"] as const;
export type OneFileObjectKind = (typeof ONE_FILE_OBJECT_KINDS)[number];

export interface OneFileObjectAddress {
  kind: OneFileObjectKind;
  /** The file's name without its ending. */
  id: string;
  /** The language id of a vocabulary word; the other kinds ignore it. */
  scope?: string;
}

/** Who prepares an object's new text. Two of them write the same family. */
export type OneFileWriter = OneFileObjectKind | "schema-reset-to-bundled";

export interface OneFileIntentMember {
  writer: OneFileWriter;
  address: OneFileObjectAddress;
  /** Checked by the member's writer. */
  data: unknown;
  /** The version the change was built from; `absent` for a create. Only a lone member may leave it out. */
  expected?: ByteToken;
  derivation: UserDerivation;
  /** The earlier authored member that a generated one follows from. */
  causedByIndex?: number;
  producedBy?: ProducedBy;
}

export interface OneFileIntentRequest {
  intent: string;
  subsystem: string;
  members: OneFileIntentMember[];
}

export interface OneFileIntentResult {
  kind: OneFileObjectKind;
  scope?: string;
  id: string;
  relativePath: string;
  token: ByteToken;
  created: boolean;
}

export type OneFileIntentOutcome =
  | { ok: true; status: "saved" | "saved-cleanup-pending"; results: OneFileIntentResult[]; notice?: string }
  | { ok: false; status: PersistenceStatus; error: string; /** The member at fault. */ member?: number };

/**
 * A family's objects with the token of each object's file, by object id. `UNREAD` stands for a file that is there, but from
 * which no object could be read.
 */
export interface OneFileListing<Item> {
  items: Item[];
  tokens: Record<string, ByteToken>;
}

/** The world files that exist once: where each lies, under the name it is saved by. */
export const SETTINGS_FILE_PLACES = {
  variables: "_world/variables.yaml",
  "sim-presets": "_world/sim-presets.yaml",
  "event-types": "event-types.json",
  "relationship-types": "relationships/types.yaml",
  "active-calendar": "calendars/_config.json",
  "timeline-anchors": "anchors.json",
  "ignores:crossref": "_config/crossref-ignores.yaml",
  "ignores:naming": "_config/naming-ignores.yaml",
  "ignores:lore-review": "_config/lore-review-ignores.yaml",
  "ignores:rule-integrity": "_config/rule-integrity-ignores.yaml",
  "pack-registry": "_packs/registry.yaml",
  "installed-packs": "_config/installed-packs.yaml",
  "name-patterns": "_world/name-patterns.yaml",
  "world-profile": "_config/world-profile.yaml",
  "imported-notes": "_world/imported-notes.yaml",
} as const;
export type SingletonFamily = keyof typeof SETTINGS_FILE_PLACES;

export type SingletonKey = "world:readme" | `world:${SingletonFamily}`;

/** The identity of a fixed-role file under one world. It is put together when needed and never stored. */
export interface SingletonRef {
  world_uid: string;
  object_kind: "config-file";
  logical_key: SingletonKey;
  location: string;
}

/** The version a save was prepared against. There is deliberately no shape that exempts a save from the comparison. */
export type ExpectedPrior = { kind: "absent" } | { kind: "bytes"; bytes: string };

/** What a fixed-role file says, with the token of the bytes that say it. */
export interface SingletonListing<Items = unknown> {
  items: Items;
  token: ByteToken;
  /** The file holds what this version does not understand: `items` may lack some of it, and no save goes through. */
  isReadOnly?: true;
}

const REFUSAL_END =
  "The existing file is unchanged. A save that cannot prove what it would overwrite must not overwrite it.";

/** What the refused save of a settings file says, and the log with it. */
export function settingsRefusalText(family: string, location: string, why: string): string {
  return `${family}: refusing to write "${location}": ${why.replace(/\.$/, "")}. ${REFUSAL_END}`;
}

/** Only why such a save was refused, for a screen that shows the file's content. Any other message stays as it is. */
export function reasonOfSettingsRefusal(message: string): string {
  const [, why] = /^[^"]*: refusing to write ".*?": (.*)$/s.exec(message) ?? [];
  if (!why?.endsWith(REFUSAL_END)) return message;
  const reason = why.slice(0, -REFUSAL_END.length).trim();
  return reason.charAt(0).toUpperCase() + reason.slice(1);
}

export type SingletonSaveOutcome =
  | { ok: true; status: "saved" | "unchanged"; token: ByteToken; notice?: string }
  | {
      ok: false;
      status: PersistenceStatus;
      error: string;
      /** The bare clause of a stale refusal, for a sentence of the caller's own. */
      reason?: string;
    };

export interface EnumListValue {
  /** Minted by the editor and never typed, so references to a value survive a change of its text. */
  id: string;
  value: string;
  /** How likely the value is in a random draw; absent means 1. */
  weight?: number;
}

/** What the id of a pick list may be, as it also names the list's file. */
export const ENUM_LIST_ID_RE = /^[a-z0-9][a-z0-9_-]*$/;

/** A pick list. */
export interface EnumList {
  id: string;
  /** Carried as the file holds it, valid or not; absent on a legacy list. */
  object_uid?: unknown;
  name: string;
  description?: string;
  /** Where the list came from; lists made in the editor carry `custom`. */
  source?: string;
  values: EnumListValue[];
  created_at: string;
  updated_at: string;
}
