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
const rowOf = (body: string) =>
  toLoadedEntry({
    relativePath: "characters/mira.md",
    id: "mira",
    type: "character",
    frontmatter: { object_uid: "m" },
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
  for (let run = 0; run < 27 * 4; run += 1) {
    const rulings = [run % 3, Math.floor(run / 3) % 3, Math.floor(run / 9) % 3].map((one) => RULINGS[one]!);
    const freshCopyAt = Math.floor(run / 27);
    let [owners, copy] = [START, START];
    let edits: EarlierEdit[] = [];
    let expected = START;
    for (const [turn, change] of CHANGES.entries()) {
      const { authors } = withEarlierEdits(rowOf(copy), edits);
      const draft = withText(MIRA, authors, change(authors.body));
      if (turn === freshCopyAt) {
        owners = copy = NOTE + owners;
        expected = NOTE + expected;
        edits = edits.filter(({ isTaken }) => !isTaken);
      }
      const [sent] = requestOf(
        { intent: "", aiAssisted: false, entries: [draft] },
        [rowOf(copy)],
        edits,
      ).entries;
      const before = sent!.base?.body ?? copy;
      expect(before, "a false start would be a conflict").toBe(owners);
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
