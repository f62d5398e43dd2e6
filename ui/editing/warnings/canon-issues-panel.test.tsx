// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import type { CrossRefIgnore } from "../../../common/review-findings.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import {
  FAKE_WORLD,
  fakeSchema,
  installFakeBridge,
  type FakeBridge,
} from "../../store/testing/fake-bridge.ts";
import { GREGORIAN } from "../../store/rules/testing/calendars.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { CanonIssuesPanel } from "./canon-issues-panel.tsx";

/**
 * Each test must set this before it ends, for the cleanup after it uninstalls the bridge.
 */
let core: FakeBridge;
afterEach(async () => {
  // The panel goes first, so that it does not draw again while the world closes; the bridge goes
  // last.
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

const FAMILY = "ignores:crossref";
/**
 * Reads the list afresh at each call, since every save and delete puts a new one in its place.
 */
const kept = () => (core.openWorld().singletons[FAMILY] ?? []) as CrossRefIgnore[];

/**
 * Opens a world with one rule whose text links to two entries that do not exist, and waits until
 * both warnings are shown. The fake bridge keeps what is ignored, so tests can look at the stored
 * list as well as at the screen.
 */
async function showRule() {
  core = installFakeBridge({
    entries: [{ type: "rule", fields: { id: "no-magic" }, body: "Not in [[keep]] nor in [[tower]]." }],
    schemas: [fakeSchema("rule")],
  });
  core.answer("crossrefIgnoresSave", () => async (ignore) => {
    // Adds to what is kept at the moment of the call, so that two saves in quick succession both
    // last.
    core.openWorld().singletons[FAMILY] = [...kept(), { ...ignore, ignored_at: "now" }];
    return kept();
  });
  core.answer("crossrefIgnoresDelete", () => async (key) => {
    // The key has three parts, the link and two stars, such as "keep::*::*". It fits only what is
    // ignored everywhere, not in one field alone.
    core.openWorld().singletons[FAMILY] = kept().filter((one) => `${one.linkText}::*::*` !== key);
    return kept();
  });
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  render(
    <>
      <CanonIssuesPanel entryId="no-magic" entryType="rule" />
      <DialogHost />
    </>,
  );
  expect(await screen.findAllByText(/which does not exist/)).toHaveLength(2);
}
/**
 * A name given as a string must match in full, so "Ignore" finds neither "Ignore only in…" nor
 * "Stop ignoring".
 */
const buttons = (name: string) => screen.queryAllByRole("button", { name });

test("a warning can be ignored, and be brought back", async () => {
  await showRule();
  // Both at once: the second must not be refused for the change of the first.
  for (const button of buttons("Ignore")) fireEvent.click(button);
  const ignored = await screen.findByRole("button", { name: "2 ignored" });
  expect(screen.queryByText(/which does not exist/)).toBeNull();
  // The buttons that were clicked are gone, and the focus has moved to the one that opens the
  // ignored warnings.
  expect(document.activeElement).toBe(ignored);
  expect(kept().map(({ linkText }) => linkText)).toEqual(["keep", "tower"]);

  fireEvent.click(ignored);
  fireEvent.click(buttons("Stop ignoring")[0]!);
  await screen.findByRole("button", { name: "1 ignored" });
  // The warning that was brought back has its button again; the other is still ignored.
  expect(buttons("Ignore")).toHaveLength(1);
});

test("a link to nothing can be ignored in one field alone", async () => {
  await showRule();
  fireEvent.click(buttons("Ignore only in…")[0]!);
  fireEvent.click(await screen.findByText("Their field Body"));
  await screen.findByRole("button", { name: "1 ignored" });
  // The type and the field are stored with the link, which narrows it to this one place.
  expect(kept()).toMatchObject([{ linkText: "keep", sourceEntryType: "rule", sourceField: "body" }]);
});

test("a warning that could not be ignored stays, and the person is told", async () => {
  await showRule();
  // Takes the place of the answer from `showRule`, so the world opens as usual and only the saving
  // fails.
  core.answer("crossrefIgnoresSave", () => () => Promise.reject(new Error("The disk is full.")));
  fireEvent.click(buttons("Ignore")[0]!);
  expect(await screen.findByText("Nothing was changed: The disk is full.")).toBeDefined();
  // Waits, since the list need not have settled when the message appears.
  await waitFor(() => expect(screen.getAllByText(/which does not exist/)).toHaveLength(2));
});

test("dates that the calendar cannot read are told of together", async () => {
  const dates = { date_start: "3 Frost 12", date_end: "9 Frost 12" };
  core = installFakeBridge({
    entries: [{ type: "event", fields: { id: "siege", ...dates } }],
    schemas: [fakeSchema("event")],
  });
  // The calendar has to be there before the world is loaded. It knows no month "Frost", so neither
  // date can be read.
  core.openWorld().oneFile.calendar = [GREGORIAN];
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  render(<CanonIssuesPanel entryId="siege" entryType="event" />);
  // Two findings, one message: the dates are joined into a single sentence.
  expect(await screen.findAllByText(/cannot be read with the active calendar/)).toHaveLength(1);
  expect(screen.getByText(/^the dates "3 Frost 12" and "9 Frost 12" cannot/)).toBeDefined();
});

test("a date of this earth is not blamed on the world's calendar", async () => {
  // A field that does not follow the world's calendar gets a message of its own, so its date must
  // not be joined with the other one.
  const end: SchemaFieldDef = { id: "date_end", name: "End", type: "date", calendar_aware: false };
  core = installFakeBridge({
    entries: [{ type: "event", fields: { id: "siege", date_start: "3 Frost 12", date_end: "9 Frost 12" } }],
    schemas: [fakeSchema("event", { fields: [end] })],
  });
  core.openWorld().oneFile.calendar = [GREGORIAN];
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  render(<CanonIssuesPanel entryId="siege" entryType="event" />);
  await screen.findByText(/^the date "3 Frost 12" cannot be read with the active calendar/);
  expect(screen.getByText(/^the date "9 Frost 12" cannot be read\. This field counts in/)).toBeDefined();
});
