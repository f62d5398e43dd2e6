// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";

import { splitFrontMatter } from "../../../common/front-matter.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { dump, loadFrontMatter } from "../../../common/yaml.ts";
import { schemasWithField } from "../../../test/extended-schemas.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { randomNumbers } from "../../documents/screenplay/script-testing.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { DEDICATED_EDITORS } from "./dispatch-editor.tsx";

/** What an editor writes beside the fields of its type: each with a key of a newer Tavro, and a row that is none. */
const OWN_KEYS: Readonly<Record<string, object>> = {
  language: {
    registers: [{ id: "high", name: "High", use_cases: "oaths", colour: "red" }, "stray"],
    translation_modes: "plain",
    calibration_phrases: [{ english: "Hail", translations: [{ register_id: "gone", translation: 7 }] }],
    writing_system: { default_display: "notches", transliteration_map: { TH: "ᚦ", a: 1 } },
  },
  character: {
    relationships: [{ person: "[[nobody]]", type: "godmother", since: 3 }],
    classes: [{ class: "[[a-class]]", level: "2", colour: "red" }, "stray"],
    class_stats: { might: 14, forgotten: 1 },
  },
  class: {
    class_stats: [
      { key: "might", label: "Might", type: "score", colour: "red" },
      { key: "aura", type: "dice" },
      7,
    ],
    class_levels: [
      {
        features: [
          { id: "f", type: "text", name: "Grit" },
          { id: "g", type: "summon" },
        ],
      },
      "stray",
    ],
  },
  faction: {
    roles: [
      { id: "a", title: "Abbot", parent_role_id: "a", hat: 1 },
      { id: "a", title: 7 },
      { title: "Ghost" },
      "stray",
    ],
    tenures: [{ role_id: "gone", character: "[[a-character]]", start: "some day" }, "stray"],
  },
  event: {
    participants: [{ character: "[[a-character]]", side: "left" }, "stray"],
    recurrence: { frequency: "monthly", moon: "full" },
  },
  artifact: { past_owners: [{ character: "[[a-character]]", held_from: 612, price: 3 }, "stray"] },
  "narrative-planner": {
    graph: {
      nodes: [{ id: "a b", data: { mood: 1 } }, "stray"],
      edges: [{ id: "e", source: "a b", target: "gone" }],
    },
  },
  quest: {
    graph: { nodes: [{ id: "n", type: "cutscene", position: { x: 0, y: 0 } }, "stray"], zoom: 2 },
    objectives: [{ id: "Find it", completion_condition: { op: "xor" }, timer: 3 }, "stray"],
    rewards: { on_complete: [{ kind: "give-item" }], on_objective: { gone: "stray" } },
  },
  dialogue: { graph: "none yet", trigger_conditions: [{ condition: 7 }, "stray"] },
  "story-arc": { quest_sequence: [{ quest_id: "gone", branch_type: "secret", act: 2 }, "stray"] },
  map: {
    drawing: "images/maps/gone.map.svg",
    pins: [{ id: "p", icon: "dragon", position: { x: 2, y: 0 }, height: 3 }, "stray"],
  },
  culture: { name_lists: [{ label: "Family name", list: "gone", order: 1 }] },
};

/** Fields that are changed in another way than by a field of their name. */
const WITHOUT_LABEL = new Set(["character.classes", "document.format"]);

/** For an editor that is not built on the shared frame. */
const CHANGE_NAME: Readonly<Record<string, (name: string) => Promise<void>>> = {};

/**
 * Made of Markdown that means the same in a tidier form: an underlined heading, three spaces after
 * a list sign, two different list signs, spaces at a line's end and no last line break. An editor
 * that wrote its own version of the text back would change the file, and the comparison with
 * `before` would show it.
 */
const ODD_BODY =
  "Setext\n======\n\n*  loose   item\n+ other\n\n<div>raw</div>\n\n> [spoiler:hidden]\n> A secret.  \n\n\n\nNo last line end";
/**
 * The first test types into a field labelled Omen in each dedicated editor, so a field that only
 * the schema names has to reach the form and the file there too.
 */
const TYPES = schemasWithField({ id: "omen", name: "Omen", type: "text" });
/**
 * An editor whose type has no schema drops out here without a word, so the test of built-in types
 * below compares the two lists of ids.
 */
const CASES = TYPES.schemas
  .filter(({ id }) => DEDICATED_EDITORS.has(id))
  .map((schema) => ({
    type: schema.id,
    schema,
    path: `${schema.folder}/a-${schema.id}.md`,
  }));

/**
 * Gives a field a value that fits its type. A text field `omen` gets "Some  __omen__", whose
 * double space and underscores would show if the value were tidied or read as Markdown on the way.
 */
function sampleOf(field: SchemaFieldDef): unknown {
  if (field.type === "link") return `[[a-${field.target_type}|so called]]`;
  // The second link leads to no entry of this world, so an editor must keep a link it cannot
  // resolve. Without a target type the first link falls back to a place.
  if (field.type === "link_list") return [`[[a-${field.target_type ?? "place"}]]`, "[[nobody]]"];
  if (field.type === "choice") return field.options.at(-1);
  const byType = { date: 612, number: 3, boolean: true, tags: ["one", "two"], image_asset: "[[no-picture]]" };
  // A type that is not in the table, such as plain text, ends in the fallback string, which
  // carries the field's id so that no two fields share a value.
  return new Map<string, unknown>(Object.entries(byType)).get(field.type) ?? `Some  __${field.id}__`;
}

function worldOfAll(): Record<string, string> {
  const entries = CASES.map(({ type, schema, path }) => {
    // The order of the spreads decides: a later key replaces an earlier one. A faction's `roles`
    // from OWN_KEYS therefore win over a sample made for a field of the same id.
    const fields = {
      id: `a-${type}`,
      name: `A ${type}`,
      aliases: ["Other"],
      from_elsewhere: { deep: [1, { er: null }] },
      ...Object.fromEntries(schema.fields.map((field) => [field.id, sampleOf(field)])),
      ...OWN_KEYS[type],
    };
    // The remark is a YAML comment, which is lost as soon as the block is parsed and dumped again.
    // It gives away a save that rewrites the file though nothing was changed.
    return [path, `---\n# A remark.\n${dump(fields)}---\n${ODD_BODY}`] as const;
  });
  return { ...Object.fromEntries(entries), ...TYPES.files };
}

/** `?details` is the form of a document, which is a page to write on otherwise. */
const routeOf = (type: string) => `/entries/a-${type}${type === "document" ? "?details" : ""}`;

/**
 * Only an answer of false counts as a failure. The call runs inside `act` so that the state
 * changes it causes are drawn before the test goes on.
 */
const save = () => act(async () => expect(await useUiStore.getState().saveHandler?.()).not.toBe(false));

/** Without what every save stamps. */
function contentOf(text: string) {
  const { block, body } = splitFrontMatter(text);
  // These replace the values read from the file. `toEqual` treats a key that is undefined like one
  // that is absent, so a stamp may be new, changed or missing on either side.
  const stamped = { updated: undefined, entry_type: undefined, object_uid: undefined };
  return { fields: { ...(loadFrontMatter(block ?? "") as object), ...stamped }, body };
}

/** Opens every tab and line, which must leave nothing to save. */
async function expectEveryFieldShown(type: string, schema: Schema): Promise<void> {
  await screen.findByTestId("generic-entry-save");
  for (const toFields of screen.queryAllByRole("radio", { name: "Fields" })) fireEvent.click(toFields);
  // Collected over all tabs before anything is compared, since a field may stand on any one of
  // them.
  const labels = new Set<string | null | undefined>();
  // The first tab last, to write in it.
  for (const tab of [...screen.queryAllByTestId(/^editor-tab-/).toReversed(), null]) {
    // The null at the end of the list clicks nothing. It gives an editor without tabs its one
    // pass, and reads the first tab once more where there are tabs.
    if (tab) fireEvent.click(tab);
    for (const closed of document.querySelectorAll(".class-opener")) fireEvent.click(closed);
    for (const label of document.querySelectorAll(".hvk-field__label"))
      labels.add(label.firstChild?.textContent);
  }
  const fields = schema.fields.filter((field) => !WITHOUT_LABEL.has(`${type}.${field.id}`));
  // Lists the names that were not found instead of counting them, so a failure says which fields
  // an editor leaves out.
  expect(
    fields.map(({ name }) => name).filter((name) => !labels.has(name)),
    type,
  ).toEqual([]);
  expect(screen.getByTestId("generic-entry-status").textContent).toBe("");
}

test("every dedicated editor is for a built-in type", () => {
  expect(CASES.map(({ type }) => type).toSorted()).toEqual([...DEDICATED_EDITORS.keys()].toSorted());
});

// One Tavro for all: its start takes longer than an editor.
test("each dedicated editor changes nothing by showing it, and only what is changed", async () => {
  // `await using` puts the world away when the test ends, also when an expectation fails halfway.
  await using tavro = await pageOnCore({ files: worldOfAll() });
  for (const { type, schema, path } of CASES) {
    await tavro.go(routeOf(type));
    // Read before the editor opens, as the measure for both saves: the first must leave this very
    // text, the second may differ from it only in what was typed.
    const before = await tavro.read(path);
    act(() => useEntryModeStore.getState().setMode("edit"));
    const changeName = CHANGE_NAME[type];
    if (!changeName) await expectEveryFieldShown(type, schema);
    await save();
    // `toBe` compares the raw text, so the remark, the order of keys and the spacing count as well
    // as the values.
    expect(await tavro.read(path), type).toBe(before);

    if (changeName) await changeName("Renamed");
    else {
      fireEvent.change(screen.getByTestId("generic-entry-name"), { target: { value: "Renamed" } });
      fireEvent.change(screen.getByLabelText(/^Omen/), { target: { value: "A red sky" } });
    }
    // From here on the contents are compared, not the raw text, because a real change may write
    // the front matter anew and adds its stamps. The body must still be the same to the letter.
    await save();
    const { fields, body } = contentOf(before);
    await waitFor(async () =>
      expect(contentOf(await tavro.read(path)), type).toEqual({
        fields: { ...fields, name: "Renamed", ...(!changeName && { omen: "A red sky" }) },
        body,
      }),
    );
  }
});

/** A value in a form that another program may have given it, made of words that no other value has. */
function oddValue(random: (below: number) => number): unknown {
  // The closing x keeps one word from being found inside another: "w12" would be part of "w123",
  // but "w12x" is not part of "w123x".
  const word = () => `w${random(1e9)}x`;
  // Years run from 1000 to 1899, so they have four digits as `wordsOf` expects, and days stop at
  // 28, which every month has.
  const day = new Date(Date.UTC(1000 + random(900), random(12), 1 + random(28)));
  // Functions, so that only the chosen form draws its words from `random`.
  const forms = [
    () => `${word()}\n%% ${word()} %%\n${word()}`,
    () => ({ [word()]: word() }),
    () => [word(), { [word()]: word() }, day],
    () => [[word()], word()],
    word,
    () => day,
  ];
  return forms[random(forms.length)]!();
}

const wordsOf = (text: string) => text.match(/w\d+x|\d{4}-\d\d-\d\d/g) ?? [];

/** Adds a letter to every text that can be typed in. */
function typeEverywhere(): void {
  // A checkbox, a radio button or a combobox takes no free text, so a letter added there would not
  // stand for typing.
  const noTexts = "[readonly], [type=checkbox], [type=radio], [role=combobox]";
  for (const control of document.querySelectorAll<HTMLInputElement>("#main :is(input, textarea)")) {
    // The list was taken before the first change. Typing in one control may redraw the form and
    // remove a later one, which is then passed over.
    if (control.matches(noTexts) || !control.isConnected) continue;
    // The letter goes behind the value: "w12x" becomes "w12xz", which still contains the word that
    // is looked for at the end.
    fireEvent.change(control, { target: { value: `${control.value}z` } });
    // Enter and leaving the field follow each change, for controls that hand on their text only
    // then.
    fireEvent.keyDown(control, { key: "Enter" });
    fireEvent.blur(control);
  }
}

test("whatever form another program gave to the values, typing in every field takes no word away", async () => {
  const random = randomNumbers(4);
  // Keeps lists and mappings as they are and goes down to the single values, where about one in
  // three is replaced. A register thus stays a mapping with its keys, while its `name` may turn
  // into a list.
  const sometimesOdd = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(sometimesOdd);
    if (!isMapping(value)) return random(3) === 0 ? oddValue(random) : value;
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, sometimesOdd(inner)]));
  };
  const shared = ["aliases", "tags", "world", "spoiler_reveal", "designer_notes", "images", "relationships"];
  // Those with the most controls of their own, and one with the form that every other type has.
  const types = ["class", "culture", "language", "asset"];
  const entries = TYPES.schemas.filter(({ id }) => types.includes(id));
  const files = entries.map(({ id, folder, fields }) => {
    const keys = [...fields.map((field) => field.id), ...shared];
    // The keys of the schema and the shared ones all get an odd value. OWN_KEYS are spread after
    // them below, so there the rows keep their shape and are odd only in places.
    const odd = Object.fromEntries(keys.map((key) => [key, oddValue(random)]));
    const head = dump({
      id: `a-${id}`,
      name: `A ${id}`,
      ...odd,
      ...(sometimesOdd(OWN_KEYS[id] ?? {}) as object),
    });
    return [`${folder}/a-${id}.md`, `---\n${head}---\n`] as const;
  });
  await using tavro = await pageOnCore({ files: { ...Object.fromEntries(files), ...TYPES.files } });
  // `files` was mapped from `entries`, so the same index leads to the type that belongs to a path.
  for (const [index, [path, before]] of files.entries()) {
    await tavro.go(routeOf(entries[index]!.id));
    act(() => useEntryModeStore.getState().setMode("edit"));
    await screen.findByTestId("generic-entry-save");
    for (const tab of [...screen.queryAllByTestId(/^editor-tab-/), null]) {
      if (tab) fireEvent.click(tab);
      for (const closed of document.querySelectorAll(".class-opener")) {
        fireEvent.click(closed);
        // Types after each click as well as after the loop, so that what one opener shows is
        // written in before the next is clicked.
        typeEverywhere();
      }
      typeEverywhere();
    }
    await save();
    const after = await tavro.read(path);
    // Proves that the typing reached the file. Without it, a form that saved nothing would pass
    // the check below, for no word would be missing.
    expect(after).toContain("A " + entries[index]!.id + "z");
    // Looks for each word anywhere in the file, so a value may change its form or its place but
    // may not vanish. The whole file is the message of a failure.
    expect(
      wordsOf(before).filter((word) => !after.includes(word)),
      after,
    ).toEqual([]);
  }
});
