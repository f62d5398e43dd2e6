/*
 * Follows picked files through buildPacksDraft into the plan, checking what is left out, what
 * blocks creation and which lists are saved. draftOf supplies a small pack with one list, which
 * each case extends or overrides, and EMPTY stands for a world with nothing in it.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { buildPacksDraft, withoutLongDashes, withRemoved } from "./pack-draft.ts";
import { canCreate, listsToSave, problemsOf } from "./pack-plan.ts";

const PACK = "{id: My Pack!, name: Trees — old, genres: [fantasy, steampunk]}";
/**
 * One value has no id and two share one, so saving has to settle both cases.
 */
const LIST =
  "{id: trees, name: Trees, values: [Ash, {id: v_1a2b3c, value: Oak}, {id: v_1a2b3c, value: Elm}]}";
/**
 * The given files are spread last, so one with the same path replaces the default.
 */
const draftOf = (files: Record<string, string> = {}) =>
  buildPacksDraft(
    Object.entries({ "pack.yaml": PACK, "_enums/trees.yml": LIST, ...files }).map(([path, text]) => ({
      path,
      text,
    })),
  );
const EMPTY = { lists: [], packs: [], entries: [] };

test("says what it leaves out, and tidies long dashes", () => {
  const draft = draftOf({ "_enums/sub/x.yaml": "", "_enums/torn.yaml": "[" });
  expect(withoutLongDashes(draft).packs).toMatchObject([
    { key: "(top)", packId: "my-pack", name: "Trees, old", version: "1.0.0", genres: ["fantasy"] },
  ]);
  // The order is fixed: lists are read before their pack's genres are checked, and strays come
  // last.
  expect(draft.unread).toEqual([
    "_enums/torn.yaml could not be read.",
    'pack.yaml: genre "steampunk" is not one Tavro knows, so it was left out.',
    "_enums/sub/x.yaml is not inside a pack folder, so it was left out.",
  ]);
  expect([canCreate(draft, EMPTY), canCreate(withRemoved(draft, "(top)", { removed: true }), EMPTY)]).toEqual(
    [true, false],
  );
});

test.each<[Record<string, string>, string]>([
  [{ "pack.yaml": "{name: A}" }, "has no id"],
  [{ "pack.yaml": "{id: a, name: A, version: 2}" }, "three numbers"],
  [{ "b/pack.yaml": PACK }, "same id as another pack"],
  [{ "_enums/b.yaml": LIST }, "same id as another list"],
  [{ "_enums/b.yaml": "{id: ../b, name: B, values: [x]}" }, "needs an id"],
  [{ "_enums/b.yaml": "{id: b, name: B, values: ['']}" }, "has no values"],
])("%j is blocked", (files, words) => {
  // Matching against an array of one also proves that nothing else blocks. The unknown genre in
  // PACK does not.
  expect(problemsOf(draftOf(files), EMPTY).filter(({ level }) => level === "block")).toMatchObject([
    { text: expect.stringContaining(words) },
  ]);
});

test("a second try keeps the lists that the first saved, but never takes somebody else's", () => {
  const [saved] = listsToSave(draftOf(), EMPTY, "now");
  // Three different ids mean that the bare value got one and the repeated one was replaced; the
  // first holder keeps its own.
  expect(new Set(saved!.values.map(({ id }) => id)).size).toBe(3);
  expect(saved!.values[1]).toEqual({ id: "v_1a2b3c", value: "Oak" });
  // As if the list had been saved and the pack had not. The retry may go on and has no list left
  // to save.
  const afterFailure = { ...EMPTY, lists: [saved!] };
  expect([canCreate(draftOf(), afterFailure), listsToSave(draftOf(), afterFailure, "later")]).toEqual([
    true,
    [],
  ]);
  // The same list with another source counts as somebody else's and blocks creation.
  expect(canCreate(draftOf(), { ...EMPTY, lists: [{ ...saved!, source: "custom" }] })).toBe(false);
});

test("a pack's file cannot claim what a deleted pack left behind", () => {
  // There is no such pack in the world, but an entry still names it as its origin, and that alone
  // blocks the id.
  const entry = { id: "marsh", entry_type: "place", pack_origin: { pack_id: "my-pack" } };
  expect(canCreate(draftOf(), { ...EMPTY, entries: [{ entry } as unknown as LoadedEntry] })).toBe(false);
});
