/** The few words that stand for an entry on a card. They say nothing that its page would not show this reader. */
import { textForAudience } from "../../common/campaign/audience-tags.ts";
import { EVERYONE } from "../../common/campaign/audiences.ts";
import { textOrEmpty } from "../../common/unknown-values.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { isWrittenBody } from "../store/pack-entries.ts";
import {
  HIDDEN_BY_FILTER,
  shownEntry,
  type Reader,
  withHiddenUnnamed,
} from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";
import { humanizeLabel } from "../widgets/labels.ts";
import { beginningOf, plainExcerpt } from "./entry-body-excerpt.ts";
import { PICTURE } from "./entry-picture.ts";

export interface ExcerptOptions {
  limit?: number;
  /** Where an entry has both. The default is its text. */
  prefer?: "text" | "summary";
}

/** The beginning of any markdown in one plain line, without hidden passages and with links read as names. */
export function maskedExcerpt(markdown: unknown, reader: Reader, limit?: number): string {
  return plainExcerpt(markdown, limit, {
    threshold: reader.threshold,
    unnamed: (text) => withHiddenUnnamed(text, reader, HIDDEN_BY_FILTER),
    linkText({ id, display }) {
      const target = findEntryById(reader.entries, id);
      if (display !== undefined) return display;
      // The page shows the picture here, and not its name.
      if (target?.type === "asset" && PICTURE.test(textOrEmpty(target.entry["file_path"]))) return "";
      return target?.entry.name || humanizeLabel(id);
    },
  });
}

/** A line of a screenplay may begin with a sign that says what the line is. */
const SCRIPT_SIGN = /^[ \t]*(?:[!@]|\.(?!\.))/gm;
/** Lines such as `Author: Ann`, up to the first empty one. */
const TITLE_PAGE = /^\s*\p{L}\p{Ll}[\p{L} ]*:[^]*?(?:\n\s*\n|$)/u;

const NOBODY = { players: [] };

/** Empty for a hidden entry. Many entries say what they are in a field and leave their page empty. */
export function entryExcerpt(row: AnyEntry, reader: Reader, options: ExcerptOptions = {}): string {
  const { entry, body } = shownEntry(row, reader);
  const words =
    entry["format"] === "screenplay"
      ? beginningOf(body).replace(TITLE_PAGE, "").replace(SCRIPT_SIGN, "")
      : body;
  const { summary, tagline, description, caption } = entry as Record<string, unknown>;
  const told = [summary, tagline, description];
  const isToldFirst = options.prefer === "summary" || !isWrittenBody(body);
  for (const text of [...(isToldFirst ? [...told, words] : [words, ...told]), caption]) {
    // A card has no room to say whom a passage is for.
    const open = textForAudience(beginningOf(textOrEmpty(text)), EVERYONE, NOBODY, reader.threshold).text;
    const excerpt = maskedExcerpt(open, reader, options.limit);
    if (excerpt !== "") return excerpt;
  }
  return "";
}

/** Read from the store as text, so that a card is drawn again only when its words change. */
export function useEntryExcerpt(row: AnyEntry, options?: ExcerptOptions): string {
  const threshold = useSpoilerThreshold();
  return useWorldStore(({ entries }) => entryExcerpt(row, { entries, threshold }, options));
}
