/*
 * Checks how a world's copy is matched with earlier shipped texts, using a small hand-made map in
 * place of the real one. Lists are compared by parsed content, notices by containment. The last
 * test covers the address under which a type's text is looked up.
 */
import { expect, test } from "vitest";

import type { EnumList } from "../../../common/one-file.ts";
import {
  holdsShippedNotice,
  isShippedEnumVersion,
  shippedSchemaAddress,
  templateFileAddress,
} from "./retired-shipped-versions.ts";
import type { ShippedTexts } from "./retired-shipped-versions.ts";

test("a template's earlier files are known by their content, not by identity, dates or layout", () => {
  const lists = templateFileAddress("dungeon", "_enums/states.yaml");
  const notices = templateFileAddress("dungeon", "ATTRIBUTION.md");
  const dates = "created_at: 2020-01-01T00:00:00Z\nupdated_at: 2020-01-01T00:00:00Z\n";
  // Key order, flow style and dates differ from the list below, yet both reduce to the same
  // canonical text.
  const shipped: ShippedTexts = new Map([
    [lists, [`${dates}values: [{ value: Prone, id: v_1 }]\nname: States\nid: states\n`]],
    [notices, ["Thanks to all.\n"]],
  ]);
  const list: EnumList = {
    id: "states",
    object_uid: "of this world",
    name: "States",
    values: [{ id: "v_1", value: "Prone" }],
    created_at: "2024-05-06T00:00:00.000Z",
    updated_at: "2024-05-06T00:00:00.000Z",
  };
  expect(isShippedEnumVersion(lists, list, shipped)).toBe(true);
  expect(isShippedEnumVersion(lists, { ...list, name: "Conditions" }, shipped)).toBe(false);
  // Without a map the real one applies, which holds built-in addresses alone, so a template
  // address finds no texts.
  expect(isShippedEnumVersion(notices, list)).toBe(false);
  // The notice is trimmed before the search, so its final line break need not occur in the world's
  // file.
  expect(holdsShippedNotice("# Mine\nThanks to all. And you.", notices, shipped)).toBe(true);
  expect(holdsShippedNotice("# Mine", notices, shipped)).toBe(false);
});

test("a type's text is looked up where it came from", () => {
  const set = {
    templateId: "dungeon",
    templateVersion: 1,
    schemas: [],
    templateProvidedIds: new Set(["monster"]),
  };
  expect(shippedSchemaAddress(set, "monster")).toBe(templateFileAddress("dungeon", "_schemas/monster.yaml"));
  // The template does not provide "place", so its address is the built-in one.
  expect(shippedSchemaAddress(set, "place")).not.toBe(templateFileAddress("dungeon", "_schemas/place.yaml"));
});
