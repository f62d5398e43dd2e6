import { useEntryExcerpt } from "../../entries/entry-excerpt.ts";
import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import { useEntryWords } from "../../graphs/editor/entry-words.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useEntry } from "../../store/world-store.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { entryAddress } from "../pins/pin-popup.tsx";
import { linksOf, storedLinks, type Linked } from "../pins/shown-pins.ts";

export interface LinkedEntriesProps {
  linked: Linked;
  /** With the name of the entry, when one was added. */
  onChange: (links: ReturnType<typeof storedLinks>, addedName?: string) => void;
}

/** The entries that a pin or a region stands for, each with its picture and first words. */
export function LinkedEntries({ linked, onChange }: LinkedEntriesProps) {
  const ids = linksOf(linked);
  return (
    <div className="hvk-stack">
      <LinkPicker
        key={ids.length}
        label="Linked entries"
        placeholder="Find an entry"
        value={null}
        excludedIds={ids}
        onChange={(entry) => entry && onChange(storedLinks([...ids, entry.id]), entry.name)}
      />
      {ids.map((id) => (
        <LinkedEntry
          key={id}
          id={id}
          onRemove={() => onChange(storedLinks(ids.filter((other) => other !== id)))}
        />
      ))}
    </div>
  );
}

function LinkedEntry({ id, onRemove }: { id: string; onRemove: () => void }) {
  const row = useEntry(id);
  const threshold = useSpoilerThreshold();
  const name = useEntryWords().nameOf(id);
  return (
    <div className="map-linked">
      {row && !isEntryHidden(row, threshold) ? (
        <EntryPreview row={row} name={name} />
      ) : (
        <p className="hvk-note">{row ? name : `“${name}” is not in this world`}</p>
      )}
      <IconButton icon="x" look="quiet" small label={`Unlink ${name}`} onClick={onRemove} />
    </div>
  );
}

function EntryPreview({ row, name }: { row: LoadedEntry; name: string }) {
  const picture = useEntryPicture(row);
  const summary = useEntryExcerpt(row, { prefer: "summary", limit: 160 });
  return (
    <>
      {picture && <img src={picture} alt="" />}
      <div>
        <a href={`#${entryAddress(row.entry.id)}`}>{name}</a>
        <p className="hvk-note">{summary}</p>
      </div>
    </>
  );
}
