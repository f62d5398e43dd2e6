/**
 * What is pasted or dropped into a text comes into the world within seconds. From the first moment on a link stands in for
 * each file, so that it stays in its place while one writes on. Such a link is in no text that is stored.
 */
import type { EditorView } from "@tiptap/pm/view";
import { useNotificationStore } from "../../services/notifications.ts";
import type { SpoilerLevel } from "../../store/rules/spoilers.ts";
import type { ImportedAsset } from "../assets/asset-import.ts";
import { bringInFiles } from "../assets/file-drop.ts";
import { levelAt } from "./kept-passages.ts";
import { isStandIn, NO_FILE, STAND_IN } from "./stand-in-links.ts";

interface ComingFile {
  /** Null once it is on its way. */
  file: string | File | null;
  /** Null when it could not come in; missing until that is known. */
  asset?: ImportedAsset | null;
}

interface AskedFile {
  coming: ComingFile;
  file: string | File;
  level: SpoilerLevel;
}

export interface ArrivedFile {
  asset: ImportedAsset;
  /** Of the passage that it stands in. */
  level: SpoilerLevel;
}

/** By the links that stand in for them. Redo can bring one back long after. */
const files = new Map<string, ComingFile>();
/** Texts with such links. */
const waiting = new Set<EditorView>();

/** What the link to a file says as long as there is no entry to lead to. */
export function standInFor(file: string | File): string {
  const slug = STAND_IN + crypto.randomUUID();
  files.set(slug, { file });
  return slug;
}

const ARRIVED = "arrived files";
export const arrivedIn = (transaction: { getMeta: (key: string) => unknown }): readonly ArrivedFile[] =>
  (transaction.getMeta(ARRIVED) as ArrivedFile[] | undefined) ?? [];

/** For whoever draws such a link: where it was pasted, where Redo brings it back, and in a text that it was copied into. */
export function bringInFilesOf(view: EditorView): void {
  waiting.add(view);
  // The editor is still busy with the change that the link came by.
  queueMicrotask(() => exchangeLinks(view));
}

function exchangeLinks(view: EditorView): void {
  const { doc, tr } = view.state;
  const asked: AskedFile[] = [];
  const arrived: ArrivedFile[] = [];
  let isWaiting = false;
  doc.descendants(({ attrs }, at) => {
    const slug = String(attrs["slug"]);
    if (!isStandIn(slug) || slug === NO_FILE) return;
    const coming = files.get(slug);
    const level = levelAt(doc, at);
    if (coming && coming.asset === undefined) {
      isWaiting = true;
      if (coming.file !== null) asked.push({ coming, file: coming.file, level });
      coming.file = null;
      return;
    }
    // Undo and Redo go past a changed attribute as if it had always been so.
    tr.setNodeAttribute(at, "slug", coming?.asset?.assetId ?? NO_FILE);
    if (coming?.asset) arrived.push({ asset: coming.asset, level });
  });
  if (!isWaiting) waiting.delete(view);
  if (asked.length > 0) void bringIn(asked);
  if (!tr.docChanged) return;
  if (!view.isDestroyed) view.dispatch(tr.setMeta("addToHistory", false).setMeta(ARRIVED, arrived));
  else if (!isWaiting && arrived.length > 0) tellWhereTheyAre();
}

async function bringIn(asked: readonly AskedFile[]): Promise<void> {
  await bringInFiles(
    asked.map(({ file }) => file),
    {
      levels: asked.map(({ level }) => level),
      onEach: (asset, index) => {
        asked[index]!.coming.asset = asset;
        for (const view of waiting) exchangeLinks(view);
      },
    },
  );
}

function tellWhereTheyAre(): void {
  useNotificationStore.getState().push({
    kind: "problem",
    message:
      "What you pasted last came after you had left its text. It is among the world’s assets, but not in that text.",
    to: "/assets",
  });
}
