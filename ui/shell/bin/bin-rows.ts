/** What the Bin's list shows of its rows, and what it says when one does not come back. */
import { mayYetBeSaved, withReason } from "../../../common/display-words.ts";
import type { TrashItem, TrashItemKind, TrashPurgeAnswer } from "../../../common/bin.ts";
import { AT_NEXT_OPENING } from "../../../common/persistence.ts";
import type { Schema } from "../../../common/schemas.ts";
import { binRowLabel } from "../../store/bin-store.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { HIDDEN_ENTRY } from "../../store/rules/visible-entries.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { RestoreAnswer } from "../../store/world-state.ts";
import type { IconName } from "../../widgets/icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";

export interface BinRow {
  item: TrashItem;
  /** Item ids are unique within a Bin only. */
  key: string;
  note: string;
  /** Of an entry: its type, which gives the colour. */
  entryType: string | undefined;
  icon: IconName;
}

const KIND_ICONS: Readonly<Partial<Record<TrashItemKind, IconName>>> = {
  "entry-type": "shapes",
  "enum-list": "list",
  calendar: "calendar",
  relationship: "link-2",
  "vocabulary-word": "languages",
  pack: "package",
  "event-type": "tags",
  variable: "variable",
  theme: "palette",
  campaign: "tent",
};

export function binRows(items: readonly TrashItem[], schemas: readonly Schema[]): BinRow[] {
  const typeLabel = (type: string): string => schemaOf(schemas, type)?.name ?? humanizeLabel(type);
  return items.map((item) => {
    const entry = item.kind === "entry" ? item.files.find((file) => file.role === "entry") : undefined;
    return {
      item,
      key: `${item.scope}:${item.id}`,
      note: binRowLabel(item, typeLabel),
      entryType: entry?.type,
      icon: KIND_ICONS[item.kind] ?? "file-text",
    };
  });
}

/** By name, kind, and the names of all entries that a row brings back. */
export function searchBin(rows: readonly BinRow[], search: string): readonly BinRow[] {
  const words = foldForSearch(search).split(/\s+/).filter(Boolean);
  if (words.length === 0) return rows;
  return rows.filter(({ item, note }) => {
    const names = item.files.map((file) => (file.role === "entry" ? file.name : file.path));
    const text = foldForSearch([item.label, note, ...names].join(" "));
    return words.every((word) => text.includes(word));
  });
}

/** Entries need their type: it goes first when both are restored. */
export const inRestoringOrder = (items: readonly TrashItem[]): TrashItem[] =>
  items.toSorted((one, other) => Number(other.kind === "entry-type") - Number(one.kind === "entry-type"));

const REASONS: Readonly<Record<Exclude<RestoreAnswer["outcome"], "ok">, string>> = {
  missing: "It has left the Bin or changed since this list was read. The list is up to date now.",
  conflict:
    "Something else of that name has its place now, and nothing is ever restored over it. Move that to the Bin, then try again.",
  "type-missing": "Its entry type is gone from this world. Bring back the entry type first.",
  damaged: "What the Bin keeps of it is damaged.",
  refused: "The world did not take it back. Open the world again, then try once more.",
};

/** The core's own sentence names files. Where that would tell what a hidden entry is called, `inOurWords` stands for it. */
function toldReason({ files }: TrashItem, reason: string, inOurWords: string): string {
  const isMasked = files.some((file) =>
    file.role === "entry" ? file.name === HIDDEN_ENTRY : file.path === "",
  );
  if (!isMasked) return reason;
  return mayYetBeSaved(reason)
    ? `This was interrupted. Tavro will finish it ${AT_NEXT_OPENING}.`
    : inOurWords;
}

/** `shown` are the entries that the spoiler filter lets the person see. The core's sentence counts where it alone knows. */
export function restoreProblem(
  item: TrashItem,
  { outcome, detail }: RestoreAnswer,
  shown: readonly LoadedEntry[],
): string | null {
  if (outcome === "ok") return null;
  const { label, files } = item;
  const inTheWay =
    outcome === "conflict" &&
    shown.find(({ relativePath }) => files.some(({ path }) => path === relativePath));
  const reason = inTheWay
    ? `An entry called “${inTheWay.entry.name}” has its place now, and nothing is ever restored over it. Move that one to the Bin, then try again. To keep both, change the file name of the one that comes back, so that its links go with it, and then restore the other.`
    : outcome === "refused" && detail
      ? toldReason(item, detail, REASONS.refused)
      : REASONS[outcome];
  return withReason(`“${label}” was not restored.`, reason);
}

/** Of characters who had a class that is back. */
export const withoutClassSentence = (names: readonly string[]): string =>
  `Left without the class, for they are not here now or could not be saved: ${names.join(", ")}.`;

export function purgeProblem(item: TrashItem, { removed, detail }: TrashPurgeAnswer): string | null {
  if (removed) return null;
  const reason =
    detail === undefined
      ? "It has left the Bin or changed meanwhile."
      : toldReason(item, detail, "The world did not let it go. Open the world again, then try once more.");
  return withReason(`“${item.label}” was not deleted.`, reason);
}
