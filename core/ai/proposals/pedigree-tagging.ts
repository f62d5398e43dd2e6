/** Proposes the era, kind, parents and topics of a source that is new to the pack studio's library. Writes nothing. */
import {
  type LibraryDigestEntry,
  PEDIGREE_SAMPLE_CHARS,
  PEDIGREE_TYPES,
  type PedigreeProposal,
  type PedigreeRequest,
  type PedigreeResult,
} from "../../../common/ai/proposals/studio-calls.ts";
import {
  hasTexts,
  isFilledText,
  isMapping,
  isOneOf,
  isText,
  listOrNone,
} from "../../../common/unknown-values.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { isListOf } from "./extraction-request.ts";
import { decodeObject, type Reading } from "../../../common/ai/proposals/model-json.ts";
import { askForProposal, proposalFailure, stubFailure } from "./proposal-call.ts";

/**
 * Caps the answer's length. What comes back is small, five short keys at most, so this is far
 * below the 8192 that a transcript passage may use.
 */
const PEDIGREE_MAX_TOKENS = 2048;
const PEDIGREE_TIMEOUT_MS = 60_000;

const SYSTEM_PROMPT =
  'You sort out the pedigree of newly scraped source texts for the source library of a worldbuilding tool. You receive a text\'s title, its author, the scraper\'s guess at its era, the site it came from, an excerpt of its body and the current library catalogue. Propose "era" (a short phrase), "type" ("primary" or "retelling"), "derives_from" (an array of the catalogue ids it draws on, if any), "topics" (an array of short phrases) and "reasoning" (one sentence). Answer with one JSON object with these keys, without markdown code fences.';

/**
 * The request arrives as unknown and is checked first, so a malformed one is refused even when the
 * development switch is on. Then the switch is read, and only after that is a message sent. A
 * refused request resolves to a failure with the kind "bad-json" instead of throwing.
 */
export async function dispatchPedigreeCall(
  request: unknown,
  send: SendMessage = sendMessage,
): Promise<PedigreeResult> {
  if (!isPedigreeRequest(request)) {
    return proposalFailure(
      "bad-json",
      "A pedigree request needs the scraped source and the library's catalogue.",
    );
  }
  // Has to follow the check above, because it reads a property of scrapeMetadata, which is known
  // to be an object only from there on.
  if (testSwitchOn("DEVADIDOV_PEDIGREE_STUB"))
    return stubPedigreeResponse(request.scrapeMetadata.suggested_id);
  const result = await askForProposal(
    send,
    {
      operation: "pedigree-tag",
      system: SYSTEM_PROMPT,
      user: buildUserMessage(request),
      maxTokens: PEDIGREE_MAX_TOKENS,
      timeoutMs: PEDIGREE_TIMEOUT_MS,
    },
    (answer) => parsePedigreeAnswer(answer, request),
  );
  // A good result also carries usage and model. The success is rebuilt so that callers get the
  // proposal alone, while a failure passes through as it is.
  return result.ok ? { ok: true, proposal: result.proposal } : result;
}

/**
 * Guards what the message builder touches. A missing or null title, author or era counts as an
 * empty text and passes, but a number in its place does not. Each catalogue row needs a text id
 * and type and a list of text topics, since those are printed or mapped without further checks. An
 * empty catalogue is allowed.
 */
function isPedigreeRequest(request: unknown): request is PedigreeRequest {
  if (!hasTexts(request, "scrapeSite", "scrapeBodySample")) return false;
  const { scrapeMetadata: guesses, libraryDigest } = request;
  return (
    isMapping(guesses) &&
    ["title", "author", "era"].every((key) => isText(guesses[key] ?? "")) &&
    isListOf(libraryDigest, (row) => hasTexts(row, "id", "type") && isListOf(row["topics"], isText))
  );
}

function buildUserMessage({
  scrapeMetadata,
  scrapeSite,
  scrapeBodySample,
  libraryDigest,
}: PedigreeRequest): string {
  // Only null and undefined become "(not detected)". An empty era stays empty, so the line then
  // ends after its colon.
  const guess = (key: "title" | "author" | "era") => scrapeMetadata[key] ?? "(not detected)";
  // The excerpt is cut here, whatever length the caller sent. An empty catalogue joins to an empty
  // string, which is falsy, so the note that the library is empty takes its place.
  return [
    "Scraped source:",
    `- Title: ${guess("title")}`,
    `- Author: ${guess("author")}`,
    `- Era (scraper guess): ${guess("era")}`,
    `- Source site: ${scrapeSite}`,
    "",
    "Body excerpt:",
    scrapeBodySample.slice(0, PEDIGREE_SAMPLE_CHARS),
    "",
    `Existing library catalogue (${libraryDigest.length} sources):`,
    libraryDigest.flatMap(digestLines).join("\n") ||
      "# Library is empty. No derives_from candidates exist yet.",
    "",
    "Propose era / type / derives_from / topics / reasoning per the system instructions. Return JSON only.",
  ].join("\n");
}

/**
 * Free texts are written as JSON strings so that a quote mark or line break in them cannot break
 * the layout: The "Old" is printed as "The \"Old\"". The id is printed bare, in the form the model
 * has to give back in derives_from.
 */
function digestLines({ id, title, author, era, type, topics }: LibraryDigestEntry): string[] {
  return [
    `- id: ${id}`,
    `  title: ${JSON.stringify(title)}`,
    `  author: ${JSON.stringify(author)}`,
    `  era: ${JSON.stringify(era)}`,
    `  type: ${type}`,
    `  topics: [${topics.map((topic) => JSON.stringify(topic)).join(", ")}]`,
  ];
}

/**
 * Fails only if the answer cannot be decoded into an object. Beyond that each key is judged alone,
 * and an unusable one is left out without spoiling the rest, so a success may hold an empty
 * proposal.
 */
function parsePedigreeAnswer(
  answer: string,
  { libraryDigest }: PedigreeRequest,
): Reading<{ proposal: PedigreeProposal }> {
  const decoded = decodeObject(answer);
  if (!decoded.ok) return decoded;
  const { era, type, reasoning } = decoded.value;
  const ids = libraryDigest.map(({ id }) => id);
  // Parents count only if the request's own catalogue holds them. With "old" as the one entry,
  // ["old", "new"] becomes ["old"].
  const parents = listOrNone(decoded.value["derives_from"]).filter((id) => isOneOf(ids, id));
  const topics = listOrNone(decoded.value["topics"]).filter(isFilledText);
  // Spreading false adds nothing, so a rejected value leaves its key absent, not present as
  // undefined.
  return {
    ok: true,
    proposal: {
      ...(isFilledText(era) && { era }),
      ...(isOneOf(PEDIGREE_TYPES, type) && { type }),
      ...(parents.length > 0 && { derives_from: parents }),
      ...(topics.length > 0 && { topics }),
      ...(isFilledText(reasoning) && { reasoning }),
    },
  };
}

/** For a development build with its switch on. */
function stubPedigreeResponse(suggestedId: string | null | undefined): PedigreeResult {
  // Tested ahead of stubFailure, which knows the same word but would answer with its general
  // message in place of the one about the rate limit.
  if (suggestedId === "stub-broker-failure")
    return proposalFailure("broker-failed", "Rate limit reached (stub)");
  const proposal: PedigreeProposal =
    suggestedId === "pg-1184-the-count-of-monte-cristo"
      ? {
          era: "19th century",
          type: "primary",
          topics: ["revenge", "imprisonment", "adventure"],
          reasoning: "An original novel that retells nothing in the library.",
        }
      : { type: "primary", reasoning: "The signal was too weak to classify era and topics." };
  // A failure word wins over the proposal built above. Here that leaves "stub-bad-json", as the
  // other word has already returned.
  return stubFailure(suggestedId) ?? { ok: true, proposal };
}
