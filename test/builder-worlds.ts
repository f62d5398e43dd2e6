/** Small worlds with the built-in entry types and questions. */
import type { RelationshipEdge, RelationshipType } from "../common/relationships.ts";
import type { Schema } from "../common/schemas.ts";
import { load } from "../common/yaml.ts";
import { BUNDLED_RELATIONSHIP_TYPES_YAML } from "../core/formats/built-in-relationship-types.ts";
import { BUNDLED_SCHEMAS } from "../core/formats/entry-types/built-in-schemas.ts";
import type { LoadedEntry } from "../ui/store/loaded-entry.ts";
import { coreQuestionLibrary } from "../ui/world-builder/library/core-library.ts";
import type { Surroundings } from "../ui/world-builder/offers.ts";
import { newSession, settleQuestion, type WorldBuilderSubject } from "../ui/world-builder/session/session.ts";
import { worldBuilderSnapshot } from "../ui/world-builder/snapshot.ts";

/**
 * Parsed once and shared by every world made here, so a test must not change them.
 */
const schemas = BUNDLED_SCHEMAS.map(({ yaml }) => load(yaml) as Schema);
const relationshipTypes = (load(BUNDLED_RELATIONSHIP_TYPES_YAML) as { types: RelationshipType[] }).types;

/**
 * `row("character", "Ann")` gets the id `ann` and the path `characters/ann.md`. The fields are
 * spread last and can replace the id, which the path then follows; the folder is always the `type`
 * argument with an "s" added. The name is only put in lower case, so a space in it stays in the
 * id.
 */
export function row(type: string, name: string, fields: object = {}, body = ""): LoadedEntry {
  const entry = { id: name.toLowerCase(), name, entry_type: type, ...fields };
  return {
    type,
    relativePath: `${type}s/${entry.id}.md`,
    entry,
    body,
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "read",
  };
}

/** Seen with the spoiler level at public. */
export function worldOf(rows: LoadedEntry[], ...friends: [from: string, to: string][]): Surroundings {
  // The pairs hold ids and not names: `["ann", "ben"]` joins the rows named Ann and Ben.
  const edges = friends.map(
    ([from, to]) => ({ from_entry_id: from, to_entry_id: to, type: "friendship" }) as RelationshipEdge,
  );
  return {
    library: coreQuestionLibrary(),
    context: { worldType: null, genre: null, packs: [] },
    snapshot: worldBuilderSnapshot({ rows, schemas, relationshipTypes, edges, threshold: "public" }),
  };
}

/**
 * Agrees with what `row("character", "Ann")` makes, so a world with that row contains this
 * subject.
 */
export const ANN = { kind: "entry", type: "character", id: "ann", name: "Ann" } as const;

/**
 * Settles the questions one after another, each on the session that the last one returned. With no
 * outcomes, the new session comes back as it is.
 */
export function sessionWith(
  subject: WorldBuilderSubject,
  outcomes: Record<string, Parameters<typeof settleQuestion>[2]>,
) {
  const session = newSession(subject, { worldUid: "w", libraryVersions: { core: 1 } });
  return Object.entries(outcomes).reduce((now, [key, outcome]) => settleQuestion(now, key, outcome), session);
}
