/** The model answers about a text, not about records. This makes the text, and finds the way back from a quote to who said it. */
import type { SessionTranscript, TranscriptSegment } from "../../../common/capture/transcript.ts";
import { plainPunctuation } from "../../../common/plain-punctuation.ts";
import type { Excerpt } from "../../ai/extraction/extraction-run.ts";
import type { ChunkPlan, ChunkPlanSetting } from "../../ai/extraction/passage-planner.ts";
import { gapText, inSpokenOrder, speakerName } from "../transcripts/transcript-rows.ts";

const PARAGRAPH_MAX_WORDS = 400;
const SEPARATOR = "\n\n";
const SENTENCE_END = /[.!?]["'”’»)\]]*$/;

/** Where a segment's spoken words stand in the text. A gap has no words that could be quoted. */
interface SpokenStretch {
  segment: TranscriptSegment;
  start: number;
  end: number;
}

interface RenderingSetting extends ChunkPlanSetting {
  paragraphMaxWords?: number;
}

export interface TranscriptRendering {
  text: string;
  spoken: SpokenStretch[];
}

export interface TranscriptExcerpt {
  segment: TranscriptSegment;
  excerpt: string;
}

/** Each reading is one place where the words were said, which may run over several segments. */
export interface QuoteMatch {
  kind: "none" | "exact" | "ambiguous";
  readings: TranscriptExcerpt[][];
}

const collapse = (text: string) => text.replace(/\s+/g, " ").trim();

/** Cuts after a sentence where that leaves at least half a piece. */
export function splitIntoPieces(text: string, limit: number): string[] {
  const pieces: string[] = [];
  const words = text.split(" ");
  if (words.length <= limit) return [text];
  while (words.length >= limit) {
    const sentences = words.slice(0, limit).findLastIndex((word) => SENTENCE_END.test(word)) + 1;
    pieces.push(words.splice(0, sentences >= Math.ceil(limit / 2) ? sentences : limit).join(" "));
  }
  return words.length > 0 ? [...pieces, words.join(" ")] : pieces;
}

/** No paragraph is longer than a passage, which would cut it and leave the second half without its speaker. */
export function renderTranscriptForAnalysis(
  transcript: SessionTranscript,
  { targetWords = 1, maxWords = Infinity, paragraphMaxWords = Infinity }: RenderingSetting = {},
): TranscriptRendering {
  const mostWords = Math.min(Math.max(targetWords, maxWords), paragraphMaxWords, PARAGRAPH_MAX_WORDS);
  let text = "";
  const spoken: SpokenStretch[] = [];
  const add = (paragraph: string) => (text += (text && SEPARATOR) + paragraph);
  for (const item of inSpokenOrder(transcript)) {
    if ("reason" in item) {
      add(`[${gapText(transcript, item)}]`);
      continue;
    }
    const name = collapse(speakerName(transcript, item.speakerKey));
    for (const piece of splitIntoPieces(
      collapse(item.text),
      Math.max(1, mostWords - name.split(" ").length),
    )) {
      add(`${name}: ${piece}`);
      spoken.push({ segment: item, start: text.length - piece.length, end: text.length });
    }
  }
  return { text, spoken };
}

function excerptsInRange(
  { text, spoken }: TranscriptRendering,
  from: number,
  to: number,
): TranscriptExcerpt[] {
  const excerpts: TranscriptExcerpt[] = [];
  for (const { segment, start, end } of spoken) {
    if (start >= to) break;
    const excerpt = end <= from ? "" : text.slice(Math.max(start, from), Math.min(end, to)).trim();
    const last = excerpts.at(-1);
    if (excerpt === "") continue;
    if (last?.segment === segment) last.excerpt += ` ${excerpt}`;
    else excerpts.push({ segment, excerpt });
  }
  return excerpts;
}

/** Without regard to letter case, white space or the style of punctuation, and only in the passage that the quote came from. */
export function locateQuote(
  rendering: TranscriptRendering,
  plan: Pick<ChunkPlan, "chunks">,
  { quote, chunkIndex }: Excerpt,
): QuoteMatch {
  const words = collapse(plainPunctuation(quote))
    .split(" ")
    .map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  if (words[0] === "") return { kind: "none", readings: [] };
  const passage = plan.chunks.find(({ index }) => index === chunkIndex) ?? {
    text: rendering.text,
    startOffset: 0,
  };
  const bySegments = new Map<string, TranscriptExcerpt[]>();
  // Looking ahead finds occurrences that overlap, too.
  for (const { index, 1: found = "" } of plainPunctuation(passage.text).matchAll(
    new RegExp(`(?=(${words.join("\\s+")}))`, "giu"),
  )) {
    const excerpts = excerptsInRange(
      rendering,
      passage.startOffset + index,
      passage.startOffset + index + found.length,
    );
    const key = excerpts.map(({ segment }) => segment.segmentId).join(" ");
    if (key !== "" && !bySegments.has(key)) bySegments.set(key, excerpts);
  }
  const readings = [...bySegments.values()];
  return { kind: readings.length === 0 ? "none" : readings.length === 1 ? "exact" : "ambiguous", readings };
}
