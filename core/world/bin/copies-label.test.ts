/*
 * Writes a small world into a temporary folder and compares whole sentences from `labelOfCopies`.
 * The names in them come from the front matter and wiki links of those pages, read back from the
 * disk.
 */
import { expect, test } from "vitest";

import { createBinTestWorld } from "./bin-testing.ts";
import { labelOfCopies } from "./copies-label.ts";

test("copies are called as the person knows them, and a picture by who shows it", async () => {
  const picture = "images/assets/Pasted-picture.png";
  const cover = "images/characters/oda.png";
  await using world = await createBinTestWorld({
    "assets/pasted-picture.md": `---\nname: Pasted Picture\nfile_path: ${picture}\n---\n`,
    "characters/oda.md": `---\nname: Oda\nimages:\n  - path: ${cover}\n---\n`,
    "places/harbour.md": "---\nname: Old Harbour\n---\nSeen from the sea: [[pasted-picture|the quay]]\n",
    "places/mill.md": "---\nname: [\n---\n",
    "_enums/leaf-count.yaml": "id: leaf-count\nname: Leaves of a Book\n",
    "relationships/4f2a.yaml": "from_entry_id: old-harbour\nto_entry_id: oda\n",
    [picture]: "",
    [cover]: "",
  });
  const all = await world.live();
  // Months count from zero, so 11 is December; a fixed day keeps the sentences the same on every
  // run.
  const now = new Date(2026, 11, 29);
  const label = (...copied: string[]) => labelOfCopies(world.root, copied, all, { now });
  expect(await label("places/harbour.md")).toBe(
    "This computer's copy of Old Harbour, kept when a newer one arrived (29 Dec 2026)",
  );
  // The page's `file_path` ties it to the picture, and the harbour's link to `pasted-picture`
  // makes the harbour the owner. Both paths yield the same words, which are said once, while
  // "copies" still counts two paths.
  expect(await label("assets/pasted-picture.md", picture)).toBe(
    "This computer's copies of a picture in Old Harbour, kept when newer ones arrived (29 Dec 2026)",
  );
  // Six paths: four are named and two counted. The mill's broken front matter leaves only its file
  // name.
  expect(await label(cover, "places/mill.md", "event-types.json", "gone.md", "a.md", "b.md")).toBe(
    "This computer's copies of a picture in Oda, mill, Event types, gone and 2 other files, kept when newer ones arrived (29 Dec 2026)",
  );
  const things = ["_enums/leaf-count.yaml", "relationships/4f2a.yaml"];
  expect(await labelOfCopies(world.root, things, all, { now, stayed: true })).toBe(
    "The account's older copies of Pick list “Leaves of a Book” and Relationship “old harbour and oda”, kept when this computer's stayed (29 Dec 2026)",
  );
});
