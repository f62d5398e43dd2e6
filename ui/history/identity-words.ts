/*
 * Puts the plan for giving identities into words: what it covers, what is wrong with an object,
 * what stands in the way of a run and what its button says.
 */
import { counted, inWords } from "../../common/display-words.ts";
import {
  type EntryIdentityPreflight,
  MIGRATION_OBJECT_KINDS,
  type MigrationObjectKind,
  type ObjectIdentityRecord,
  type ObjectIdentityState,
} from "../../common/identity.ts";
import type { WorldManifest } from "../../common/world.ts";

/** The level at which every kind of object has its identity, not entries alone. */
const ALL_OBJECTS = 2;

export function hasObjectIdentities(manifest: WorldManifest): boolean {
  return manifest.identity_migration >= ALL_OBJECTS;
}

/**
 * A kind without a second word leaves its plural to counted.
 */
const KINDS: Readonly<Record<MigrationObjectKind, [one: string, many?: string]>> = {
  entry: ["entry", "entries"],
  vocabulary: ["word"],
  edge: ["relationship"],
  calendar: ["calendar"],
  schema: ["entry type"],
  enum_list: ["pick list"],
};

/** "12 entries and 1 calendar". */
export function objectsInWords(records: readonly ObjectIdentityRecord[]): string {
  // The order is that of MIGRATION_OBJECT_KINDS, not of the records, and kinds without a record
  // are left out.
  return inWords(
    MIGRATION_OBJECT_KINDS.flatMap((kind) => {
      const count = records.filter((record) => record.kind === kind).length;
      return count === 0 ? [] : counted(count, ...KINDS[kind]);
    }),
  );
}

const TROUBLES: Partial<Record<ObjectIdentityState, string>> = {
  malformed: "Its identity is damaged. Remove its object_uid line, and it gets a new one.",
  unreadable: "Tavro cannot read or change it.",
  unparseable: "Tavro cannot make sense of its fields.",
  "no-frontmatter": "It has no fields at its top. Tavro adds them when you change something in it and save.",
};

/**
 * A state without a sentence of its own gives an empty text, followed by the reason if there is
 * one. The sentence for "no-frontmatter" stands without its reason.
 */
export function troubleOf({ state, reason }: ObjectIdentityRecord): string {
  const sentence = TROUBLES[state] ?? "";
  return reason && state !== "no-frontmatter" ? `${sentence} (${reason})` : sentence;
}

/** What keeps the run from starting at all; null when nothing does. */
export function refusalOf({ eligibility, diskSpace }: EntryIdentityPreflight): string | null {
  // Eligibility comes first, so the disk is mentioned only for a world that could otherwise be
  // migrated.
  if (!eligibility.ok) return eligibility.message;
  if (diskSpace.state === "sufficient") return null;
  // The need is rounded up to whole units of 2 ** 20 bytes: 1,500,000 bytes are about 1.43 and
  // read as 2 MB.
  return diskSpace.state === "unverified"
    ? "Tavro could not check how much free space this drive has, and will not rewrite your world without knowing."
    : `The backup needs about ${Math.ceil(diskSpace.requiredBytes / 2 ** 20)} MB, and this drive has less than that free.`;
}

/** Null when a run would do nothing. */
export function runLabelOf({
  toMigrate,
  blockers,
  scanProblems,
  alreadyComplete,
}: EntryIdentityPreflight): string | null {
  // Objects to migrate decide the label even beside blockers. Without any, the world can only be
  // marked complete, and a single blocker or scan problem rules that out.
  if (toMigrate.length > 0) return "Back up and give identities";
  return alreadyComplete || blockers.length + scanProblems.length > 0 ? null : "Mark this world complete";
}
