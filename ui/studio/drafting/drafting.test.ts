/*
 * Feeds canned and hostile model answers through the drafting readers and runners, and checks what
 * survives. A scripted dispatcher stands in for the model: it replies in a fixed order and records
 * each request, so a test can look at both the result and the prompt that led to it. The fixtures
 * describe one invented entry type and one stored entry that breaks its own schema on purpose.
 * Costs are checked beside results, since a refused answer has still been paid for.
 */
import { expect, test } from "vitest";

import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import type { AuthorBrokerRequest } from "../../../common/ai/proposals/studio-calls.ts";
import type { Schema } from "../../../common/schemas.ts";
import { NEVER_OFFERED, NOT_IN_THE_SOURCE, withstandHostileAnswers } from "../../../test/hostile-answers.ts";
import { parseEntityListing } from "./entity-listing.ts";
import { draftEntry, type DraftSource, readAliases, readDraft, readVerification } from "./entry-pipeline.ts";
import { regenerateField, runFieldRegeneration } from "./field-regeneration.ts";
import type { BrokerDispatcher, PipelineRunContext } from "./run-context.ts";

/**
 * The refusals below depend on these fields: age has a minimum but no maximum, moods allows two
 * fixed options, and hero_image is a picture, which a draft must not bring in.
 */
const BEAST: Schema = {
  id: "beast",
  name: "Beast",
  folder: "beasts",
  sort_order: 1,
  custom: true,
  fields: [
    { id: "age", name: "Age", type: "number", integer_only: true, min: 1 },
    { id: "moods", name: "Moods", type: "choice", multiple: true, options: ["calm", "wild"] },
    { id: "kin", name: "Kin", type: "link_list" },
    { id: "hero_image", name: "Picture", type: "image_asset" },
  ],
};
/**
 * Built anew for each call, because sessionBlocks is a mutable Map and one test's entries would
 * otherwise reach the next.
 */
const context = (): PipelineRunContext => ({
  schemas: [BEAST],
  bundledShapes: {},
  packEntries: [],
  archetype: "bestiary",
  sessionBlocks: new Map(),
  packMeta: {
    pack_id: "fen",
    pack_title: "Fen",
    pack_subject: "Fens",
    pack_subject_description: "Fens",
    pack_build_date: "2026-01-01",
  },
});
const BRIEF = { entry_id: "eel", entry_type: "beast", name: "Eel", brief: "Long." };
/**
 * The stored moods value is text where the schema wants a list, and designer_notes holds a phrase
 * that one test looks for in the outgoing prompt.
 */
const EEL = {
  type: "beast",
  frontmatter: { id: "eel", name: "Eel", moods: "not a list", designer_notes: "A secret" },
  body: "",
};
/**
 * A million input tokens at this model's price come to the 1 usd that the batch test expects.
 */
const PAID = { usage: { ...NO_USAGE, input_tokens: 1_000_000 }, model: "claude-haiku-4-5" };

/**
 * Answers go out by position: push returns the new length, so the first request gets answers[0],
 * the second answers[1]. Strings are sent untouched, which lets a test pass malformed JSON, and
 * other values are serialised first.
 */
function answering(...answers: unknown[]): BrokerDispatcher & { asked: AuthorBrokerRequest[] } {
  const asked: AuthorBrokerRequest[] = [];
  const dispatch: BrokerDispatcher = async (request) => {
    const answer = answers[asked.push(request) - 1];
    return { ok: true, content: typeof answer === "string" ? answer : JSON.stringify(answer), ...PAID };
  };
  return Object.assign(dispatch, { asked });
}
const regenerate = (field: string, dispatch: BrokerDispatcher) =>
  regenerateField(EEL, field, { instruction: "", dispatch, context: context() });

test("no hostile answer brings in a type, a source, a key or a name that was not offered", async () => {
  const entity = { name: "Eel", entry_type: "beast", tier: "major", rationale: "Long.", source_a_id: "lays" };
  await withstandHostileAnswers(
    { entities: [entity] },
    (text) => parseEntityListing(text, ["beast"], ["lays"]),
    (read) => {
      // A missing source id falls back to "lays" and passes, so a reader may drop an id it does
      // not know but may not let another one through.
      for (const one of read.ok ? read.entities : [])
        expect([one.entry_type, one.tier, one.source_a_id ?? "lays"]).toEqual(["beast", "major", "lays"]);
    },
  );
  const draft = {
    id: "eel",
    name: "Eel",
    body: "Long.",
    moods: ["calm"],
    kin: ["[[pike]]"],
    object_uid: "x",
    hero_image: "[[x]]",
    sources: [],
  };
  await withstandHostileAnswers(
    draft,
    (text) => readDraft(text, BRIEF, BEAST),
    (read) => {
      if (!read.ok) return;
      expect(read.draft).toMatchObject({ id: "eel", name: "Eel", body: expect.any(String) });
      // The expectation reads backwards: arrayContaining holds the draft's own keys, so they must
      // be a subset of these five. With object_uid, hero_image or sources left in the draft, it
      // would fail.
      expect(["id", "name", "body", "moods", "kin"]).toEqual(expect.arrayContaining(Object.keys(read.draft)));
      expect(JSON.stringify(read.draft["moods"] ?? [])).not.toContain(NEVER_OFFERED);
      // Searches the serialised text, because reading the property off an object would reach its
      // prototype and not show whether an own key of that name was kept.
      expect(JSON.stringify(read.draft)).not.toContain('"__proto__":');
    },
  );
  const findings = {
    augmentations: [{ topic: "a", source_b_addition: "b" }],
    disagreements: [{ topic: "a", source_a_says: "b", source_b_says: "c" }],
  };
  await withstandHostileAnswers(findings, readVerification, (read) => {
    const rows = read.ok ? [...read.verification.augmentations, ...read.verification.disagreements] : [];
    // The reader must give plain text in each cell of both lists, whatever nested value the answer
    // held there.
    for (const value of rows.flatMap((row) => Object.values(row))) expect(value).toBeTypeOf("string");
  });
  // "Old Slip" stands in the body passed along with it, so it is a fair alias. A name that the
  // text lacks must not come back.
  await withstandHostileAnswers(
    ["Old Slip"],
    (text) => readAliases(text, { name: "Eel", body: "They call it Old Slip." }),
    (aliases) => expect(aliases).not.toContain(NOT_IN_THE_SOURCE),
  );
  await withstandHostileAnswers(
    { value: ["calm"] },
    (text) => regenerate("moods", answering(text)),
    (result) => {
      // Holds for refusals as well as successes, so the cost of an unusable answer is reported
      // too.
      expect(result.spent).toEqual(PAID);
      // A refusal counts as an empty list here. What is left after taking out "calm" must be
      // nothing, so no other mood may slip in.
      expect(((result.ok ? result.proposed : []) as unknown[]).filter((mood) => mood !== "calm")).toEqual([]);
    },
  );
});

// Each row is stopped for a different reason: a protected field, an answer without a value, a
// wrong type, and a number below the minimum. As age has no maximum, its range reads "1 to any".
test.each([
  ["name", { value: "Pike" }, '"name" says who the entry is, so it is never regenerated.'],
  ["body", [], "The AI answered without a value for the field. Nothing was changed."],
  ["body", { value: 42 }, "The body must be text. Nothing was changed."],
  ["age", { value: 0 }, "Age must be a whole number (1 to any). Nothing was changed."],
])("a suggestion for %s of %j is refused", async (field, answer, message) => {
  expect(await regenerate(field, answering(answer))).toMatchObject({ ok: false, message });
});

// The entry's moods value is invalid throughout, yet a new age is accepted, so only the
// regenerated field is judged.
test("a slip in another field does not refuse a suggestion, and the designer's notes are not sent", async () => {
  const dispatch = answering({ value: 3 });
  expect(await regenerate("age", dispatch)).toMatchObject({ ok: true, proposed: 3 });
  expect(dispatch.asked[0]?.user).not.toContain("A secret");
});

// The same target is queued twice and the first record call fails. One call spent and none done
// shows that the second target was never started.
test("a proposal that cannot be stored stops the batch, and its cost still counts", async () => {
  const target = { entryType: "beast", entryId: "eel", entryName: "Eel", field: "age", fieldName: "Age" };
  const progress = await runFieldRegeneration([target, target], {
    regenerate: () => regenerate("age", answering({ value: 3 })),
    record: () => Promise.reject(new Error("The disk is full.")),
    stopped: () => false,
    onProgress: () => {},
    sourceIds: [],
  });
  expect(progress).toMatchObject({
    state: "stopped",
    done: 0,
    problems: ["Eel, Age: The disk is full."],
    spent: { usd: 1, calls: 1 },
  });
});

// The four answers are used up in order: a draft whose age is text, the corrected draft, the
// findings from the second source, then the aliases. A change in the number or order of model
// calls would shift each later answer.
test("a draft that does not fit is asked for once more, then checked against its second source", async () => {
  const source = (id: string): [string, DraftSource] => [
    id,
    { id, title: id, author: "", era: "old", type: "primary", topics: [], content: `Text of ${id}` },
  ];
  const dispatch = answering(
    { name: "Eel", body: "Long.", age: "old" },
    { name: "Eel", body: "Called Old Slip." },
    {
      augmentations: [{ topic: "diet", source_b_addition: "It eats frogs" }],
      disagreements: [{ topic: "size", source_a_says: "Long", source_b_says: "Short" }],
    },
    ["Old Slip", "Made Up"],
  );
  const tools = {
    context: context(),
    dispatch,
    sources: new Map([source("Lays"), source("Annals")]),
    packNotes: "",
  };
  // "Made Up" is missing from aliases because the body never mentions it. The second source is
  // credited with both topics, diet from the addition and size from the disagreement.
  expect(await draftEntry({ ...BRIEF, source_a_id: "Lays", source_b_id: "Annals" }, tools)).toMatchObject({
    verified: true,
    draft: {
      body: "Called Old Slip.\n\nOn diet, Annals adds: It eats frogs.",
      aliases: ["Old Slip"],
      sources: [{ id: "Lays" }, { id: "Annals", used_for: "diet, size" }],
      variants_disputes: [{ topic: "size", sources: ["Lays", "Annals"] }],
    },
  });
  // The second request has to carry the complaint about the first draft, or the model would not
  // learn what to correct.
  expect(dispatch.asked[1]?.user).toContain("age must be a number");
});
