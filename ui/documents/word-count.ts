import { counted } from "../../common/display-words.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { useWorldStore } from "../store/world-store.ts";
import { isScreenplay } from "./books.ts";
import { linkWords, NO_NAMES, withLinksAs } from "./link-names.ts";
import { splitScript } from "./screenplay/read-script.ts";

const [SPACE, NO_BREAK_SPACE, DASH, SMALL_A, SMALL_Z] = [0x20, 0xa0, 0x2014, 0x61, 0x7a];

/** A word is what stands between spaces and holds a letter or a digit, so that "#" and "—" are none. */
export function countWords(text: string): number {
  const { entries } = useWorldStore.getState();
  // A picture in the text is none either.
  const plain = withLinksAs(text, (link) =>
    findEntryById(entries, link.id)?.type === "asset" ? "" : linkWords(link, NO_NAMES),
  );
  let count = 0;
  let isInWord = false;
  // By hand, because a novel is counted at every pause, and a pattern is much slower.
  for (let at = 0; at < plain.length; at += 1) {
    const code = plain.charCodeAt(at);
    if (code <= SPACE || code === NO_BREAK_SPACE || code === DASH) isInWord = false;
    else if (!isInWord && ((code >= SMALL_A && code <= SMALL_Z) || /[\p{L}\p{N}]/u.test(plain[at]!))) {
      isInWord = true;
      count += 1;
    }
  }
  return count;
}

/** Without the title page of a screenplay. */
export function storyOf(row: AnyEntry): string {
  if (!isScreenplay(row)) return row.body;
  return splitScript(row.body)
    .blocks.map(({ text }) => text)
    .join("\n\n");
}

const counts = new WeakMap<AnyEntry, number>();

export function wordsOfDocument(row: AnyEntry): number {
  let count = counts.get(row);
  if (count === undefined) counts.set(row, (count = countWords(storyOf(row))));
  return count;
}

export const wordCountText = (count: number): string => counted(count, "word");
