// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { worldOnCore } from "../../../test/world-on-core.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { randomNumbers } from "../screenplay/script-testing.ts";
import { changeSettings, chooseExport, land, useImportStore } from "./import-store.ts";
import { findEarlierImport } from "./review/earlier-import.ts";
import { planImport } from "./review/plan-import.ts";
import { reviewRows } from "./review/review-rows.ts";

/**
 * The object itself is what identifies a note from round to round, as its path and text both
 * change. The path has no extension: `importNotes` adds ".md".
 */
interface Note {
  path: string;
  text: string;
  link?: Note;
}

const ROUNDS = Number(process.env.TAVRO_IMPORT_ROUNDS ?? 12);
/**
 * Nine folders with three names make 27 paths, so that many notes share a name and differ only in
 * their folder.
 */
const FOLDERS = ["A", "B", "B/Old", "C", "D", "E", "F", "F/Old", "G"].map((name) => `Campaign ${name}/`);
const NAMES = ["Session 1", "Session 2", "Odo"];

/** As the person who presses "Overwrite" and "Import". */
async function importNotes(notes: readonly Note[]): Promise<void> {
  // The link goes last, so the body of an entry can be found by the note's own text at its start.
  const textOf = ({ text, link }: Note) => (link ? `${text}\n\nSee [[${link.path}]].` : text);
  const files = notes.map((note) => ({ path: `${note.path}.md`, size: 0, text: textOf(note) }));
  // Only the two calls that choose and read a source are replaced. The rest of the bridge stays,
  // so what lands goes the usual way.
  globalThis.devadidov = {
    ...globalThis.devadidov!,
    migrationChooseSource: async () => "/notes",
    migrationReadSource: async () => ({
      ok: true,
      bundle: { tool: "obsidian", label: "notes", kind: "folder", files, skipped: [], token: "t" },
    }),
  };
  await chooseExport("obsidian", "folder");
  changeSettings({ onConflict: "overwrite" });
  // Read after the settings are changed, as a state fetched earlier would not hold the
  // "overwrite".
  const { step } = useImportStore.getState();
  if (step.kind !== "review") throw new Error(`no review, but ${JSON.stringify(step)}`);
  const { entries } = useWorldStore.getState();
  const { schemas } = useSchemasStore.getState();
  const { parse, guesses, choices, settings } = step;
  // The same steps as in `useReview`, without its hooks: the earlier import, then the rows, then
  // the plan.
  const rows = reviewRows(parse, guesses, choices, settings, findEarlierImport(step, entries, step.notes));
  await land(
    planImport(parse, rows, settings, { entries, schemas, dateIn: () => undefined, eventTypes: [] }),
  );
}

test("of notes that share their names, each meets its own entry when they come in again", async () => {
  await using _tavro = await worldOnCore({});
  const random = randomNumbers(Number(process.env.TAVRO_IMPORT_SEED ?? 1));
  const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
  // This changes the entry alone. The note keeps its path and name, so the next import has to find
  // the entry although their names differ.
  const renameEntry = async (id: string | undefined) => {
    const row = useWorldStore.getState().entries.find(({ entry }) => entry.id === id);
    if (row)
      await useWorldStore.getState().updateEntry({ ...row, entry: { ...row.entry, name: "My own name" } });
  };
  // Notes whose entries were renamed are not moved afterwards, so a note does not lose both its
  // entry's name and its old path.
  const renamed = new Set<Note>();
  let words = 0;
  // The full stop matters: without it, "number 1" would also be the start of "number 12", and one
  // note's text could be found in another's entry.
  const freshWords = () => `What happened was number ${(words += 1)}.`;
  // A path is not given out twice, even when its note is gone or has moved. A new note there would
  // look like the old one, changed.
  const everUsed = new Set<string>();
  const freePath = (names: readonly string[]): string | undefined => {
    const paths = FOLDERS.flatMap((folder) => names.map((name) => folder + name));
    const free = paths.filter((path) => !everUsed.has(path));
    if (free.length === 0) return undefined;
    const path = pick(free);
    everUsed.add(path);
    return path;
  };
  let notes: Note[] = [];
  const entryOf = new Map<Note, string>();

  for (let round = 0; round < ROUNDS; round += 1) {
    // A note that drops out leaves its entry in the world, where it can still be mistaken for that
    // of a namesake.
    notes = notes.filter(() => random(8) > 0);
    for (const note of notes) {
      // 0 rewrites the text, 1 adds to it, 2 renames the entry and 3 moves the note to another
      // folder under the same name. With 4 or 5 the note stays as it is.
      const change = random(6);
      if (change === 0) note.text = `## Summary\n\n${freshWords()}`;
      else if (change === 1) note.text += `\n\n${freshWords()}`;
      else if (change === 2) {
        await renameEntry(entryOf.get(note));
        renamed.add(note);
      } else if (change === 3 && !renamed.has(note))
        note.path = freePath([note.path.split("/").at(-1)!]) ?? note.path;
    }
    // Fills up to nine notes, or fewer once all the paths are used and `freePath` gives undefined.
    for (let path; notes.length < 9 && (path = freePath(NAMES));)
      notes.push({ path, text: `## Summary\n\n${freshWords()}` });
    // Only now are all paths settled, and a link is written with the path of its target. A note
    // may also link to itself.
    for (const note of notes) note.link = pick(notes);
    // Without sorting, new notes would stand at the end, and their order alone would tell them
    // from the old ones.
    notes.sort((one, other) => (one.path < other.path ? -1 : 1));
    await importNotes(notes);

    const { entries } = useWorldStore.getState();
    const ids = new Map(
      notes.map((note) => [
        note,
        entries.filter(({ body }) => body.startsWith(note.text)).map(({ entry }) => entry.id),
      ]),
    );
    for (const note of notes) {
      const [id, ...others] = ids.get(note)!;
      const story = `${note.path} in round ${round}`;
      // In a note's first round no id is known yet, so this only checks that no second entry has
      // its text. From then on the id must stay the same.
      expect([id, others], story).toEqual([entryOf.get(note) ?? id, []]);
      entryOf.set(note, id!);
      const { body } = entries.find(({ entry }) => entry.id === id)!;
      // The link was written as a path and must have become the id of the entry that the linked
      // note has now.
      expect(body, story).toContain(`See [[${ids.get(note.link!)![0]}`);
    }
    // Notes that dropped out still count here, so no later note may have taken over one of their
    // entries.
    expect(new Set(entryOf.values()).size).toBe(entryOf.size);
  }
});

test("what an import overwrites is in the Bin, under the names of its entries", async () => {
  await using tavro = await worldOnCore({});
  const notes = ["Mill", "Tower"].map((path) => ({ path, text: "As it was." }));
  await importNotes(notes);
  for (const note of notes) note.text = "Written anew.";
  await importNotes(notes);
  // The first import had nothing to overwrite, so there is one item, from the second, and it holds
  // both files.
  expect(await tavro.bridge.listTrash()).toMatchObject([
    {
      label: "Copy of Mill and Tower, from before an import",
      files: [{ path: expect.stringMatching(/mill\.md$/) }, { path: expect.stringMatching(/tower\.md$/) }],
    },
  ]);
});

test("what was hidden in an entry stays hidden when its note comes in again", async () => {
  await using _tavro = await worldOnCore({});
  const note = { path: "Odo", text: "Odo keeps the ferry.\n\nHe sold the bell." };
  await importNotes([note]);
  const odo = () => useWorldStore.getState().getEntryById("odo")!;
  // The paragraph is hidden in the entry only. The note still has it as plain text, and comes in
  // again that way.
  const body = odo().body.replace("He sold", "> [spoiler:hidden] He sold");
  await useWorldStore.getState().updateEntry({ ...odo(), body });
  note.text = note.text.replace("the ferry", "the old ferry");
  await importNotes([note]);
  expect(odo().body).toContain("old ferry");
  // The public text lacks the bell only if the overwritten body still has its marker around that
  // paragraph.
  expect(stripSpoilerBlocks(odo().body, "public")).not.toContain("bell");
});
