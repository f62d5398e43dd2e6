/*
 * Plans renames over small hand-made worlds and checks which settings files should change, in what
 * order, and how many references stay as ambiguous. Nothing is read or written: each listing is a
 * literal with a short token, which a planned change must carry as `expected`. The first test
 * follows an entry through variables, presets, name patterns and packs, the second through the ids
 * of ignored findings.
 */
import { expect, test } from "vitest";

import type { InstalledPackRecord } from "../packs/installed.ts";
import { planWorldFiles, type WorldFiles } from "./world-files.ts";

test("variables, presets and name patterns follow, each under the token it was read with", () => {
  // `mill` appears here as a place, a character, a culture and a plain word, so one rename shows
  // which of them follow.
  const files: WorldFiles = {
    "installed-packs": { token: "absent", items: [] },
    "pack-registry": { token: "absent", items: [] },
    variables: {
      token: "v",
      items: [
        { name: "home", type: "entry-reference", target_type: "place", scope: "global", default: "mill" },
        { name: "word", type: "string", scope: "global", default: "mill" },
      ],
    },
    "sim-presets": {
      token: "p",
      items: [
        {
          id: "one",
          name: "One",
          values: {
            global: { home: "mill", word: "mill" },
            perCharacter: { mill: { home: "mill" } },
            perFaction: {},
            perPlace: { mill: { word: "wet" } },
          },
          relationships: { "mill::inn": { type: "near", score: 1 } },
        },
      ],
    },
    "name-patterns": { token: "n", items: { mill: [] } },
    "ignores:lore-review": { token: "l", items: [] },
    "ignores:rule-integrity": { token: "r", items: [] },
  };
  const rename = { fromId: "mill", toId: "old-mill", renamedType: "place", clashTypes: [] };
  const { changes, leftAlone } = planWorldFiles(files, rename, "u");
  expect(leftAlone).toBe(0);
  // The arrays must match in length too, so this also proves that the name pattern `mill` stays
  // when a place is renamed.
  expect(changes).toMatchObject([
    {
      family: "variables",
      expected: "v",
      action: { action: { variables: [{ name: "home", default: "old-mill" }] } },
    },
    { family: "sim-presets", expected: "p" },
  ]);
  const [preset] = (changes[1]!.action as unknown as { action: { presets: unknown[] } }).action.presets;
  // The key under `perCharacter` stays because it names a character, while the `home` inside it
  // follows.
  expect(preset).toMatchObject({
    values: {
      global: { home: "old-mill", word: "mill" },
      perCharacter: { mill: { home: "old-mill" } },
      perPlace: { "old-mill": { word: "wet" } },
    },
    relationships: { "old-mill::inn": { type: "near", score: 1 } },
  });

  // A pack change is planned after the one for presets, so the last change is `sim-presets` when
  // the row does not match.
  const ofPack = (entry_type: string, object_uid = "u") => {
    const row = { key: "k", entry_type, entry_id: "mill", object_uid };
    const items = [{ entries: [row] as object } as InstalledPackRecord];
    return planWorldFiles({ ...files, "installed-packs": { token: "i", items } }, rename, "u").changes.at(-1);
  };
  expect(ofPack("place")).toMatchObject({
    action: { family: "installed-packs", renameEntry: { type: "place", from: "mill", to: "old-mill" } },
    expected: "i",
  });
  expect(ofPack("character")?.family).toBe("sim-presets");
  // It had this file name before.
  expect(ofPack("place", "another")?.family).toBe("sim-presets");

  const ambiguous = planWorldFiles(files, { ...rename, clashTypes: ["character"] }, "u");
  // The one in doubt is the pair `mill::inn`, which has no type to tell a place from a character.
  expect(ambiguous.leftAlone).toBe(1);
  const culture = planWorldFiles(files, { ...rename, renamedType: "culture" }, "u");
  expect(culture.changes.at(-1)?.action).toEqual({
    family: "name-patterns",
    renameCulture: { from: "mill", to: "old-mill" },
  });
});

test("what was ignored about an entry stays ignored under its new name", () => {
  const none = { token: "absent", items: [] };
  const ignoring = (...ids: string[]) => ({
    token: "t",
    items: ids.map((id) => ({ kind: "finding" as const, finding_id: id, ignored_at: "now" })),
  });
  const files: WorldFiles = {
    "installed-packs": { token: "absent", items: [] },
    "pack-registry": { token: "absent", items: [] },
    variables: none,
    "sim-presets": none,
    "name-patterns": { token: "absent", items: {} },
    "ignores:lore-review": ignoring("body-cross-entry::law::near::law", "body-cross-entry::inn::law"),
    "ignores:rule-integrity": ignoring(
      "law::rule-references-missing-entity::law",
      "rule-contra:law:law:0",
      "rule-contra:law:0",
    ),
  };
  const moved = (renamedType: string, clashTypes: string[] = []) => {
    const plan = planWorldFiles(files, { fromId: "law", toId: "old-law", renamedType, clashTypes }, "u");
    const rekeyed = plan.changes.flatMap(
      ({ action }) => (action["action"] as { changes: { to: string }[] }).changes,
    );
    return { to: rekeyed.map(({ to }) => to), leftAlone: plan.leftAlone };
  };
  const lore = "body-cross-entry::old-law::near::law";
  // Both middle parts of `rule-contra:law:law:0` follow a rule, but `rule-contra:law:0` has a part
  // too few and stays.
  expect(moved("rule")).toEqual({
    to: [lore, "old-law::rule-references-missing-entity::law", "rule-contra:old-law:old-law:0"],
    leftAlone: 0,
  });
  expect(moved("place")).toEqual({ to: [lore, "rule-contra:law:old-law:0"], leftAlone: 0 });
  // The entry parts of the lore id and of `rule-contra:law:law:0` could now mean either, which
  // makes two. The rule parts cannot mean a place, so they are not counted.
  expect(moved("place", ["rule"])).toEqual({ to: [], leftAlone: 2 });
});
