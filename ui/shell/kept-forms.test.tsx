// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { createElement } from "react";
import { expect, test } from "vitest";

import { ABSENT } from "../../common/persistence.ts";
import { pageOnCore } from "../../test/page-on-core.ts";
import { flushKeptDrafts, keepDraft, recoveryDraftKey } from "../store/kept-drafts.ts";
import { KEPT_FORM } from "../store/kept-form.ts";
import { App } from "./app.tsx";
import { createAppRouter } from "./app-router.ts";

/**
 * Holds the variable `fears` and the pick list `birds`, so the addresses that name them lead to
 * forms that open.
 */
const FILES = {
  "_world/variables.yaml": "version: 1\nvariables: [{ name: fears, type: string, scope: global }]\n",
  "_enums/birds.yaml": "id: birds\nname: Birds\nvalues: []\ncreated_at: 2026-01-01\nupdated_at: 2026-01-01\n",
};

// Three kinds of address: a thing that exists, a new one with an empty id, and an id behind a
// second parameter.
test.each([
  ["/variables?variable=fears", /^Category/],
  ["/sim-presets?preset=", "Name"],
  ["/schemas?tab=enums&list=birds", /^Description/],
])("after a crash the notice leads to the words in the form itself: %s", async (address, label) => {
  await using tavro = await pageOnCore({ files: FILES, route: address });
  fireEvent.change(await screen.findByLabelText(label), { target: { value: "Gulls" } });
  // The words must be written before the page is taken down, as the second page has only the kept
  // draft to find them in.
  await flushKeptDrafts();
  cleanup();

  // The second page starts on another screen, because the notice leaves out the form whose own
  // screen is open.
  history.replaceState(null, "", "#/event-types");
  const router = createAppRouter();
  render(createElement(App, { lastWorld: tavro.world, router }));
  const notice = await screen.findByTestId("kept-drafts");
  fireEvent.click(await within(notice).findByRole("link"));
  await expect.poll(() => screen.queryByLabelText<HTMLInputElement>(label)?.value).toBe("Gulls");
  // This router was made by the test itself, so the test also has to end it.
  router.dispose();
});

test("the notice offers only forms that open, and nothing of a type that is called “form”", async () => {
  await using tavro = await pageOnCore({ files: FILES });
  const keep = (type: string, id: string) =>
    keepDraft(recoveryDraftKey(tavro.world, type, id), { loadedAs: ABSENT, entry: { form: {} }, body: "" });
  // No calendar or type is described in `FILES`, yet two of these must be offered. The empty
  // `variable=` stands for a new one and needs no look at the world.
  const here = ["/calendars/gregorian", "/new-calendar", "/schemas/place", "/variables?variable="];
  // Each names something the world lacks. In the last it is the language `terns` that is missing;
  // the word after it is not looked at.
  const gone = [
    "/calendars/tides",
    "/random-names?type=culture&for=terns",
    "/schemas/ship",
    "/schemas?tab=enums&list=ranks",
    "/sim-presets?preset=flood",
    "/variables?variable=hopes",
    "/vocabulary/terns?word=kree",
  ];
  for (const address of [...here, ...gone]) keep(KEPT_FORM, address);
  // An entry type may bear this very name. Its draft must be taken neither for a form nor for an
  // entry, as no entry `oath` exists.
  keep("form", "oath");
  await tavro.go("/timeline");
  const links = within(await screen.findByTestId("kept-drafts")).getAllByRole("link");
  // Compared as sets, since the order in which drafts are listed is not what is tested.
  const offered = new Set(links.map((link) => link.getAttribute("href")));
  expect(offered).toEqual(new Set(here.map((address) => `#${address}`)));
});
