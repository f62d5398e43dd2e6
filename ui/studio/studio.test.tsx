// @vitest-environment happy-dom

import { mkdir, readFile, writeFile } from "node:fs/promises";

import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { ABSENT } from "../../common/persistence.ts";
import { gate } from "../../test/ai-page.ts";
import { pageOnCore } from "../../test/page-on-core.ts";
import { plainPicture } from "../../test/services/broker-picture.ts";
import { brokerStandIn } from "../../test/services/broker.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { ownerStandIn } from "../../test/services/owner.ts";
import { storeStandIn } from "../../test/services/store.ts";
import { signInOwner } from "../../test/signed-in-owner.ts";
import type { WorldOnDisk } from "../../test/world-on-disk.ts";
import { useAccountStore } from "../account/account-store.ts";
import { keepDraft, loadKeptDraft, recoveryDraftKey } from "../store/kept-drafts.ts";
import { usePackRegistryStore } from "../store/pack-registry-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { movePackToBin } from "./dashboard/pack-actions.ts";
import { startBriefsRun } from "./draft-run/draft-run-store.ts";
import { STUDIO_SCREENS } from "./screens.ts";
import { newManifest } from "./shared/archetypes.ts";
import { entryNow, listInPack, saveMember } from "./shared/pack-saves.ts";
import { contentOf } from "./shared/studio-entries.ts";

/**
 * Takes the last match, because a dialog can hold a button with the same name as one on the page
 * beneath it. findAllByRole waits and rejects when there is no match, so the last one exists.
 */
const press = async (name: string | RegExp) =>
  fireEvent.click((await screen.findAllByRole("button", { name })).at(-1)!);
/**
 * Expects exactly one such item: findByRole rejects when two menus offer the same line.
 */
const choose = async (name: string) => fireEvent.click(await screen.findByRole("menuitem", { name }));
/**
 * Sets the whole value in one change event. It replaces what the field held and does not add to
 * it.
 */
const type = async (name: string, value: string) =>
  fireEvent.change(await screen.findByRole("textbox", { name }), { target: { value } });
const AS_OWNER = { HALVEK_OWNER_GATE_STUB: "owner" };
/**
 * The values north and "It grinds." are what later tests look for to see that an entry was left
 * alone or brought back.
 */
const FILES = { "places/mill.md": "---\nid: mill\nname: Mill\ncoordinates: north\n---\nIt grinds.\n" };

/**
 * Makes the pack "fen" with the mill as its one member. The mill's file is not made here, so a
 * test passes FILES as well.
 */
async function makePack(bridge: NonNullable<typeof devadidov>): Promise<void> {
  await makeEmptyPack(bridge, "fen", "Fen");
  await bridge.packRegistryAddMember("fen", { type: "place", id: "mill" });
}

/**
 * Creates a finalised pack at version 1.0.0 without members. It goes straight through the bridge,
 * so the page's stores are not told by this helper.
 */
async function makeEmptyPack(
  bridge: NonNullable<typeof devadidov>,
  pack_id: string,
  name: string,
): Promise<void> {
  const manifest = newManifest(
    pack_id,
    { name, description: "", version: "1.0.0", audience: "Everyone", archetype: "place", systems: [] },
    ["place"],
  );
  await bridge.packRegistryCreate(
    { pack_id, pack_archetype: "place", world_id: `pack/${pack_id}` },
    manifest,
    "finalised",
  );
}

// Walks the whole table of screens, so a screen that is added to the table without the gate fails
// here.
test("no studio screen opens without the owner's role", async () => {
  await using tavro = await pageOnCore({ env: { HALVEK_OWNER_GATE_STUB: "refuse" } });
  for (const { path } of STUDIO_SCREENS) {
    // Leaves the studio between two screens, so that the refusal found next belongs to the new
    // screen and is not left over from the last.
    await tavro.go("/trash");
    // Fills every route parameter, optional ones too, with "fen": a path such as /a/:b/:c? becomes
    // /a/fen/fen. No such pack is made here, and the gate has to refuse all the same.
    await tavro.go(path.replaceAll(/:\w+\??/g, "fen"));
    const refusal = await screen.findByText("This is only available to the Tavro owner.");
    expect(screen.getByTestId("cs-gate").contains(refusal)).toBe(true);
  }
});

test(
  "a draft run shows how far it is, stops when asked, and keeps what it wrote when the broker gives out",
  { timeout: 240_000 },
  async () => {
    // Declared before the page, so it is disposed of after it: await using cleans up in reverse
    // order, and the services outlast the page that calls them.
    await using standIns = await startStandIns();
    await standIns.use(ownerStandIn);
    const broker = await standIns.use(brokerStandIn);
    await using tavro = await pageOnCore({
      files: FILES,
      env: standIns.env,
      prepare: signInOwner,
      route: "/owner/content/new",
    });
    const names = ["Mill", "Weir", "Ford", "Sluice"];
    // Holds back the answer to the second draft until the test opens it, so that Stop can be
    // pressed while that request is under way.
    const second = gate();
    // One answer serves for several entries. Its name "Any" is not the planned one, and the file
    // of the weir is still expected to say "name: Weir" at the end.
    const draft = JSON.stringify({ name: "Any", body: "Wet." });
    const entities = names.map((name) => ({
      name,
      entry_type: "place",
      tier: "major",
      rationale: "It is wet.",
    }));
    // Something planned by hand while the AI is making its list. It has to survive when the AI's
    // list is saved.
    const dam = { name: "Dam", entry_id: "dam", brief: "It holds.", origin: "manual" } as const;
    // The answers are used in the order of the calls: the list of entries, the first draft, the
    // "[]" that follows it, the second draft, which waits, and its "[]".
    broker.script(
      "author-draft",
      async () => {
        const proposals = [{ ...entities[0]!, tier: "major", ...dam } as const];
        // Written from inside the broker's first answer, which places it after the request was
        // sent and before the page has the list.
        await tavro.bridge.entityListWrite({ proposals }, "fen");
        return JSON.stringify({ entities });
      },
      draft,
      "[]",
      () => second.passed.then(() => draft),
      "[]",
    );
    await type("Pack name", "Fen");
    fireEvent.click(screen.getByText("Draft with AI"));
    await press("Create pack");
    // The world's own mill is offered, but not ticked.
    await press("Draft 3 entries");
    await screen.findByText(/Drafting with AI: 1 of 3 drafted/);
    // One call for the list, two for the first entry and one for the second draft, which now waits
    // at its gate. Stopping sooner would leave the number of saved entries to chance.
    await expect.poll(() => broker.calls.length, { timeout: 60_000 }).toBe(4);
    await press("Stop");
    // The run has to go on without the pack's page. That is why the notice here carries the pack's
    // name, while the one on the pack's own page does not.
    await tavro.go("/trash");
    // The answer comes after Stop. The draft under way is still finished and saved, which makes
    // two entries and not one.
    await act(async () => second.open());
    await screen.findByText("Fen: Stopped. 2 entries drafted and saved.");
    await tavro.go("/owner/content/fen");
    await screen.findByText("Stopped. 2 entries drafted and saved.");
    expect(screen.getByTestId("cs-draft-run-cost").textContent).toMatch(/£.* tokens/);
    // What was not drafted any more is not lost: the list has been paid for. What was planned meanwhile stays.
    const { proposals } = await tavro.bridge.entityListRead("fen");
    // Dam was planned meanwhile, and Sluice was not reached before the stop. The mill is gone from
    // the list, having been offered but not ticked.
    expect(proposals.map(({ name }) => name)).toEqual(["Dam", "Weir", "Ford", "Sluice"]);
    expect(proposals[0]).toMatchObject(dam);

    for (const name of ["Dyke", "Holm", "Marsh", "Mill"]) {
      await tavro.bridge.briefsSave(
        { entry_id: name.toLowerCase(), entry_type: "place", name, brief: "Low." },
        "fen",
      );
    }
    // The first entry gets its draft and its "[]"; the request for the next one is refused. The
    // run must keep the one entry it finished.
    broker.script("author-draft", draft, "[]", { refuse: "rate_limited" });
    await tavro.go("/owner/content/fen/writing");
    await press("Draft 4 entries");
    await press("Leave them out");
    await screen.findByText("Draft with AI stopped.");
    await tavro.go("/owner/content/fen/review-queue");
    // Retry takes up the entry that failed and not the rest of the run, so one more entry is
    // drafted.
    await press("Retry");
    await screen.findByText("Nothing waits for you");
    await screen.findByText("1 entry drafted and saved.");

    // Weir and Ford come from the stopped run, Dyke and Holm from the refused run and its retry.
    // Marsh was planned but is not a member, and neither is the world's own mill.
    const written = ["dyke", "ford", "holm", "weir"];
    expect((await tavro.bridge.packRegistryRead("fen"))?.entry_ids.map(({ id }) => id).toSorted()).toEqual(
      written,
    );
    expect(
      Object.values((await tavro.bridge.entryFactsRead("fen")).entries).map(({ writing }) => writing),
    ).toEqual(written.map(() => "draft"));
    // One line for each run, oldest first: the stopped one with two entries, the refused one with
    // one, and the retry with one.
    expect(
      (await tavro.bridge.runLogList("fen")).map(
        ({ status, entries_generated }) => `${status} ${entries_generated}`,
      ),
    ).toEqual(["aborted 2", "errored 1", "complete 1"]);
    const { spend } = await tavro.bridge.writingRead("fen");
    // The refused request reached the broker but is not charged, so the spend counts one call
    // fewer than the broker saw.
    expect(spend.calls).toBe(broker.calls.length - 1);
    const logged = (await tavro.bridge.runLogList("fen")).flatMap((run) => run.per_stage_usage);
    // The tokens are kept in two places, by run and by pack. Both have to come to the same sum, or
    // the cost that is shown would depend on where it is read.
    expect(logged.reduce((sum, one) => sum + one.input_tokens + one.output_tokens, 0)).toBe(spend.tokens);
    // A draft is followed by a second call that is answered with "[]", so the request for the
    // draft itself is the last but one.
    expect(JSON.stringify(broker.calls.at(-2))).toContain("Grounding rules for this pack");

    // A draft carries the pack's stamp, with which it would ship even when it is no member.
    await tavro.go("/owner/content/fen");
    fireEvent.click(await screen.findByRole("checkbox", { name: "Select Weir" }));
    await press("More");
    await choose("Take out of the pack");
    await screen.findByText(/1 entry taken out of the pack/);
    // With the s flag the dot also matches line breaks, so the lookahead rules out pack_origin
    // anywhere in the file. The name and the text must still be there: leaving the pack takes away
    // the stamp and not the entry.
    expect(await tavro.read("places/weir.md")).toMatch(/^(?!.*pack_origin).*name: Weir.*Wet\./s);
  },
);

test("the drafts of two entries of one name wait side by side", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const broker = await standIns.use(brokerStandIn);
  await using tavro = await pageOnCore({
    files: { ...FILES, "places/merrowhythe.md": "---\nname: Merrowhythe\n---\nA town." },
    env: standIns.env,
    // The order matters: the pack is made once the owner is signed in.
    prepare: (bridge) => signInOwner(bridge).then(() => makePack(bridge)),
  });
  // Nearly the name of another entry, so each waits for its review.
  const brief = { entry_id: "merowhythe", name: "Merowhythe", brief: "Lost." };
  // Both briefs ask for the same entry_id and differ only in their type, so the queue has to tell
  // them apart.
  const drafts = ["place", "faction"].map((entry_type) => ({ ...brief, entry_type }));
  // The pack was made through the bridge. The store is refreshed first, so that its list holds the
  // pack that is handed to the run.
  await usePackRegistryStore.getState().refresh();
  const [pack] = usePackRegistryStore.getState().packs;
  // Comes to four answers: the place's draft, "[]", the faction's draft, "[]".
  const answers = drafts.flatMap(({ entry_type }) => [
    JSON.stringify({ name: "Merowhythe", body: `Of the ${entry_type}.` }),
    "[]",
  ]);
  broker.script("author-draft", ...answers);
  await act(() => startBriefsRun(pack!, drafts));
  // The order and the number of items count too. The second draft gives way and becomes
  // merowhythe-2 instead of overwriting the first.
  expect(await tavro.bridge.reviewQueueList("fen")).toMatchObject([
    { entry_id: "merowhythe", entry_type: "place", draft: { body: "Of the place." } },
    { entry_id: "merowhythe-2", entry_type: "faction", draft: { body: "Of the faction." } },
  ]);

  // The next draft takes the place of the last one, also when the other has gone.
  await tavro.bridge.reviewQueueRemove("merowhythe", "fen");
  // The last two answers are the faction's draft and its "[]", to match the one brief that is run
  // again.
  broker.script("author-draft", ...answers.slice(2));
  await act(() => startBriefsRun(pack!, drafts.slice(1)));
  // Exactly one item may be left, since the array must match in length. It replaces the faction's
  // earlier draft.
  expect(await tavro.bridge.reviewQueueList("fen")).toMatchObject([{ entry_type: "faction" }]);
});

test("a suggestion can be taken back, and never replaces what was typed after it was asked for", async () => {
  const env = { ...AS_OWNER, DEVADIDOV_AUTHOR_PIPELINE_STUB: "1" };
  await using tavro = await pageOnCore({ files: FILES, env, prepare: makePack, route: "/owner/content/fen" });
  await screen.findByRole("link", { name: "Mill" });
  await press("Fill with AI…");
  fireEvent.click(await screen.findByText("Regenerate fields"));
  fireEvent.click(screen.getByRole("checkbox", { name: "Coordinates" }));
  // The number in the button's name shows that only Coordinates is asked for.
  await press("Suggest 1 field");
  await screen.findByText(/1 of 1 suggested/);
  await tavro.go("/owner/content/fen/entry/place/mill");
  await press("Accept");
  await press("Undo");
  // Accept comes back after Undo, so the suggestion itself is not used up by being accepted and
  // taken back.
  await screen.findByRole("button", { name: "Accept" });
  expect(await tavro.read("places/mill.md")).toContain("It grinds.");

  // What the person makes of a suggestion is saved in its place, and can be taken back too.
  await press("Edit…");
  // The page has an Accept button of its own, so the search is kept to the dialog.
  const dialog = within(await screen.findByTestId("cs-edit-suggestion-dialog"));
  fireEvent.change(dialog.getByRole("textbox"), { target: { value: "Where the reeds end" } });
  fireEvent.click(dialog.getByRole("button", { name: "Accept" }));
  // The click returns before the save is done, so the file is read until the text is there.
  await expect.poll(() => tavro.read("places/mill.md")).toContain("Where the reeds end");
  await press("Undo");
  await expect.poll(() => tavro.read("places/mill.md")).toContain("It grinds.");

  await screen.findByRole("button", { name: "Accept" });
  // Changes the entry after the suggestion was made, without saving first. Accept must notice this
  // and refuse.
  await type("Body text", "My own words.");
  await press("Accept");
  await screen.findByText(/was changed while the AI was working/);
  // The refusal must not cost the typed text: it is on the disk by now, though no save was
  // pressed.
  expect(await tavro.read("places/mill.md")).toContain("My own words.");
});

test("what was typed on an entry's page outlives a crash, and the save key saves it", async () => {
  await using tavro = await pageOnCore({
    files: FILES,
    env: AS_OWNER,
    prepare: makePack,
    route: "/owner/content/fen/entry/place/mill",
  });
  // The key is made of the world's path, the type and the id. The path is there once the page has
  // its world, so this comes after pageOnCore.
  const key = recoveryDraftKey(useWorldStore.getState().path!, "place", "mill");
  await type("Body text", "My own words.");
  const kept = await loadKeptDraft(key);
  // The kept draft holds the whole entry and not just the changed text: coordinates was not
  // touched and is in it.
  expect(kept).toMatchObject({ body: "My own words.", entry: { coordinates: "north" } });
  // Sent to the body and not to the text field, so the key has to work wherever the focus is.
  fireEvent.keyDown(document.body, { key: "s", ctrlKey: true });
  await expect.poll(() => tavro.read("places/mill.md")).toContain("My own words.");
  // A draft that outlived its save would be offered again the next time the page opens, with text
  // that is already saved.
  await expect.poll(() => loadKeptDraft(key)).toBeNull();

  // The page has to be closed first. Opening it afterwards finds the draft, as after a crash.
  await tavro.go("/trash");
  // Built on the draft that was really kept, so its shape is right. The text and one field differ
  // from the file, to show that both are brought back.
  keepDraft(key, {
    ...kept!,
    body: "Words before a crash.",
    entry: { ...kept!.entry, coordinates: "south" },
  });
  await tavro.go("/owner/content/fen/entry/place/mill");
  await press("Restore changes");
  await screen.findByDisplayValue("Words before a crash.");
  await screen.findByDisplayValue("south");
});

// Covers the way through the gate where the save succeeds: the work is written first, and then the
// page closes.
test("what was typed is saved when the owner's session ends under the page", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  await using tavro = await pageOnCore({
    files: FILES,
    env: standIns.env,
    prepare: (bridge) => signInOwner(bridge).then(() => makePack(bridge)),
    route: "/owner/content/fen/entry/place/mill",
  });
  await type("Body text", "My own words.");
  // Ends the session in the core. The page does not hear of it from this call, so the typed text
  // is still in an open editor.
  await tavro.bridge.accountSignOut();
  await act(() => usePackRegistryStore.getState().refresh());
  // Changes the account that the gate asks about, which makes it check again and be refused.
  await act(() => useAccountStore.getState().refreshAccount());
  await screen.findByText("This is only available to the Tavro owner.");
  // Needs no polling: the gate waits for the save before it gives its answer, so by the time the
  // refusal is drawn the text is written.
  expect(await tavro.read("places/mill.md")).toContain("My own words.");
});

test("a draft that comes back from the Bin still waits for its review", async () => {
  await using tavro = await pageOnCore({ files: FILES, env: AS_OWNER, prepare: makePack });
  // The key is the type and the id, "place/mill". The mark is kept with the pack and not in the
  // entry's file.
  await tavro.bridge.entryFactsUpdate({ kind: "set", keys: ["place/mill"], writing: "draft" }, "fen");
  await tavro.go("/owner/content/fen");
  fireEvent.click(await screen.findByRole("checkbox", { name: "Select Mill" }));
  await press("More");
  await choose("Move to Bin");
  await screen.findByText(/1 entry moved to the Bin/);
  const [item] = await tavro.bridge.listTrash();
  await tavro.bridge.restoreTrashItem(item!.id, item!.scope);
  // The entry is put back into the pack by a step of its own. Its mark as a draft must have
  // outlived both the Bin and the time outside the pack.
  await tavro.bridge.packRegistryAddMember("fen", { type: "place", id: "mill" });
  // Expects exactly one blocker, as the array must match in length.
  expect(await tavro.bridge.packPublishChecks("fen")).toMatchObject({
    blockers: [expect.stringContaining("unreviewed AI draft")],
  });
});

// The mark as a draft is made in one pack and has to follow the entry into others. Without that,
// adding it elsewhere would be a way around the review.
test("an AI draft that joins a second pack waits for its review there, and a written entry counts as written", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  await using tavro = await pageOnCore({
    files: { ...FILES, "places/weir.md": "---\nid: weir\nname: Weir\n---\nIt holds.\n" },
    env: standIns.env,
    prepare: (bridge) => signInOwner(bridge).then(() => makePack(bridge)),
  });
  await makeEmptyPack(tavro.bridge, "moor", "Moor");
  await tavro.bridge.entryFactsUpdate({ kind: "set", keys: ["place/mill"], writing: "draft" }, "fen");
  await tavro.go("/browser");
  fireEvent.contextMenu(await screen.findByText("Mill"));
  // Starts the selection with the mill; the weir is then ticked, so a draft and a written entry go
  // into the pack together.
  fireEvent.click(await screen.findByTestId("browser-entry-menu-select"));
  fireEvent.click(screen.getByRole("checkbox", { name: "Weir" }));
  await press("Add to pack…");
  fireEvent.change(await screen.findByRole("combobox", { name: "Pack" }), { target: { value: "moor" } });
  await press("Add to pack");
  // The dialog closes once the entries are added. Asking for the checks sooner could still find an
  // empty pack.
  await expect.poll(() => screen.queryByTestId("selection-pack-dialog")).toBeNull();

  expect(await tavro.bridge.packPublishChecks("moor")).toMatchObject({
    blockers: [expect.stringContaining("unreviewed AI draft")],
  });
  await tavro.go("/owner/content/moor");
  // The weir has no mark anywhere and counts as written; the mill brings its draft mark from Fen.
  await screen.findByRole("img", { name: "0 reviewed · 1 written · 1 AI draft · 0 empty" });

  // Nor does it count as written once nothing is left of the packs that knew it.
  await makeEmptyPack(tavro.bridge, "bog", "Bog");
  // Bins Fen and Moor but leaves their entries in the world. The mill still exists, while both
  // packs that had it marked are gone.
  for (const pack of await tavro.bridge.packRegistryList())
    if (pack.pack_id !== "bog") await act(() => movePackToBin(pack, { withEntries: false }));
  await act(() => listInPack("bog", [{ type: "place", id: "mill" }]));
  expect(await tavro.bridge.packPublishChecks("bog")).toMatchObject({
    blockers: [expect.stringContaining("unreviewed AI draft")],
  });
});

test("an entry that is added to a pack of pick lists ships with it", async () => {
  const times = { created_at: "2026-01-01", updated_at: "2026-01-01" };
  await using tavro = await pageOnCore({
    env: AS_OWNER,
    // Makes a pack that carries one pick list and allows no entry type at all, which is where the
    // test has to start.
    async prepare(bridge) {
      const values = [{ id: "v_1a2b3c", value: "Mistral" }];
      await bridge.enumListsSave({ id: "winds", name: "Winds", values, ...times }, ABSENT);
      await makeEmptyPack(bridge, "lists", "Lists");
      // Read back and spread, so that only the allowed types and the lists change and the rest of
      // the manifest stays as it was created.
      const manifest = await bridge.packManifestRead("lists");
      await bridge.packManifestWrite(
        { ...manifest!, entry_type_allowlist: [], enum_lists: ["winds"] },
        "lists",
      );
    },
    route: "/owner/content/lists",
  });
  // One that has left the pack holds nothing up.
  await tavro.bridge.entryFactsUpdate({ kind: "set", keys: ["place/mill"], writing: "draft" }, "lists");
  // No entries and still ready: the pick list alone is enough to publish.
  expect(await tavro.bridge.packPublishChecks("lists")).toMatchObject({ kind: "ready", entryCount: 0 });
  await press("Add entry…");
  await type("Name", "Weir");
  await press("Add entry");
  await screen.findByTestId("cs-entry-page");
  // The count goes from 0 to 1, so the new place ships although the pack allowed no entry type
  // before.
  expect(await tavro.bridge.packPublishChecks("lists")).toMatchObject({ kind: "ready", entryCount: 1 });
});

test("a relationship that is written in the studio is told by both sides", async () => {
  const character = (id: string) => `---\nid: ${id}\nname: ${id}\n---\n`;
  await using tavro = await pageOnCore({
    files: { "characters/ada.md": character("ada"), "characters/bea.md": character("bea") },
  });
  // Reads the entry from what the page has loaded, so it has to come after pageOnCore.
  const ada = entryNow("character", "ada")!;
  const { frontmatter, ...rest } = contentOf(ada);
  const relationships = [{ person: "[[bea]]", type: "child" }];
  // The other frontmatter is spread back in, because the save takes the whole entry. Leaving it
  // out would hand over an entry without its id and name.
  await saveMember("fen", ada, { ...rest, frontmatter: { ...frontmatter, relationships } }, "human");
  // Only ada was saved, yet bea's file now links back to her.
  expect(await tavro.read("characters/bea.md")).toContain("[[ada]]");
});

test("a removed field comes back with its values", async () => {
  await using tavro = await pageOnCore({
    files: FILES,
    env: AS_OWNER,
    prepare: makePack,
    route: "/owner/content/fen/game-systems",
  });
  // Kept to compare the order of the fields after Undo.
  const before = await tavro.read("_schemas/place.yaml");
  await press("Remove the field Coordinates");
  await press("Remove from schema");
  await screen.findByText("“Coordinates” removed from 1 place in this pack, and from the Place entry type.");
  // Both files are read as one text: neither the value in the entry nor the field in the schema
  // may be left.
  expect((await tavro.read("places/mill.md")) + (await tavro.read("_schemas/place.yaml"))).not.toMatch(
    /coordinates:|id: coordinates/,
  );
  await press("Undo");
  await screen.findByText("“Coordinates” is back, with every value it had.");
  expect(await tavro.read("places/mill.md")).toContain("coordinates: north");
  // Compares the ids in their order and not the whole text. The field must come back in its old
  // place, not at the end, while other differences in the file are allowed.
  expect((await tavro.read("_schemas/place.yaml")).match(/- id: \w+/g)).toEqual(before.match(/- id: \w+/g));
});

test("a pack is duplicated, archived and restored as it was, and binned with its entries", async () => {
  await using tavro = await pageOnCore({
    files: FILES,
    env: AS_OWNER,
    prepare: makePack,
    route: "/owner/content",
  });
  // Opens the menu of one pack by its name and picks a line. "Fen" and "Fen copy" stand side by
  // side, so the name has to match in full.
  async function doWith(pack: string, line: string): Promise<void> {
    await press(`Actions for ${pack}`);
    await choose(line);
  }
  await doWith("Fen", "Duplicate");
  await screen.findByText(/Duplicated as “Fen copy”/);
  // The copy gets an entry of its own, mill-2, because the id mill is taken in this world.
  expect(await tavro.read("places/mill-2.md")).toContain("It grinds.");
  expect((await screen.findByTestId("cs-dash-progress-fen-copy")).textContent).toContain("100% written");

  await doWith("Fen", "Archive…");
  // No store is started for this test, so the question to the Marketplace fails. That is told, but
  // it must not prevent archiving.
  await screen.findByText(/The Marketplace could not be asked/);
  await press("Archive");
  await screen.findByText("Fen archived.");
  await doWith("Fen", "Restore from the archive");
  // Back to the status that makePack gave it. The search is kept to the table, since the word can
  // stand elsewhere on the page.
  await within(screen.getByRole("table")).findByText("Finalised");

  await doWith("Fen copy", "Move to Bin…");
  // Ticks the choice to bin the entries too; without it they would stay in the world.
  fireEvent.click(await screen.findByRole("checkbox"));
  await press("Move to Bin");
  await screen.findByText(
    "Fen copy moved to the Bin. Its 1 entry is in the Bin too. Restore it from the Bin.",
  );
  // The file has left its folder, so reading it fails as for a file that does not exist.
  await expect(tavro.read("places/mill-2.md")).rejects.toThrow("ENOENT");
});

test("a release whose answer is lost is looked up and not sent again, and a blocker holds an update back", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const store = await standIns.use(storeStandIn);
  const prepare = (bridge: NonNullable<typeof devadidov>) => signInOwner(bridge).then(() => makePack(bridge));
  await using tavro = await pageOnCore({
    files: FILES,
    env: standIns.env,
    prepare,
    route: "/owner/content/fen/publishing",
  });
  await screen.findByText("Fen 1.0.0 is ready to publish.");
  // The checks on the screen are for 1.0.0. The version is changed after this, and the release
  // must carry the new one.
  await screen.findByRole("button", { name: "Publish to the Marketplace" });
  // What changes after the checks were shown is in the release too.
  await press("Details…");
  await type("Version", "1.0.1");
  await press("Save");
  await screen.findByText("Details saved.");
  // The store takes the release but its answer is lost once. The page cannot tell this from a
  // failure and has to look the release up.
  store.server.fault({ kind: "lose-answer", times: 1 });
  await press("Publish to the Marketplace");
  // Typed after the button was pressed, so the release is already on its way without it. The title
  // must be held until the listing is edited.
  await type("Title", "Fen and its mill");
  await screen.findByText(/could not confirm it at first, then found it live/);
  // By that, its customers' copies are known when an update comes.
  expect(await readFile(`${useWorldStore.getState().path}/places/mill.md`, "utf8")).toContain("object_uid: ");
  await press("Edit listing…");
  await screen.findByDisplayValue("Fen and its mill");
  await press("Save listing");
  await screen.findByText("Listing updated.");
  await screen.findByText("Fen and its mill");
  // Once the listing is saved, nothing may still be shown as waiting.
  expect(screen.queryByText(/It waits under Edit listing/)).toBeNull();

  const mark = (writing: "draft" | "reviewed") =>
    tavro.bridge.entryFactsUpdate({ kind: "set", keys: ["place/mill"], writing }, "fen");
  await mark("draft");
  // The version offered is one patch above the one that is live: 1.0.1 gives 1.0.2.
  expect((await screen.findByLabelText<HTMLInputElement>("New version")).value).toBe("1.0.2");
  await press("Details…");
  await type("Version", "1.1.0");
  await press("Save");
  // A version set in the details goes before the one worked out, so 1.1.0 takes the place of
  // 1.0.2.
  await expect.poll(() => screen.getByLabelText<HTMLInputElement>("New version").value).toBe("1.1.0");
  await press("Publish update");
  // The draft mark was set while the page was open. The checks run again at the click, so the
  // update is held back.
  await screen.findByText("The checks found a blocker. Nothing was published. Open validation to see it.");
  await mark("reviewed");
  await press("Publish update");
  // Looks the field up at each use, so it also finds the right one after the page has been drawn
  // again.
  const notes = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: /^Release notes/ });
  // Typed while the update is being sent. Clearing the notes on success would throw this away, so
  // they must still be there afterwards.
  fireEvent.change(notes(), { target: { value: "For the next one" } });
  await screen.findByText("1.1.0 is live. Owners will see an update prompt.");
  expect(notes().value).toBe("For the next one");
  // Two releases and no more: the one whose answer was lost was not sent a second time, and the
  // blocked update left none.
  expect(
    store.products
      .get("fen")
      ?.releases.map(({ version }) => version)
      .toSorted(),
  ).toEqual(["1.0.1", "1.1.0"]);

  // Sets the answer to the file dialog beforehand, since no one is there to pick a path.
  tavro.choose(`${tavro.folder}/fen.halvekpack`);
  await press("Export pack…");
  await screen.findByText(/1 entry and 0 pictures exported to/);
});

test("what a first release has brought to the Marketplace does not wait to be sent, though no answer told of it", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const store = await standIns.use(storeStandIn);
  const prepare = (bridge: NonNullable<typeof devadidov>) => signInOwner(bridge).then(() => makePack(bridge));
  const route = "/owner/content/fen/publishing";
  await using _tavro = await pageOnCore({ files: FILES, env: standIns.env, prepare, route });
  await screen.findByText("Fen 1.0.0 is ready to publish.");
  // Ends in a space on purpose. What was typed and a trimmed title then differ by one character,
  // which must not make the listing look unsent.
  await type("Title", "Fen and its mill ");
  // Loses two answers, that of the release and that of the look-up after it, so neither tells the
  // page how it went.
  store.server.fault({ kind: "lose-answer", times: 2 });
  await press("Publish to the Marketplace");
  await screen.findByText(/could not check the Marketplace either/);
  await screen.findByText("Fen and its mill");
  // The notice may be there for a moment until the listing is compared, so its going is waited
  // for.
  await expect.poll(() => screen.queryByText(/It waits under Edit listing/)).toBeNull();
});

test("a core that is killed at its suggestions and drafts leaves the finished ones, marked and paid for", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const broker = await standIns.use(brokerStandIn);
  async function prepare(bridge: NonNullable<typeof devadidov>): Promise<void> {
    await signInOwner(bridge);
    await makePack(bridge);
    for (const name of ["dyke", "holm"])
      await bridge.briefsSave({ entry_id: name, entry_type: "place", name, brief: "Low." }, "fen");
  }
  await using tavro = await pageOnCore({
    files: FILES,
    env: standIns.env,
    prepare,
    route: "/owner/content/fen/writing",
  });
  // Each call makes a gate that nobody opens, so the request stays under way until the core is
  // killed.
  const never = () => gate().passed.then(() => "");
  // The first suggestion is answered and the second hangs, so one is finished and one is under
  // way.
  broker.script("author-draft", JSON.stringify({ value: "south" }), never);
  await tavro.go("/owner/content/fen");
  await screen.findByRole("link", { name: "Mill" });
  await press("Fill with AI…");
  // How many fields the button counts depends on the schema, so the number is left open.
  await press(/^Suggest \d+ fields/);
  await expect.poll(() => broker.calls.length, { timeout: 60_000 }).toBe(2);
  await tavro.go("/owner/content");
  await press("Actions for Fen");
  await choose("Move to Bin…");
  // Checks from another page that a run under way protects its pack from the Bin.
  await screen.findByText("Tavro AI is writing for this pack. Stop the run first, or wait for its answer.");
  await press("Keep");

  // Dyke gets its draft and its "[]", and the draft for Holm hangs. With the two calls for
  // suggestions that makes five.
  broker.script("author-draft", JSON.stringify({ name: "Dyke", body: "Wet." }), "[]", never);
  await tavro.go("/owner/content/fen/writing");
  await press("Draft 2 entries");
  await expect.poll(() => broker.calls.length, { timeout: 60_000 }).toBe(5);
  // Killed with two requests open and no chance to tidy up. What is read below had to be written
  // as each piece was finished.
  await tavro.kill();
  expect(await tavro.read("places/dyke.md")).toContain("Wet.");
  expect(await tavro.read("_packs/fen/_author/entry-facts.yaml")).toMatch(/place\/dyke:\s+writing: draft/);
  // Five calls were sent and two had no answer. The three that count are the first suggestion, the
  // draft for Dyke and its "[]".
  expect(await tavro.read("_packs/fen/_author/writing.yaml")).toContain("calls: 3");
});

/**
 * A clear match with the mill, shared by both tests of pictures, so that Approve has its entry
 * without a choice.
 */
const FOR_THE_MILL = {
  entry_type: "place",
  entry_id: "mill",
  score: 1,
  method: "name",
  band: "high",
  ambiguous: false,
};

test("a picture that the world holds keeps the asset it has, is added once, and stays as hidden as it was", async () => {
  // Relative to the pack's folder, as the importer's list names it.
  const copy = "_author/imports/abcdef-mill.webp";
  const row = {
    id: "abcdef",
    original_filename: "mill.png",
    file: copy,
    sha256: "a".repeat(64),
    status: "pending",
    match: FOR_THE_MILL,
  };
  async function prepare(bridge: NonNullable<typeof devadidov>, { world }: WorldOnDisk): Promise<void> {
    await makePack(bridge);
    const folder = `${world}/_packs/fen`;
    await mkdir(`${folder}/_author/imports`, { recursive: true });
    await writeFile(`${folder}/${copy}`, plainPicture("mill", "square"));
    await writeFile(`${folder}/_author/artwork-imports.yaml`, JSON.stringify({ imports: [row] }));
    const frontmatter = { id: null, name: "Old", file_path: null, filename: null };
    const entry = { type: "asset", idBase: "old", avoidIds: [], frontmatter, body: "" };
    // Brings the same picture into the world as the asset "old" before the page opens. Approving
    // the import has to find this asset and not make a second.
    await bridge.assetsImportIntent({
      lane: "image",
      sourcePath: `${folder}/${copy}`,
      destSubfolder: "assets",
      entry,
    });
  }
  // Goes in where the frontmatter closes. The replace looks for the fence that is followed by
  // "It", so the opening fence is left alone.
  const hidden = "images:\n  - {path: images/places/back.png, spoiler_level: hidden}\n---";
  await using tavro = await pageOnCore({
    files: {
      "places/mill.md": FILES["places/mill.md"].replace("---\nIt", `${hidden}\nIt`),
      "images/places/back.png": "another picture",
    },
    env: AS_OWNER,
    prepare,
    route: "/owner/content/fen/artwork",
  });
  // By its name, which the page knows once the world's entries are there.
  await screen.findByText("Mill");
  await press("Approve");
  await screen.findByText("Approved for Mill as its primary image.");
  const approved = await tavro.read("places/mill.md");
  // Links to the asset that was already there.
  expect(approved).toMatch(/hero_image: .*\[\[old\]\]/);

  // As when Tavro is closed between the entry and the importer's note of it.
  await tavro.bridge.artworkImportsUpdate("abcdef", { status: "pending" }, "fen");
  // Leaves the artwork page and returns, so that it reads the changed row.
  await tavro.go("/owner/content/fen");
  await tavro.go("/owner/content/fen/artwork");
  await screen.findByText("mill.png");
  fireEvent.click(screen.getAllByRole("button", { name: "Approve" })[0]!);
  await screen.findByText("Approved for Mill as its primary image.");
  // The file must be the same to the last character: a second approval adds neither a picture nor
  // a link.
  expect(await tavro.read("places/mill.md")).toBe(approved);

  await press("Make primary");
  await screen.findByText("back.png is the primary image now.");
  // Making a picture primary gives it an asset of its own. Without the entry's mark carried over,
  // a hidden picture would be shown openly.
  expect(await tavro.read("assets/back.md")).toContain("spoiler_level: hidden");

  // Links to an entry that does not exist, which makes the pack fail its validation.
  await tavro.write("places/mill.md", `${await tavro.read("places/mill.md")}\nIt belongs to [[nobody]].`);
  await tavro.bridge.artworkImportsUpdate("abcdef", { status: "pending" }, "fen");
  await tavro.go("/owner/content/fen");
  await tavro.go("/owner/content/fen/artwork");
  await screen.findByText("mill.png");
  await press("Approve");
  await screen.findByText(/not approved yet\. Approve it here once the pack passes its validation\./);
});

test("a picture for an entry whose type has no primary image goes where the entry shows it, in front when asked", async () => {
  // The id is padded with zeros to 64 characters, so the two rows have different hashes and count
  // as two pictures.
  const importOf = (id: string) => ({
    id,
    original_filename: `${id}.png`,
    file: `_author/imports/${id}.webp`,
    sha256: id.padEnd(64, "0"),
    status: "pending",
    match: FOR_THE_MILL,
  });
  const imports = [importOf("aaaaaa"), importOf("bbbbbb")];
  async function prepare(bridge: NonNullable<typeof devadidov>, { world }: WorldOnDisk): Promise<void> {
    await makePack(bridge);
    const folder = `${world}/_packs/fen`;
    await mkdir(`${folder}/_author/imports`, { recursive: true });
    for (const { id, file } of imports) await writeFile(`${folder}/${file}`, plainPicture(id, "square"));
    await writeFile(`${folder}/_author/artwork-imports.yaml`, JSON.stringify({ imports }));
  }
  // The schema for places has no fields here, and so none for a primary image. The pictures have
  // to go among the entry's images instead.
  await using tavro = await pageOnCore({
    files: {
      ...FILES,
      "_schemas/.do-not-delete-schemas-will-reset": "",
      "_schemas/place.yaml": "id: place\nname: Place\nfolder: places\nsort_order: 1\nfields: []\n",
    },
    env: AS_OWNER,
    prepare,
    route: "/owner/content/fen/artwork",
  });
  await screen.findAllByText("Mill");
  // One turn for each picture. The first Approve button is taken each time, as the approved row no
  // longer offers one.
  for (const _ of imports) {
    fireEvent.click((await screen.findAllByRole("button", { name: "Approve" }))[0]!);
    await screen.findByText("Approved for Mill as an additional image.");
  }
  await press("Make primary");
  // The second picture is the one moved, since the first already stands in front.
  await screen.findByText("mill-art-2.webp is the primary image now.");
  const saved = await tavro.read("places/mill.md");
  expect(saved).not.toContain("hero_image");
  // The class [^] also matches line breaks, so this checks the order across the file:
  // mill-art-2.webp has to come before mill-art.webp.
  expect(saved).toMatch(/mill-art-2\.webp[^]*mill-art\.webp/);
});
