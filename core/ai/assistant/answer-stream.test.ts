import { expect, test } from "vitest";
import { AnswerStreamExtractor, answerPreview } from "./answer-stream.ts";

test.each([
  [
    String.raw`Here: ${"```"}json {"answer" : "a\n\"b\" \u0041\ud83d\udc09🐉 \q\uZZZZ\\", "x": "more"}`,
    'a\n"b" A🐉🐉 q\\',
  ],
  [
    String.raw`{"note": "answer", "in": {"answer": "no"}, "list": ["answer"], "q\"answer": "no", "answers": "no", "answer": null, "answer": "yes"}`,
    "yes",
  ],
  ['"answer": "prose without a brace"', ""],
])("shows only whole characters of the top-level answer in %s", (raw, answer) => {
  expect(new AnswerStreamExtractor().push(raw)).toBe(answer);
  const extractor = new AnswerStreamExtractor();
  const shown = raw.split("").map((unit) => extractor.push(unit));
  expect(shown.filter((text) => !answer.startsWith(text) || /[\ud800-\udbff]$/.test(text))).toEqual([]);
  expect([extractor.text, extractor.complete]).toEqual([answer, answer !== ""]);
});

test("a preview tells the whole text when it has grown, and begins again on a retry", () => {
  const told: string[] = [];
  const listener = answerPreview((text) => told.push(text));
  for (const text of ['{"ans', 'wer":"O', "ne"]) listener({ type: "delta", text });
  listener({ type: "reset" });
  listener({ type: "delta", text: '{"answer":"Two"}' });
  expect(told).toEqual(["O", "One", "", "Two"]);
});
