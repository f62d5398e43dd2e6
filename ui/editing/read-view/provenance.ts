/** Where an entry's content comes from, as its front matter records it. */
import type { FrontMatter } from "../../../common/entries.ts";
import { isMapping } from "../../../common/unknown-values.ts";

export interface ProvenanceSource {
  id: string;
  citation: string;
  used_for?: string;
}

export interface ProvenanceDispute {
  topic: string;
  sources: string[];
  notes?: string;
}

/** What has the wrong shape in the file is absent here. */
export interface ProvenanceFields {
  pack_origin?: Readonly<Record<string, unknown>>;
  confidence?: "high" | "medium" | "low";
  verification_status?: "completed" | "skipped";
  sources?: ProvenanceSource[];
  variants_disputes?: ProvenanceDispute[];
}

/**
 * Spreading `false` adds nothing, so a field that fails its check has no key at all. Callers can
 * therefore test for presence alone, and a list that is present has at least one item.
 */
export function readProvenance(entry: FrontMatter): ProvenanceFields {
  const { pack_origin: origin, confidence, verification_status: verification } = entry;
  const sources = itemsOf(entry["sources"], readSource);
  const disputes = itemsOf(entry["variants_disputes"], readDispute);
  return {
    ...(isMapping(origin) && { pack_origin: origin }),
    ...((confidence === "high" || confidence === "medium" || confidence === "low") && { confidence }),
    ...((verification === "completed" || verification === "skipped") && {
      verification_status: verification,
    }),
    ...(sources.length > 0 && { sources }),
    ...(disputes.length > 0 && { variants_disputes: disputes }),
  };
}

/**
 * Anything but an array counts as an empty list. An item that is no mapping, or that `read`
 * refuses with null, becomes an empty array, which flatMap removes: of a full source, one without
 * citation and a plain string, one item is left.
 */
function itemsOf<Item>(value: unknown, read: (item: Record<string, unknown>) => Item | null): Item[] {
  const items: unknown[] = Array.isArray(value) ? value : [];
  return items.flatMap((item) => (isMapping(item) && read(item)) || []);
}

function readSource({ id, citation, used_for }: Record<string, unknown>): ProvenanceSource | null {
  if (typeof id !== "string" || typeof citation !== "string") return null;
  return { id, citation, ...(typeof used_for === "string" && { used_for }) };
}

/**
 * A dispute needs a topic and a list, but the list may end up empty: `["A1", 7]` becomes `["A1"]`,
 * and `[7]` becomes `[]` with the dispute still kept.
 */
function readDispute({ topic, sources, notes }: Record<string, unknown>): ProvenanceDispute | null {
  if (typeof topic !== "string" || !Array.isArray(sources)) return null;
  const named = sources.filter((source): source is string => typeof source === "string");
  return { topic, sources: named, ...(typeof notes === "string" && { notes }) };
}
