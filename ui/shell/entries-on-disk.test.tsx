// @vitest-environment happy-dom
import { rm } from "node:fs/promises";

import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";

import { pageOnCore, press } from "../../test/page-on-core.ts";
import { applyEntryRename, buildRenamePreview } from "../editing/rename/entry-rename.ts";
import { useUiStore } from "../services/frame-state.ts";
import { freeEntryId } from "../store/entry-index.ts";
import { keepDraft, loadKeptDraft, recoveryDraftKey } from "../store/kept-drafts.ts";
import { useNamePatternsStore } from "../store/name-patterns-store.ts";
import { useWorldStore } from "../store/world-store.ts";

/**
 * Wraps YAML fields as the front matter of an entry file. The body stays empty unless a test
 * appends one.
 */
const file = (fields: string) => `---\n${fields}\n---\n`;
/**
 * Asks the store anew on each call, because a state kept in a variable would still hold the
 * entries from before a reload.
 */
const world = () => useWorldStore.getState();

test("a class comes back to its holder, whose date stays as it was written", async () => {
  // The id is 28 × 7 + 1 = 197 characters long. The check after the undo wants the link in one
  // piece, so a writer that folded long lines would fail it.
  const ringer = "ringer-".repeat(28) + "2";
  await using tavro = await pageOnCore({
    files: {
      [`classes/${ringer}.md`]: file(`name: ${"Ringer ".repeat(80)}`),
      "characters/ann.md": file(
        `id: anne\nname: Ann\nborn: 1204-03-15\nclasses: [{ id: a1, class: "[[${ringer}]]", level: 1 }]`,
      ),
    },
  });
  // Moving the class to the Bin also takes its link out of Ann's file, which is what the undo has
  // to put back.
  await act(() => world().trashEntries([world().getEntryById(ringer)!]));
  expect(await tavro.read("characters/ann.md")).not.toContain("ringer");
  fireEvent.click(await screen.findByTestId("bin-toast-undo"));
  await expect.poll(() => tavro.read("characters/ann.md")).toContain(`[[${ringer}]]`);
  // Ann's file has been written twice by now. The line break belongs to the check: quotes around
  // the date, or a time after it, would not match.
  expect(await tavro.read("characters/ann.md")).toContain("born: 1204-03-15\n");
});

test("a date without quotes is read as its day", async () => {
  // YAML readers may take an unquoted date for a timestamp. The entry's page and the timeline must
  // both still see the plain day.
  await using tavro = await pageOnCore({
    files: { "events/flood.md": file("name: The Flood\ndate_start: 2024-03-15") },
    route: "/entries/flood",
  });
  await screen.findByText("2024-03-15");
  await tavro.go("/timeline");
  expect((await screen.findByTestId("timeline-count")).textContent).toBe("1 event");
});

test("an entry that calls itself otherwise than its file is reported, and its file counts as taken", async () => {
  // The file is called outer and its entry inner, and the entry is reached under the id it gives
  // itself.
  await using _tavro = await pageOnCore({
    files: { "assets/outer.md": file("id: inner\nname: Inner") },
    route: "/entries/inner",
  });
  await screen.findByText(/does not match its file name \("outer"\)/);
  // No entry has the id "outer", yet the answer is "outer-2": file names count as taken as well as
  // ids.
  expect(freeEntryId(world().entries, "outer")).toBe("outer-2");
  fireEvent.click(screen.getByRole("button", { name: /^Edit/ }));
  await screen.findByText("assets/outer.md");
});

test("an entry comes back beside a copy of its file that was shown under its id meanwhile", async () => {
  await using _tavro = await pageOnCore({
    files: {
      "places/mill.md": file("id: mill\nname: Mill"),
      "places/mill copy.md": file("id: mill\nname: Copy"),
    },
  });
  // One line for each entry, its id and then its path. The checks on two entries sort the lines,
  // so the order in the store does not matter there.
  const shown = () => world().entries.map(({ entry, relativePath }) => `${entry.id}: ${relativePath}`);
  // Both files claim the id "mill". The one whose file name agrees keeps it, and the other goes by
  // its own file name, "mill copy".
  const both = ["mill copy: places/mill copy.md", "mill: places/mill.md"];
  expect(shown().toSorted()).toEqual(both);
  const [binned] = await world().trashEntries([world().getEntryById("mill")!]);
  // With mill.md in the Bin nothing else claims the id, so after the reload the copy is shown
  // under the id written in it.
  await act(() => world().reload());
  expect(shown()).toEqual(["mill: places/mill copy.md"]);
  // The restored file takes its id back, and the copy returns to the name it had at the start.
  await act(() => world().restoreTrashItem(binned!.itemId, "world"));
  expect(shown().toSorted()).toEqual(both);
});

test("where the version of another program is kept, the person reads, whoever finds it", async () => {
  // Milliseconds since 1970, written in base 36; the moment lies in November 2023, so the file
  // name below carries a time long past.
  const longAgo = (1_700_000_000_000).toString(36);
  // The file left beside the entry holds another text, The Ebb against The Flood, so dropping it
  // would lose something. It has to end under a name that a person can find.
  await using _tavro = await pageOnCore({
    files: {
      "events/flood.md": file("name: The Flood"),
      [`events/flood.md.1-${longAgo}.former.halvek-tmp`]: file("name: The Ebb"),
    },
  });
  // The core looks ten seconds after it has opened a world.
  const toast = await screen.findByText(/^Another program changed/, {}, { timeout: 60_000 });
  expect(toast.textContent).toContain("the other one is kept beside it as flood.md.other-version");
});

test("what was typed into an entry waits for its return while another one has its name", async () => {
  // The first digit of the uid is the parameter: "0" and "1" make two different entries, even when
  // both are written to mill.md.
  const mill = (name: string, uid: string) =>
    file(`name: ${name}\nobject_uid: ${uid}b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b`);
  await using tavro = await pageOnCore({ files: { "places/mill.md": mill("Mill", "0") } });
  const { entry, body, byteHash } = world().getEntryById("mill")!;
  // A draft remembers the hash of the file it began from, the entry and body as they were then,
  // and what has been typed since.
  const typed = { loadedAs: byteHash, base: { entry, body }, entry, body: "Typed." };
  keepDraft(recoveryDraftKey(tavro.world, "place", "mill"), typed);
  // The same path now holds an entry with another uid, so the draft kept under this name belongs
  // to something that is not there.
  await tavro.write("places/mill.md", mill("New mill", "1"));
  await act(() => world().reload());
  await tavro.go("/entries/mill");
  await screen.findByRole("heading", { name: "New mill" });
  // The draft has to leave this key, or the words meant for Mill would be offered for New mill.
  await waitFor(async () =>
    expect(await loadKeptDraft(recoveryDraftKey(tavro.world, "place", "mill"))).toBeNull(),
  );

  // The first uid comes back in a file of another name. The draft must be found by that uid and
  // kept under the key of the new id, "old-mill".
  await tavro.write("places/old-mill.md", mill("Mill", "0"));
  await act(() => world().reload());
  await tavro.go("/browser");
  expect((await screen.findByTestId("kept-drafts")).textContent).toMatch(/changes you had not saved to Mill/);
  const key = recoveryDraftKey(tavro.world, "place", "old-mill");
  expect(await loadKeptDraft(key)).toMatchObject({ body: "Typed." });
});

test("who typed into an entry that is removed elsewhere reads where the words are", async () => {
  // Kept in a variable so that the very same text can be written back after the file has been
  // removed.
  const text = file("name: Mill");
  await using tavro = await pageOnCore({ files: { "places/mill.md": text } });
  const { entry, byteHash } = world().getEntryById("mill")!;
  keepDraft(recoveryDraftKey(tavro.world, "place", "mill"), { loadedAs: byteHash, entry, body: "Typed." });
  await tavro.go("/entries/mill");
  await tavro.go("/browser");
  // The element is held on to, so the later checks also demand that this one notice changes its
  // words and is not replaced by another.
  const notice = await screen.findByTestId("kept-drafts");
  // Removed behind the application's back; the store learns of it from the reload that follows.
  await rm(`${tavro.world}/places/mill.md`);
  await act(() => world().reload());
  await waitFor(() => expect(notice.textContent).toMatch(/saved to Mill, no longer in this world/));
  await tavro.write("places/mill.md", text);
  await act(() => world().reload());
  // Once the file is there again, the entry is named by a link and no longer as something missing.
  await within(notice).findByRole("link", { name: "Mill" });
  expect(notice.textContent).not.toMatch(/no longer/);
});

test("what was typed and not saved follows an entry that was renamed elsewhere, also when another has its old name", async () => {
  // The uids are what tells the two entries apart, as the file name passes from one to the other.
  const [mill, tower] = ["6d2d22c5-a0b1-4c70-a223-c009369df372", "0a88812c-65b5-4018-9daf-052da363fa86"];
  await using tavro = await pageOnCore({
    files: { "places/mill.md": file(`name: Mill\nobject_uid: ${mill}`) },
    route: "/entries/mill",
  });
  const { entry, body, byteHash } = world().getEntryById("mill")!;
  const draft = { loadedAs: byteHash, base: { entry, body }, entry, body: "Typed." };
  keepDraft(recoveryDraftKey(tavro.world, "place", "mill"), draft);
  await tavro.go("/timeline");
  // Throws while the notice or its link is not there yet; expect.poll then simply asks again.
  const link = () => within(screen.getByTestId("kept-drafts")).getByRole("link");
  await expect.poll(link).toMatchObject({ textContent: "Mill" });

  // Together the two writes are a rename seen from outside: Mill's text with its uid moves to
  // old-mill.md, and Tower takes mill.md. Both are done before the store looks, so it meets them
  // as one change.
  await tavro.write("places/old-mill.md", await tavro.read("places/mill.md"));
  await tavro.write("places/mill.md", file(`name: Tower\nobject_uid: ${tower}`));
  await act(() => world().takeInChanges());
  await expect.poll(link).toMatchObject({ hash: expect.stringContaining("/old-mill") as string });
  await tavro.go("/entries/old-mill");
  await press("Restore changes");
  await screen.findByText("Typed.");
  await press("Save");
  await expect.poll(() => tavro.read("places/old-mill.md")).toContain("Typed.");
  // The draft was typed while the entry still had the id "mill", and saving it must not write that
  // old id into the renamed file. The line break keeps the check to a field at the start of a
  // line.
  expect(await tavro.read("places/old-mill.md")).not.toContain("\nid: mill");
});

test("whoever first opens the entry that took the old name loses nothing that was typed into the other", async () => {
  const [mill, tower] = ["6d2d22c5-a0b1-4c70-a223-c009369df372", "0a88812c-65b5-4018-9daf-052da363fa86"];
  await using tavro = await pageOnCore({
    files: {
      "places/old-mill.md": file(`name: Mill\nobject_uid: ${mill}`),
      "places/mill.md": file(`name: Tower\nobject_uid: ${tower}`),
      "places/ford.md": file("name: Ford"),
    },
    route: "/entries/ford",
  });
  // Here the rename is over before the page opens. The draft is built from the entry as it is now,
  // with its old id put back, to look like one typed before the rename.
  const { entry: now, body, byteHash: loadedAs } = world().getEntryById("old-mill")!;
  const entry = { ...now, id: "mill" };
  keepDraft(recoveryDraftKey(tavro.world, "place", "mill"), {
    loadedAs,
    base: { entry, body },
    entry,
    body: "Typed.",
  });
  // The address leads to Tower, while the draft kept under the same key carries the uid of Mill.
  await tavro.go("/entries/mill");
  await screen.findByRole("heading", { name: "Tower" });
  // An empty key alone would also fit a draft that was thrown away, so the steps below look for
  // the words under old-mill.
  await expect.poll(() => loadKeptDraft(recoveryDraftKey(tavro.world, "place", "mill"))).toBeNull();
  await tavro.go("/entries/old-mill");
  await press("Restore changes");
  await screen.findByText("Typed.");
});

test("a finding that needs the calendar is there when the world opens, before any save", async () => {
  // The office begins in 1350, fifty years after the faction was dissolved in 1300. Nothing is
  // saved in this test, so the finding must come from opening the world.
  const office = "roles: [{ id: ghost, title: Ghost, active_from: 1350 }]";
  await using _tavro = await pageOnCore({
    files: { "factions/bell.md": file(`id: bell\nname: The Bell\ndissolved: 1300\n${office}`) },
    route: "/entries/bell",
  });
  const issues = await screen.findByTestId("canon-issues");
  // Polled, because the panel may be there before this finding is in it.
  await expect.poll(() => issues.textContent).toContain("“Ghost” begins after the faction's recorded");
});

test("a world that lost its types and its template record does not pass for an empty one", async () => {
  // The list opened in the template record is never closed, so that file cannot be parsed, and no
  // type file is given beside it.
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("name: Ann"), "_config/game-system.yaml": "template: [" },
  });
  const settings = await screen.findByRole("link", { name: "Settings › World" });
  // The href begins with the hash mark, which is cut off because `go` takes the bare route.
  await tavro.go(settings.getAttribute("href")!.slice(1));
  await press("Choose the template again");
  fireEvent.click(await screen.findByRole("radio", { name: /^Default/ }));
  fireEvent.click(await screen.findByTestId("game-system-review"));
  fireEvent.click(await screen.findByTestId("game-system-confirm"));
  // Ann's file was there all along; what is checked is that the world reads it again once a
  // template has been chosen.
  await expect.poll(() => world().getEntryById("ann")?.entry.name).toBe("Ann");
});

/**
 * A type of its own with two defaults, true and "ketch". The second differs from the first option,
 * so taking the first of the list would not pass.
 */
const SHIP = `id: ship
name: Ship
folder: ships
custom: true
sort_order: 500
fields:
  - { id: afloat, name: Afloat, type: boolean, default: true }
  - { id: rig, name: Rig, type: choice, options: [sloop, ketch], default: ketch }
`;

test("a new entry begins with the defaults of its type", async () => {
  await using tavro = await pageOnCore({ files: { "_schemas/ship.yaml": SHIP } });
  // Only a type and a name are given, so the values found in the file below can come from nowhere
  // but the type's defaults.
  act(() => useUiStore.getState().startNewEntry({ type: "ship", name: "Gull" }));
  fireEvent.click(await screen.findByTestId("new-entry-confirm"));
  await screen.findByTestId("generic-entry-save");
  expect(await tavro.read("ships/gull.md")).toContain("afloat: true\nrig: ketch\n");
});

test("an entry that was linked before it was written is made from its link, under the name that links use", async () => {
  // Ann's text links to an id that no entry has. The link carries both that id and a label to
  // show.
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": `${file("name: Ann")}Her brother is [[tomas-varn|Tomas Varn]].` },
    route: "/entries/ann",
  });
  const link = await screen.findByTestId("entry-read-body-broken-tomas-varn");
  await tavro.go(link.getAttribute("href")!.slice(1));
  fireEvent.click(await screen.findByTestId("entry-missing-make"));
  const name = await screen.findByTestId<HTMLInputElement>("new-entry-name");
  // The proposed name is the label of the link, not its id.
  expect(name.value).toBe("Tomas Varn");
  // The name is changed before the entry is made, yet the file must still be called tomas-varn, or
  // Ann's link would stay broken.
  fireEvent.change(name, { target: { value: "Tomas the Lost" } });
  fireEvent.change(screen.getByTestId("new-entry-type"), { target: { value: "character" } });
  fireEvent.click(screen.getByTestId("new-entry-confirm"));
  await screen.findByTestId("generic-entry-save");
  expect(await tavro.read("characters/tomas-varn.md")).toContain("name: Tomas the Lost");
});

test("the form shows an entry's picture at its top, and offers one to an entry without", async () => {
  // Two entries go by the id "gull", a ship and a character; the type in the address picks the
  // ship.
  await using tavro = await pageOnCore({
    files: {
      "_schemas/ship.yaml": SHIP,
      "ships/gull.md": file("name: Gull\nimages: [{ path: images/gull.png, caption: Under sail }]"),
      "ships/tern.md": file("name: Tern"),
      "characters/gull.md": file("name: Captain Gull"),
    },
    route: "/entries/gull?type=ship",
  });
  fireEvent.click(await screen.findByTestId("entry-mode-edit"));
  // Looks the form up anew by the name shown in it, so it waits for the right entry after a change
  // of route.
  const form = async (name: string) =>
    within((await screen.findByDisplayValue(name)).closest<HTMLElement>(".editing-form")!);
  expect((await form("Gull")).getByAltText<HTMLImageElement>("Under sail").src).toContain("images/gull.png");
  fireEvent.click((await form("Gull")).getAllByRole("button", { name: "Insert image" })[0]!);
  await screen.findByTitle("Under sail");
  await tavro.go("/entries/tern");
  // Needs no expect: getByRole throws when the button is missing.
  (await form("Tern")).getByRole("button", { name: "Add a picture" });
});

test("how a culture's names are built follows it to its new file name at once", async () => {
  await using _tavro = await pageOnCore({ files: { "cultures/fen.md": file("name: Fen") } });
  // Patterns are kept under the id of their culture, so a new file name has to move them to a new
  // key.
  const patterns = () => useNamePatternsStore.getState();
  await patterns().load();
  await patterns().remember("fen", [{ kind: "text", text: "of the Fen" }]);
  // The preview is built while the culture is still "fen", and applying it does the rename.
  await act(async () =>
    applyEntryRename(await buildRenamePreview(world().getEntryById("fen")!, "marsh"), "culture"),
  );
  // Compares the whole list of keys, so patterns copied to "marsh" and also left under "fen" would
  // fail.
  expect(Object.keys(patterns().patterns)).toEqual(["marsh"]);
});

test("files that cannot be read are told of as the world opens, and the notice leads to the first", async () => {
  // The quote before Ann is never closed, so the front matter cannot be parsed.
  const damaged = '---\nname: "Ann\n---\n';
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": damaged, "characters/bo.md": damaged },
  });
  fireEvent.click(await screen.findByTestId("notification-bell"));
  fireEvent.click(
    await within(await screen.findByRole("menu", { name: "Notices" })).findByText(/^2 entries of this world/),
  );
  await screen.findByTestId("entry-unreadable");
  // Both files have the same damage and are counted in one notice; following it opens ann and not
  // bo.
  expect(tavro.address()).toContain("/entries/ann");
});

test("who goes elsewhere while an entry is on its way to the Bin stays there", async () => {
  await using tavro = await pageOnCore({ files: { "places/quay.md": "Wet." } });
  // The library is loaded by now, and a way back to it would not take long.
  await screen.findByText("Wet.");
  // The way to the entry starts from the library, so that is where a finished move to the Bin
  // might lead back.
  await tavro.go("/entries/quay");
  fireEvent.click(await screen.findByRole("button", { name: /^Edit/ }));
  const { trashEntries } = world();
  let go = () => {};
  // The executor runs at once, so from here on `go` resolves this promise. Until it is called the
  // move to the Bin cannot begin, which makes sure that the person has left first.
  const isGone = new Promise<void>((resolve) => (go = resolve));
  useWorldStore.setState({ trashEntries: (...rows) => isGone.then(() => trashEntries(...rows)) });
  onTestFinished(() => useWorldStore.setState({ trashEntries }));
  await press("Move to Bin");
  fireEvent.click(
    within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Move to Bin" }),
  );
  await tavro.go("/timeline");
  go();
  await expect.poll(() => world().getEntryById("quay")).toBeUndefined();
  // A late change of address would come after the entry has gone. Without this wait of 300
  // milliseconds the check below could pass before it happened.
  await act(() => new Promise((later) => setTimeout(later, 300)));
  expect(tavro.address()).toBe("/timeline");
});
