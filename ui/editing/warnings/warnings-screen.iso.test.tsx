// @vitest-environment happy-dom
import { fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { entryText } from "../../../test/world-on-core.ts";

const IGNORES = "_config/rule-integrity-ignores.yaml";

test("whoever has broken links sees them all, comes to each, and puts them away and brings them back", async () => {
  // `await using` disposes of the page when the test ends, also when an expectation fails.
  await using tavro = await pageOnCore({
    files: {
      "places/inn.md": entryText({ name: "The Inn", parent_place: "[[vale]]" }),
      "places/mill.md": entryText({ name: "The Mill", spoiler_level: "hiden" }, "By the [[ford]]."),
      "characters/mira.md": entryText({ name: "Mira" }, "Born at the [[ford]], lives in the [[inn]]."),
    },
    route: "/warnings",
  });
  // Looked up anew each time, because the section leaves the list when its kind is ignored and is
  // another element when it returns.
  const kind = () => screen.findByRole("region", { name: "Broken link" });
  const rows = async () => within(await kind()).getAllByTestId("warnings-row");
  const count = () => screen.getByTestId("sidebar-warnings").querySelector(".hvk-count")?.textContent;
  // The mill names the ford as well, but is not expected among these rows. Mira's link to the inn
  // leads somewhere and is no finding.
  expect((await rows()).map(({ textContent }) => textContent)).toEqual([
    expect.stringContaining("Mira"),
    expect.stringContaining("The Inn"),
  ]);
  // Two broken links and one finding of another kind, the one that is left when this kind is
  // ignored.
  await expect.poll(count).toBe("3");

  fireEvent.click(within(await kind()).getByRole("link", { name: /The Inn/ }));
  await expect
    .poll(() => document.activeElement?.getAttribute("aria-label"), { timeout: 60_000 })
    .toBe("Containing place");
  await tavro.go("/warnings");

  // The first round tries the way back from the toast; the second leaves the kind ignored for the
  // steps that follow.
  await press("Ignore this kind: Broken link");
  await press("Undo");
  expect(await rows()).toHaveLength(2);
  await press("Ignore this kind: Broken link");
  await expect.poll(count).toBe("1");
  await expect.poll(() => tavro.read(IGNORES)).toContain("broken-link");

  await tavro.go("/entries/inn");
  // The inn's own page still tells of its link to the vale, counted as ignored.
  expect((await screen.findByTestId("canon-issues")).textContent).toContain("1 ignored");
  await tavro.go("/warnings");
  // The section starts folded, so it is opened before its button is pressed.
  fireEvent.click(await screen.findByRole("button", { name: /^Ignored/ }));
  await press("Stop ignoring this kind: Broken link");
  await expect.poll(count).toBe("3");
});
