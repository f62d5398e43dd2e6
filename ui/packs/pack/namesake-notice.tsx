import type { PackImportConflict } from "../../../common/packs/import.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { countedEntries } from "../pack-words.ts";

/** Ids are unique within a type only, but most links name no type. */
export function NamesakeNotice({ conflicts }: { conflicts: readonly PackImportConflict[] }) {
  const entries = useWorldStore((world) => world.entries);
  const namesakes = conflicts.filter(({ classification, entry_id: id, entry_type: type }) => {
    // One of its own type has been deleted outside Tavro, and the page does not know yet.
    const namesake = classification === "clean-install" ? findEntryById(entries, id) : undefined;
    return namesake !== undefined && namesake.type !== type;
  });
  if (namesakes.length === 0) return null;
  return (
    <SeverityNotice severity="info" data-testid="pack-namesakes">
      {`The pack brings ${countedEntries(namesakes.length)} under a file name that an entry of another type has here. Both stay, but a link to that name leads to only one of them.`}
    </SeverityNotice>
  );
}
