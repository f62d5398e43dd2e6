/*
 * Runs the draft functions of an entry type on one small saved type and checks the drafts, the
 * schema made from them and the problems told. Every test begins with `toDraft(SHIP)`, and since
 * each change gives a new draft, one draft in the middle can serve several expectations.
 */
import { expect, test } from "vitest";

import type { Schema } from "../../../common/schemas.ts";
import {
  afterSave,
  draftProblem,
  toDraft,
  toSchema,
  withFieldPatch,
  withFieldType,
  withNewField,
  withNewGrid,
  withNewStat,
  withoutField,
  type SchemaDraft,
} from "./schema-draft.ts";

/**
 * Its one field counts as saved, because `toDraft` sets no `isNew`. The `object_uid` is there to
 * show that a draft does not carry it.
 */
const SHIP: Schema = {
  id: "ship",
  object_uid: "of-the-file",
  name: "Ship",
  folder: "ships",
  sort_order: 5,
  custom: true,
  fields: [{ id: "crew", name: "Crew", type: "number", min: 1 }],
};

const lastField = (draft: SchemaDraft) => draft.fields.at(-1)!;

test("a new field's key follows its name, and never lands on something entries hold already", () => {
  let { draft, uid } = withNewField(toDraft(SHIP), "text");
  const named = (name: string): string => lastField(withFieldPatch(draft, uid, { name })).id;
  // Every name is tried on the same draft, so the results do not pile up. "Crew" meets the field
  // of the ship and "Constructor" a reserved key, hence the `_2`; blank and Cyrillic names leave
  // nothing usable and fall back to `new_field`.
  expect(["Hit Points", "  ", "Crew", "Aliases", "Команда", "Constructor"].map(named)).toEqual([
    "hit_points",
    "new_field",
    "crew_2",
    "aliases_2",
    "new_field",
    "constructor_2",
  ]);

  // An id in the patch drops `_idAuto`, so the later name "Harbour" no longer moves it.
  draft = withFieldPatch(draft, uid, { name: "Port", id: "home" });
  expect(lastField(withFieldPatch(draft, uid, { name: "Harbour" })).id).toBe("home");
  const saved = afterSave(draft, toSchema(draft));
  expect(lastField(saved).isNew).toBeUndefined();
  // Entries store values under the key of a saved field.
  const crew = draft.fields[0]!._uid;
  expect(withFieldPatch(draft, crew, { name: "Hands" }).fields[0]).toMatchObject({ id: "crew", min: 1 });
});

test("a stat is named before the next one comes, and a grid goes with its last stat", () => {
  const { draft: withGrid, gridId } = withNewGrid(toDraft(SHIP));
  const first = withNewStat(withGrid, gridId)!;
  // The first stat is still nameless, so the same draft and uid come back instead of a second
  // number.
  expect(withNewStat(first.draft, gridId)).toEqual(first);
  const named = withFieldPatch(first.draft, first.uid, { name: "Hit Points" });
  // The id changed with the name, and the grid's reference had to change with it.
  expect(named.stat_grids).toEqual([{ id: "stat_grid", title: "New Stat Grid", field_ids: ["hit_points"] }]);
  expect(withoutField(named, first.uid)).toMatchObject({ stat_grids: [], fields: [{ id: "crew" }] });
  // Nor can a table stand in one.
  expect(withFieldType(named, first.uid, "text").stat_grids).toEqual(named.stat_grids);
  expect(withFieldType(named, first.uid, "data_table").stat_grids).toEqual([]);
  // And what was an ability score leaves the stat block.
  const score = withFieldPatch(withFieldType(named, first.uid, "number"), first.uid, {
    derived: "ability_modifier",
    group: "stat_block",
  });
  // The group came with `derived`, so it is not carried over to the new kind.
  expect(lastField(withFieldType(score, first.uid, "data_table"))).not.toHaveProperty("group");
});

test("what was typed for one kind of field is there again on the way back from another", () => {
  const { draft, uid } = withNewField(toDraft(SHIP), "choice");
  const typed = withFieldPatch(draft, uid, { name: "Rig", options: ["Sloop", "Brig"], required: true });
  const asText = withFieldPatch(withFieldType(typed, uid, "text"), uid, {
    name: "Rigging",
    required: undefined,
  });
  expect(toSchema(asText).fields.at(-1)).toEqual({ id: "rigging", name: "Rigging", type: "text" });
  // The options wait in `_settings` through text and number. `required` is no setting of one kind,
  // so once removed it stays away.
  const back = withFieldType(withFieldType(asText, uid, "number"), uid, "choice");
  expect(toSchema(back).fields.at(-1)).toEqual({
    id: "rigging",
    name: "Rigging",
    type: "choice",
    options: ["Sloop", "Brig"],
  });
});

test("what is saved has no trace of the editor, and nothing empty", () => {
  const draft: SchemaDraft = { ...toDraft(SHIP), plural_name: "  ", description: " Vessels " };
  const { object_uid: _, ...content } = SHIP;
  // Blank texts are left out and others trimmed. A custom type states `supports_relationships`
  // even when it is false; one that is not custom leaves the false out.
  expect(toSchema(draft)).toEqual({ ...content, description: "Vessels", supports_relationships: false });
  expect(toSchema({ ...draft, custom: false })).not.toHaveProperty("supports_relationships");
});

test("what the file would refuse is told at its field", () => {
  const { draft, uid } = withNewField(toDraft(SHIP), "choice");
  expect(draftProblem(draft)).toMatchObject({ uid, sentence: "Give every field a name." });
  const named = withFieldPatch(draft, uid, { name: "Rig" });
  expect(draftProblem(named)).toBeNull();
  expect(draftProblem(withFieldPatch(named, uid, { options: ["Sloop", " "] }))).toMatchObject({ uid });
  // `crew` stands earlier in the list, so the later field is the one blamed.
  expect(draftProblem(withFieldPatch(named, uid, { id: "crew" }))).toMatchObject({ uid });
  expect(draftProblem(withFieldPatch(named, uid, { id: "images" }))).toMatchObject({ uid });
});
