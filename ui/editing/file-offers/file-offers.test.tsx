// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import type { MappingResult } from "../../../common/ai/proposals/column-mapping.ts";
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  FAKE_WORLD,
  fakeSchema,
  installFakeBridge,
  type FakeBridge,
} from "../../store/testing/fake-bridge.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { DocumentOffer } from "./document-offer.tsx";
import { SpreadsheetOffer } from "./spreadsheet-offer.tsx";
import { SpreadsheetToEntries } from "./spreadsheet-to-entries.tsx";

let core: FakeBridge;
// Every test has to install a bridge, as `core` is used here without a check. Components go first,
// then the world, and the bridge last, so that it is still there while the world closes.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * `fields` comes last and can replace the id or name. A test gives `filename` where only the kind
 * of file matters, and `file_path` where the bytes are to be read.
 */
const asset = (fields: object) =>
  ({
    type: "asset",
    relativePath: "assets/file.md",
    entry: { id: "file", name: "File", ...fields },
  }) as LoadedEntry;

/**
 * The async `act` lets promises that the click started settle before the test goes on. `getByRole`
 * throws unless exactly one button has the name.
 */
async function press(name: string): Promise<void> {
  await act(async () => fireEvent.click(screen.getByRole("button", { name })));
}

// Both offers are rendered for each file, so a single heading also shows that the other offer
// stayed away. `old.doc` gets neither, and the case of the extension does not matter.
test.each([
  ["people.xlsx", "Turn this spreadsheet into entries?"],
  ["People.CSV", "Turn this spreadsheet into entries?"],
  ["notes.md", "Have Tavro read this document?"],
  ["old.doc", null],
])("offers what can be made of %s", (filename, heading) => {
  core = installFakeBridge();
  render(
    <>
      <SpreadsheetOffer entry={asset({ filename })} />
      <DocumentOffer entry={asset({ filename })} readingFlow={() => null} />
    </>,
  );
  expect(screen.queryAllByRole("heading").map((one) => one.textContent)).toEqual(heading ? [heading] : []);
});

// Goes through three failures in one mounted component: no file to be found, no bytes, and a read
// that rejects. Each message takes the place of the one before.
test("says why a file was not read and lets one try again", async () => {
  core = installFakeBridge();
  const { rerender } = render(<SpreadsheetOffer entry={asset({ filename: "people.csv" })} />);
  await press("Turn it into entries");
  screen.getByText("This spreadsheet could not be found on disk.");

  core.answer("readAttachmentBytes", () => () => Promise.resolve(null));
  rerender(<SpreadsheetOffer entry={asset({ file_path: "attachments/people.csv" })} />);
  await press("Turn it into entries");
  screen.getByText("This spreadsheet could not be read.");

  core.answer("readAttachmentBytes", () => () => Promise.reject(new Error("another program has it open")));
  await press("Turn it into entries");
  screen.getByText("This file could not be read: another program has it open.");
  // The button has to come back from its busy state after a rejected read, or nobody could try
  // again.
  expect(screen.getByRole<HTMLButtonElement>("button").disabled).toBe(false);
});

test("reads a document that an older program wrote, letter by letter", async () => {
  core = installFakeBridge();
  // In latin1 the é is the single byte E9. Followed by a space it is not valid UTF-8, so decoding
  // must fall back to an older encoding to get the letter right.
  core.answer(
    "readAttachmentBytes",
    () => async () => new Uint8Array(Buffer.from("Tam\xE9 rules", "latin1")),
  );
  const entry = asset({ file_path: "attachments/letter.txt" });
  // The flow returns the text itself, so what was read appears on the page and can be searched
  // for.
  render(<DocumentOffer entry={entry} readingFlow={(text) => text} />);
  await press("Read this document");
  expect(await screen.findByText("Tamé rules")).toBeTruthy();
});

test("turns the rows of a spreadsheet into entries that wait to be written", async () => {
  const within: SchemaFieldDef = { id: "within", name: "Within", type: "link", target_type: "place" };
  // The world is laid out for clashes: a place already has the id `oda`, and "Far Isles" is the
  // exact name of a character but, apart from its article, also that of a place.
  core = installFakeBridge({
    schemas: [fakeSchema("place", { fields: [within] })],
    entries: [
      { type: "place", fields: { id: "oda" } },
      { type: "character", fields: { id: "the-isles", name: "Far Isles" } },
      { type: "place", fields: { id: "isles", name: "The Far Isles" } },
    ],
  });
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  // As Excel writes it on Windows.
  const file = Buffer.from("Name,Within\nOda,\nTam\xE9,Far Isles\n,7\n", "latin1");
  // Three rows follow the header, but the last has no name and makes no entry, hence "Make 2
  // entries" below.
  core.answer("readAttachmentBytes", () => () => Promise.resolve(new Uint8Array(file)));
  render(<SpreadsheetOffer entry={asset({ file_path: "attachments/people.csv" })} />);
  await press("Turn it into entries");
  // A type of null matches no schema. The answer still counts as a success, so the helper's
  // reasoning is shown and not an error.
  core.answer("mappingPropose", () => async () => ({
    ok: true,
    usage: { input_tokens: 1, output_tokens: 1, cache_read_tokens: 0, cache_creation_tokens: 0 },
    model: "m",
    proposal: { type: null, nameColumn: null, fieldColumns: {}, reasoning: "These could be anything." },
  }));
  await screen.findByLabelText("Each row becomes");
  await press("Suggest matches");
  screen.getByText(/found no entry type for these rows.+These could be anything\./);

  // The promise stays open until the test calls `answerLate`. The `!` is sound because a promise
  // runs its executor at once, so the variable is set before its first use.
  let answerLate!: (result: MappingResult) => void;
  const late = new Promise<MappingResult>((resolve) => (answerLate = resolve));
  core.answer("mappingPropose", () => () => late);
  await press("Suggest matches");
  // A type chosen by hand while the helper is still thinking ends the request: "Stop" is gone, and
  // the late answer `character` must not replace `place`.
  fireEvent.change(await screen.findByLabelText("Each row becomes"), { target: { value: "place" } });
  expect(screen.queryByRole("button", { name: "Stop" })).toBeNull();
  await act(async () =>
    answerLate({
      ok: true,
      usage: { input_tokens: 1, output_tokens: 1, cache_read_tokens: 0, cache_creation_tokens: 0 },
      model: "m",
      proposal: { type: "character", nameColumn: null, fieldColumns: {}, reasoning: "" },
    }),
  );
  expect(screen.getByLabelText<HTMLSelectElement>("Each row becomes").value).toBe("place");
  fireEvent.change(await screen.findByLabelText("Each row becomes"), { target: { value: "place" } });
  await press("Make 2 entries");
  expect((await screen.findByRole("status")).textContent).toContain(
    "2 entries made. Now twice in your world: Oda.",
  );
  // The entry that was there before is left as it was. The new one goes to `oda-2` and alone
  // carries the mark for follow-up.
  expect(core.file("place", "oda")!.frontmatter).not.toHaveProperty("needs_followup");
  expect(core.file("place", "oda-2")!.frontmatter).toMatchObject({ name: "Oda", needs_followup: true });
  // The link field takes places only, so "Far Isles" leads to `isles` and not to the character
  // whose name fits exactly.
  expect(core.file("place", "tame")!.frontmatter).toMatchObject({
    name: "Tamé",
    within: "[[isles]]",
  });
});

test("whoever leaves the page while the entries are made is told how it ended", async () => {
  core = installFakeBridge({ schemas: [fakeSchema("place")] });
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  const table = { columns: ["Name"], rows: [{ Name: "Oda" }] };
  // The table is passed in directly, which leaves out the reading of a file.
  const { unmount } = render(<SpreadsheetToEntries table={table} />);
  fireEvent.change(screen.getByLabelText("Each row becomes"), { target: { value: "place" } });
  // A plain click, as `press` would wait for promises to settle and the entries might be finished
  // before the page is left.
  fireEvent.click(screen.getByRole("button", { name: "Make 1 entry" }));
  unmount();
  // The component is gone by now, so the outcome is looked for in the notification store, and
  // polled because the entries are still being made.
  await expect
    .poll(() => useNotificationStore.getState().current?.message)
    .toBe("1 entry made from the spreadsheet.");
});

test("dates and kinds of event in a spreadsheet become what the world calls them", async () => {
  const fields: SchemaFieldDef[] = [
    { id: "type", name: "Type", type: "text" },
    { id: "date_start", name: "Start", type: "date" },
  ];
  core = installFakeBridge({ schemas: [fakeSchema("event", { fields })] });
  // Calendar and event types have to be set before `loadInto`, which takes the world into the
  // store.
  core.openWorld().oneFile.calendar = [GREGORIAN_DEFINITION];
  core.openWorld().eventTypes = [{ id: "naval-war", name: "Sea battle" }];
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  // No column is matched by hand: "Type" and "Start" find their fields by name. The rows mix texts
  // the world has a term for with texts it has none for.
  const rows = [
    { Name: "Riot", Type: "sea battle", Start: "1201" },
    { Name: "Raid", Type: "", Start: "3 May 1202" },
    { Name: "Fair", Type: "", Start: "5/21/19" },
    { Name: "Feast", Type: "Feast", Start: "in spring" },
  ];
  render(<SpreadsheetToEntries table={{ columns: ["Name", "Type", "Start"], rows }} />);
  fireEvent.change(screen.getByLabelText("Each row becomes"), { target: { value: "event" } });
  fireEvent.click(screen.getByRole("button", { name: "Make 4 entries" }));
  await screen.findByText("4 entries made.");
  // A date the calendar can read gets its era, so "3 May 1202" becomes "1202 AD, May 3". "5/21/19"
  // and "in spring" are kept as written.
  expect(core.file("event", "raid")!.frontmatter).toMatchObject({ date_start: "1202 AD, May 3" });
  expect(core.file("event", "fair")!.frontmatter).toMatchObject({ date_start: "5/21/19" });
  // "sea battle" finds the event type in spite of its small letter and is stored as the id
  // `naval-war`. "Feast" is no known type and stays text.
  expect(core.file("event", "riot")!.frontmatter).toMatchObject({ type: "naval-war", date_start: "1201 AD" });
  expect(core.file("event", "feast")!.frontmatter).toMatchObject({ type: "Feast", date_start: "in spring" });
});
