/** The rules in force, as far as the eyes at the table may see them. What the referee reads, it may repeat. */
import { withoutComments } from "../../../common/markdown-comments.ts";
import { pageLinksAsWikiLinks } from "../../../common/page-links.ts";
import { isText } from "../../../common/unknown-values.ts";
import { textForStrangers } from "../../documents/text-for-strangers.ts";
import { findEntryById } from "../../store/entry-index.ts";
import {
  isEntryHidden,
  shownEntry,
  type Reader,
  withHiddenUnnamed,
} from "../../store/rules/visible-entries.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

export interface ResolvedRule {
  id: string;
  name: string;
  text: string;
}

export interface RuleReader extends Reader {
  /** Guests are the public, whatever the host has chosen to see, and belong to no audience of a campaign. */
  hasGuests: boolean;
}

/** Bookkeeping, which says nothing about play. */
const NOT_A_RULE = /^(?:id|name|entry_type|object_uid|pack_origin|created|updated|images|world)$|spoiler|^_/;

/** A rule that is gone or hidden is left out. */
export function resolveRules(ids: readonly string[], { hasGuests, ...own }: RuleReader): ResolvedRule[] {
  const reader: Reader = hasGuests ? { ...own, threshold: "public" } : own;
  const readable = (text: string) =>
    hasGuests ? textForStrangers(text, "public").text : withoutComments(text);
  return [...new Set(ids)].flatMap((id) => {
    const row = findEntryById(reader.entries, id, "rule");
    if (!row || isEntryHidden(row, reader.threshold)) return [];
    const { entry, body } = shownEntry(row, reader);
    const fields = Object.entries(entry).flatMap(([key, value]) => {
      const isLeftOut = NOT_A_RULE.test(key) || (hasGuests && key === "designer_notes");
      const words = isLeftOut ? "" : plainValues(value).map(readable).filter(Boolean).join(", ").trim();
      return words === "" ? [] : [`${humanizeLabel(key)}: ${words}`];
    });
    return [
      { id, name: entry.name || id, text: withNames([...fields, readable(body)].join("\n").trim(), reader) },
    ];
  });
}

function plainValues(value: unknown): string[] {
  const isPlain = (item: unknown) => isText(item) || typeof item === "number" || typeof item === "boolean";
  return [value].flat().filter(isPlain).map(String);
}

function withNames(written: string, reader: Reader): string {
  const text = pageLinksAsWikiLinks(withHiddenUnnamed(written, reader));
  return extractWikiLinks(text).reduceRight((named, { id, display, start, end }) => {
    const name = display ?? (findEntryById(reader.entries, id)?.entry.name || humanizeLabel(id));
    return named.slice(0, start) + name + named.slice(end);
  }, text);
}
