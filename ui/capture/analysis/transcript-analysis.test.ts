/*
 * Checks how a transcript becomes text for the AI and how the answers are traced back to speakers.
 * The tests build small transcripts with transcriptOf, then cut, render and search them, and
 * finally run the whole analysis with a propose function that succeeds or fails by plan. No AI is
 * called.
 */
import { expect, test } from "vitest";

import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import type {
  SessionAnalysisRequest,
  SessionAnalysisResult,
} from "../../../common/ai/proposals/session-analysis.ts";
import type { SessionTranscript } from "../../../common/capture/transcript.ts";
import { planPassages } from "../../ai/extraction/passage-planner.ts";
import { analyseTranscript } from "./transcript-analysis.ts";
import { locateQuote, renderTranscriptForAnalysis, splitIntoPieces } from "./transcript-rendering.ts";

/** Ada and Bram speak in turns, a minute apart. Something is missing where the second begins. */
function transcriptOf(...speeches: string[]): SessionTranscript {
  const nobody = { discordUserId: null, halvekAccountUid: null, participantRef: null, verified: false };
  // Speeches alternate between s0 and s1 and start at 0:00, 1:00, 2:00 and so on. Their segment
  // ids, from c:0 upwards, are what the last test looks for. The gap starts together with the
  // second speech and belongs to no single speaker.
  return {
    formatVersion: 1,
    captureId: "c",
    product: "campaign",
    contextId: "x",
    startedAt: "",
    endedAt: null,
    status: "complete",
    removedSpeakerKeys: [],
    speakers: ["Ada", "Bram"].map((displayName, at) => ({ speakerKey: `s${at}`, displayName, ...nobody })),
    gaps: [{ startedAtMs: 60_000, endedAtMs: 3_661_000, speakerKey: null, reason: "backlog" }],
    segments: speeches.map((text, at) => ({
      segmentId: `c:${at}`,
      seq: at,
      speakerKey: `s${at % 2}`,
      startedAtMs: at * 60_000,
      endedAtMs: at * 60_000,
      text,
      source: "discord-remote",
    })),
  };
}

test.for([
  ["a b c d e f g", ["a b c d", "e f g"]],
  ["a b.” c d e f g", ["a b.”", "c d e f", "g"]],
  ["a. b c d e", ["a. b c d", "e"]],
  ["a b. c d", ["a b. c d"]],
] as const)("%s is cut after a sentence only where that leaves half a piece", ([text, pieces]) => {
  // A piece holds four words at most. In the second case the sentence ends after two, which is
  // half, so the cut comes there and the closing quotation mark stays with it. In the third it
  // ends after one, too early, so the piece is filled to four.
  expect(splitIntoPieces(text, 4)).toEqual(pieces);
});

test("a quote is traced to who said it, and never to a gap or a name", () => {
  const rendering = renderTranscriptForAnalysis(
    transcriptOf("The bell (ninth)\nrings. Yes, yes.", "Who rings it? Yes. It’s late."),
  );
  // The line break inside Ada's speech has become a space, so that blank lines separate only turns
  // and gaps. The gap's end of 3,661,000 ms reads 1:01:01.
  expect(rendering.text).toBe(
    "Ada: The bell (ninth) rings. Yes, yes.\n\n[Not transcribed from 1:00 to 1:01:01 (everyone): transcription fell too far behind.]\n\nBram: Who rings it? Yes. It’s late.",
  );
  // Gives the kind of match, then the speaker of each segment in each reading, in one flat list.
  const found = (quote: string) => {
    const { kind, readings } = locateQuote(rendering, { chunks: [] }, { quote, chunkIndex: 0 });
    return [kind, ...readings.flat().map(({ segment }) => segment.speakerKey)];
  };
  // Capitals and doubled spaces make no difference, nor does a straight apostrophe for a curly one
  // in the next check.
  expect(found("the BELL  (ninth) rings")).toEqual(["exact", "s0"]);
  expect(found("It's late")).toEqual(["exact", "s1"]);
  // Ada says it twice in one segment and still appears once.
  expect(found("yes")).toEqual(["ambiguous", "s0", "s1"]);
  // The words of a gap note, a speaker's label and a blank quote match nothing, and the last quote
  // is taken as plain characters, not as a pattern.
  for (const quote of ["too far behind", "Bram:", " ", ".*"]) expect(found(quote)).toEqual(["none"]);
});

test("every passage that is read says who speaks, however long they spoke", () => {
  const small = { targetWords: 20, maxWords: 30 };
  const { text } = renderTranscriptForAnalysis(transcriptOf("and so on ".repeat(40), "yes"), small);
  const { chunks } = planPassages(text, small);
  // Ada's 120 words cannot fit into three passages of at most 30.
  expect(chunks.length).toBeGreaterThan(3);
  // Collects the passages that open with neither a name nor a gap note, so a failure prints the
  // offending text.
  expect(chunks.filter((passage) => !/^(?:Ada|Bram): |^\[Not/.test(passage.text))).toEqual([]);
});

test("what could be read is shown with what could not, and nothing at all is one failure", async () => {
  const transcript = transcriptOf(
    ...["alpha", "beta", "gamma"].map((word) => `${word} ${"and so on ".repeat(10)}`),
  );
  const failing = { ok: false, error: { kind: "timeout", message: "" } } as const;
  async function propose(request: SessionAnalysisRequest): Promise<SessionAnalysisResult> {
    // Gives false for a request that is not for a passage and undefined for the beta passage, so
    // both of these fail.
    const word = request.mode === "passage" && /alpha|gamma/.exec(request.text)?.[0];
    if (!word) return failing;
    return {
      ok: true,
      mode: "passage",
      entities: [],
      usage: NO_USAGE,
      model: "",
      summary: [{ pointId: word, text: word, quotes: [word], support: "stated" }],
    };
  }
  const options = { chunkPlan: { targetWords: 30, maxWords: 60 } };
  // Alpha and gamma come through and beta does not. As combining fails too, the points of the two
  // passages stand as they are, traced to the first and third segments.
  expect(await analyseTranscript(transcript, [], propose, options)).toMatchObject({
    notes: [
      expect.stringMatching(/^1 of 3 passages couldn’t be read/),
      expect.stringMatching(/couldn’t combine the summary/),
    ],
    summary: [{ saidIn: [{ segmentId: "c:0" }], warning: null }, { saidIn: [{ segmentId: "c:2" }] }],
  });
  // With no passage read at all, the outcome carries the kind of the error instead of notes.
  expect(await analyseTranscript(transcript, [], async () => failing, options)).toMatchObject({
    failure: { kind: "timeout" },
  });
});
