/*
 * Lists the speakers of a screenplay with their number of speeches, and ties them to character
 * entries. The source gives the cast, the shown characters give a map from speaker key to id, and
 * the two meet on the cast name. A speaker with an id opens beside the page; one without can be
 * created, after which the new entry opens the same way.
 */
import { useMemo, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { StubCreateDialog } from "../../editing/rich-text/stub-create-dialog.tsx";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { characterIdsByKey, nameFromSpeakerKey, scriptCast } from "../screenplay/cast.ts";

export function CastPanel({
  source,
  onOpen,
}: {
  source: string;
  onOpen: (id: string, type: string) => void;
}) {
  const characters = useShownEntries("character");
  const idsByKey = useMemo(() => characterIdsByKey(characters), [characters]);
  // Memoised apart from the characters, so neither opening the dialog nor a change of entries
  // reads the script again.
  const cast = useMemo(() => scriptCast(source), [source]);
  // The speaker key whose dialog is open, or null for none.
  const [creating, setCreating] = useState<string | null>(null);
  // Stands after the hooks, since React needs them to run in the same order on each render.
  if (cast.length === 0) return null;
  return (
    <section className="hvk-stack hvk-stack--tight" aria-label="Cast">
      <h2 className="hvk-eyebrow">Cast</h2>
      {cast.map(({ name, speeches, lines }) => {
        // Undefined means that no shown character has this key; the name is then plain text with a
        // Create button.
        const id = idsByKey.get(name);
        return (
          <div key={name} className="desk-line">
            {id === undefined ? (
              <span className="hvk-clip">{name}</span>
            ) : (
              <button
                type="button"
                className="hvk-clip hvk-entry-link"
                data-entry-type="character"
                title="Open beside the page"
                onClick={() => onOpen(id, "character")}
              >
                {name}
              </button>
            )}
            <span
              className="hvk-count"
              title={`${counted(speeches, "speech", "speeches")}, ${counted(lines, "line")} of dialogue`}
            >
              {speeches}
            </span>
            {id === undefined && (
              <Button
                look="quiet"
                size="small"
                icon="plus"
                className="hvk-end"
                title="Create a Character with this name"
                onClick={() => setCreating(name)}
              >
                Create
              </Button>
            )}
          </div>
        );
      })}
      {creating !== null && (
        <StubCreateDialog
          initialName={nameFromSpeakerKey(creating)}
          defaultType="character"
          onDismiss={() => setCreating(null)}
          onCreated={(id) => {
            setCreating(null);
            onOpen(id, "character");
          }}
        />
      )}
    </section>
  );
}
