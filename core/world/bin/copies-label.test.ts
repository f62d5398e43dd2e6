import { expect, test } from "vitest";

import { createBinTestWorld } from "./bin-testing.ts";
import { labelOfCopies } from "./copies-label.ts";

const now = new Date(2026, 11, 29);
const day = now.toLocaleDateString();

test("copies are called as the person knows them, and a picture by who shows it", async () => {
  const picture = "images/assets/Pasted-picture.png";
  const cover = "images/characters/oda.png";
  await using world = await createBinTestWorld({
    "assets/pasted-picture.md": `---\nname: Pasted Picture\nfile_path: ${picture}\n---\n`,
    "characters/oda.md": `---\nname: Oda\nimages:\n  - path: ${cover}\n---\n`,
    "places/harbour.md": "---\nname: Old Harbour\n---\nSeen from the sea: [[pasted-picture|the quay]]\n",
    "places/mill.md": "---\nname: [\n---\n",
    [picture]: "",
    [cover]: "",
  });
  const all = await world.live();
  const label = (...copied: string[]) => labelOfCopies(world.root, copied, all, now);
  expect(await label("places/harbour.md")).toBe(
    `This computer's copy of Old Harbour, kept when a newer one arrived (${day})`,
  );
  expect(await label("assets/pasted-picture.md", picture)).toBe(
    `This computer's copies of a picture in Old Harbour, kept when newer ones arrived (${day})`,
  );
  expect(await label(cover, "places/mill.md", "_world/event-types.yaml", "gone.md", "a.md", "b.md")).toBe(
    `This computer's copies of a picture in Oda, mill, event types, gone and 2 other files, kept when newer ones arrived (${day})`,
  );
});
