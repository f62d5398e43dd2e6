/*
 * Shows and edits the list of entries that a pin or a region links to. The component keeps no copy
 * of the links: it reads the ids with linksOf, and each addition or removal hands a complete new
 * list, made by storedLinks, to onChange. A choice in the picker passes through choose of
 * OfferedEntries and comes back as an id to link. Below the picker, each id gets a row that looks
 * up its own entry.
 */
import { typedName } from "../../../common/plain-punctuation.ts";
import { useState } from "react";

import { OfferedEntries } from "../../editing/form/fields/link-fields.tsx";
import { useEntryExcerpt } from "../../entries/entry-excerpt.ts";
import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import { useEntryWords } from "../../graphs/editor/entry-words.ts";
import { entryAddress } from "../../store/entry-address.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore, useEntry } from "../../store/world-store.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { linksOf, storedLinks, type Linked } from "../pins/shown-pins.ts";

/** Every entry is offered; one that is made here begins as a place. */
const MOSTLY_PLACES = { source_mode: "types" as const, target_types: ["place"] };

export interface LinkedEntriesProps {
  linked: Linked;
  /** What the map calls it. */
  label: string;
  /** With the name of the entry, when one was added. */
  onChange: (links: ReturnType<typeof storedLinks>, addedName?: string) => void;
}

/** The entries that a pin or a region stands for, each with its picture and first words. */
export function LinkedEntries({ linked, label, onChange }: LinkedEntriesProps) {
  const ids = linksOf(linked);
  const types = useSchemasStore((state) => state.schemas).map(({ id }) => id);
  // Entries that are linked already are left out of the search, so the hint cannot suggest one of
  // them.
  const [namesake] = useLinkTargets().find(label, { excludedIds: ids });
  // The hint appears only while nothing is linked and the label is not blank. Both names pass
  // through typedName before they are compared, so the two sides are brought to the same form.
  const isNamesake =
    ids.length === 0 && namesake && label.trim() !== "" && typedName(namesake.name) === typedName(label);
  // Serves as the key of the picker. Going from 0 to 1 makes React mount a new, empty picker, and
  // a count above 0 gives it the focus; when the panel first opens the count is 0 and the focus
  // stays where it was.
  const [linksMade, setLinksMade] = useState(0);
  // The store is read at the moment of the call, not as it was at the last render. When the id is
  // not found there, the link is still added and the name is left undefined.
  const link = (id: string) => {
    setLinksMade(linksMade + 1);
    const added = findEntryById(useWorldStore.getState().entries, id);
    onChange(storedLinks([...ids, id]), added?.entry.name);
  };
  return (
    <div className="hvk-stack">
      <OfferedEntries field={MOSTLY_PLACES} allEntryTypes={types} onLink={link}>
        {(choose) => (
          <LinkPicker
            // Empty again for the next one, and the keyboard stays in it.
            key={linksMade}
            autoFocus={linksMade > 0}
            label="Linked entries"
            placeholder="Find an entry"
            likelyName={label}
            hint={
              isNamesake && `“${namesake.name}” is an entry of this world. Choose it, and this leads there.`
            }
            value={null}
            excludedIds={ids}
            onChange={(entry) => entry && choose(entry.id)}
          />
        )}
      </OfferedEntries>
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

/**
 * There are three cases. An entry within the spoiler threshold gets its preview; a hidden one
 * shows its name alone, without picture or excerpt; an id without an entry says that it is not in
 * this world. The unlink button stands in all three, so a link that leads nowhere can still be
 * removed.
 */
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

/**
 * A component of its own because its hooks need a loaded row: LinkedEntry may have none, and hooks
 * must not be called conditionally.
 */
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
