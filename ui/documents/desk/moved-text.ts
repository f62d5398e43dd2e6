/** Text that only changes its place is not written. */
import { countWords } from "../word-count.ts";

/** In fewer words, two people could write the same. */
const FEWEST_WORDS = 20;

const paragraphsOf = (text: string): string[] =>
  text
    .split(/\n\s*\n/)
    .map((paragraph) => paragraph.trim())
    .filter((paragraph) => paragraph !== "");

const wordsIn = (paragraphs: readonly string[]): number => countWords(paragraphs.join("\n\n"));

/** Follows the saves of all documents while Tavro is open. */
export class MovedText {
  /** Paragraphs that were taken out of some document, perhaps to be put elsewhere. */
  readonly #takenOut = new Set<string>();

  /** How many words this save adds to the day's work; fewer than none when it takes some away. */
  wordsWritten(before: string, after: string, elsewhere: readonly string[]): number {
    const [old, now] = [paragraphsOf(before), paragraphsOf(after)];
    const [wasThere, isThere] = [new Set(old), new Set(now)];
    const gone = old.filter((paragraph) => !isThere.has(paragraph));
    const fresh = now.filter((paragraph) => !wasThere.has(paragraph));
    const moved = wordsIn(fresh) < FEWEST_WORDS ? [] : this.#movedOf(fresh, elsewhere);
    for (const paragraph of gone) this.#takenOut.add(paragraph);

    const movedWords = wordsIn(moved);
    if (movedWords < FEWEST_WORDS) return wordsIn(fresh) - wordsIn(gone);
    // What came from elsewhere may stand in place of what is gone, as after an undo.
    return wordsIn(fresh) - movedWords - Math.max(0, wordsIn(gone) - movedWords);
  }

  #movedOf(fresh: readonly string[], elsewhere: readonly string[]): string[] {
    const known = new Set([...this.#takenOut, ...elsewhere.flatMap(paragraphsOf)]);
    // A selection can begin and end within a paragraph.
    const ends = new Set([fresh[0], fresh.at(-1)]);
    const isPart = (end: string) => [...known].some((paragraph) => paragraph.includes(end));
    return fresh.filter((paragraph) => known.has(paragraph) || (ends.has(paragraph) && isPart(paragraph)));
  }
}
