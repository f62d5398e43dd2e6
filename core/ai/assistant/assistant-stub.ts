/** What a development build answers in place of the model while `DEVADIDOV_ASSISTANT_STUB` is on. */
import { setTimeout as pause } from "node:timers/promises";
import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import type { AssistantAnswer } from "../../../common/ai/assistant.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";
import { type AssistantOptions, heldBack } from "./ask-assistant.ts";

const SLOW_WORD_MS = 400;

/**
 * Only `answer` is required here. `completed` fills in the rest, so a reply names just the members
 * in which it differs.
 */
type StubReply = Pick<AssistantAnswer, "answer"> & Partial<AssistantAnswer>;

export async function askAssistantStub(
  question: string,
  options: AssistantOptions,
): Promise<AssistantAnswer> {
  const asked = question.toLowerCase();
  // The same question sent again with `forceProceed` passes this branch and gets the "Proceeded
  // past" answer from `plainReply`. A held-back answer returns before the world is loaded.
  if (asked.includes("broad scan") && options.forceProceed !== true) {
    const sample = (number: number) => ({
      id: `sample-${number}`,
      name: `Sample ${number}`,
      type: "character",
    });
    return heldBack({ entryCount: 47, entries: [sample(1), sample(2)] });
  }
  // A load that rejects counts as an empty world, so the stub still answers: with the missing
  // culture or with no match.
  const world = await options.loadAllEntriesImpl().catch(() => []);
  if (asked.includes("make me a character")) return completed(proposal(world));

  const reply = plainReply(question, world, options);
  // Added before the streaming below, so that the streamed text and the returned answer agree.
  const answer = reply.answer + (options.focusedEntryId ? ` (focused on ${options.focusedEntryId})` : "");
  if (options.onAnswerText) {
    // Each call gets the whole text so far, not just the new word: "No entry in" gives "No " and
    // then "No entry ". The last word has no space after it, so it arrives only with the returned
    // answer.
    for (const { index } of answer.matchAll(/ /g)) {
      options.onAnswerText(answer.slice(0, index + 1));
      if (asked.includes("slow stream")) await pause(SLOW_WORD_MS);
    }
  }
  return completed({ ...reply, answer });
}

function completed(reply: StubReply): AssistantAnswer {
  const tokenUsage = { ...NO_USAGE, input_tokens: 200, output_tokens: 50 };
  // The reply is spread last so that its own members replace these defaults.
  return { ok: true, missingEntities: [], retrievedEntryIds: [], tokenUsage, model: "", ...reply };
}

const cited = ({ id, name }: Pick<RetrievalEntry, "id" | "name">): string => `[[${id}|${name}]]`;

function proposal(world: readonly RetrievalEntry[]): StubReply {
  const first = (wanted: string) => world.find(({ type }) => type === wanted);
  const [culture, species, faction] = [first("culture"), first("species"), first("faction")];
  // Only the culture is a must. A species or a faction that is not found is simply left out of the
  // links below.
  if (!culture) {
    return {
      answer: "A character needs a culture. Add a culture first, then ask again.",
      missingEntities: [{ name: "A culture", suggestedType: "culture" }],
    };
  }
  const links = {
    cultures: [culture.id],
    ...(species && { species: [species.id] }),
    ...(faction && { factions: [faction.id] }),
  };
  return {
    answer: `Here is a character of ${cited(culture)}.`,
    retrievedEntryIds: [culture.id],
    proposedEntry: { type: "character", links, description: `Raised among ${cited(culture)}.` },
  };
}

function plainReply(
  question: string,
  world: readonly RetrievalEntry[],
  options: AssistantOptions,
): StubReply {
  const asked = question.toLowerCase();
  if (asked.includes("broad scan")) {
    const excluded = options.excludeEntryIds?.length ?? 0;
    return {
      answer: `Proceeded past the breadth warning${excluded > 0 ? ` with ${excluded} excluded` : ""}.`,
    };
  }
  // This one name matches even when the world has no such entry. Otherwise the first entry in list
  // order wins, and names under three characters are passed over because they turn up inside
  // ordinary words.
  const match = asked.includes("niflheimr")
    ? { id: "niflheimr", name: "Niflheimr" }
    : world.find(({ name }) => name.length >= 3 && asked.includes(name.toLowerCase()));
  if (match) return { answer: `Your world tells of ${cited(match)}.`, retrievedEntryIds: [match.id] };
  return {
    answer: "No entry in your world matches that question.",
    missingEntities: [{ name: question.slice(0, 40), suggestedType: "character" }],
  };
}
