/*
 * Runs the dispatch functions for extraction, session analysis, column mapping, pedigrees and pack
 * writing against a fake send, and the quote checker directly. The fake returns a canned answer
 * and records its calls, so a test can look both at what the model would be told and at what is
 * kept of its reply. One short source text and its entry types are shared by many of the tests,
 * and expected quotes depend on its exact wording. Hostile variants of sound answers are fed
 * through the same paths to show that nothing ungrounded gets out.
 */
import { afterEach, describe, expect, test, vi } from "vitest";

import { type AiErrorKind, NO_USAGE } from "../../../common/ai/ai-call.ts";
import type { ProposedEntity } from "../../../common/ai/proposals/extraction.ts";
import { withstandHostileAnswers } from "../../../test/hostile-answers.ts";
import type { SendMessage } from "../client/send-message.ts";
import { dispatchAuthorBrokerCall } from "./author-drafting.ts";
import { dispatchMappingCall } from "./column-mapping.ts";
import { dispatchExtractionCall } from "./extraction.ts";
import { dispatchPedigreeCall } from "./pedigree-tagging.ts";
import { dispatchSessionAnalysisCall } from "./session-analysis.ts";
import { normaliseForSourceMatch, verifyQuote } from "./source-grounding.ts";

// The last test sets the switches through stubbed environment variables. Left in place, they would
// turn later calls into stubbed answers.
afterEach(() => vi.unstubAllEnvs());

/**
 * A string is sent back untouched, so a test can supply fences or broken JSON. Other values are
 * serialised first.
 */
const saying = (answer: unknown) =>
  vi.fn<SendMessage>(async () => ({
    ok: true,
    content: typeof answer === "string" ? answer : JSON.stringify(answer),
    usage: NO_USAGE,
    model: "m",
  }));
/**
 * The retry_after value is there to be dropped: the failure tests compare exactly and expect kind
 * and message alone.
 */
const failing =
  (kind: AiErrorKind): SendMessage =>
  async () => ({ ok: false, error: { kind, message: "Why.", retry_after: 3 } });
/**
 * Reads the latest call, so with several dispatches on one fake the order of the assertions
 * matters.
 */
const messageSent = (send: ReturnType<typeof saying>) => send.mock.lastCall?.[0].messages[0]?.content;

/**
 * Each oddity serves a test: the line break inside "north gate", the curly quotes and dash that
 * must match plain ones, and a last sentence that shares words with the first. Changing it changes
 * the expected quotes below.
 */
const text = "Sir Oda Vane keeps the north\ngate. They call her “the Key” – a jest.\n\nOda Vane keeps bees.";
const rank = { id: "rank", name: "Rank", type: "choice", options: ["Knight", "Squire"] };
/**
 * The padded description must come out trimmed in the prompt, and the type without fields must be
 * listed as name only.
 */
const candidateTypes = [
  {
    id: "character",
    name: "Character",
    description: " People ",
    fields: [{ id: "post", name: "Post", type: "text" }, rank],
  },
  { id: "place", name: "Place", fields: [] },
];
const passage = { text, candidateTypes };
/**
 * A sound entity: its alias and quotes all occur in the source, so hostile variants start from
 * something that would be accepted.
 */
const oda = {
  type: "character",
  name: "Oda Vane",
  aliases: ["the Key"],
  facts: [{ field: "rank", value: "Knight", support: "inferred", quote: "Sir Oda Vane" }],
  quote: "Sir Oda Vane",
  reasoning: "She is named.",
};

// Three outcomes are covered. Words found in the source, apart from case, quote marks, dashes and
// spacing, keep their claimed support. A loose match is replaced by the whole source sentence and
// lowered to "inferred", even if "stated" was claimed. The rest is "unverified" with an empty
// quote: "the bees" fails because no single sentence holds both words, while "Vane, Oda" passes
// because the first sentence holds both.
test.each([
  ['her "THE KEY" - a jest', undefined, "stated", 'her "THE KEY" - a jest'],
  [" north gate ", "inferred", "inferred", "north gate"],
  ["Oda guards the north gate daily", "stated", "inferred", "Sir Oda Vane keeps the north gate."],
  ["Vane, Oda", "stated", "inferred", "Sir Oda Vane keeps the north gate."],
  ["Oda guards every gate daily", "stated", "unverified", ""],
  ["the bees", "stated", "unverified", ""],
  ["  ", "stated", "unverified", ""],
] as const)("the quote %j, claimed %s, is %s", (claimed, claim, support, quote) => {
  expect(verifyQuote(claimed, claim, text, normaliseForSourceMatch(text))).toEqual({ support, quote });
});

/**
 * Both sides are normalised alike, so differences such as letter case do not count. An empty
 * string is found in every text, so empty quotes need the separate check in expectGrounded.
 */
const isInSource = (words: string) => normaliseForSourceMatch(text).includes(normaliseForSourceMatch(words));

/**
 * Holds for whatever survives a hostile answer: known type, quotes and aliases from the source,
 * and facts with an allowed value. An entity may lack a quote, hence the default. Comparing the
 * filtered list with an empty one makes a failing test print the offending words.
 */
function expectGrounded(entities: readonly ProposedEntity[]): void {
  for (const { type, aliases, facts, quote = "" } of entities) {
    expect(type).toBe("character");
    expect([quote, ...aliases, ...facts.map((fact) => fact.quote)].filter((one) => !isInSource(one))).toEqual(
      [],
    );
    for (const fact of facts) {
      expect(fact).toMatchObject({ field: "rank", value: "Knight" });
      // Ties the two together in both directions: an empty quote must be marked unverified, and an
      // unverified fact must not carry a quote.
      expect(fact.quote === "").toBe(fact.support === "unverified");
    }
  }
}

describe("extraction", () => {
  test("the model is told the passage, its place, the types and the names so far", async () => {
    const send = saying([]);
    // Of the four known names only "Tam" may reach the prompt. The second repeats it apart from
    // case and spaces, the third is no text and the fourth is blank.
    const series = {
      chunkPosition: { index: 2, total: 3 },
      knownNames: ["Tam", " tam ", 4, " "],
      sharedContext: true,
    };
    await dispatchExtractionCall({ ...passage, ...series }, send);
    expect(send.mock.lastCall?.[0]).toMatchObject({
      operation: "extract-entities",
      maxTokens: 8192,
      sharedContext: true,
    });
    expect(messageSent(send)).toMatch(/^This passage is part 2 of 3 of one document\./);
    expect(messageSent(send)).toContain(
      '- character (Character) - People\n    post (Post, text)\n    rank (Rank, choice) options: ["Knight","Squire"]\n- place (Place)\n    (no fields - name only)\n\nNames already found in EARLIER parts of THIS SAME document:\n  - Tam\nThese',
    );
    // Only the boolean true switches the shared context on. A truthy "yes" must leave the key out
    // altogether.
    await dispatchExtractionCall({ ...passage, sharedContext: "yes" }, send);
    expect(send.mock.lastCall?.[0]).not.toHaveProperty("sharedContext");
  });

  test("what the model invents is dropped or marked, item by item", async () => {
    // In order: matched to the option "Knight" despite case and spaces; dropped as a repeat of
    // that value; dropped as no option of the field; kept but unverified, as its quote is not in
    // the source; dropped because the type has no such field.
    const facts = [
      { field: "rank", value: " knight ", quote: "Sir Oda" },
      { field: "rank", value: "KNIGHT", quote: "Oda" },
      { field: "rank", value: "Queen", quote: "Oda" },
      { field: "rank", value: "Squire", support: "stated", quote: "made up entirely" },
      { field: "age", value: "9" },
    ];
    // The first item goes because its type is the display name and not the id "character". In the
    // second, one alias repeats the name and "Odie" is not in the source, so only "the key" is
    // left. The third gives a plain fields object in place of facts, which is read as facts
    // without evidence.
    const answer = [
      { ...oda, type: "Character" },
      {
        type: "character",
        name: " Oda Vane ",
        aliases: ["ODA VANE", "Odie", "the key"],
        facts,
        quote: "nowhere said",
      },
      { type: "character", name: "Tam", fields: { post: "Cook", age: "9" } },
    ];
    // The list comes wrapped three times, in a leading remark, a code fence and an object with a
    // single key, and still has to be found.
    const result = await dispatchExtractionCall(
      passage,
      saying(`Here:\n\`\`\`json\n${JSON.stringify({ answer })}\n\`\`\``),
    );
    // Both ranks stay among the facts, but fields holds one value for each field, here the first,
    // "Knight".
    expect(result.ok && result.entities).toEqual([
      {
        type: "character",
        name: "Oda Vane",
        aliases: ["the key"],
        facts: [
          { field: "rank", value: "Knight", support: "stated", quote: "Sir Oda" },
          { field: "rank", value: "Squire", support: "unverified", quote: "" },
        ],
        fields: { rank: "Knight" },
      },
      {
        type: "character",
        name: "Tam",
        aliases: [],
        facts: [{ field: "post", value: "Cook", support: "unverified", quote: "" }],
        fields: { post: "Cook" },
      },
    ]);
  });

  test("forty entities are kept, and a fenced block inside a quote does not spoil them", async () => {
    // The 45 equal entities show that the cap of 40 applies without merging repeats. The backticks
    // sit inside a JSON string, where they must not be taken for the end of a fence.
    const many = Array.from({ length: 45 }, () => ({ ...oda, quote: "```a```" }));
    const result = await dispatchExtractionCall(passage, saying([null, ...many]));
    expect(result.ok && result.entities).toHaveLength(40);
  });

  // The first three rows are failed calls, whose message is passed on. The others are answers that
  // cannot be read: an object with two arrays does not say which one is meant, unlike the object
  // with a single key above.
  test.each([
    [failing("invalid-key"), "no-key", "Why."],
    [failing("rate-limit"), "rate-limit", "Why."],
    [failing("server-error"), "broker-failed", "Why."],
    [saying({ a: [], b: [] }), "bad-json", "Model response was not a JSON array."],
    [saying("```JSON\n[]\n```"), "bad-json", expect.stringContaining("not valid JSON: ")],
  ])("failure %# is told by its kind", async (send, kind, message) => {
    expect(await dispatchExtractionCall(passage, send)).toEqual({ ok: false, error: { kind, message } });
  });

  test("withstands hostile answers", () =>
    withstandHostileAnswers(
      [oda],
      (answer) => dispatchExtractionCall(passage, saying(answer)),
      (result) => {
        // A bad answer may be refused, but only as "bad-json". Another kind would blame the call
        // for what the model wrote.
        expect(result.ok || result.error.kind === "bad-json").toBe(true);
        expectGrounded(result.ok ? result.entities : []);
      },
    ));
});

describe("session analysis", () => {
  // Index 3 makes the expected point ids start with "p3.".
  const request = { ...passage, mode: "passage", chunkPosition: { index: 3, total: 4 } };
  const reduce = { mode: "reduce", points: [{ pointId: "p1.1", text: "A\n b" }] };

  test("points get our ids and only the transcript's words as quotes", async () => {
    // The point ids come from us, so "x" disappears. The bare string is a valid point form but
    // repeats the first point apart from case, so it takes no number and the long text becomes
    // p3.2. That text is cut from 700 characters to 599 and an ellipsis. The first quote is
    // dropped, the second is replaced by its source sentence, and the third is verbatim, which
    // lifts the point to "stated".
    const summary = [
      {
        pointId: "x",
        text: "She  keeps it.",
        quotes: ["made up entirely", "Oda guards the north gate", "keeps bees"],
      },
      "SHE KEEPS IT.",
      "y".repeat(700),
    ];
    expect(await dispatchSessionAnalysisCall(request, saying({ summary }))).toMatchObject({
      entities: [],
      summary: [
        {
          pointId: "p3.1",
          text: "She keeps it.",
          quotes: ["Sir Oda Vane keeps the north gate.", "keeps bees"],
          support: "stated",
        },
        { pointId: "p3.2", text: `${"y".repeat(599)}…`, quotes: [], support: "unverified" },
      ],
    });
  });

  test("a merged point must cite a point that was given, and no points need no call", async () => {
    // "Lost" cites an unknown id and is dropped before numbering, so "Kept" becomes s1. Its two
    // citations are one id once trimmed.
    const send = saying({
      summary: [
        { text: "Lost", mergedFrom: ["p9.9"] },
        { text: "Kept", mergedFrom: [" p1.1", "p1.1"] },
      ],
    });
    expect(await dispatchSessionAnalysisCall(reduce, send)).toMatchObject({
      summary: [{ pointId: "s1", text: "Kept", mergedFrom: ["p1.1"] }],
    });
    expect(await dispatchSessionAnalysisCall({ ...reduce, points: [] }, send)).toMatchObject({
      ok: true,
      model: "",
    });
    // The latest message is still the one with a single point, which also shows that the empty
    // request in between sent nothing.
    expect(messageSent(send)).toContain("(1):\n\np1.1: A b\n\n");
  });

  test("withstands hostile answers in both modes", async () => {
    await withstandHostileAnswers(
      { summary: [{ text: "T", quotes: ["keeps bees"] }], proposedEntities: [oda] },
      (answer) => dispatchSessionAnalysisCall(request, saying(answer)),
      (result) => {
        // A refusal has nothing to check, and testing the mode narrows the type so that entities
        // can be read.
        if (!result.ok || result.mode !== "passage") return;
        expectGrounded(result.entities);
        expect(result.summary.flatMap(({ quotes }) => quotes).every(isInSource)).toBe(true);
      },
    );
    await withstandHostileAnswers(
      { summary: [{ text: "T", mergedFrom: ["p1.1"] }] },
      (answer) => dispatchSessionAnalysisCall(reduce, saying(answer)),
      (result) => {
        for (const point of result.ok ? result.summary : [])
          expect(point).toMatchObject({ mergedFrom: ["p1.1"] });
      },
    );
  });
});

/**
 * The empty heading must be shown as an unnamed column; its number 1 shows that counting starts at
 * 0. Eight rows are given so that the prompt can be seen to stop at the fifth.
 */
const sheet = {
  columns: ["Who", "", "Job"],
  sampleRows: Array.from({ length: 8 }, () => ({ Who: "Oda" })),
  candidateTypes,
};

test("column matches name only what the request named", async () => {
  const sound = { type: "character", nameColumn: "Who", fieldColumns: { post: "Job" }, reasoning: "R" };
  const send = saying(sound);
  expect(await dispatchMappingCall(sheet, send)).toMatchObject({ ok: true, proposal: sound });
  expect(messageSent(send)).toContain("  1. (unnamed column)\n");
  expect(messageSent(send)).toContain('  Row 5: {"Who":"Oda"}\n\nEntry types');
  await withstandHostileAnswers(
    sound,
    (answer) => dispatchMappingCall(sheet, saying(answer)),
    (result) => {
      if (!result.ok) return;
      const { type, nameColumn, fieldColumns } = result.proposal;
      expect(["character", null]).toContain(type);
      expect(["Who", null]).toContain(nameColumn);
      // Field columns belong to a type, so when the type was rejected the mapping must be empty
      // too.
      expect(type ? [{}, sound.fieldColumns] : [{}]).toContainEqual(fieldColumns);
    },
  );
});

/**
 * The author is missing while the era is empty, two cases the prompt shows differently. The body
 * is longer than the excerpt allowed, and the test expects exactly 8000 characters of it.
 */
const scrape = {
  scrapeMetadata: { title: "Tides", era: "" },
  scrapeSite: "site",
  scrapeBodySample: "b".repeat(20_000),
  libraryDigest: [
    { id: "old", title: 'The "Old"', author: "A", era: "E", type: "primary", topics: ["a", "b"] },
  ],
};

test("a pedigree names only parents that the library has", async () => {
  const proposal = { era: "Old", type: "retelling", derives_from: ["old"], topics: ["sea"], reasoning: "R" };
  const send = saying(proposal);
  expect(await dispatchPedigreeCall(scrape, send)).toEqual({ ok: true, proposal });
  expect(messageSent(send)).toContain("- Author: (not detected)\n- Era (scraper guess): \n");
  expect(messageSent(send)).toMatch(/\nb{8000}\n/);
  await withstandHostileAnswers(
    proposal,
    (answer) => dispatchPedigreeCall(scrape, saying(answer)),
    (result) => {
      // Dropping a bad key is allowed, so each default stands in for a missing key. What is
      // present must still equal the sound value or, for topics, hold texts only.
      const { derives_from = ["old"], type = "retelling", topics = [] } = result.ok ? result.proposal : {};
      expect([derives_from, type, topics.filter((topic) => typeof topic !== "string")]).toEqual([
        ["old"],
        "retelling",
        [],
      ]);
    },
  );
});

const draft = { stage: "field-regen", system: "S", user: "U" };

// Whole numbers are held between 256 and 4096. A fraction is not rounded but gets the upper limit.
test.each([
  [100, 256],
  [1200, 1200],
  [9000, 4096],
  [1500.5, 4096],
])("pack writing that asks for %d tokens gets %d, and the text as it came", async (asked, maxTokens) => {
  const send = saying("```x```");
  const result = await dispatchAuthorBrokerCall({ ...draft, maxTokens: asked, tier: "best" }, "id", send);
  const messages = [{ role: "user", content: "U" }];
  // The exact comparison also shows that the stage and the tier are not passed on to send.
  expect(send.mock.calls).toEqual([
    [{ operation: "author-draft", system: "S", messages, maxTokens, timeoutMs: 120_000 }],
  ]);
  expect(result).toMatchObject({ content: "```x```" });
});

test("a request that is none is refused without a call", async () => {
  const send = saying([]);
  // One more than the 960 points that a merge accepts.
  const tooMany = Array.from({ length: 961 }, () => ({ pointId: "p", text: "t" }));
  const answers = await Promise.all([
    dispatchExtractionCall({ text, candidateTypes: [null] }, send),
    dispatchSessionAnalysisCall({ mode: "summary" }, send),
    dispatchSessionAnalysisCall({ mode: "reduce", points: tooMany }, send),
    dispatchPedigreeCall({ ...scrape, libraryDigest: [{}] }, send),
  ]);
  expect(answers).toMatchObject(answers.map(() => ({ error: { kind: "bad-json" } })));
  // Every plain object inherits a "constructor" property, so a careless lookup by stage name would
  // find something. It has to count as an unknown stage.
  expect(await dispatchAuthorBrokerCall({ ...draft, stage: "constructor" }, undefined, send)).toMatchObject({
    errorKind: "unknown",
  });
  // Column mapping differs from the others: it rejects its promise where they resolve to a
  // failure.
  await expect(dispatchMappingCall({ columns: [] }, send)).rejects.toThrow("Nothing was asked");
  expect(send).not.toHaveBeenCalled();
});

test("a development build with its switches on answers without a call", async () => {
  for (const name of ["EXTRACTION", "SESSION_ANALYSIS", "MAPPING", "PEDIGREE", "AUTHOR_PIPELINE"])
    vi.stubEnv(`DEVADIDOV_${name}_STUB`, "1");
  const send = saying([]);
  // The pedigree request gives only a suggested id, which passes the check because the other
  // guesses may be missing. The transcript's first turn has two colons, and only the speaker's
  // name before the first may be removed from the quote.
  expect(
    await Promise.all([
      dispatchExtractionCall({ ...passage, text: "stub-multi-entity" }, send),
      dispatchSessionAnalysisCall({ ...passage, mode: "passage", text: "Jo: We go: now.\n\nSam: No." }, send),
      dispatchMappingCall(sheet, send),
      dispatchPedigreeCall({ ...scrape, scrapeMetadata: { suggested_id: "stub-bad-json" } }, send),
      dispatchAuthorBrokerCall({ ...draft, stage: "drafting", isRetry: true }, "stub-force-retry", send),
    ]),
  ).toMatchObject([
    { entities: [{ fields: { rank: "Knight" } }, { type: "place" }] },
    { summary: [{ quotes: ["We go: now."] }] },
    { proposal: { fieldColumns: { post: "", rank: "Job" } } },
    { error: { kind: "bad-json" } },
    { content: expect.stringContaining("Stub Force Retry") },
  ]);
  expect(send).not.toHaveBeenCalled();
});
