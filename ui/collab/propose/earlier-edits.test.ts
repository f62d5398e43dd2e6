/*
 * Checks how withEarlierEdits and requestOf build each new proposal on the ones before it, with
 * rows and edits made by hand. The first test plays both sides in turns: a draft is written on
 * `authors`, sent against the owner's text and ruled on before the next begins. The second pins
 * which of two proposals wins when either has come back in a fresh copy. Edits are listed from
 * oldest to newest, and the result depends on that order.
 */
import { expect, test } from "vitest";

import { BODY_FIELD } from "../../../common/collab/change-review.ts";
import type { EarlierEdit } from "../../../common/collab/submission.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import { withEarlierEdits } from "./earlier-edits.ts";
import { type DraftEntry, requestOf, withText } from "./proposal-draft.ts";

const MIRA: DraftEntry = {
  entryType: "character",
  entryId: "mira",
  fields: {},
  attachments: [],
  create: false,
};
/**
 * The uid must match the `objectUid` of the edits below, since withEarlierEdits skips an edit
 * about another object.
 */
const rowOf = (body: string, more = {}) =>
  toLoadedEntry({
    relativePath: "characters/mira.md",
    id: "mira",
    type: "character",
    frontmatter: { object_uid: "m", ...more },
    body,
  } as never);

const START = "The ferry is slow.\n\nThe mill is old.\n\n> [spoiler:hidden] The miller is a spy.\n";
const CHANGES = [
  (text: string) => text.replace("mill is old.", "mill is old. It creaks at night."),
  (text: string) => text.replace("The ferry is slow.\n\n", ""),
  (text: string) => text.replace("is a spy.", "is a spy. His wife knows it."),
];
const NOTE = "The owner looked at this.\n\n";
const RULINGS = ["taken", "declined", "waiting"] as const;

test("three proposals for one text, decided in any way, with a fresh copy while one is written", () => {
  // The base-3 digits of `run` give the three rulings, and each block of 27 runs moves the fresh
  // copy by one turn. Run 32 gives waiting, declined, taken with the copy at turn 1. From run 81
  // on, `freshCopyAt` is 3, which no turn reaches, so no copy arrives.
  for (let run = 0; run < 27 * 4; run += 1) {
    const rulings = [run % 3, Math.floor(run / 3) % 3, Math.floor(run / 9) % 3].map((one) => RULINGS[one]!);
    const freshCopyAt = Math.floor(run / 27);
    let [owners, copy] = [START, START];
    let edits: EarlierEdit[] = [];
    let expected = START;
    for (const [turn, change] of CHANGES.entries()) {
      const { authors } = withEarlierEdits(rowOf(copy), edits);
      const draft = withText(MIRA, authors, change(authors.body));
      // The copy arrives between writing and sending: the draft's text comes from the old row, the
      // request is built on the new one.
      if (turn === freshCopyAt) {
        owners = copy = NOTE + owners;
        expected = NOTE + expected;
        edits = edits.map((edit) => (edit.isTaken ? { ...edit, isInCopy: true } : edit));
      }
      const [sent] = requestOf(
        { intent: "", aiAssisted: false, entries: [draft] },
        [rowOf(copy)],
        edits,
      ).entries;
      const before = sent!.base?.body ?? copy;
      expect(before, "a false start would be a conflict").toBe(owners);
      // A declined edit never enters the list, so the next draft must come out without its words.
      if (rulings[turn] === "declined") continue;
      expected = change(expected);
      const isTaken = rulings[turn] === "taken";
      if (isTaken) owners = sent!.body;
      edits.push({ objectUid: "m", field: BODY_FIELD, before, after: sent!.body, isTaken });
    }
    const { authors } = withEarlierEdits(rowOf(copy), edits);
    expect(authors.body, `${rulings.join(", ")}, fresh copy at ${freshCopyAt}`).toBe(expected);
  }
});

const MILL = "The mill is old.\n";

test.each([
  {
    change: "hidden",
    first: "The mill is old.\n\nThe baker burned the mill. He fled to Ashford.\n",
    second: "The mill is old.\n\n> [spoiler:hidden] The baker burned the mill.\n",
  },
  {
    change: "corrected",
    first: "The mill is old. The beker burned it.\n",
    second: "The mill is old. The baker burned it.\n",
  },
  {
    change: "taken out",
    first: "The mill is old. It is cursed.\n",
    second: "The mill is old.\n\nThe ferry leaks.\n",
  },
  { change: "named anew", field: "summary", start: "A pilot", first: "A captain", second: "A widow" },
])(
  "what the second proposal has $change stays so, whichever of the two is in a fresh copy",
  ({ field = BODY_FIELD, start = MILL, first, second }) => {
    const known = (copy: string, edits: EarlierEdit[]) => {
      const row = field === BODY_FIELD ? rowOf(copy) : rowOf("", { [field]: copy });
      const { owners, authors } = withEarlierEdits(row, edits);
      return [owners, authors].map((one) => (field === BODY_FIELD ? one.body : one.rawFrontmatter[field]));
    };
    const sent = (after: string) => ({ objectUid: "m", field, before: start, after, isTaken: false });
    const taken = (after: string) => ({ ...sent(after), isTaken: true });
    const inCopy = (after: string) => ({ ...taken(after), isInCopy: true as const });
    expect(known(second, [sent(first), inCopy(second)])).toEqual([second, second]);
    expect(known(first, [inCopy(first), sent(second)])).toEqual([first, second]);
    // The second edit started from `start`, which this copy no longer holds. It still counts as
    // newer, because the first edit put its own `before` among the known versions of the field.
    expect(known(first, [inCopy(first), taken(second)])).toEqual([second, second]);
  },
);
