import type { FieldChange } from "../../../common/collab/change-review.ts";
import { changesBetween, WORDS } from "../../../common/list-changes.ts";
import { shown } from "../../../common/unknown-values.ts";

/** One or two fewer are a correction, and nobody wants a copy for each of those. */
const WORDS_TO_MISS = 3;
/** Texts that differ in more places are different texts. */
const MOST_DIFFERENCES = 500;

/** Whether the owner would miss words of theirs once they have taken this. */
export function replacesWords({ local, proposed }: FieldChange): boolean {
  const changes = changesBetween(wordsOf(local), wordsOf(proposed), MOST_DIFFERENCES);
  const missing = changes?.reduce((count, { start, end }) => count + end - start, 0) ?? Infinity;
  return missing >= WORDS_TO_MISS;
}

function wordsOf(value: unknown): string[] {
  return (
    shown(value ?? "")
      .match(WORDS)
      ?.filter((word) => /\p{L}/u.test(word)) ?? []
  );
}
