/*
 * Reads a model's reply into suggestions and counts what had to be dropped. Nothing in the reply
 * is taken on trust: each value is checked for its type and length, and entries are matched
 * against those that were sent.
 */
import { hasText, isMapping, isOneOf } from "../../../common/unknown-values.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { AI_SUGGESTION_KINDS, type NamedEntry, type SuggestedQuestion } from "../session/session.ts";

const MOST_KEPT = 12;
const fits = (value: unknown, longest: number): value is string => hasText(value) && value.length <= longest;

/** A model's reply. A suggestion about an entry that was not sent is dropped. */
export function parseAiSuggestions(reply: string, sent: readonly NamedEntry[]) {
  // Words around the JSON are cut off by taking the first “{” to the last “}”. Without braces the
  // slice is empty, parsing throws, and the reply counts as unreadable.
  let found: unknown;
  try {
    found = (
      JSON.parse(reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1)) as { suggestions?: unknown }
    ).suggestions;
  } catch {
    // Counted as unreadable below.
  }
  if (!Array.isArray(found)) return { suggestions: [], dropped: 0, isUnreadable: true };

  const byKey = new Map(sent.map((entry) => [`${entry.type}/${entry.id}`.toLowerCase(), entry]));
  const sound = found
    .filter(isMapping)
    .flatMap(({ kind, question, why, entries: keys, follow_ups }): SuggestedQuestion[] => {
      // A key that was not sent becomes undefined and stays in the list, so that the check below
      // refuses the whole suggestion. Keys that differ in case or outer blanks come down to one
      // entry.
      const entries = [...new Set(textsIn(keys).map((key) => byKey.get(key.trim().toLowerCase())))];
      if (!fits(question, 400) || !fits(why, 800) || !isOneOf(AI_SUGGESTION_KINDS, kind)) return [];
      if (entries.length === 0 || !entries.every((entry) => entry !== undefined)) return [];
      const followUps = textsIn(follow_ups)
        .filter((text) => fits(text, 400))
        .slice(0, 3);
      return [{ kind, question: question.trim(), why: why.trim(), entries, followUps }];
    });
  const suggestions = sound.slice(0, MOST_KEPT);
  // Counts both the refused and those beyond the twelfth: 15 found and 12 kept make 3 dropped.
  return { suggestions, dropped: found.length - suggestions.length, isUnreadable: false };
}
