// Labelled years on a world's timeline, `anchors.json`, and the older calendar settings, `CALENDAR.md`, which are only
// read.

import path from "node:path";

import { readPlainText } from "../base/plain-files.ts";
import type { ExpectedPrior } from "../../common/one-file.ts";
import type { OldCalendarSettings, TimelineAnchor } from "../../common/world-settings.ts";
import { isMapping } from "../../common/unknown-values.ts";
import type { ReadAuthority } from "./read-tokens.ts";
import {
  parseListStrict,
  prepareListBytes,
  readListFile,
  refuseUnreadableItems,
  writeListFile,
} from "./json-list-file.ts";
import type { ListFileFormat } from "./json-list-file.ts";
import { singletonPath } from "../formats/singleton-keys.ts";

/**
 * Reading, strict parsing and writing all take this one description, so they agree on what counts
 * as an anchor. A change here shifts all three together.
 */
const FORMAT: ListFileFormat<TimelineAnchor> = {
  family: "timeline-anchors",
  isReadable: isAnchor,
  modelled: ({ id, year, era, label }) => ({ id, year, era, label }),
  reasons: {
    notJson: "the timeline settings file cannot be read",
    notAList: "the file is not a list of anchors",
  },
  unreadablePrior: "the existing file could not be read as an anchor list",
  intent: "Save timeline anchors",
  subsystem: "timeline:writeAnchors",
};

/**
 * Empty texts, negative years and additional fields all pass; only the types of the four fields
 * count.
 */
function isAnchor(value: unknown): value is TimelineAnchor {
  return (
    isMapping(value) &&
    typeof value["year"] === "number" &&
    ["id", "era", "label"].every((key) => typeof value[key] === "string")
  );
}

/** The list to show, and what a save may build on. Never fails. */
export async function readAnchorsWithBytes(
  root: string,
): Promise<{ anchors: TimelineAnchor[]; authority: ReadAuthority }> {
  const { items, authority } = await readListFile(root, FORMAT);
  // A list that could not be read is shown as empty too. Only `authority` tells the two apart, so
  // it must travel with the anchors.
  return { anchors: items ?? [], authority };
}

/** Null when no list can be saved over the text. */
export const parseAnchorsStrict = (bytes: string) => parseListStrict(bytes, FORMAT);

/** Answers the text that the file holds now. */
export function writeAnchors(
  root: string,
  anchors: readonly TimelineAnchor[],
  expectedPrior: ExpectedPrior,
): Promise<string> {
  // The text is planned from the prior that the writer hands in, through the same function that
  // plans an action, so both roads give the same bytes.
  return writeListFile(root, expectedPrior, FORMAT, (prior) => planAnchorsWrite(root, prior, anchors));
}

export function planAnchorsWrite(
  root: string,
  prior: string | null,
  anchors: readonly TimelineAnchor[],
): string {
  const target = path.join(root, singletonPath("timeline-anchors"));
  // The declared type proves nothing for anchors that arrived as data, so they are examined before
  // any text is made.
  refuseUnreadableItems(target, anchors, FORMAT);
  return prepareAnchorsBytes(target, prior, anchors);
}

export function prepareAnchorsBytes(
  target: string,
  prior: string | null,
  anchors: readonly TimelineAnchor[],
): string {
  return prepareListBytes(target, prior, anchors, FORMAT);
}

/**
 * Takes `current_year: "1024 AE"` apart into 1024 and AE. Only blanks and tabs may stand between
 * the two; a line break there would let the first word of the next line pass for the era.
 */
const CURRENT_YEAR = /current_year:\s*"?(-?\d+)[ \t]*([A-Za-z]*)"?/i;

/** Never fails. */
export async function readCalendarConfig(root: string): Promise<OldCalendarSettings> {
  const nothing = { currentYear: null, era: null };
  let text: string;
  try {
    text = await readPlainText(path.join(root, "CALENDAR.md"));
  } catch {
    return nothing;
  }
  // Without a match `digits` is undefined, which `Number` turns into NaN, and the test below
  // answers `nothing`. Year 0 is kept, -5 is not, and an era that matched no letters becomes null.
  const [, digits, era] = CURRENT_YEAR.exec(text) ?? [];
  const year = Number(digits);
  return Number.isFinite(year) && year >= 0 ? { currentYear: year, era: era || null } : nothing;
}
