/*
 * Checks the reading of typed weights, the minting of ids for lists and values, and the merging of
 * typed texts into a list. The cases hold exact results and messages, so a change of wording or of
 * an id's form shows here.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { EnumList } from "../../../common/one-file.ts";
import {
  deriveEnumListId,
  isEnumValueId,
  mergeEnumValues,
  mintEnumValueId,
  parseEnumWeight,
} from "./pick-lists.ts";

// Puts the real crypto back, so that the fixed id source of one test does not reach the next.
afterEach(() => vi.unstubAllGlobals());

test("a typed weight is a plain decimal number above 0", () => {
  const notANumber = (typed: string) => ({
    ok: false,
    message: `“${typed}” is not a number. Type a number above 0, like 1, 2 or 0.5.`,
  });
  // Number() would read "1e3" as 1000, but the pattern refuses it. Only the first comma becomes a
  // point, so "1,5,2" turns into "1.5,2" and fails.
  const cases: [string, unknown][] = [
    [" ", { ok: true }],
    ["1.0", { ok: true }],
    ["2.", { ok: true, weight: 2 }],
    [",5", { ok: true, weight: 0.5 }],
    ["-1", notANumber("-1")],
    ["1e3", notANumber("1e3")],
    [" 1,5,2 ", notANumber("1,5,2")],
    [
      "0,0",
      {
        ok: false,
        message:
          "A weight of 0.0 would mean this value can never come up. Type a number above 0, or remove the value.",
      },
    ],
  ];
  for (const [typed, expected] of cases) expect(parseEnumWeight(typed)).toEqual(expected);
});

test("a list id comes from the name and avoids those taken", () => {
  expect(deriveEnumListId("Éléments d'été", [])).toBe("elements_d_ete");
  // A name without a usable sign falls back to "list", and the number then counts past those
  // taken.
  expect(deriveEnumListId("!!!", [{ id: "list" }, { id: "list_2" }])).toBe("list_3");
  // Windows has no file of that name.
  expect(deriveEnumListId("Aux", [])).toBe("aux_2");
});

test("value ids grow longer when the short ones are taken", () => {
  vi.stubGlobal("crypto", { randomUUID: () => "01234567-89ab-4def-8123-456789abcdef" });
  expect(mintEnumValueId([])).toBe("v_012345");
  expect(mintEnumValueId(["v_012345", "v_01234567"])).toBe("v_0123456789");
  // Every length a value id may have, from 6 digits to 6 + 2 * 13 = 32.
  const all = Array.from(
    { length: 14 },
    (_, n) => `v_${"0123456789ab4def8123456789abcdef".slice(0, 6 + 2 * n)}`,
  );
  expect(() => mintEnumValueId(all)).toThrow("mintEnumValueId: exhausted candidates");
});

test("typed texts join a list once, whatever their case", () => {
  const list: EnumList = {
    id: "folk",
    name: "Folk",
    values: [{ id: "v_aaaaaa", value: "Dwarf", weight: 2 }],
    created_at: "",
    updated_at: "",
  };
  // The second "elf" is skipped because the first was added in this same call; the empty text
  // counts as neither.
  const merged = mergeEnumValues(list, [" Elf ", "elf ", "", "DWARF"]);
  expect(merged).toMatchObject({ added: ["Elf"], skipped: ["elf", "DWARF"] });
  expect(merged.list.values.map(({ value }) => value)).toEqual(["Dwarf", "Elf"]);
  expect(isEnumValueId(merged.list.values[1]!.id)).toBe(true);
  expect(list.values).toHaveLength(1);
});
