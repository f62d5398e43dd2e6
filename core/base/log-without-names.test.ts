/*
 * Passes log lines through withoutNames and compares the result with the text that may leave this
 * computer. Bare names of files and entries must become placeholders, while the words around them
 * stay.
 */
import { expect, test } from "vitest";

import { withoutNames } from "./log-without-names.ts";

// Order among the rules counts: where Marl (king).md follows a cut path, the rule that runs to a
// file ending must act before the one that stops at a bracket, or (king).md would stay.
test.each([
  ["parse failed (Old Marl.yaml); skipping", "parse failed (<file>); skipping"],
  ["kept old-marl.md aside", "kept <file> aside"],
  ["kept characters/Old Marl (king) 2.md aside", "kept <file> aside"],
  ["kept Old Marl (king).md aside", "kept <file> aside"],
  ["schema [old_marl] at fields[0].crown: expected text", "schema <name>: expected text"],
  ["kept <path> Marl (king).md aside", "kept <file> aside"],
  ["[x] picture The Regicide.PNG left out", "[x] picture <file> left out"],
  ["could not open attachments/The Regicide’s letter.odt: EACCES", "could not open <file>: EACCES"],
  ["failed at <path> Worlds/Old Marl: EACCES", "failed at <path>: EACCES"],
  ["could not open <path> Marl.odt: EACCES", "could not open <path>: EACCES"],
  ["class re-attach failed for old-marl: Error: gone", "class re-attach failed for <name>: Error: gone"],
  ["failed to read directory old marl: EACCES", "failed to read directory <name>: EACCES"],
  [
    "bulk Accept failed for issue: old-marl TypeError: x",
    "bulk Accept failed for issue: <name> TypeError: x",
  ],
  ["batch-pronunciation: old-marl failed Error: x", "batch-pronunciation: <name> failed Error: x"],
  [
    "variables: dropped 2 malformed entries: king_is_dead (no type), b",
    "variables: dropped 2 malformed entries: <names>",
  ],
  // The program's own words stay.
  ["no answer from https://tavro.test/community/polls", "no answer from https://tavro.test/community/polls"],
  ["achievement outbox write failed", "achievement outbox write failed"],
])("%j leaves this computer as %j", (line, sent) => {
  // The lower-case main parts WARN from the message, so no rule that gathers capitalised words can
  // count WARN to a name.
  const head = "2026-03-01T18:00:00.000Z WARN main ";
  expect(withoutNames(head + line)).toBe(head + sent);
});
