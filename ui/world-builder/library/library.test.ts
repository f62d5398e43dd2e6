/*
 * Checks the question library from its built-in files to the questions added by packs and by an
 * owner's own types. The built-in questions are compared with the fields, types and relationships
 * of an empty test world, so a mismatch between the two shows up here. The other tests write small
 * libraries as YAML and run them through the real parser and merge, or call the field question
 * functions directly.
 */
import { expect, test } from "vitest";

import { dump } from "../../../common/yaml.ts";
import { worldOf } from "../../../test/builder-worlds.ts";
import { answerToFieldValue } from "../answers/answer-values.ts";
import {
  assembleQuestionLibrary,
  mergePackQuestions,
  packQuestionNotes,
} from "../../../common/world-builder/assemble-library.ts";
import { coreQuestionLibrary, QUESTION_FILES } from "./core-library.ts";
import { fieldQuestionText, withFieldQuestions } from "./field-questions.ts";
import { parseQuestionLibraryFile } from "../../../common/world-builder/parse-library-file.ts";

/**
 * A minimal question that passes the parser; whatever is given in more overrides these settings,
 * which lets a test spoil exactly one of them.
 */
const question = (id: string, more: object = {}) => ({
  id,
  text: "Why?",
  category: "history",
  depth: "deep",
  answer: { type: "long-text" },
  ...more,
});
const fileOf = (library: string, ...questions: unknown[]) => dump({ library, version: 1, questions });

test("every built-in question is sound, and its answer fits the built-in field that it fills", () => {
  const { library, problems } = assembleQuestionLibrary(QUESTION_FILES);
  expect(problems).toEqual([]);
  const { fieldsOf, typeLabel, relationshipType } = worldOf([]).snapshot;
  // Collects the questions that do not fit instead of stopping at the first, so a failure names
  // them all by id.
  const misfits = library.questions.filter(({ answer, applies, effects, when }) => {
    const field = fieldsOf(applies.subjects![0]!).find(({ id }) => id === effects.field);
    // Tries out the conversion the review uses. The made-up entry is there for fields that are
    // filled from named entries rather than from text.
    const isFilledBy = (text: string) =>
      field && answerToFieldValue(field, { text }, [{ type: "", id: "x" }]) !== undefined;
    // Spreads each condition into one item per option it waits for: "in" with two options gives
    // two items, while "answered" and "yes" give none.
    const wanted = when.flatMap((test) =>
      ("is" in test ? [test.is] : "in" in test ? test.in : []).map((option) => ({ ...test, option })),
    );
    // A misfit has an option its field cannot take, a link field aimed at another type than the
    // one asked for, an unknown relationship or entry type, or a condition waiting for an option
    // that the earlier question does not offer. A question without options is tried with the text
    // "words".
    return (
      (effects.field && !(answer.options ?? ["words"]).every(isFilledBy)) ||
      (field && "target_type" in field && field.target_type !== answer.entry_types?.[0]) ||
      (effects.relationship && !relationshipType(effects.relationship)) ||
      answer.entry_types?.some((type) => !typeLabel(type)) ||
      wanted.some(({ answer: key, option }) => !library.byId.get(key)!.answer.options?.includes(option))
    );
  });
  expect(misfits.map(({ id }) => id)).toEqual([]);
});

test.each([
  [{ category: "politics" }, "the key must start with its category"],
  [{ answer: { type: "single-choice" } }, "a choice question lists its options"],
  [{ answer: { type: "date", options: ["a"] } }, "only a choice question has options"],
  [
    { when: [{ answer: "history.b", is: "a", yes: true }] },
    "a condition on history.b has exactly one test: is, in, answered or yes",
  ],
  [{ follow_ups: ["history.a"] }, "a question cannot follow itself"],
  [{ applies: { subjects: "world" } }, "applies holds lists: subjects, world_types, genres or packs"],
  [{ effects: null }, "effects names a field or a relationship"],
  [{ colour: "red" }, "unknown setting: colour"],
])("a question with %j is left out, and the next one stays", (fault, message) => {
  // The faulty question comes first, so the second one surviving shows that parsing went on after
  // the fault.
  const { file, problems } = parseQuestionLibraryFile(
    fileOf("core", question("history.a", fault), question("history.b")),
    "x",
  );
  expect(problems).toEqual([{ source: "x", question: "history.a", message }]);
  expect(file?.questions).toMatchObject([{ id: "history.b" }]);
});

test("a pack adds only questions under its own key, and the notes count the rest", () => {
  const ready = (pack_uid: string, text: string) =>
    ({ pack_uid, title: pack_uid, status: "ready", text }) as const;
  // Second and First both claim pack:lore, and Sly claims to be core. First holds one usable
  // question and three others: one without the pack's key in its id, one with a follow-up outside
  // the pack, and a bare number.
  const records = [
    ready("Second", fileOf("pack:lore", question("history.lore.late"))),
    ready(
      "First",
      fileOf(
        "pack:lore",
        question("history.lore.sound", { applies: { packs: ["Second"] } }),
        question("history.turning"),
        question("history.lore.leans", { follow_ups: ["history.recent"] }),
        7,
      ),
    ),
    ready("Sly", fileOf("core", question("history.sly"))),
    { pack_uid: "a", title: "", status: "not-here" } as const,
    { pack_uid: "b", title: "", status: "not-here" } as const,
  ];
  const core = coreQuestionLibrary();
  const { library, leftOut } = mergePackQuestions(core, records);
  // Pack questions come after the core ones, so the slice leaves only what was added. The
  // surviving question asked for pack Second but ends up bound to First, the pack that carries it.
  expect(library.questions.slice(core.questions.length)).toMatchObject([
    { id: "history.lore.sound", applies: { packs: ["First"] } },
  ]);
  // Only the part of each note before its first comma is compared.
  expect(packQuestionNotes(records, leftOut).map((note) => note.split(",")[0])).toEqual([
    "2 packs in this world are not on this computer",
    "First: 3 of its questions could not be used",
    "Second: one of its questions could not be used",
    "Sly: one of its questions could not be used",
  ]);
});

// The rows sit on the edges of the wording rules: a yes-or-no name with a space is quoted whole,
// "Founded" is a past deed but "Breed" is not, and "Sails" counts as a plural while "Status" does
// not.
test.each([
  ["Is Immortal", "boolean", "Is Immortal: is that true of {subject}?"],
  ["Founded", "date", "When was {subject} founded?"],
  ["Date of birth", "date", "When is {subject}'s date of birth?"],
  ["Sails", "number", "What are {subject}'s sails?"],
  ["Status", "text", "What is {subject}'s status?"],
  ["Breed", "text", "What is {subject}'s breed?"],
] as const)("the field %s is asked for in plain words", (name, type, text) => {
  expect(fieldQuestionText({ id: "x", name, type })).toBe(text);
});

test("a type of the owner's own is asked about by its fields", () => {
  // The rig's only option is blank, so no choice is left to offer and the field gets no question.
  const fields = [
    { id: "home_port", name: "Home port", type: "link", target_type: "place" } as const,
    { id: "rig", name: "Rig", type: "choice" as const, options: [" "] },
  ];
  const core = coreQuestionLibrary();
  const { questions } = withFieldQuestions(core, [
    { id: "ship", name: "Ship", folder: "ships", sort_order: 1, custom: true, fields },
  ]);
  // Made questions stand before the core ones, so cutting the core's length off the end leaves
  // just them. The match also fixes their number: one, for the home port.
  expect(questions.slice(0, -core.questions.length)).toMatchObject([
    {
      answer: { type: "entry", entry_types: ["place"] },
      applies: { subjects: ["ship"] },
      effects: { field: "home_port" },
    },
  ]);
});
