// Examples for an installation without a collaboration service, made from the owner's own entries. They pass through
// the same review as real proposals, and none is ever written: there is no service to confirm the owner.

import { identityOfEntry } from "../../../common/collab/entry-identity.ts";
import { KEY_SEPARATOR } from "../../../common/collab/change-review.ts";
import type { ObjectState, ProposedChangeSet, ProposedObject } from "../../../common/collab/proposals.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import { shown } from "../../../common/unknown-values.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * The owner's entry as it stands, which serves as the starting point of every example made from
 * it.
 */
export interface ProposalSeed extends ObjectState {
  objectUid: string;
  label: string;
  objectKind: string;
}

const FIRST_AUTHOR = { author: "demo-maren", authorName: "Maren Holt", authorRole: "admin" } as const;
const SECOND_AUTHOR = { author: "demo-tobias", authorName: "Tobias Reed", authorRole: "editor" } as const;

/** The same seeds at every load, so that the examples keep their identity. A decision cannot be filed under a blank. */
export function seedsFromEntries(entries: readonly ParsedEntry[], limit = 3): ProposalSeed[] {
  // Entries without a usable identity are dropped before the cut, so they use up no place. Sorting
  // also precedes the cut: paths c, a, d, b with a limit of 3 give a, b, c, whatever order the
  // entries came in.
  const collator = new Intl.Collator();
  return entries
    .map((entry) => ({ entry, objectUid: identityOfEntry(entry) }))
    .filter(({ objectUid }) => objectUid !== "" && !objectUid.includes(KEY_SEPARATOR))
    .sort((a, b) => collator.compare(a.entry.relativePath, b.entry.relativePath))
    .slice(0, limit)
    .map(({ entry: { frontmatter, body, type }, objectUid }) => ({
      objectUid,
      label: shown(frontmatter["name"] ?? frontmatter["id"] ?? objectUid),
      objectKind: shown(frontmatter["type"] ?? type),
      frontmatter,
      body,
    }));
}

/**
 * The number of seeds decides what can be shown: none gives no example, one the summary, two also
 * the tag, and three or more all four. Seeds after the third are not used. The sets are returned
 * newest first by their fixed timestamps.
 */
export function proposalsFromLocalWorld(seeds: readonly ProposalSeed[]): ProposedChangeSet[] {
  const [first, second, third] = seeds.toSorted((a, b) => byCodeUnits(a.objectUid, b.objectUid));
  if (!first) return [];
  if (!second) return [addedSummary(first)];
  if (!third) return [addedSummary(first), addedTag(second)];
  return [
    addedSummary(first),
    addedTag(second),
    conflictingRewrite(third),
    coupledRename(first, [second, third]),
  ];
}

/**
 * The uid comes from the seed and the timestamp is fixed, so nothing here depends on the clock. A
 * summary that the entry already has is replaced in the proposal.
 */
function addedSummary(seed: ProposalSeed): ProposedChangeSet {
  return {
    changesetUid: `demo-summary-${seed.objectUid}`,
    ...FIRST_AUTHOR,
    intent: `Added a one-line summary to ${seed.label}`,
    timestamp: "2026-09-09T09:14:00Z",
    note: "A short summary line so the entry reads well in lists. Nothing else touched.",
    objects: [edited(seed, { summary: `${seed.label}, in one line.` })],
  };
}

function addedTag(seed: ProposalSeed): ProposedChangeSet {
  return {
    changesetUid: `demo-tag-${seed.objectUid}`,
    ...SECOND_AUTHOR,
    intent: `Tagged ${seed.label} for the middle act`,
    timestamp: "2026-09-09T08:52:00Z",
    note: "Marking the entries the middle act depends on.",
    objects: [edited(seed, { act: "middle" })],
  };
}

/**
 * The conflict is made by inventing the base. For a body "Text." the base is "Text." plus a draft
 * line, the owner's copy is "Text.", and the proposal is "Text." plus the rewrite. Both sides thus
 * differ from the base and from each other. `edited` only supplies the uid, label and kind here,
 * as its base and proposed are overridden.
 */
function conflictingRewrite(seed: ProposalSeed): ProposedChangeSet {
  const { frontmatter, body } = seed;
  return {
    changesetUid: `demo-conflict-${seed.objectUid}`,
    ...FIRST_AUTHOR,
    intent: `Rewrote ${seed.label}`,
    timestamp: "2026-09-09T06:12:00Z",
    note: "This one collides with an edit you made after I started.",
    objects: [
      {
        ...edited(seed, {}),
        base: { frontmatter, body: `${body}\n\n(an earlier draft)` },
        proposed: { frontmatter, body: `${body}\n\nRewritten at greater length, with the feud spelled out.` },
      },
    ],
  };
}

/**
 * The followers name the renamed entry as their cause, so its own edit has to be in the same set:
 * a cause that is not there blocks the whole set. The new name is built once, so that a label
 * "Mill" gives "Mill of the North" both in the rename and in each follower's `liege`.
 */
function coupledRename(renamed: ProposalSeed, followers: ProposalSeed[]): ProposedChangeSet {
  const name = `${renamed.label} of the North`;
  return {
    changesetUid: `demo-coupled-${renamed.objectUid}`,
    ...FIRST_AUTHOR,
    intent: `Renamed ${renamed.label}, and updated what referred to it`,
    timestamp: "2026-09-09T05:00:00Z",
    note: "The rename is the change I made; the other two only follow from it.",
    objects: [
      edited(renamed, { name }),
      ...followers.map((seed) => ({
        ...edited(seed, { liege: name }),
        causedByObjectUid: renamed.objectUid,
        descendants: `Follows the rename of ${renamed.label}.`,
      })),
    ],
  };
}

/**
 * The base is the owner's present entry, so only the given fields can differ. They win over keys
 * of the same name, and the spread makes a new record, which leaves the seed's frontmatter
 * unchanged for the other examples that share it.
 */
function edited(seed: ProposalSeed, fields: Record<string, string>): ProposedObject {
  const { objectUid, label, objectKind, frontmatter, body } = seed;
  const proposed = { frontmatter: { ...frontmatter, ...fields }, body };
  return { objectUid, label, objectKind, base: { frontmatter, body }, proposed };
}
