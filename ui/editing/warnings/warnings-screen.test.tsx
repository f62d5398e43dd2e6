// @vitest-environment happy-dom
import { fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { entryText } from "../../../test/world-on-core.ts";

const IGNORES = "_config/rule-integrity-ignores.yaml";

test("a file that cannot be read and a picture that is gone are listed, and one that only moved is not", async () => {
  // Fixed ids, so that the images in the entry and the records in the manifest speak of the same
  // files.
  const [moved, gone] = ["11111111-1111-4111-8111-111111111111", "22222222-2222-4222-8222-222222222222"];
  // One record of the manifest as a line of YAML, with its own line break so that records can be
  // joined directly. Both get the same hash, which leaves the id and the path to tell them apart.
  const record = (uid: string, path: string) =>
    `  - { asset_uid: ${uid}, sha256: ${"a".repeat(64)}, path: ${path}, kind: image, imported_at: "" }\n`;
  // The entry still says `images/old.png`, but the record with that id leads to `images/new.png`,
  // which exists. The record of the lost picture names a path where no file is. Mira's name opens
  // a quote that is never closed, so her front matter cannot be parsed.
  await using tavro = await pageOnCore({
    files: {
      "places/inn.md": entryText({
        name: "The Inn",
        images: [
          { path: "images/old.png", asset_uid: moved },
          { path: "images/lost.png", asset_uid: gone },
        ],
      }),
      "characters/mira.md": '---\nname: "Mira\n---\nBorn by the sea.\n',
      "images/new.png": "",
      "_world/asset-manifest.yaml": `assets:\n${record(moved, "images/new.png")}${record(gone, "images/lost.png")}`,
    },
  });
  // Also while the section is folded.
  await screen.findByTitle("2 warnings", {}, { timeout: 30_000 });
  await tavro.go("/warnings");
  const rows = await screen.findAllByTestId("warnings-row");
  // Exactly two rows: the moved picture must not add a third. Mira's name cannot be read, so her
  // row begins with `mira`, as her file is called.
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/^The Inn.*images\/lost\.png/),
    expect.stringMatching(/^mira.*cannot read/),
  ]);
});

test("whoever has broken links sees them all, comes to each, and puts them away and brings them back", async () => {
  await using tavro = await pageOnCore({
    files: {
      "places/inn.md": entryText({ name: "The Inn", parent_place: "[[vale]]" }),
      "places/mill.md": entryText({ name: "The Mill", spoiler_level: "hiden" }, "By the [[ford]]."),
      "characters/mira.md": entryText({ name: "Mira" }, "Born at the [[ford]], lives in the [[inn]]."),
    },
    route: "/warnings",
  });
  const kind = () => screen.findByRole("region", { name: "Broken link" });
  const rows = async () => within(await kind()).getAllByTestId("warnings-row");
  // Gives undefined while there is no badge, so polling can begin before the world has been
  // checked.
  const count = () => screen.getByTestId("sidebar-warnings").querySelector(".hvk-count")?.textContent;
  expect((await rows()).map(({ textContent }) => textContent)).toEqual([
    expect.stringContaining("Mira"),
    expect.stringContaining("The Inn"),
  ]);
  await expect.poll(count).toBe("3");

  // Following a row must end in the field that holds the link, here `parent_place`, with the focus
  // in it. The entry's page needs time to be drawn, hence the polling.
  fireEvent.click(within(await kind()).getByRole("link", { name: /The Inn/ }));
  await expect
    .poll(() => document.activeElement?.getAttribute("aria-label"), { timeout: 60_000 })
    .toBe("Containing place");
  await tavro.go("/warnings");

  await press("Ignore this kind: Broken link");
  await press("Undo");
  // Undo must bring back both rows, not just one of them.
  expect(await rows()).toHaveLength(2);
  await press("Ignore this kind: Broken link");
  // Three less the two broken links.
  await expect.poll(count).toBe("1");
  // The choice has to reach the file of the world, not just the screen.
  await expect.poll(() => tavro.read(IGNORES)).toContain("broken-link");

  await tavro.go("/entries/inn");
  expect((await screen.findByTestId("canon-issues")).textContent).toContain("1 ignored");
  await tavro.go("/warnings");
  fireEvent.click(await screen.findByRole("button", { name: /^Ignored/ }));
  // Stopping here gives the same result as Undo, but by the lasting way, after the toast's part is
  // over.
  await press("Stop ignoring this kind: Broken link");
  await expect.poll(count).toBe("3");
});
