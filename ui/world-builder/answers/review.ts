/** The list of proposed changes: its words, its ticks, and the save that the ticked ones make. */
import { dequal } from "dequal";

import { hasText, ownValue } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { entryPathFor } from "../../store/entry-paths.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { readPlannerBody, writePlannerBody } from "../../store/rules/graphs/planner-body.ts";
import { HIDDEN_BY_FILTER } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, wikiLink } from "../../store/rules/wiki-links.ts";
import { isSameEntry } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { cutTo, displayFieldValue } from "./answer-values.ts";
import type { AnswerSource, EntryRef, ProposedChange } from "./proposed-changes.ts";

export type Review = readonly ProposedChange[];

const creations = (review: Review) => review.filter((change) => change.kind === "create-entry");

/**
 * Takes the whole review and not just the row, because an entry that is yet to be created has its
 * name only in its own create-entry change.
 */
export function changeRowText(
  change: ProposedChange,
  review: Review,
  snapshot: WorldBuilderSnapshot,
): { title: string; detail: string; replaces?: string } {
  // Looks in the world first, then among the planned creations; an id found in neither is shown as
  // it is.
  const nameOf = (id: string) =>
    snapshot.nameOf(id) ?? creations(review).find(({ entry }) => entry.id === id)?.entry.name ?? id;
  switch (change.kind) {
    case "create-entry": {
      const { type, name } = change.entry;
      return {
        title: `New ${(snapshot.typeLabel(type) ?? type).toLowerCase()}: ${name}`,
        detail: "A new entry with its name. You can fill in the rest afterwards.",
      };
    }
    case "set-field": {
      // Reads the shown form of the entry rather than change.previous. A replacing change had
      // something to replace, so if nothing can be displayed here, HIDDEN_BY_FILTER takes its
      // place.
      const shown = ownValue(snapshot.find(change.entry)?.shown().entry ?? {}, change.field);
      return {
        title: `${change.fieldName} for ${change.entry.name}`,
        detail: displayFieldValue(change.value, nameOf),
        ...(change.replaces && {
          replaces: `This replaces what is there now: ${displayFieldValue(shown, nameOf) || HIDDEN_BY_FILTER}`,
        }),
      };
    }
    case "add-note": {
      // Links turn into names before the cut, so the 160 limit counts readable text. The heading
      // then loses its asterisks and the backslashes that addNote put in: "**Who is \*he\*?**"
      // reads "Who is *he*?".
      const words = linksAsWords(change.text, nameOf);
      return {
        title: `A note on ${change.entry.name}`,
        detail: cutTo(
          words.replace(/^\*\*(.*)\*\*/, (_, question: string) => question.replace(/\\(.)/g, "$1")),
          160,
        ),
      };
    }
    case "link": {
      const { from, to, relationshipType: type } = change;
      return {
        title: `${from.name} and ${to.name}`,
        detail: `A new relationship: ${snapshot.relationshipType(type)?.label ?? type}`,
      };
    }
  }
}

/** Links for which `wordsOf` has none stay links. */
function linksAsWords(text: string, wordsOf: (id: string) => string | undefined): string {
  // Works from the last link to the first: a replacement changes the length of the text, and going
  // forwards would shift the start and end of every link still to come.
  return extractWikiLinks(text).reduceRight((rest, { id, start, end }) => {
    const words = wordsOf(id);
    return words === undefined ? rest : rest.slice(0, start) + words + rest.slice(end);
  }, text);
}

/**
 * True if the change cannot be saved without the created entry: it edits that entry, links to or
 * from it, or sets a field whose value holds its wiki link. A note that only mentions the entry
 * does not count, since the save can write the plain name instead.
 */
function needs(change: ProposedChange, created: EntryRef): boolean {
  if (change.kind === "create-entry") return false;
  if (change.kind === "link") return isSameEntry(change.from, created) || isSameEntry(change.to, created);
  // Stringifying the value finds the link whether it stands alone, in a list or inside longer
  // text.
  return (
    isSameEntry(change.entry, created) ||
    (change.kind === "set-field" && JSON.stringify(change.value).includes(wikiLink(created.id)))
  );
}

/**
 * Unticking a creation also unticks what needs it. Ticking works on the one row alone: untick a
 * new entry and its link goes too, tick the entry again and the link stays unticked.
 */
export function setChangeTicked(review: Review, key: string, ticked: boolean): Review {
  const dropped = ticked ? undefined : creations(review).find((change) => change.key === key);
  return review.map((change) =>
    change.key === key || (dropped && needs(change, dropped.entry))
      ? { ...change, approved: ticked }
      : change,
  );
}

/**
 * Catches what setChangeTicked lets through: a dependent change that was ticked again while its
 * creation stayed unticked.
 */
function untickedCreateProblems(review: Review): string[] {
  const unticked = creations(review).filter(({ approved }) => !approved);
  return review
    .filter((change) => change.approved && unticked.some(({ entry }) => needs(change, entry)))
    .map((change) =>
      change.kind === "link"
        ? `The link ${change.from.name} → ${change.to.name} needs an entry that is not ticked to be created.`
        : `The change to ${change.entry.name} needs an entry that is not ticked to be created.`,
    );
}

export interface WorldBuilderSave {
  entryEdits: LoadedEntry[];
  relationships: { from: string; to: string; type: string }[];
  /** The answers that the save carries. */
  answers: AnswerSource[];
}

/**
 * Saves all ticked changes or refuses with the list of problems. Creations go into the edits map
 * first, and later changes are folded onto the rows there, so each entry ends up as one edit
 * however many changes touch it.
 */
export function buildWorldBuilderSave(
  review: Review,
  rows: readonly LoadedEntry[],
): { ok: true; save: WorldBuilderSave } | { ok: false; problems: string[] } {
  const ticked = review.filter(({ approved }) => approved);
  const problems = untickedCreateProblems(review);
  if (ticked.length === 0) problems.push("Nothing is ticked, so there is nothing to save.");
  if (problems.length > 0) return { ok: false, problems };

  const unmade = creations(review).flatMap(({ approved, entry }) => (approved ? [] : entry));
  const edits = new Map<string, LoadedEntry>();
  const keyOf = ({ type, id }: EntryRef) => `${type}/${id}`;
  for (const { entry } of creations(ticked)) {
    const { type, id, name } = entry;
    // The loop goes on after a problem so that the person sees them all at once; a single one is
    // enough to refuse the save at the end.
    if (findEntryById(rows, id, type))
      problems.push(`${type} ${id} already exists, so it was not created again.`);
    edits.set(keyOf(entry), {
      type,
      relativePath: entryPathFor(type, id),
      entry: { id, name, entry_type: type },
      body: "",
      rawFrontmatter: {},
      parseErrors: [],
      byteHash: "",
    });
  }
  // Pending edits come before stored rows, so a second change to an entry builds on the first
  // instead of undoing it. A row with parse errors is refused just like a missing one.
  function rowOf(entry: EntryRef): LoadedEntry | undefined {
    const row = edits.get(keyOf(entry)) ?? findEntryById(rows, entry.id, entry.type);
    if (row?.parseErrors.length === 0) return row;
    problems.push(`${entry.name} is no longer in the world, so the changes to it were not saved.`);
    return undefined;
  }

  const relationships: WorldBuilderSave["relationships"] = [];
  for (const change of ticked) {
    if (change.kind === "create-entry") continue;
    if (change.kind === "link") {
      // Both ends must exist, but the entries themselves are not edited: only their ids go into
      // the relationship.
      if (rowOf(change.from) && rowOf(change.to))
        relationships.push({ from: change.from.id, to: change.to.id, type: change.relationshipType });
      continue;
    }
    const { entry } = change;
    const row = rowOf(entry);
    if (!row) continue;
    if (change.kind === "add-note") {
      // Whoever is not made is named all the same.
      const note = linksAsWords(change.text, (id) => unmade.find((one) => one.id === id)?.name);
      // Below the beats of a planner it would belong to the last one.
      const { opening, texts } = readPlannerBody(row.body);
      // An empty opening is filtered out, so the first note on a new entry starts the body without
      // blank lines above it.
      const body = writePlannerBody({ opening: [opening, note].filter(hasText).join("\n\n"), texts });
      edits.set(keyOf(entry), { ...row, body });
    } else if (
      dequal(ownValue(findEntryById(rows, entry.id, entry.type)?.entry ?? {}, change.field), change.previous)
    ) {
      // The comparison above uses the stored row and not the pending edit. Two ticked answers for
      // one field can therefore both pass, and the later one in the list wins.
      edits.set(keyOf(entry), { ...row, entry: { ...row.entry, [change.field]: change.value } });
    } else
      problems.push(
        `${change.fieldName} for ${entry.name} has changed since this list was made. Go back and review again.`,
      );
  }
  // Three changes to one vanished entry give the same sentence three times; the Set shows it once.
  if (problems.length > 0) return { ok: false, problems: [...new Set(problems)] };
  // Changes without a source add nothing to the answers, and an answer that led to two ticked
  // changes is listed twice.
  return {
    ok: true,
    save: {
      entryEdits: [...edits.values()],
      relationships,
      answers: ticked.flatMap(({ source }) => source ?? []),
    },
  };
}
