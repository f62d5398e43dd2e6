// @vitest-environment happy-dom
import { appendFileSync, closeSync, openSync, readFileSync, writeFileSync, writeSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as later } from "node:timers/promises";

import { act } from "@testing-library/react";
import { expect, test } from "vitest";

import { createEntryEditController, type EntryEditController } from "../ui/editing/form/edit-controller.ts";
import { followFile } from "../ui/store/outside-changes.ts";
import { useWorldStore } from "../ui/store/world-store.ts";
import { turnHistoryOn } from "./history-on.ts";
import { pageOnCore } from "./page-on-core.ts";
import { textsBelow } from "./synced-computers.ts";

/**
 * Reads the store afresh at each call, since a kept state object would not show what
 * `takeInChanges` brought in later.
 */
const world = () => useWorldStore.getState();
const PATH = "places/tide.md";
const UID = "0b8c4f5e-9f0a-4c58-8d0e-6a1f2b3c4d5e";
const FILES = { [PATH]: `---\nid: tide\nname: Tide\nsummary: Wet\nobject_uid: ${UID}\n---\nThe sea was in.` };

/**
 * Opens a form on the tide entry and has the store follow its file. Both connections last until
 * `end` is called, so each form is ended before the next round opens another on the same entry.
 */
function openForm(): { controller: EntryEditController; end: () => void } {
  const controller = createEntryEditController(world().getEntryById("tide", "place")!, {
    openEntry: () => {},
    moveToBin: async () => false,
    leave: () => {},
  });
  const ends = [controller.connect(), followFile("place", "tide")];
  return { controller, end: () => ends.forEach((end) => end()) };
}

// The file is left either quite empty or cut off in the middle of its front matter, where even the
// closing line of dashes is gone.
test.each([
  { history: false, left: "" },
  { history: true, left: "" },
  { history: true, left: "---\nid: tide\nname: Ti" },
])(
  "what another program emptied stays on the screen, and the next save writes it back: $left (history: $history)",
  { timeout: 60_000 },
  async ({ history, left }) => {
    await using tavro = await pageOnCore({ files: FILES, ...(history && { prepare: turnHistoryOn }) });
    const { controller, end } = openForm();
    await tavro.write(PATH, left);
    // With a history, the second look finds the file with an identity.
    for (let looks = 0; looks < 2; looks++) await act(() => world().takeInChanges());
    // The added word makes the form differ from what it opened with. The text before it must still
    // be the old body, though the file on disk has lost it by now.
    controller.setBody(`${controller.body} Geese.`);
    expect(await act(() => controller.handleSave())).toBe(true);
    end();
    const text = await tavro.read(PATH);
    for (const part of ["summary: Wet", `object_uid: ${UID}`, "The sea was in. Geese."])
      expect(text).toContain(part);
    // Nothing else may lie beside the entry, such as a second copy made by the save.
    expect(await readdir(join(tavro.world, "places"))).toEqual(["tide.md"]);
  },
);

const SEED = Number(process.env["TAVRO_WALK_SEED"] ?? 7);
/**
 * More rounds also give the test more time: 5 rounds allow 30 + 5 × 30 = 180 seconds.
 */
const ROUNDS = Number(process.env["TAVRO_WALK_STEPS"] ?? 5);

test(
  `what a slow program and a person write into one file at once is all somewhere in the end (seed ${SEED})`,
  { timeout: 30_000 + ROUNDS * 30_000 },
  async () => {
    await using tavro = await pageOnCore({ files: FILES });
    const file = join(tavro.world, PATH);
    let state = SEED;
    // A repeatable generator: with seed 7 the first state is 7 × 48,271 = 337,897, so `below(2)`
    // gives 1. The products stay small enough for exact whole numbers. Both writers draw from the
    // same state, so the seed fixes the row of numbers, while timing decides who gets which. A
    // seed of 0 would give 0 for ever.
    const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
    const log: string[] = [];
    // The words that must still be found somewhere. A word leaves the set only when somebody
    // knowingly gave it up.
    const owed = new Set<string>();
    const wordsIn = (text: string) => text.match(/(?:mine|theirs):\d+/g)?.map(String) ?? [];
    let count = 0;
    // Puts a new numbered word at the end or behind the first "The sea", so that the two writers
    // change sometimes the same place and sometimes different ones. With seed 7 the first draw is
    // 1, which turns "The sea was in." into "The sea theirs:1 was in."
    const withWord = (text: string, whose: "mine" | "theirs") => {
      const word = `${whose}:${++count}`;
      owed.add(word);
      log.push(word);
      return below(2) === 0 ? `${text.trim()} ${word}` : text.replace("The sea", `The sea ${word}`);
    };

    /** Reads the file, and writes it anew: through one opening of it, or opening it again for each piece. */
    async function writeSlowly(): Promise<void> {
      // The split keeps each space with the piece before it, so the joined pieces give back
      // exactly the text.
      const pieces = withWord(readFileSync(file, "utf8"), "theirs").split(/(?<= )/);
      // Either way the file is empty before the first piece arrives. A held descriptor goes on
      // writing into the file it opened, even if the path comes to name another one, while
      // appending looks the path up anew for each piece.
      const open = below(2) === 0 ? openSync(file, "w") : null;
      if (open === null) writeFileSync(file, "");
      while (pieces.length > 0) {
        // These pauses let the person's saves run between two pieces. Without them the synchronous
        // writes would all happen in one go.
        if (below(3) === 0) await later(below(1500));
        const piece = pieces.splice(0, 1 + below(6)).join("");
        log.push(`  they write ${JSON.stringify(piece)}`);
        if (open === null) appendFileSync(file, piece);
        else writeSync(open, piece);
      }
      if (open !== null) closeSync(open);
    }

    async function writeAndSave({ controller }: ReturnType<typeof openForm>): Promise<void> {
      for (let turns = 0; turns < 3; turns++) {
        await later(below(1500));
        controller.setBody(withWord(controller.body, "mine"));
        await later(below(500));
        const isSaved = await controller.handleSave();
        const { conflict, save } = controller.state.getState();
        log.push(`  saved: ${isSaved} ${JSON.stringify(save)} ${conflict?.parts.join()}`);
        if (!conflict) continue;
        // The person sees both, and gives up what the other one says.
        const kept = wordsIn(controller.body);
        // Only words that the person's own body lacks are given up. One that stands in both texts
        // survives the choice of "mine" and stays owed.
        for (const word of wordsIn(conflict.newer.body)) if (!kept.includes(word)) owed.delete(word);
        controller.resolveConflict("mine");
      }
    }

    for (let round = 0; round < ROUNDS; round++) {
      log.push(`round ${round}`);
      const form = openForm();
      await act(() => Promise.all([writeSlowly(), writeAndSave(form)]));
      await act(() => world().takeInChanges());
      const { conflict } = form.controller.state.getState();
      const texts = Object.values(await textsBelow(tavro.world));
      // A word counts as kept in a file below the world, in the open form, or in the newer text
      // that a conflict still offers.
      const everything = [...texts, form.controller.body, conflict?.newer.body ?? ""].flatMap(wordsIn);
      expect(
        [...owed].filter((word) => !everything.includes(word)),
        log.join("\n"),
      ).toEqual([]);
      await act(() => form.controller.discard());
      form.end();
      // Discarding the form may drop words that stood in it alone. The next round therefore owes
      // only what the disk still holds.
      const left = new Set(Object.values(await textsBelow(tavro.world)).flatMap(wordsIn));
      for (const word of owed) if (!left.has(word)) owed.delete(word);
    }
  },
);
