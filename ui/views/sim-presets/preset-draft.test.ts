/*
 * Checks the way of a preset from stored values to editable text and back, and the message for
 * each kind of text that cannot be taken. Apart from the new preset's own text, the refused texts
 * are parsed without `stored`, so nothing but the text decides the outcome.
 */
import { expect, test } from "vitest";

import { emptyPresetPayload, NEW_PRESET, parsePresetPayload, presetDraftOf } from "./preset-draft.ts";

const { values: noValues } = emptyPresetPayload;

test("a new preset's text reads back as one", () => {
  expect(parsePresetPayload(NEW_PRESET)).toEqual({ ok: true, ...emptyPresetPayload });
});

// JSON writes Infinity as null and a Date as a string, so the text alone would bring back neither;
// `stored` has to supply them.
test("a value that JSON cannot say stays as it is until its own text changes", () => {
  const day = new Date("1204-03-15");
  const global = { reach: Infinity, "the flood": day, tides: [day, 99] };
  const draft = presetDraftOf({ ...emptyPresetPayload, id: "a", name: "A", values: { ...noValues, global } });
  expect(parsePresetPayload(draft)).toMatchObject({ values: { global } });
  // `replace` changes the first match only: "99" occurs just in `tides`, and the first "null" is
  // what `reach` became.
  const edited = { ...draft, payloadJson: draft.payloadJson.replace("99", "3").replace("null", "7") };
  expect(parsePresetPayload(edited)).toMatchObject({
    values: { global: { reach: 7, "the flood": day, tides: [day, 3] } },
  });
});

test.each([
  ["{", /^The starting values could not be read\. Check .* \(.+\)$/],
  ["[]", /begin with \{ and end with \}/],
  ["null", /begin with \{ and end with \}/],
  ['{"relationships":{}}', /need a "values" section/],
  ['{"values":{}}', /need a "relationships" section/],
  ['{"values":{},"relationships":[]}', /need a "relationships" section/],
  ['{"values":{"global":{}},"relationships":{}}', /"values" section needs a "perCharacter" section/],
  [
    NEW_PRESET.payloadJson.replace('"relationships": {', '"relationships": { "ann::bo": { "score": "9" }'),
    /"ann::bo" needs a "type"/,
  ],
])("says what is wrong with %s", (text, words) => {
  expect(parsePresetPayload({ payloadJson: text })).toEqual({
    ok: false,
    error: expect.stringMatching(words),
  });
});
