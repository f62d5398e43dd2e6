import { expect, test, vi } from "vitest";

import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import type { ExtractionErrorKind, ExtractionResult } from "../../../common/ai/proposals/extraction.ts";
import { consolidateDiscoveries } from "./consolidation.ts";
import { type Discovery, type Extractor, type FoundFact, runDocumentExtraction } from "./extraction-run.ts";
import { planPassages } from "./passage-planner.ts";
import { readingNotes } from "./reading-notes.ts";

/**
 * A passage is full from 3 words on and holds 5 at the most.
 */
const small = { targetWords: 3, maxWords: 5 };

// In the long block "a." ends a sentence but is just one word, so the piece goes on to "d." with
// 4. The next closes at 5 words without a sentence end, and "j" is left over. In the Han text two
// signs count as one word.
test.each([
  ["between blocks", "  a b\nc d \n\n\n# e\nf\n- g h\n", ["a b\nc d", "# e\nf", "- g h"]],
  ["before a block that would overfill", "a b\n\nc d e f", ["a b", "c d e f"]],
  ["inside a long block, after a sentence", "a. b c d. e f g h i j", ["a. b c d.", "e f g h i", "j"]],
  ["in a script without spaces", "一二三四五六。七八九十百千万億", ["一二三四五六。", "七八九十百千万億"]],
  ["not at all when there are no words", " \n", []],
])("a text is cut %s", (_how, text, passages) => {
  const { chunks } = planPassages(text, small);
  expect(chunks.map((chunk) => chunk.text)).toEqual(passages);
  // A passage must be an exact piece of the text at its offset, with nothing trimmed or joined.
  for (const chunk of chunks) expect(text.startsWith(chunk.text, chunk.startOffset)).toBe(true);
});

test("a text beyond eighty passages is cut short, and says by how much", () => {
  // Blocks of three words reach the target at once, so none are joined: 81 passages, of which 80
  // are kept, with 240 of 243 words.
  const plan = planPassages("a b c\n\n".repeat(81), small);
  expect(plan).toMatchObject({
    chunks: { length: 80 },
    truncated: true,
    includedWords: 240,
    totalWords: 243,
  });
});

/**
 * The 2 tokens make the sum over several answers visible.
 */
const found = (name: string, ...aliases: string[]): ExtractionResult => ({
  ok: true,
  entities: [{ type: "character", name, aliases, facts: [], fields: {} }],
  usage: { ...NO_USAGE, input_tokens: 2 },
  model: "m",
});
const failed = (kind: ExtractionErrorKind): ExtractionResult => ({ ok: false, error: { kind, message: "" } });
/**
 * Under the small limits these are three passages of three words.
 */
const THREE = "a b c\n\nd e f\n\ng h i";

test("a run goes on past a failure and tells each passage the names so far, newest first", async () => {
  // The second call rejects instead of returning a failure, so this also covers that a thrown
  // error is recorded and the run goes on.
  const extract = vi
    .fn<Extractor["extract"]>()
    .mockResolvedValueOnce(found("Oda", "the Key"))
    .mockRejectedValueOnce(new Error("Gone."))
    .mockResolvedValueOnce(found("Tam"));
  const run = await runDocumentExtraction(THREE, [], { extract }, { chunkPlan: small });
  expect(extract.mock.calls[0]?.[0]).not.toHaveProperty("knownNames");
  expect(extract.mock.lastCall).toMatchObject([
    { chunkPosition: { index: 3, total: 3 }, knownNames: ["the Key", "Oda"], sharedContext: true },
  ]);
  // The indexes 0 and 2 show the gap left by the failed passage, and the usage is 2 + 2 from the
  // two answers.
  expect(run).toMatchObject({
    discoveries: [{ chunkIndex: 0 }, { chunkIndex: 2 }],
    usage: { input_tokens: 4 },
  });
  expect(readingNotes(run, 3)).toEqual([
    expect.stringMatching(/^Passage 2 of 3 could not be read\. The AI helper couldn't/),
  ]);
});

test("a run ends when nobody is signed in", async () => {
  const run = await runDocumentExtraction(
    THREE,
    [],
    { extract: async () => failed("no-key") },
    { chunkPlan: small },
  );
  // A single failure out of three passages shows that the second was not asked for.
  expect(run).toMatchObject({ failures: [{ chunkIndex: 0 }], cancelled: false });
});

/**
 * A discovery with nothing but a name; a test overrides just what it is about.
 */
const seen = (name: string, more: Partial<Discovery> = {}): Discovery => ({
  typeId: "character",
  name,
  aliases: [],
  facts: [],
  excerpts: [],
  chunkIndex: 0,
  ...more,
});

test("discoveries of a type that share a name become one entity", () => {
  // "Óda Vane" joins the first entity through "ODA", as accents and case do not count. The two
  // Hindi names differ in their vowel signs alone and must stay apart, and "?" gives no key, so
  // its two discoveries stay separate.
  const entities = consolidateDiscoveries([
    seen("Oda"),
    seen("Tam"),
    seen("Óda Vane", { aliases: ["ODA", "Tam"], chunkIndex: 2 }),
    seen("Oda", { typeId: "place" }),
    ...["Мира", "МИРА", "राम", "रीमा", "?", "?"].map((name) => seen(name)),
  ]);
  // The fuller name becomes the title. "ODA" is dropped as a repeat of "Oda", and "Tam" stays an
  // alias although it is also an entity of its own.
  expect(entities[0]).toMatchObject({ name: "Óda Vane", aliases: ["Oda", "Tam"], mentionChunks: [0, 2] });
  expect(entities.map(({ key }) => key.replace("character::", ""))).toEqual([
    "oda",
    "tam",
    "place::oda",
    "мира",
    "राम",
    "रीमा",
    "unnamed",
    "unnamed-2",
  ]);
});

test("a value is as well backed as its best mention, and one without any stays unverified", () => {
  const fact = (value: string, support: FoundFact["support"], quote?: string): FoundFact => ({
    fieldId: "post",
    value,
    support,
    excerpts: quote ? [{ quote, chunkIndex: 0 }] : [],
  });
  // "Cook" has three mentions with the quotes a, b and a, which leaves two excerpts, and the first
  // spelling is kept. "5" rises to "inferred" through its one quote, while "-5" is another value
  // and gains nothing from it.
  const [oda] = consolidateDiscoveries([
    seen("Oda", {
      facts: [fact("Cook", "inferred", "a"), fact("-5", "unverified"), fact("5", "unverified")],
    }),
    seen("Oda", {
      facts: [fact("cook", "stated", "b"), fact("Cook", "stated", "a"), fact("5", "inferred", "c")],
    }),
  ]);
  expect(oda?.facts.map(({ value, support, excerpts }) => [value, support, excerpts.length])).toEqual([
    ["Cook", "stated", 2],
    ["-5", "unverified", 0],
    ["5", "inferred", 1],
  ]);
});
