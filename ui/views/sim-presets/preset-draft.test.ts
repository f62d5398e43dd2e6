import { expect, test } from "vitest";

import { emptyPresetPayload, NEW_PRESET, parsePresetPayload } from "./preset-draft.ts";

test("a new preset's text reads back as one", () => {
  expect(parsePresetPayload(NEW_PRESET.payloadJson)).toEqual({ ok: true, ...emptyPresetPayload });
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
  expect(parsePresetPayload(text)).toEqual({ ok: false, error: expect.stringMatching(words) });
});
