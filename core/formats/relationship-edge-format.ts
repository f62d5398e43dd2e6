// The text of one relationship, `relationships/<id>.yaml`: its strict reader, its writer, and what a save makes of the
// text on disk. Whether its two entries and its type exist is not judged here. Touches no disk.

import { randomUUID } from "node:crypto";

import type { RelationshipEdge, RelationshipEdgeDraft } from "../../common/relationships.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { existingRecordIdentity, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { loadWithTexts, yamlCompat } from "../../common/yaml.ts";
import {
  DUMP_OPTIONS,
  preserveUnknownContent,
  RELATIONSHIP_EDGE_ANCHORS,
} from "./preserve-unknown-content.ts";
import { RESERVED_ID_STEMS } from "./relationship-names.ts";
import { isMissing } from "./relationship-type-format.ts";

const UNKNOWN_CONTENT = "<unknown-content>";
/**
 * Reader, writer and key set all draw on this list, so a new optional text field is added here
 * once and none of the three can fall out of step.
 */
const OPTIONAL_TEXTS = ["notes", "mirror_of", "valid_from", "valid_to"] as const;
/**
 * `score` stays out because the reader demands a number for it, while every key listed here must
 * arrive as a string or be refused.
 */
export const EDGE_TEXT_KEYS: ReadonlySet<string> = new Set([
  "id",
  "from_entry_id",
  "to_entry_id",
  "type",
  ...OPTIONAL_TEXTS,
  "created_at",
  "updated_at",
]);

export class RelationshipEdgeShapeError extends Error {
  override readonly name = "RelationshipEdgeShapeError";
  /** Null while no id is known. */
  readonly edgeId: string | null;
  readonly path: string;

  /**
   * With an id the message opens `[edge "a1" / score]`; with null it shows the path alone, as in
   * `[<root>]`.
   */
  constructor(edgeId: string | null, path: string, reason: string) {
    super(`[${edgeId === null ? path : `edge "${edgeId}" / ${path}`}] ${reason}`);
    this.edgeId = edgeId;
    this.path = path;
  }
}

export function parseRelationshipEdgeYaml(text: string): RelationshipEdge {
  let file: unknown;
  try {
    file = loadWithTexts(text, EDGE_TEXT_KEYS);
  } catch (error) {
    throw new RelationshipEdgeShapeError(null, "<root>", `YAML parse error: ${messageOf(error)}`);
  }
  if (!isMapping(file)) throw new RelationshipEdgeShapeError(null, "<root>", "edge YAML must be a mapping");

  // Trimmed, so " a1 " reads as "a1". An empty string already fails inside `requireText`; the next
  // check catches an id made of spaces only.
  const id = requireText(file["id"], null, "id").trim();
  if (id === "") throw new RelationshipEdgeShapeError(null, "id", "must be non-empty");
  // From here on the id is known, so each failure names the edge as well as the key.
  const textAt = (key: string): string => requireText(file[key], id, key);

  const ends = {
    from_entry_id: textAt("from_entry_id"),
    to_entry_id: textAt("to_entry_id"),
    type: textAt("type"),
  };
  const score = file["score"];
  // YAML can spell infinity and not-a-number, and both have the type number, so the type check
  // alone would let them through.
  if (typeof score !== "number" || !Number.isFinite(score)) {
    throw new RelationshipEdgeShapeError(id, "score", "must be a finite number");
  }
  // An absent, null or empty option leaves no key at all in the result, so `notes: ""` reads the
  // same as no notes. A present value that is not a string still throws.
  const options = OPTIONAL_TEXTS.filter((key) => !isMissing(file[key])).map((key) => [key, textAt(key)]);
  const objectUid = file["object_uid"];
  return {
    id,
    ...(objectUid !== undefined && objectUid !== null && { object_uid: objectUid }),
    ...ends,
    score,
    ...(Object.fromEntries(options) as Partial<RelationshipEdge>),
    created_at: textAt("created_at"),
    updated_at: textAt("updated_at"),
  };
}

/**
 * Writes the known fields only, in a fixed order. Anything else that a file holds has to be merged
 * back by the caller.
 */
export function serialiseRelationshipEdgeYaml(edge: RelationshipEdge): string {
  const { id, object_uid, from_entry_id, to_entry_id, type, score, created_at, updated_at } = edge;
  const record = {
    id,
    ...(object_uid !== undefined && object_uid !== null && { object_uid }),
    from_entry_id,
    to_entry_id,
    type,
    score,
    ...Object.fromEntries(
      OPTIONAL_TEXTS.filter((key) => !isMissing(edge[key])).map((key) => [key, edge[key]]),
    ),
    created_at,
    updated_at,
  };
  return yamlCompat.dump(record, DUMP_OPTIONS);
}

/** The id that an edge is saved under: its own, or a fresh one. */
export function assignRelationshipEdgeId(edge: { id?: unknown }): string {
  // A non-string id gives false and a blank one gives "", so both fall through to the random id.
  const id = (typeof edge.id === "string" && edge.id.trim()) || randomUUID();
  if (!RESERVED_ID_STEMS.includes(id)) return id;
  const reason = `id "${id}" is reserved (collides with the relationships folder layout)`;
  throw new RelationshipEdgeShapeError(id, "id", reason);
}

/** The text a save lands, made from the edge and the text it replaces (null: there is no file). */
export function prepareRelationshipEdgeBytes(edge: RelationshipEdgeDraft, prior: string | null): string {
  const id = assignRelationshipEdgeId(edge);
  const now = new Date().toISOString();
  // Null has two causes here, no file or an unreadable one; the checks on `prior` and `known`
  // below tell them apart.
  const known = prior === null ? null : parseIfEdge(prior);
  // The identity sent with the draft is dropped; the one written is resolved from the text on
  // disk.
  const { object_uid: _incoming, ...content } = edge;
  const candidate = serialiseRelationshipEdgeYaml({
    ...content,
    id,
    ...resolveObjectUidForWrite(existingRecordIdentity(prior)),
    created_at: edge.created_at || known?.created_at || now,
    updated_at: now,
  });
  if (prior === null) return requireReadable(candidate, edge);

  if (!known) {
    throw new RelationshipEdgeShapeError(
      id,
      UNKNOWN_CONTENT,
      "the existing file could not be read as a relationship edge, so a save cannot prove what it would overwrite; refusing to replace it",
    );
  }
  // The old edge as this writer would put it. Set against `prior`, it shows which parts of the old
  // text the writer cannot express, as opposed to known fields that the save changed or removed.
  const carried = serialiseRelationshipEdgeYaml(known);
  const merged = preserveUnknownContent(prior, candidate, carried, RELATIONSHIP_EDGE_ANCHORS);
  if (!merged.ok) throw new RelationshipEdgeShapeError(id, UNKNOWN_CONTENT, merged.reason);
  return requireReadable(merged.bytes, edge);
}

/** What the next reader refuses would be on disk and yet on no screen, and no later save could mend it. */
function requireReadable(text: string, { id }: RelationshipEdgeDraft): string {
  // Parsing also validates the draft: a score that is not finite, or an empty `type`, throws here
  // before any text is returned. An id sent as " a1 " is written as "a1", differs from what was
  // sent and is refused.
  const readId = parseRelationshipEdgeYaml(text).id;
  // The file is named after the id as sent.
  if (typeof id !== "string" || id === readId) return text;
  throw new RelationshipEdgeShapeError(id, "id", `would be read back as "${readId}"`);
}

/**
 * Drops the reason for the failure; the save reports its own refusal instead.
 */
function parseIfEdge(text: string): RelationshipEdge | null {
  try {
    return parseRelationshipEdgeYaml(text);
  } catch {
    return null;
  }
}

function requireText(value: unknown, edgeId: string | null, path: string): string {
  if (isMissing(value)) throw new RelationshipEdgeShapeError(edgeId, path, "is required");
  if (typeof value !== "string") throw new RelationshipEdgeShapeError(edgeId, path, "must be a string");
  return value;
}
