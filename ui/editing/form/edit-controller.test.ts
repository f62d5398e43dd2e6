// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from "vitest";

import { CLOSED_FILE } from "../../../common/markdown-text.ts";
import { UNREAD } from "../../../common/persistence.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { flushKeptDrafts, loadKeptDraft, setDraftDatabase } from "../../store/kept-drafts.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { createEntryEditController, type EntryEditController } from "./edit-controller.ts";
import { BODY } from "./entry-edit.ts";

let core: FakeBridge;
/**
 * Ids of the entries that a controller asked to open, and "left" when it asked to go elsewhere, in
 * the order of the calls. Comparing the whole list also shows that nothing was opened twice.
 */
let opened: string[];
/**
 * One function for each form made by `edit`, the newest last. A test that leaves a form early
 * takes its function out with `pop`, so that it is not called again at the end.
 */
let disconnect: (() => void)[];

// Each test gets its own draft database, since the same entry in the same world has the same draft
// key. The second entry takes the name "harbour-2", so the next free one after "harbour" is
// "harbour-3".
beforeEach(async () => {
  setDraftDatabase(createMemoryDraftDatabase());
  opened = [];
  disconnect = [];
  core = installFakeBridge({
    entries: [
      {
        type: "place",
        fields: { id: "harbour", name: "Harbour", summary: "Ships", tags: ["sea"], depth: 4 },
        body: "The sea was in.",
      },
      { type: "place", fields: { id: "harbour-2", name: "Another" }, body: "Not to be written over." },
    ],
  });
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
});

// The forms end before the world is closed, because a form clears its unsaved mark only while its
// own world is still open.
afterEach(async () => {
  for (const end of disconnect) end();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

const rowOf = (id: string) => useWorldStore.getState().getEntryById(id, "place")!;

/**
 * The controller is connected at once, as a form on the screen would be, so it follows each change
 * of the store. Moving to the Bin asks nothing here and answers by whether an entry was really
 * moved.
 */
function edit(id = "harbour", externallyManagedKeys: string[] = []): EntryEditController {
  const controller = createEntryEditController(rowOf(id), {
    externallyManagedKeys,
    openEntry: (_type, entryId) => void opened.push(entryId),
    moveToBin: async (row) => (await useWorldStore.getState().trashEntries([row])).length > 0,
    leave: () => void opened.push("left"),
  });
  disconnect.push(controller.connect());
  return controller;
}

/** Another program writes to the file. */
function changeOnDisk(fields: Record<string, unknown>, body?: string): void {
  const file = core.file("place", "harbour")!;
  // The given fields are laid over the old ones, so this cannot take a key away. The store still
  // holds its earlier row until it reads the world again, through `reload` or while a save catches
  // up.
  file.frontmatter = { ...file.frontmatter, ...fields };
  if (body !== undefined) file.body = body;
}

test("a field that was emptied and written again keeps its place in the file, and going back leaves nothing to save", async () => {
  const controller = edit();
  controller.patch("summary", undefined);
  expect(Object.keys(controller.draft)).not.toContain("summary");
  controller.patch("summary", "Boats");
  // Plain objects inherit something under this name, so a lookup that does not ask for own keys
  // would find a value where the entry has none.
  controller.patch("constructor", "the guild");
  const keys = Object.keys(controller.draft);
  expect(keys.indexOf("summary")).toBeLessThan(keys.indexOf("tags"));

  controller.patch("summary", "Ships");
  controller.patch("constructor", undefined);
  // This is another array with the same content, so going back has to be recognised by value and
  // not by identity. Once no change is left, the controller also lets go of the kept draft.
  controller.patch("tags", ["sea"]);
  expect(controller.dirty).toBe(false);
  expect(await loadKeptDraft(controller.draftKey)).toBeNull();
});

test("a program that only ends the lines in its own way is no reason for a question, and its way stays", async () => {
  changeOnDisk({}, "The sea was in.\n\nGeese.");
  await useWorldStore.getState().reload();
  const controller = edit();
  controller.setBody("The sea was out.\n\nGeese.");
  // Against the loaded text only the line ends differ, and one more at the very end. That must not
  // count as a change by both, or the save would stop at a conflict. The new words then go out
  // with the file's "\r\n", without the extra one at the end.
  changeOnDisk({}, "The sea was in.\r\n\r\nGeese.\r\n");
  expect(await controller.handleSave()).toBe(true);
  expect(core.file("place", "harbour")!.body).toBe("The sea was out.\r\n\r\nGeese.");
});

test("a text that was changed elsewhere is known as such, also while another field is unsaved", async () => {
  const controller = edit();
  controller.patch("summary", "Boats");
  changeOnDisk({}, "The sea was out.");
  // The reload makes the controller follow the store: the text changed only there and the summary
  // only here, so both fit together. `isFromFile` is set by that step and falls back to false with
  // the next change made here.
  await useWorldStore.getState().reload();
  expect(controller.state.getState()).toMatchObject({ body: "The sea was out.", isFromFile: true });
  controller.setBody("The sea.");
  expect(controller.state.getState().isFromFile).toBe(false);
});

test("a save waits for a program that has written only the beginning of the text", async () => {
  const controller = edit();
  controller.setBody("The sea was out.");
  changeOnDisk({}, "The sea");
  // The answer names the file as long as its writer is not done; the timer below completes the
  // text and empties the list. Were "The sea" read too early, it would count as a change of the
  // text by both sides and end in a conflict. The finished text equals the loaded one, so only the
  // tags are new.
  let tokens: Record<string, string> = { "places/harbour.md": "" };
  core.answer("worldWrittenSince", () => async () => ({ entries: 2, tokens, othersMs: 0 }));
  setTimeout(() => {
    changeOnDisk({ tags: ["tide"] }, "The sea was in.");
    tokens = {};
  }, 100);
  expect(await controller.handleSave()).toBe(true);
  expect(core.file("place", "harbour")).toMatchObject({
    frontmatter: { tags: ["tide"] },
    body: "The sea was out.",
  });
});

test("a save that ends after its form was left takes no word away that was typed in the next one", async () => {
  const first = edit();
  first.setBody("My text.");
  const saving = first.handleSave();
  // Leaving the first form while its save still runs is the point. Both forms share one draft key,
  // and when the first has nothing left to save it would discard the kept draft, by then the
  // second form's, if it did not know that it was left.
  disconnect.pop()!();
  const second = edit();
  second.patch("name", "Old Harbour");
  await saving;
  expect(await loadKeptDraft(second.draftKey)).toMatchObject({ entry: { name: "Old Harbour" } });
});

test("what is typed while a save is under way is not lost with it", async () => {
  const controller = edit();
  controller.patch("name", "Old Harbour");
  controller.setBody("First.");
  // Does nothing until a save request has reached the fake core, and then lets that request go on.
  // So the save is held open exactly as long as the test needs to type in between.
  let land = () => {};
  core.answer("saveEntryIntent", (save) => async (request) => {
    await new Promise<void>((resolve) => void (land = resolve));
    return save(request);
  });
  const saving = controller.handleSave();
  controller.setBody("First. Second.");
  land();
  // The file was written, yet the answer is false: "First." was sent, "First. Second." stands in
  // the form, and the difference is carried over as a new change on top of the saved version.
  expect(await saving).toBe(false);
  expect(core.file("place", "harbour")).toMatchObject({
    frontmatter: { name: "Old Harbour" },
    body: "First.",
  });
  expect(controller).toMatchObject({ body: "First. Second.", dirty: true });

  const again = controller.handleSave();
  land();
  expect(await again).toBe(true);
  expect(core.file("place", "harbour")!.body).toBe("First. Second.");
  expect(controller.save.kind).toBe("saved");
  await flushKeptDrafts();
  expect(await loadKeptDraft(controller.draftKey)).toBeNull();
});

test("a stub is one until it has content", async () => {
  core.file("place", "harbour-2")!.frontmatter["stub"] = true;
  core.file("place", "harbour-2")!.body = "";
  await useWorldStore.getState().reload();
  const controller = edit("harbour-2");
  controller.patch("summary", "Ships");
  await controller.handleSave();
  // A summary alone does not make a stub into a full entry; the mark goes only with a save that
  // has a text. It leaves the file without counting as a change of the person's, so nothing is
  // unsaved afterwards.
  expect(core.file("place", "harbour-2")!.frontmatter["stub"]).toBe(true);
  controller.setBody("Ships lie here.");
  await controller.handleSave();
  expect(core.file("place", "harbour-2")!.frontmatter).not.toHaveProperty("stub");
  expect(controller.dirty).toBe(false);
});

test("Save pressed again before the first one is done saves the words in between", async () => {
  const controller = edit();
  controller.setBody("One.");
  const presses = [controller.handleSave()];
  controller.setBody("One. Two.");
  presses.push(controller.handleSave(), controller.handleSave());
  // The first press sends "One." and answers false, since more was typed meanwhile. The second
  // waits for it and sends "One. Two.". The third waits for that one as well, finds nothing left
  // to save and answers true, which makes two requests for three presses.
  expect(await Promise.all(presses)).toEqual([false, true, true]);
  expect(core.file("place", "harbour")!.body).toBe("One. Two.");
  expect(core.requestsOf("saveEntryIntent")).toHaveLength(2);
});

test("changes to one world are not saved into its copy", async () => {
  const controller = edit();
  controller.setBody("For the first world.");
  // The copy has an entry with the same type and id, so only the path tells the two worlds apart.
  // The save compares it before anything is sent, and the text stays in the form.
  useWorldStore.setState({ path: "/worlds/copy" });
  expect(await controller.handleSave()).toBe(false);
  expect(core.requestsOf("saveEntryIntent")).toHaveLength(0);
  expect(controller.body).toBe("For the first world.");
});

test("a save goes on top of what another program wrote elsewhere in the entry, and never over it", async () => {
  const controller = edit();
  controller.setBody("My text.");
  // Only the depth changed elsewhere and only the text here, so the save can take in the newer
  // version and try again. In the second half both changed the text, and trying again would not
  // help until someone decides.
  changeOnDisk({ depth: 9 });
  expect(await controller.handleSave()).toBe(true);
  expect(controller).toMatchObject({ dirty: false, draft: { depth: 9 } });
  expect(core.file("place", "harbour")).toMatchObject({ frontmatter: { depth: 9 }, body: "My text." });

  controller.setBody("My second text.");
  changeOnDisk({ depth: 10 }, "Their text.");
  expect(await controller.handleSave()).toBe(false);
  expect(controller.state.getState().conflict?.parts).toEqual([BODY]);
  expect(controller.save).toHaveProperty("message", expect.stringContaining("changed elsewhere"));
  expect(core.file("place", "harbour")).toMatchObject({ frontmatter: { depth: 10 }, body: "Their text." });
});

test("a graph takes in what was written elsewhere in it", async () => {
  // A node's id is its place in the list, so the same place means the same node in each version.
  // Here the first node is changed on this side and the second one elsewhere, and a comparison of
  // the graph as one value would call that a conflict.
  const graphOf = (...texts: string[]) => ({
    nodes: texts.map((text, place) => ({ id: `${place}`, data: { text } })),
  });
  changeOnDisk({ graph: graphOf("Halt!", "Go on.") });
  await useWorldStore.getState().reload();
  const controller = edit();
  controller.patch("graph", graphOf("Who is there?", "Go on."));
  changeOnDisk({ graph: graphOf("Halt!", "Farewell.") });
  expect(await controller.handleSave()).toBe(true);
  expect(core.file("place", "harbour")!.frontmatter["graph"]).toEqual(graphOf("Who is there?", "Farewell."));
});

test("a file that is locked while a save catches up keeps its text, here and on the disk", async () => {
  const controller = edit();
  controller.patch("name", "Mine");
  changeOnDisk({ depth: 9 }, "Their text.");
  let isLocked = true;
  // While the lock lasts, each entry is answered as a file that could not be opened: no text, and
  // hardly any fields. If the controller took such a row for a newer version, the empty text would
  // look like a change made elsewhere.
  core.answer("loadWorldSnapshot", (read) => async (lease) => {
    const snapshot = await read(lease);
    const closed = { body: "", parseErrors: [CLOSED_FILE], byteHash: UNREAD };
    for (const one of isLocked && snapshot.ok ? snapshot.entries : [])
      Object.assign(one, closed, { frontmatter: { id: one.id, name: one.id } });
    return snapshot;
  });
  expect(await controller.handleSave()).toBe(false);
  // Neither the empty row nor "Their text." was taken over; the form still stands on the version
  // it loaded, with depth 4. So the next try after the lock can put the name on top of what is
  // really in the file.
  expect(controller).toMatchObject({ body: "The sea was in.", draft: { name: "Mine", depth: 4 } });
  expect(core.file("place", "harbour")!.body).toBe("Their text.");

  isLocked = false;
  expect(await controller.handleSave()).toBe(true);
  expect(core.file("place", "harbour")).toMatchObject({
    frontmatter: { name: "Mine", depth: 9 },
    body: "Their text.",
  });
});

// The name is "Mine" in both cases: it was changed only here, so it is no part of the conflict.
// Choosing "theirs" gives up the changes to the parts in conflict and no others.
test.each([
  { keep: "mine" as const, body: "My text.", name: "Mine" },
  { keep: "theirs" as const, body: "Their text.", name: "Mine" },
])("where both wrote, the person decides: $keep", async ({ keep, body, name }) => {
  const controller = edit();
  controller.setBody("My text.");
  controller.patch("name", "Mine");
  changeOnDisk({ depth: 9 }, "Their text.");
  await controller.readAgain();
  expect(controller.state.getState().conflict?.parts).toEqual([BODY]);
  expect(controller.body).toBe("My text.");
  // Undecided, nothing may be written over the other text.
  expect(await controller.handleSave()).toBe(false);

  controller.resolveConflict(keep);
  expect(await controller.handleSave()).toBe(true);
  expect(core.file("place", "harbour")).toMatchObject({ frontmatter: { name, depth: 9 }, body });
});

test("what is written before the person decides is part of the decision", async () => {
  const controller = edit();
  controller.patch("name", "Mine");
  changeOnDisk({ name: "Theirs" }, "Their text.");
  await controller.readAgain();
  // Until here only the name is in conflict, for the text was changed only elsewhere. The form
  // still shows the old text, so this writes over words that the person has not seen, and the
  // parts are worked out again to include it. Otherwise "theirs" would give back the name and keep
  // this text.
  controller.setBody("My text.");
  expect(controller.state.getState().conflict?.parts).toEqual(["name", BODY]);
  controller.resolveConflict("theirs");
  expect(controller).toMatchObject({ body: "Their text.", draft: { name: "Theirs" } });
});

test("an entry that another screen saves meanwhile takes the change in at once", async () => {
  const controller = edit("harbour", ["depth"]);
  controller.patch("name", "Old Harbour");
  // The screen around the form edits this key, so `patch` passes over it. Had the 1 been accepted,
  // the 12 saved below would be a conflict instead of being taken in at once.
  controller.patch("depth", 1);
  const row = rowOf("harbour");
  await useWorldStore.getState().updateEntry({ ...row, entry: { ...row.entry, depth: 12 } });
  expect(controller.draft).toMatchObject({ name: "Old Harbour", depth: 12 });
  expect(await controller.handleSave()).toBe(true);
});

test.each([{}, { object_uid: null }])("a save writes a removed file again: %j", async (identity) => {
  changeOnDisk(identity);
  await useWorldStore.getState().reload();
  const controller = edit();
  controller.setBody("Still here.");
  // With the file gone the controller finds no row to follow and marks the entry as gone. The save
  // then creates an entry instead of updating one, and since the name is still free, it gets
  // "harbour" again.
  core.openWorld().files.delete("places/harbour.md");
  await useWorldStore.getState().reload();
  expect(controller.state.getState().isGone).toBe(true);
  expect(await controller.handleSave()).toBe(true);
  expect(core.file("place", "harbour")).toMatchObject({
    frontmatter: { name: "Harbour" },
    body: "Still here.",
  });
});

test.each(["is known", "is not known yet"])(
  "what was written in an entry never goes to another one that took its name, also while that %s",
  async (news) => {
    changeOnDisk({ object_uid: "harbour-uid" });
    await useWorldStore.getState().reload();
    const controller = edit();
    controller.patch("summary", "Boats");
    // Same type, id and file name, but another `object_uid`: this alone shows that it is a
    // different entry.
    const taken = { type: "place", id: "harbour", frontmatter: { name: "New", object_uid: "new-uid" } };
    core.openWorld().files.set("places/harbour.md", { ...taken, body: "Theirs." });
    if (news === "is known") await useWorldStore.getState().reload();
    // A refusal says that the file is gone, and the next press writes it again.
    if (!(await controller.handleSave())) await controller.handleSave();
    expect(core.file("place", "harbour")).toMatchObject({ frontmatter: { name: "New" }, body: "Theirs." });
    // "harbour" belongs to the new entry and "harbour-2" was there from the start, so the old one
    // is written as "harbour-3". Its page is opened because the id is no longer the one that the
    // form was made for.
    expect(core.file("place", "harbour-3")).toMatchObject({
      frontmatter: { name: "Harbour", summary: "Boats" },
      body: "The sea was in.",
    });
    expect(opened).toEqual(["harbour-3"]);
    expect(controller.dirty).toBe(false);
  },
);

test("what was written in an entry follows it to the name that another program gave it", async () => {
  changeOnDisk({ object_uid: "harbour-uid" });
  await useWorldStore.getState().reload();
  const controller = edit();
  controller.setBody("My text.");
  const { files } = core.openWorld();
  const file = files.get("places/harbour.md")!;
  files.delete("places/harbour.md");
  // The `object_uid` goes along to the new name, and by it the entry is found again.
  files.set("places/port.md", { ...file, id: "port", frontmatter: { ...file.frontmatter, id: "port" } });
  await useWorldStore.getState().reload();
  // The first press saves to "port" and opens it. After that no entry has the old id, but the
  // saved row can still be found, so the controller must not take the entry for gone. If it did,
  // the second press would write "harbour" anew.
  const presses = [controller.handleSave(), controller.handleSave()];
  expect(await Promise.all(presses)).toEqual([true, true]);
  expect(core.file("place", "port")!.body).toBe("My text.");
  expect(core.file("place", "harbour")).toBeUndefined();
  expect(opened).toEqual(["port"]);
});

test.each(["The sea was in.", "Their text."])(
  "what was written in a copy stays in it when it gets an identity of its own, over %j",
  async (theirs) => {
    core.file("place", "harbour-2")!.frontmatter["object_uid"] = "shared-uid";
    changeOnDisk({ object_uid: "shared-uid" });
    await useWorldStore.getState().reload();
    const controller = edit();
    controller.setBody("My text.");
    changeOnDisk({}, theirs);
    await useWorldStore.getState().reload();
    // Until now two files shared one identity, and from here on the edited one has its own. In the
    // case with "Their text." a conflict is open at this point, and the newer row it holds is the
    // trace that leads to the right file.
    changeOnDisk({ object_uid: "own-uid" });
    await useWorldStore.getState().reload();
    // Decides the conflict in the case with "Their text."; with the unchanged text there is none,
    // and the call does nothing.
    controller.resolveConflict("mine");
    expect(await controller.handleSave()).toBe(true);
    expect(core.file("place", "harbour")!.body).toBe("My text.");
    expect(core.file("place", "harbour-2")!.body).toBe("Not to be written over.");
  },
);

test("what was written in a copy goes into its file, also when that has the id of a gone original by then", async () => {
  changeOnDisk({ object_uid: null });
  await useWorldStore.getState().reload();
  const controller = edit();
  controller.setBody("My text.");
  // The file stays at its path while the id inside becomes "port". Without an identity to go by,
  // the test has to look at the path to see that the text reached the same file.
  Object.assign(core.file("place", "harbour")!, { id: "port" });
  changeOnDisk({ id: "port" });
  await useWorldStore.getState().reload();
  expect(await controller.handleSave()).toBe(true);
  expect(core.openWorld().files.get("places/harbour.md")!.body).toBe("My text.");
  expect(opened).toEqual(["port"]);
});

test("an entry in the Bin keeps what was not saved for its return, and holds nobody up", async () => {
  const controller = edit();
  controller.setBody("Not saved yet.");
  await controller.handleDelete();
  expect(core.file("place", "harbour")).toBeUndefined();
  expect(opened).toEqual(["left"]);
  // The changes are still there, but the form no longer reports them, so no question about unsaved
  // work stands in the way. The kept draft is deliberately left alone by this and can be read
  // below.
  expect(controller.dirty).toBe(false);
  await flushKeptDrafts();
  expect(await loadKeptDraft(controller.draftKey)).toMatchObject({ body: "Not saved yet." });
});

test("a copy takes a free file name and an identity of its own", async () => {
  const uid = "00000000-0000-4000-8000-00000000aaaa";
  changeOnDisk({ object_uid: uid });
  await useWorldStore.getState().reload();
  // The copy is made from the saved entry and passes over "harbour-2", which is taken. It gets the
  // fields and the text, but not the `object_uid`, or two files would count as one entry.
  await edit().handleDuplicate();
  expect(opened).toEqual(["harbour-3"]);
  const copy = core.file("place", "harbour-3")!;
  expect(copy).toMatchObject({ frontmatter: { name: "Harbour (copy)", depth: 4 }, body: "The sea was in." });
  expect(copy.frontmatter["object_uid"]).not.toBe(uid);
  expect(core.file("place", "harbour-2")!.body).toBe("Not to be written over.");
});

test("kept changes are taken up again, also when the entry was saved since", async () => {
  // The version that the changes are made to is held on to here, because later reloads replace the
  // row in the store.
  const loadedAs = rowOf("harbour");
  const first = edit();
  first.patch("tags", undefined);
  first.setBody("Typed and never saved.");
  // Leaving a form discards nothing: the kept draft stays, and each later form in this test takes
  // it up.
  disconnect.pop()!();

  const second = edit();
  await second.restoreKeptDraft(loadedAs);
  expect(second).toMatchObject({ body: "Typed and never saved.", dirty: true });
  // A removed field is a change too, so the tags must stay away and not come back from the file.
  expect(second.draft).not.toHaveProperty("tags");
  disconnect.pop()!();

  changeOnDisk({ depth: 9 });
  await useWorldStore.getState().reload();
  const third = edit();
  await third.restoreKeptDraft(loadedAs);
  expect(third).toMatchObject({ body: "Typed and never saved.", dirty: true, draft: { depth: 9 } });
  disconnect.pop()!();

  // The window was closed while another program wrote, so only the newer version is known.
  changeOnDisk({ depth: 10 }, "Written by another program.");
  await useWorldStore.getState().reload();
  const fourth = edit();
  // Unlike before, the newer version is passed as the one the changes were made to. The kept draft
  // also carries the version it was based on, and that is what shows that both sides changed the
  // text.
  await fourth.restoreKeptDraft(rowOf("harbour"));
  expect(fourth.state.getState().conflict?.parts).toEqual([BODY]);
  fourth.resolveConflict("mine");
  expect(fourth).toMatchObject({ body: "Typed and never saved.", draft: { depth: 10 } });
  expect(fourth.draft).not.toHaveProperty("tags");
});

test("changes are gone from the disk when they have been let go, for the window may close right then", async () => {
  const disk = createMemoryDraftDatabase();
  let removed = 0;
  setDraftDatabase({
    ...disk,
    // The count goes up only after the slow removal is done. So a count above zero right after
    // `discard` shows that it waited for the disk and did not merely start the removal.
    async remove(key) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      await disk.remove(key);
      removed += 1;
    },
  });
  const controller = edit();
  controller.setBody("Nobody wants this.");
  // Brings the draft onto the disk first, so that there is something to remove.
  await flushKeptDrafts();
  await controller.discard();
  expect(removed).toBeGreaterThan(0);
  expect(await disk.read(controller.draftKey)).toBeNull();
});

test("what was hidden elsewhere meanwhile stays hidden when one keeps one's own version", async () => {
  const controller = edit();
  controller.setBody("The sea was far out.");
  changeOnDisk({}, "> [spoiler:hidden] The sea was in.");
  await useWorldStore.getState().reload();
  // Keeping one's own text does not mean word for word here: the passage that was hidden in the
  // newer text is carried over onto the words typed here.
  controller.resolveConflict("mine");
  expect(controller.body).toBe("> [spoiler:hidden] The sea was far out.");
});

test("what was chosen in a small form inside counts as unsaved, and goes with the next save", async () => {
  const controller = edit();
  let isAccepted = false;
  const letGo = controller.holdChoice({ save: async () => isAccepted, discard: () => undefined });
  expect(controller.dirty).toBe(true);
  controller.patch("summary", "Boats");
  // The entry itself is saved first, and then the choice beside it is asked and refuses. So the
  // summary is in the file although the answer is false, and the form stays unsaved because of the
  // choice alone.
  expect(await controller.handleSave()).toBe(false);
  expect(core.file("place", "harbour")?.frontmatter["summary"]).toBe("Boats");
  expect([controller.dirty, controller.save.kind]).toEqual([true, "idle"]);

  isAccepted = true;
  expect(await controller.handleSave()).toBe(true);
  // Saving a choice does not take it off the controller's list; the small form does that with the
  // function it was given. Only then is nothing unsaved any more.
  letGo();
  expect([controller.dirty, controller.save.kind]).toEqual([false, "saved"]);
});
