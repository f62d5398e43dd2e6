// @vitest-environment happy-dom
import { execFileSync } from "node:child_process";
import { copyFile, readdir, rename, rm, utimes } from "node:fs/promises";
import { join } from "node:path";

import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import type { TiptapEditorHTMLElement } from "@tiptap/core";
import { expect, onTestFinished, test, vi } from "vitest";

import { parseMarkdownUncached } from "../common/markdown-text.ts";
import { serializeMarkdown } from "../core/formats/entry-file-format.ts";
import { turnHistoryOn } from "./history-on.ts";
import { buildPack, packEntry, putInCache, TEST_PACK } from "./packs/build-pack.ts";
import { type PageOnCore, pageOnCore } from "./page-on-core.ts";
import { textsBelow } from "./synced-computers.ts";
import { createEntryEditController, type EntryEditController } from "../ui/editing/form/edit-controller.ts";
import { applyEntryRename, buildRenamePreview } from "../ui/editing/rename/entry-rename.ts";
import { useCalendarsStore } from "../ui/store/calendars-store.ts";
import { freeEntryId, isFreeEntryId } from "../ui/store/entry-index.ts";
import type { LoadedEntry } from "../ui/store/loaded-entry.ts";
import { useSchemasStore } from "../ui/store/schemas-store.ts";
import { useVariablesStore } from "../ui/store/variables-store.ts";
import { useEntryModeStore } from "../ui/store/editing-stores.ts";
import { keepAllInHistory } from "../ui/store/world-commits.ts";
import { useWorldStore } from "../ui/store/world-store.ts";

/**
 * A function and not a constant, since the state changes with each reading and save.
 */
const world = () => useWorldStore.getState();
/**
 * Writes no id and no identity: what Tavro needs of these it must find or add by itself.
 */
const file = (name: string, text: string) => `---\nname: ${name}\n---\n${text}\n`;

/** Resolves once Tavro has looked for changes. If it reads the files again, that has begun. */
async function comeBack({ bridge }: PageOnCore): Promise<void> {
  // Records the question that the focus sends to the core. The bridge is swapped for the length of
  // the event alone, so the listener has to ask within it; if it did not, `results[0]` would be
  // missing and this would throw. Awaiting the recorded promise also passes a failure of the core
  // on to the caller.
  const worldWrittenSince = vi.fn<typeof bridge.worldWrittenSince>(bridge.worldWrittenSince);
  globalThis.devadidov = { ...bridge, worldWrittenSince };
  fireEvent.focus(window);
  globalThis.devadidov = bridge;
  await worldWrittenSince.mock.results[0]!.value;
}

test("who comes back to Tavro finds what another program wrote, also while Tavro was in front", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook."), "assets/gate.md": file("Gate", "Of wood.") },
  });
  await screen.findByText("A cook.");
  const readings = vi.spyOn(world(), "takeInChanges");
  const textOf = (id: string) => world().getEntryById(id)?.body.trim();

  // The time set below is the start of 1970, so a comparison with the last look alone would miss
  // this change.
  await tavro.write("characters/ann.md", file("Ann", "A boatwoman."));
  // As programs do that keep two computers in step.
  await utimes(join(tavro.world, "characters/ann.md"), 0, 0);
  fireEvent.focus(window);
  expect(await screen.findByText("A boatwoman.")).toBeDefined();
  await tavro.write("assets/gate.md", file("Gate", "Of iron."));
  fireEvent.focus(window);
  await expect.poll(() => textOf("gate")).toBe("Of iron.");

  await useVariablesStore.getState().load();
  await tavro.write(
    "_world/variables.yaml",
    "version: 1\nvariables:\n  - { name: tide, type: boolean, scope: global }\n",
  );
  fireEvent.focus(window);
  await expect.poll(() => useVariablesStore.getState().variables).toMatchObject([{ name: "tide" }]);
  // What changed just before a look may be read once more at the next one.
  await comeBack(tavro);
  // A reading still under way would otherwise end after the spy has been cleared.
  await readings.mock.results.at(-1)?.value;

  // What Tavro itself has saved is no reason to read a large world again.
  readings.mockClear();
  await act(() => world().updateEntry({ ...world().getEntryById("ann")!, body: "Ours." }));
  // The core has answered when this returns, so a reading would have begun by now and the check
  // below cannot come too early.
  await comeBack(tavro);
  expect(readings).not.toHaveBeenCalled();
});

test("what another program wrote is found after the clock was set back, too", async () => {
  // The world is read with Date two hours ahead. Files get their times from the system and not
  // from the faked Date, so what is written later looks older than that reading.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  // Puts the clock right even when the test fails before it does so itself.
  onTestFinished(() => void vi.useRealTimers());
  await using tavro = await pageOnCore({ files: { "characters/ann.md": file("Ann", "A cook.") } });
  await screen.findByText("A cook.");
  vi.useRealTimers();
  await tavro.write("characters/ann.md", file("Ann", "A boatwoman."));
  fireEvent.focus(window);
  expect(await screen.findByText("A boatwoman.")).toBeDefined();
});

test("a drive that is pulled out takes nothing from the screens, and is read again once it is back", async () => {
  // No file is newer than the last look.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": file("Ann", "A cook."),
      "_world/variables.yaml": "version: 1\nvariables:\n  - { name: tide, type: boolean, scope: global }\n",
    },
  });
  await screen.findByText("A cook.");
  // Gives the numbers of calendars and schemas after a new reading, to set beside those from
  // before the folder went away.
  const readAnew = async () => {
    await Promise.all([useCalendarsStore, useSchemasStore].map((store) => store.getState().refresh()));
    return [useCalendarsStore.getState().calendars.length, useSchemasStore.getState().schemas.length];
  };
  const shown = await readAnew();
  // Guards the comparison further down, which two zeros would pass as well.
  expect(shown).not.toContain(0);
  const variables = useVariablesStore.getState;
  await variables().load();

  await rename(tavro.world, `${tavro.world}-away`);
  await world().takeInChanges();
  // A reading that is on its way is waited for.
  await variables().load();
  expect(variables().variables).toMatchObject([{ name: "tide" }]);
  expect(await readAnew()).toEqual(shown);
  const detail = expect.stringContaining("is not there");
  expect(await tavro.bridge.campaignList()).toMatchObject({ outcome: "failed", detail });

  await variables().refresh();
  // `comeBack` hands on the rejection of the core, so this shows that the focus asked while the
  // folder was away, before it is put back.
  await expect(comeBack(tavro)).rejects.toThrow("is not there");
  await rename(`${tavro.world}-away`, tavro.world);
  fireEvent.focus(window);
  await expect.poll(() => variables().variables).toMatchObject([{ name: "tide" }]);
});

test("a branch from before Tavro knew the world is shown and saved in", async () => {
  await using tavro = await pageOnCore({ files: { "characters/ann.md": file("Ann", "A cook.") } });
  await screen.findByText("A cook.");
  // Only the schema files go. The folder and the entries stay, so the page has to show and save
  // Ann without them.
  for (const name of await readdir(join(tavro.world, "_schemas")))
    if (name.endsWith(".yaml")) await rm(join(tavro.world, "_schemas", name));
  await tavro.write("characters/ann.md", file("Ann", "A girl."));
  fireEvent.focus(window);
  await screen.findByText("A girl.");
  await act(() => world().updateEntry({ ...world().getEntryById("ann")!, body: "Ours." }));
  expect(await tavro.read("characters/ann.md")).toContain("Ours.");
});

test("a world with history promises files from outside their identities, and keeps that", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook.") },
    prepare: turnHistoryOn,
    route: "/settings?topic=world",
  });
  const check = await screen.findByTestId("object-identities-check");
  await tavro.write("characters/bo.md", file("Bo", "A boatman."));
  fireEvent.click(check);
  await screen.findByText(/1 entry came in from outside\. With your next save Tavro gives each an identity/);
  expect(screen.queryByTestId("object-identities-run")).toBeNull();
  // The save of Ann is the "next save" that the page spoke of; Bo himself is not touched.
  await act(() => world().updateEntry({ ...world().getEntryById("ann")!, body: "Ours." }));
  expect(await tavro.read("characters/bo.md")).toContain("object_uid");
});

test("a copied file holds up no save of a world with history once it is known which is the copy", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook."), "characters/bo.md": file("Bo", "A boatman.") },
    prepare: turnHistoryOn,
  });
  // Bo stands for all that has nothing to do with the copied file.
  const saveBo = (text: string) =>
    act(() => world().updateEntry({ ...world().getEntryById("bo")!, body: text }));
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: tavro.world });
  git("init", "-q");
  git("add", "--all");
  git("commit", "-q", "-m", "All");

  // Both files now hold the same identity, and the commit above, which knows just one of the
  // paths, can tell which is the original.
  await tavro.write("characters/ann copy.md", await tavro.read("characters/ann.md"));
  await saveBo("Still a boatman.");
  expect(await tavro.read("characters/bo.md")).toContain("Still a boatman.");
  await screen.findByText(/ann copy.md was a copy of/);

  // A calendar tells its refusal in another way.
  await tavro.write("characters/ann once more.md", await tavro.read("characters/ann.md"));
  const calendars = useCalendarsStore.getState();
  await calendars.load();
  const { calendar, draft } = calendars.openDraft("gregorian")!;
  await act(() => calendars.save({ ...calendar, name: "Ours" }, draft));
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("name: Ours");

  // No version tells this one from its original.
  await tavro.write("characters/new.md", file("New", "Unknown."));
  // The new file gets its identity with this save, after the commit. When it is copied next, no
  // commit holds either of the two, so the save that follows must be refused.
  await saveBo("A boatman all the same.");
  await tavro.write("characters/newer.md", await tavro.read("characters/new.md"));
  await expect(saveBo("Not yet.")).rejects.toThrow("Nothing was written");
  await screen.findByText("Two files claim to be the same thing");
});

/**
 * The walk is drawn from this number, so one that failed can be taken again with the seed in its
 * title. It must not be 0, since each draw multiplies the last and would then stay at 0.
 */
const SEED = Number(process.env["TAVRO_WALK_SEED"] ?? 11);
const STEPS = Number(process.env["TAVRO_WALK_STEPS"] ?? 80);
/**
 * So few names that moves, renames, new entries and packs often want the same one. The first,
 * "harbour", is free at the start.
 */
const NAMES = ["harbour", "mill", "tower", "ford", "abbey"];

test.for([{ history: false }, { history: true }])(
  `whatever Tavro and another program do at once, no words are lost or end up elsewhere (history: $history, seed ${SEED})`,
  { timeout: 240_000 },
  async ({ history }) => {
    // Starts with four places, whose bodies are "mill:0", "tower:0" and so on. These first words
    // are not owed, as only `withWord` puts words on that list.
    await using tavro = await pageOnCore({
      files: Object.fromEntries(
        NAMES.slice(1).map((id) => [`places/${id}.md`, `---\nid: ${id}\n---\n${id}:0`]),
      ),
      ...(history && { prepare: turnHistoryOn }),
    });
    const { bridge } = tavro;
    let state = SEED;
    // Each draw replaces `state` and returns it modulo the limit. With seed 11 the first is 11 ×
    // 48,271 = 530,981, which is 1 modulo 2, so step 1 falls to the other program. The product
    // stays well below 2^53, so the numbers are exact. A draw added or left out changes the rest
    // of the walk.
    const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
    // For an empty list the index is NaN and the result undefined, whatever the type says. The
    // loop below therefore checks `row` and `id` before it uses them.
    const oneOf = <Item>(items: readonly Item[]) => items[below(items.length)]!;
    const log: string[] = [];
    let step = 0;

    /** Each word says of which entry it tells. It is owed until somebody who had it before their eyes let go of it. */
    const owed = new Set<string>();
    // A word is a name, a colon and a number, as in "mill:12". A text without any gives an empty
    // list.
    const wordsIn = (text: string) => text.match(/[a-z]+[a-z0-9]*:\d+/g)?.map(String) ?? [];
    const isAbout = (word: string) => word.split(":")[0]!;
    // Adds a word about whatever the text already tells of, numbered with the step. In step 7
    // "mill:0" becomes "mill:0 mill:7", while an empty text becomes "new7:7". The word is owed
    // from this moment, even if the save that should keep it fails.
    const withWord = (text: string): string => {
      const word = `${isAbout(wordsIn(text)[0] ?? `new${step}:`)}:${step}`;
      owed.add(word);
      return `${text.trim()} ${word}`;
    };
    const letGo = (text: string) => wordsIn(text).forEach((word) => owed.delete(word));

    const pathOf = (id: string) => `places/${id}.md`;
    const inWorld = (id: string) => join(tavro.world, pathOf(id));
    // Read from disk and not from the store, so it also lists what Tavro has not seen yet. The
    // last three characters are the ".md".
    const files = async () => (await readdir(join(tavro.world, "places"))).map((name) => name.slice(0, -3));
    // Takes the first name without a file. Once all five are in use, the step makes a new one,
    // such as "other12".
    const freeFile = async () => {
      const there = await files();
      return NAMES.find((name) => !there.includes(name)) ?? `other${step}`;
    };
    const places = () => world().entries.filter(({ type }) => type === "place");

    // Holds one editor at most, together with the function that ends its connection. It stays open
    // over several steps, while the file below it may change, move or vanish.
    const open: { editor?: { controller: EntryEditController; end: () => void } | undefined } = {};
    function openEditor(row: LoadedEntry): void {
      // There is no form around this editor, so the callbacks that would lead elsewhere do
      // nothing.
      const controller = createEntryEditController(row, {
        openEntry: () => {},
        moveToBin: async () => false,
        leave: () => {},
      });
      open.editor = { controller, end: controller.connect() };
    }
    /** As a person who reads what the page says and presses Save again. */
    async function saveEditor(): Promise<void> {
      const { controller, end } = open.editor!;
      // Presses Save until it succeeds, four times at most: the check for 3 comes after the fourth
      // refusal. Callers must make sure that an editor is open.
      for (let presses = 0; !(await controller.handleSave()); presses++) {
        const { conflict, save } = controller.state.getState();
        if (presses === 3) throw new Error(`Not saved: ${JSON.stringify(save)}`);
        // A save can also be refused because two files claim one identity. That is settled first,
        // and without a conflict the next press is all that is needed.
        await answerQuestions();
        if (!conflict) continue;
        const kept = wordsIn(controller.body);
        // Of the same entry. Those of another are not for this person to give up, where an identity tells it from this one.
        const { body, entry } = conflict.newer;
        // Say this person has "mill:0 mill:4" and the newer version reads "mill:0 mill:6 ford:3".
        // With an identity in the entry only "mill:6" is given up and "ford:3" stays owed; without
        // one both are given up.
        const isOfThis = (word: string) => !entry["object_uid"] || isAbout(word) === isAbout(kept[0]!);
        const theirs = wordsIn(body).filter((word) => !kept.includes(word) && isOfThis(word));
        // Must come before "mine" is chosen, as that save may replace the newer text and these
        // words with it.
        theirs.forEach((word) => owed.delete(word));
        controller.resolveConflict("mine");
      }
      end();
      open.editor = undefined;
    }

    async function answerQuestions(): Promise<void> {
      // Answers the first question and then asks again, since an answer can settle or change the
      // others. Five rounds keep it from going on for ever.
      for (let round = 0; round < 5; round++) {
        const [ask] = (await bridge.identityResolveOnLoad(tavro.world)).asks;
        if (!ask) return;
        // When an entry clashes with one in the bin, the file in the world gets the new identity,
        // and otherwise the last of the files that share it.
        const path = ask.kind === "bin-clash" ? ask.livePath : ask.paths.at(-1)!;
        expect(await bridge.identityReidentify({ path, fromUid: ask.fromUid })).toMatchObject({ ok: true });
      }
    }

    async function lookAgain(): Promise<void> {
      // The questions come first, so that the reading meets files whose identities are settled.
      await answerQuestions();
      await world().takeInChanges();
    }

    let version = 0;
    async function changePack(): Promise<string> {
      const [installed] = await bridge.marketplaceInstalledPacks();
      // An installed pack is removed one time in three. With none installed nothing is drawn here.
      if (installed && below(3) === 0) return (await bridge.marketplaceUninstallPack(TEST_PACK)).kind;
      version += 1;
      // Each name is in with a chance of two in three, so entries come and go from one version to
      // the next, and a version may have none.
      const ids = NAMES.filter(() => below(3) > 0);
      // Gives texts such as "packmill:2". With just three numbers a later version can repeat an
      // earlier text. The pack's own words are not owed; what somebody adds to them is, as
      // "packmill:9".
      const entries = ids.map((id) => [pathOf(id), packEntry(id, `pack${id}:${below(3)}`)]);
      const number = `1.${version}.0`;
      await putInCache(
        tavro.dataFolder,
        TEST_PACK,
        number,
        await buildPack(Object.fromEntries(entries), {
          pack_version: number,
          entry_type_allowlist: ["place"],
        }),
      );
      if (!installed) {
        const action = oneOf(["skip-all", "rename-all"] as const);
        return (await bridge.marketplaceInstallPack(TEST_PACK, number, action)).kind;
      }
      const preview = await bridge.marketplacePreviewPackUpdate(TEST_PACK, number);
      if (preview.kind !== "plan") return preview.kind;
      // Answers just the entries that block the update or were deleted here, each by chance. The
      // others are left to the plan.
      const answers = preview.plan.entries.flatMap(({ key, classification, blocking }) =>
        blocking || classification === "locally-deleted"
          ? [[key, oneOf(["take-update", "keep-mine"] as const)] as const]
          : [],
      );
      const dispositions = { entries: Object.fromEntries(answers), images: {} };
      return (await bridge.marketplaceApplyPackUpdate(preview.plan, dispositions)).kind;
    }

    // What Tavro can do in a step. A string that comes back goes into the log, and so does the
    // message of an error.
    const inTavro: Record<string, (row: LoadedEntry) => Promise<unknown>> = {
      // Goes on in the open editor if there is one, whichever row was drawn. What is typed is not
      // on disk until a later step saves it.
      async type(row) {
        if (!open.editor) openEditor(row);
        const { controller } = open.editor!;
        controller.setBody(withWord(controller.body));
        return controller.id;
      },
      save: async () => open.editor && saveEditor(),
      // Nothing is let go of here: the words stay owed and must be found in what the bin keeps.
      bin: (row) => world().trashEntries([row]),
      async restore() {
        const items = (await bridge.listTrash()).filter(({ kind }) => kind === "entry" || kind === "pack");
        if (items.length === 0) return "none";
        const { id, scope } = oneOf(items);
        return (await world().restoreTrashItem(id, scope)).outcome;
      },
      async create() {
        // The word is made once and used by both tries, so the second cannot owe another. The free
        // id is looked for again, as the look in between may have brought in entries.
        const text = withWord("");
        const create = () =>
          world().createEntry("place", { id: freeEntryId(world().entries, oneOf(NAMES)) }, text);
        return create().catch(() => lookAgain().then(create));
      },
      async rename(row) {
        const toId = oneOf(NAMES);
        // This knows only what Tavro has read. A file that another program has just put there is
        // met by the rename itself.
        if (!isFreeEntryId(world().entries, "place", toId)) return "taken";
        return applyEntryRename(await buildRenamePreview(row, toId), "place");
      },
      pack: changePack,
    };
    const elsewhere: Record<string, (id: string) => Promise<unknown>> = {
      // Whoever deletes a file has seen its text, so its words are no longer owed. They must be
      // read before the file is gone.
      async remove(id) {
        letGo(await tavro.read(pathOf(id)));
        await rm(inWorld(id));
      },
      // The words stay owed, since they now stand under another path. The id within the file is
      // not changed.
      move: async (id) => rename(inWorld(id), inWorld(await freeFile())),
      copy: async (id) => copyFile(inWorld(id), inWorld(await freeFile())),
      // Puts an unrelated text under an old path, after the old file was moved away or deleted by
      // equal chance. Tavro must not take the new file for the old entry and mix their words.
      async replace(id) {
        if (below(2) === 0) await rename(inWorld(id), inWorld(await freeFile()));
        else await elsewhere["remove"]!(id);
        await tavro.write(pathOf(id), withWord(""));
      },
      async write(id) {
        // The front matter goes back in with the new body, so the entry keeps its identity while
        // its text changes.
        const { data, content } = parseMarkdownUncached(await tavro.read(pathOf(id)));
        await tavro.write(pathOf(id), serializeMarkdown(data, withWord(content)));
      },
    };

    let shown: string[] = [];
    for (step = 1; step <= STEPS; step++) {
      const isOurs = below(2) === 0;
      // The row is what Tavro shows and `there` is what lies on disk. The two may differ, and that
      // is what the walk is after.
      const [row, there] = [oneOf(places()), await files()];
      // What is worth seeing happens to an entry that somebody writes in.
      const edited = open.editor?.controller.id ?? "";
      // While the entry in the editor has a file, the other program goes for that one, which makes
      // conflicts frequent.
      const id = there.includes(edited) ? edited : oneOf(there);
      const name = oneOf(Object.keys(isOurs ? inTavro : elsewhere));
      // Logged before the step is taken, so that a failure within it shows what was being done.
      log.push(`${step}. ${isOurs ? "Tavro" : "another program"}: ${name} ${isOurs ? row?.entry.id : id}`);
      await act(async () => {
        if (!isOurs && id) await elsewhere[name]!(id);
        else if (isOurs && row) {
          // Tavro may refuse, as long as no words are lost by it, so its errors are noted and the
          // walk goes on. An error of the other program is not caught and fails the test.
          const answer = await inTavro[name]!(row).catch((error: Error) => error.message);
          if (typeof answer === "string") log.push(`   ${answer}`);
        }
        // In one step of three Tavro does not look again and works on with an outdated picture.
        if (below(3) > 0) await lookAgain();
      });

      const texts = Object.entries(await textsBelow(tavro.world));
      // Words typed but not saved are still before the person's eyes and count as kept.
      const typed = open.editor?.controller.body ?? "";
      const everything = new Set(wordsIn(typed));
      for (const [path, text] of texts) {
        // A safety copy is enough for what a person changed in a pack's entry and then gave up.
        const isCopy = path.startsWith("_pack-");
        // From a safety copy "packmill:2" counts but "ford:3" does not: a word about an entry
        // outside the pack must be found somewhere else.
        for (const word of wordsIn(text)) if (!isCopy || word.startsWith("pack")) everything.add(word);
      }
      expect(
        [...owed].filter((word) => !everything.has(word)),
        log.join("\n"),
      ).toEqual([]);
      const before = shown;
      shown = places().map(({ relativePath }) => relativePath);
      // A path that was shown a step ago may go if its file has gone. If the file is still there,
      // Tavro has hidden something that exists.
      const hidden = before.filter((path) => !shown.includes(path) && texts.some(([file]) => file === path));
      expect(hidden, log.join("\n")).toEqual([]);
      for (const [path, text] of texts) {
        if (!path.startsWith("places/")) continue;
        // A body may tell of one entry at most. "mill:0 mill:4" gives one name and passes, "mill:0
        // ford:3" gives two, and the failure then lists both beside the path.
        const told = new Set(wordsIn(parseMarkdownUncached(text).content).map(isAbout));
        expect([path, told.size <= 1 || [...told]], log.join("\n")).toEqual([path, true]);
      }
    }
    if (open.editor) await act(saveEditor);
    await act(lookAgain);
    // Whatever the walk has left behind, each place shown must still take a save; a refusal is not
    // caught here.
    for (const row of places()) await act(() => world().updateEntry({ ...row, body: withWord(row.body) }));
  },
);

test("the version that a person does not keep is shown beside theirs, and stays among the earlier ones", async () => {
  const path = "characters/ann.md";
  await using tavro = await pageOnCore({ files: { [path]: file("Ann", "A cook.") }, route: "/entries/ann" });
  // Without this the first version might not be in a commit when the two names begin to differ.
  await keepAllInHistory();
  act(() => useEntryModeStore.getState().setMode("edit"));
  const name = await screen.findByTestId("generic-entry-name");
  // The name is changed in the form but not saved, so the file written next meets an open edit.
  fireEvent.change(name, { target: { value: "Ann of the Mill" } });
  await tavro.write(path, file("Ann of the Ford", "A cook."));
  fireEvent.focus(window);
  const other = (await screen.findByText("Show the other version")).closest("details")!;
  // Opens the element and sends its event by hand, for whatever listens to it.
  other.open = true;
  fireEvent(other, new Event("toggle"));
  // Only the word that differs is marked: theirs as inserted, one's own as deleted. "Ann of the"
  // is in both.
  await waitFor(() => expect(other.querySelector("dd ins")?.textContent).toBe("Ford"));
  expect(other.querySelector("dd del")?.textContent).toBe("Mill");

  fireEvent.click(screen.getByText("Keep mine"));
  await waitFor(() => expect(screen.queryByText("Keep mine")).toBeNull());
  // Reads the last commit and not the file, so it shows that the version turned down was kept
  // there.
  const kept = execFileSync("git", ["show", `HEAD:${path}`], { cwd: tavro.world, encoding: "utf8" });
  expect(kept).toContain("Ann of the Ford");
});

test("who stays in Tavro opens a document as a drive has renewed it, and goes on reading what comes later", async () => {
  const path = "documents/tide.md";
  await using tavro = await pageOnCore({ files: { [path]: file("Tide", "The sea.") } });
  // No focus follows, so opening the document has to be enough to bring in the new text.
  await tavro.write(path, file("Tide", "The sea was in."));
  await tavro.go("/documents/tide");
  await screen.findByText("The sea was in.");
  await tavro.write(path, file("Tide", "Out."));
  // Here neither a focus nor a change of page helps. The open document must find the new text by
  // itself, within ten seconds.
  expect(await screen.findByText("Out.", {}, { timeout: 10_000 })).toBeDefined();
});

test.each([
  ["a document", "documents/tide.md", ""],
  ["a screenplay", "documents/tide.md", "\nformat: screenplay"],
  ["a place", "places/tide.md", ""],
])("who takes back their own words in %s keeps those of another computer", async (_what, path, format) => {
  // The format is put behind the name, so "\nformat: screenplay" becomes a line of its own in the
  // front matter, and an empty one adds nothing.
  const tide = (text: string) => file(`Tide${format}`, text);
  await using tavro = await pageOnCore({ files: { [path]: tide("The sea.") }, route: "/entries/tide" });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await screen.findByText("The sea.");
  await tavro.write(path, tide("The sea.\n\nIt was in."));
  fireEvent.focus(window);
  // The other computer's paragraph must be in the editor before anything is typed, or Undo would
  // not be put to the test.
  const theirs = await screen.findByText("It was in.");
  const { editor } = theirs.closest<TiptapEditorHTMLElement>("[contenteditable]")!;
  // Position 1 is the start of the first paragraph, so the text reads "Odo: The sea." for a
  // moment.
  act(() => void editor!.commands.insertContentAt(1, "Odo: "));
  // One Undo takes back the insertion. The further two would also take the other computer's
  // paragraph if it were among the steps to undo.
  for (let presses = 0; presses < 3; presses++) act(() => void editor!.commands.undo());
  expect(editor!.getText()).toMatch(/^The sea\.\s+It was in\.$/);
});

test("a word that came back with Cancel is not there twice after Undo", async () => {
  // The name is not used; the page is held so that it is closed when the test ends.
  await using _ = await pageOnCore({
    files: { "places/tide.md": file("Tide", "The sea.") },
    route: "/entries/tide",
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  const words = await screen.findByText("The sea.");
  const { editor } = words.closest<TiptapEditorHTMLElement>("[contenteditable]")!;
  // Takes out the four characters from position 1 up to 5, "The ", and leaves "sea.".
  act(() => void editor!.commands.deleteRange({ from: 1, to: 5 }));
  fireEvent.click(await screen.findByText("Cancel"));
  fireEvent.click(await screen.findByText("Discard"));
  // Cancel has brought the saved text back. If Undo now put the deleted "The " in again, it would
  // read "The The sea.".
  await expect.poll(() => editor!.getText()).toBe("The sea.");
  act(() => void editor!.commands.undo());
  expect(editor!.getText()).not.toContain("The The");
});
