import type { FieldChange } from "../../../common/collab/change-review.ts";
import { changesBetween, WORDS } from "../../../common/list-changes.ts";
import { shown } from "../../../common/unknown-values.ts";

/** Fewer are a correction, and nobody wants a copy for each of those. Some languages write whole sentences as one word. */
const LETTERS_TO_MISS = 8;
/** Texts that differ in more places are different texts. */
const MOST_DIFFERENCES = 500;

/** Whether the owner would miss words of theirs once they have taken this. */
export function replacesWords({ local, proposed }: FieldChange): boolean {
  const words = wordsOf(local);
  const changes = changesBetween(words, wordsOf(proposed), MOST_DIFFERENCES);
  const missing = changes?.flatMap(({ start, end }) => words.slice(start, end)).join("").length ?? Infinity;
  return missing >= LETTERS_TO_MISS;
}

function wordsOf(value: unknown): string[] {
  return (
    shown(value ?? "")
      .match(WORDS)
      ?.filter((word) => /\p{L}/u.test(word)) ?? []
  );
}
