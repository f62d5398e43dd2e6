import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { entryRewriter } from "./rename-plan.ts";

/**
 * People link first and write later, also by names that no file can have, such as “Old Mill”. Once the entry is written,
 * the links that waited for it lead to its file.
 */
export async function leadWaitingLinksTo({ type, entry }: LoadedEntry, linkedAs: string): Promise<void> {
  if (linkedAs === entry.id) return;
  const { entries, persistCrossFamily } = useWorldStore.getState();
  const rename = { fromId: linkedAs, toId: entry.id, renamedType: type, clashTypes: [] };
  const rewrite = entryRewriter(useSchemasStore.getState().schemas, rename);
  const entryEdits = entries
    .filter(({ parseErrors }) => parseErrors.length === 0)
    .flatMap((before) => {
      const { row } = rewrite(before);
      return row === before ? [] : row;
    });
  if (entryEdits.length === 0) return;
  const intent = `Lead links to ${entry.id}`;
  await persistCrossFamily({ intent, subsystem: "ui:new-entry", authored: [], entryEdits });
}
