/*
 * Hands sound model answers, the parsers that read them and a check on each result to
 * `withstandHostileAnswers`. The checks let a parser refuse an answer, but whatever it accepts
 * must have the right types and name the entry or rule that was asked about, not one the answer
 * chose.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { withstandHostileAnswers } from "../../test/hostile-answers.ts";
import { AnswerStreamExtractor } from "./assistant/answer-stream.ts";
import { parseAssistantPayload } from "./assistant/assistant-answer.ts";
import { parseLoreReviewResponse } from "./reviews/lore-review-answer.ts";
import { parseRuleContradictionResponse } from "./reviews/rule-answer.ts";

// `void` keeps the spy from being returned, since Vitest would run a returned function as a
// cleanup.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => undefined));
afterEach(() => vi.restoreAllMocks());

const isText = (value: unknown) => typeof value === "string";

const ANSWER = {
  answer: "So.",
  missingEntities: [],
  reasoningNote: "N",
  proposedEntry: { type: "place", links: { parent_place: ["quay"] }, description: "D" },
};

test.each([ANSWER, { answer: "So.", missingEntities: [{ name: "N", suggestedType: "place" }] }])(
  "the assistant's answer is texts and plain ids, or nothing",
  (sound) =>
    withstandHostileAnswers(sound, parseAssistantPayload, (payload) => {
      if (!payload.ok) return;
      const { answer, missingEntities, reasoningNote = "", proposedEntry } = payload;
      // The defaults are values that pass, so a part the parser dropped is no failure; only what
      // it kept is tested.
      const { type = "place", links = {}, description = "" } = proposedEntry ?? {};
      expect(
        [answer, reasoningNote, description, ...missingEntities.flatMap(Object.values)].every(isText),
      ).toBe(true);
      expect(type).toBe("place");
      expect(Object.keys(links)).not.toContain("__proto__");
      // Joining the ids checks them all at once, and no links at all give an empty text, which
      // also matches.
      expect(Object.values(links).flat().join("")).toMatch(/^[\w-]*$/);
    }),
);

test("the preview of an answer that can be read is that answer", () =>
  withstandHostileAnswers(
    ANSWER,
    (text) => ({ preview: new AnswerStreamExtractor().push(text), payload: parseAssistantPayload(text) }),
    ({ preview, payload }) => expect(preview).toBe(payload.ok ? payload.answer : preview),
  ));

const FINDING = {
  id: "x",
  entry_id: "x",
  rule_id: "x",
  severity: "low",
  title: "T",
  description: "D",
  evidence: "E",
};

test("a finding of a lore review is about the entry that was scanned", () =>
  withstandHostileAnswers(
    {
      findings: [
        { ...FINDING, detection_class: "frontmatter-body", suggested_action: "S", related_entry_ids: ["a"] },
      ],
    },
    (text) => parseLoreReviewResponse(text, "mira", "now"),
    (parsed) => {
      for (const finding of parsed.ok ? parsed.findings : []) {
        // The answer names "x" as its entry and id; both must give way to values built from the
        // scanned entry.
        expect(finding).toMatchObject({
          entry_id: "mira",
          severity: "low",
          id: expect.stringMatching(/^frontmatter-body::mira::/),
        });
        // `flat` opens the list of related entries, so its ids are checked as texts too.
        expect(Object.values(finding).flat().every(isText)).toBe(true);
      }
    },
  ));

test("a contradiction is about the pair that was scanned", () =>
  withstandHostileAnswers(
    { findings: [FINDING] },
    (text) => parseRuleContradictionResponse(text, "law", "mira", "now"),
    (parsed) => {
      for (const finding of parsed.ok ? parsed.findings : []) {
        // Here too the "x" ids are replaced, by the "law" and "mira" handed to the parser.
        expect(finding).toMatchObject({
          id: "rule-contra:law:mira:0",
          rule_id: "law",
          entry_id: "mira",
          severity: "low",
        });
        expect(Object.values(finding).every(isText)).toBe(true);
      }
    },
  ));
