// A newer build may write keys and records that this one does not model. Every writer of a settings file or a
// one-file object rebuilds the whole file from its own model, so before it writes, what it cannot carry is grafted
// from the file on disk into its output. What has no certain place refuses the save; nothing is guessed.
//
// The engine knows no format. It compares three documents: the prior (what is on disk), the known projection (the
// prior through the family's own reader and writer) and the candidate (what this save would write).

import { CANNOT_PLACE_BACK } from "../../common/persistence.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { parseEditedJson } from "../base/utf8-text.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { keepYamlComments } from "./commented-front-matter.ts";

/** How the elements of one list are told apart across a save. */
export interface ArrayAnchor {
  /** The keys that lead to the list, joined by `.`. */
  arrayPath: string;
  /** The field that identifies an element. */
  anchorKey: string;
  /** Only where no editor can change that field, so that a vanished value must be a removed element. */
  keyIsStableIdentity: boolean;
}

/** The caller removed this one element on purpose, so its unknown content may go with it. */
export interface AuthorisedDeletion {
  arrayPath: string;
  anchorValue: unknown;
}

export interface PreservationRefusal {
  ok: false;
  reason: string;
  /** Empty when the document was refused as a whole. */
  unresolvedPaths: string[];
}

/** `graftedPaths` lists everything carried over from the prior, in processing order. */
export type PreservationOutcome = { ok: true; bytes: string; graftedPaths: string[] } | PreservationRefusal;
export type TreePreservationOutcome =
  | { ok: true; tree: Mapping; graftedPaths: string[] }
  | PreservationRefusal;

export const RELATIONSHIP_EDGE_ANCHORS: readonly ArrayAnchor[] = [];
export const SCHEMA_ANCHORS: readonly ArrayAnchor[] = [
  { arrayPath: "fields", anchorKey: "id", keyIsStableIdentity: true },
  { arrayPath: "fields.columns", anchorKey: "id", keyIsStableIdentity: true },
];
export const ENUM_LIST_ANCHORS: readonly ArrayAnchor[] = [
  { arrayPath: "values", anchorKey: "id", keyIsStableIdentity: true },
];
export const CALENDAR_ANCHORS: readonly ArrayAnchor[] = [
  { arrayPath: "months", anchorKey: "name", keyIsStableIdentity: false },
  { arrayPath: "moons", anchorKey: "name", keyIsStableIdentity: false },
];

export const DUMP_OPTIONS = { lineWidth: 120, noRefs: true } as const;

type Mapping = Record<string, unknown>;
/** Keys and positions from the root. Kept apart from the text of a path, in which a key holding `.` or `[` would be
 * taken for a way through containers. */
type Segments = readonly (string | number)[];
type Container = Mapping | unknown[];

/** The address of every node below `value`, containers included: `fields[0].hint`. */
export function contentPaths(value: unknown, prefix = ""): string[] {
  return nodesBelow(value, []).map((segments) => prefix + pathText(segments, prefix !== ""));
}

export function mergeUnknownContentTrees(
  prior: unknown,
  candidate: unknown,
  known: unknown,
  anchors: readonly ArrayAnchor[],
  authorisedDeletions: readonly AuthorisedDeletion[] = [],
): TreePreservationOutcome {
  if (!isMapping(prior) || !isMapping(candidate) || !isMapping(known)) {
    return refusal("preservation needs three mappings: prior, candidate and the prior round trip");
  }

  // The caller still holds its candidate, and nothing of the file may leak into it.
  const working = structuredClone(candidate);
  const graftedAt = new Map<Container, Set<string>>();
  const grafted: Segments[] = [];
  const settled: Segments[] = [];
  const graftedPaths: string[] = [];
  const unresolvedPaths: string[] = [];

  for (const segments of unknownNodes(prior, known)) {
    if (grafted.some((above) => isBelow(segments, above))) {
      graftedPaths.push(pathText(segments));
      continue;
    }
    if (settled.some((above) => isBelow(segments, above))) continue;

    const target = resolveGraftTarget(working, prior, known, segments, anchors, authorisedDeletions);
    if (target === "deleted-with-visible-element") {
      settled.push(segments);
      continue;
    }
    // A position in a list that the writer knows says nothing about where the element belongs after the edit.
    if (target === "unresolvable" || !("key" in target)) {
      // A key that somebody left without a value holds nothing to lose.
      const isEmptyKey = typeof segments.at(-1) === "string" && valueAt(prior, segments) === null;
      if (!isEmptyKey) unresolvedPaths.push(pathText(segments));
      continue;
    }
    const { parent, key } = target;
    const alreadyGrafted = graftedAt.get(parent) ?? new Set();
    if (alreadyGrafted.has(key)) {
      unresolvedPaths.push(pathText(segments));
      continue;
    }
    // A value that the save itself puts here is newer than the one on disk: the old one must not undo the edit.
    if (Object.hasOwn(parent, key)) {
      settled.push(segments);
      continue;
    }
    setOwn(parent, key, structuredClone(valueAt(prior, segments)));
    graftedAt.set(parent, alreadyGrafted.add(key));
    grafted.push(segments);
    graftedPaths.push(pathText(segments));
  }

  if (unresolvedPaths.length > 0) {
    return refusal(
      `${CANNOT_PLACE_BACK} (the element it belonged to was removed, or nothing identifies it any more): ${unresolvedPaths.join(", ")}. Nothing was written, because completing the save would delete content nobody asked to remove`,
      unresolvedPaths,
    );
  }
  return { ok: true, tree: working, graftedPaths };
}

/** For YAML files. But for the comments of the prior, the answer is always written anew. */
export function preserveUnknownContent(
  priorBytes: string,
  candidateBytes: string,
  priorRoundTripped: string,
  anchors: readonly ArrayAnchor[],
  authorisedDeletions: readonly AuthorisedDeletion[] = [],
): PreservationOutcome {
  let trees: unknown[];
  try {
    trees = [priorBytes, candidateBytes, priorRoundTripped].map((text) => yamlCompat.load(text));
  } catch (error) {
    return refusal(`a document could not be re-read while preserving unknown content: ${messageOf(error)}`);
  }
  const [prior, candidate, known] = trees;
  const merged = mergeUnknownContentTrees(prior, candidate, known, anchors, authorisedDeletions);
  if (!merged.ok) return merged;
  const written = yamlCompat.dump(merged.tree, DUMP_OPTIONS);
  return { ok: true, bytes: keepYamlComments(priorBytes, written), graftedPaths: merged.graftedPaths };
}

/** For JSON files whose root is a list, which the wrapper key turns into a mapping for the merge. */
export function preserveUnknownContentJson(
  priorBytes: string,
  candidateValue: unknown,
  knownValue: unknown,
  wrapperKey: string,
  anchors: readonly ArrayAnchor[],
): PreservationOutcome {
  let prior: unknown;
  try {
    prior = parseEditedJson(priorBytes);
  } catch (error) {
    return refusal(
      `the prior JSON could not be re-read while preserving unknown content: ${messageOf(error)}`,
    );
  }
  const wrap = (value: unknown): Mapping => ({ [wrapperKey]: value });
  const merged = mergeUnknownContentTrees(wrap(prior), wrap(candidateValue), wrap(knownValue), anchors);
  if (!merged.ok) return merged;
  return {
    ok: true,
    bytes: JSON.stringify(merged.tree[wrapperKey], null, 2),
    graftedPaths: merged.graftedPaths,
  };
}

/** What the known projection lacks, shallowest first, so that a grafted container brings everything below it along. */
function unknownNodes(prior: Mapping, known: Mapping): Segments[] {
  const { compare } = new Intl.Collator();
  return nodesBelow(prior, [])
    .filter((segments) => !holdsNode(known, segments))
    .map((segments) => ({ segments, text: pathText(segments) }))
    .sort((a, b) => a.segments.length - b.segments.length || compare(a.text, b.text))
    .map(({ segments }) => segments);
}

type GraftTarget =
  | { parent: Mapping; key: string }
  | { parent: unknown[] }
  | "unresolvable"
  | "deleted-with-visible-element";

/** Where in the working tree the prior's node belongs now. */
function resolveGraftTarget(
  working: Mapping,
  prior: Mapping,
  known: Mapping,
  segments: Segments,
  anchors: readonly ArrayAnchor[],
  authorisedDeletions: readonly AuthorisedDeletion[],
): GraftTarget {
  let cursor: unknown = working;
  for (const [index, segment] of segments.slice(0, -1).entries()) {
    const priorNode = valueAt(prior, segments.slice(0, index + 1));
    if (typeof segment === "string") {
      if (!isMapping(cursor)) return "unresolvable";
      if (!Object.hasOwn(cursor, segment)) {
        if (!isMapping(priorNode)) return "unresolvable";
        setOwn(cursor, segment, {});
      }
      cursor = cursor[segment];
      continue;
    }

    if (!Array.isArray(cursor)) return "unresolvable";
    const arrayPath = arrayPathFor(segments, index);
    const anchor = anchors.find((candidate) => candidate.arrayPath === arrayPath);
    // Positions shift when elements come, go or move.
    if (!anchor || !isMapping(priorNode) || !Object.hasOwn(priorNode, anchor.anchorKey))
      return "unresolvable";
    const anchorValue = priorNode[anchor.anchorKey];
    const isTheElement = (element: unknown): boolean =>
      isMapping(element) &&
      Object.hasOwn(element, anchor.anchorKey) &&
      element[anchor.anchorKey] === anchorValue;

    const matches: unknown[] = cursor.filter(isTheElement);
    if (matches.length === 1) {
      cursor = matches[0];
      continue;
    }
    if (matches.length > 1) return "unresolvable";
    // An element that the known projection lacks was never on the screen, so nobody can have removed it there. Under
    // a key that can be edited, a vanished value may be a rename, which only the caller's own word rules out.
    const knownList = valueAt(known, segments.slice(0, index));
    const wasVisible = Array.isArray(knownList) && knownList.some(isTheElement);
    const wasAuthorised = authorisedDeletions.some(
      (deletion) => deletion.arrayPath === arrayPath && deletion.anchorValue === anchorValue,
    );
    const wasRemoved = wasVisible && (anchor.keyIsStableIdentity || wasAuthorised);
    return wasRemoved ? "deleted-with-visible-element" : "unresolvable";
  }

  const last = segments.at(-1);
  if (typeof last === "string") return isMapping(cursor) ? { parent: cursor, key: last } : "unresolvable";
  return Array.isArray(cursor) ? { parent: cursor } : "unresolvable";
}

function nodesBelow(value: unknown, above: Segments): Segments[] {
  if (!Array.isArray(value) && !isMapping(value)) return [];
  const members: [string | number, unknown][] = Array.isArray(value)
    ? value.map((element, position) => [position, element])
    : Object.entries(value);
  return members.flatMap(([segment, member]) => {
    const own = [...above, segment];
    return [own, ...nodesBelow(member, own)];
  });
}

function pathText(segments: Segments, continues = false): string {
  return segments
    .map((segment, index) => {
      if (typeof segment === "number") return `[${segment}]`;
      return index === 0 && !continues ? segment : `.${segment}`;
    })
    .join("");
}

function arrayPathFor(segments: Segments, index: number): string {
  return segments
    .slice(0, index)
    .filter((segment) => typeof segment === "string")
    .join(".");
}

function isBelow(segments: Segments, above: Segments): boolean {
  return segments.length > above.length && above.every((segment, index) => segments[index] === segment);
}

function holdsNode(root: unknown, segments: Segments): boolean {
  const parent = valueAt(root, segments.slice(0, -1));
  const last = segments.at(-1) as string | number;
  if (typeof last === "number") return Array.isArray(parent) && last < parent.length;
  return isMapping(parent) && Object.hasOwn(parent, last);
}

function valueAt(root: unknown, segments: Segments): unknown {
  let node = root;
  for (const segment of segments) {
    if (typeof segment === "number") node = Array.isArray(node) ? node[segment] : undefined;
    else node = isMapping(node) && Object.hasOwn(node, segment) ? node[segment] : undefined;
  }
  return node;
}

/** Defined, not assigned: an assigned `__proto__` would vanish. */
function setOwn(parent: Mapping, key: string, value: unknown): void {
  Object.defineProperty(parent, key, { value, enumerable: true, configurable: true, writable: true });
}

function refusal(reason: string, unresolvedPaths: string[] = []): PreservationRefusal {
  return { ok: false, reason, unresolvedPaths };
}
