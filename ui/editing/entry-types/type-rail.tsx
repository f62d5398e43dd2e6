/*
 * Lays out what can be said and done about an entry type as a whole: its icon, plural name,
 * purpose and relationships first, then the actions on all of it. It keeps no state of its own.
 * The controls of the first section change only the draft, through `set` and `editing.change`,
 * while the buttons of the second start actions of the editor at once. The editor gives null for a
 * reset or a removal that does not apply, and its button is then not drawn.
 */
import { Button } from "../../widgets/button.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import type { SchemaDraft } from "./schema-draft.ts";
import { TypeIconChooser } from "./type-icon-chooser.tsx";
import type { EntryTypeEditing } from "./use-entry-type-editor.ts";

/** What the type is, and what can be done with the whole of it. */
export function TypeRail({ editing }: { editing: EntryTypeEditing }) {
  // `draft` is what is being typed and `saved` what was last read from the disk. The note at the
  // end goes by `saved.schema`, so editing a built-in type does not make it go away, but a save
  // that was read back does.
  const { draft, builtIn, saved, isBusy, promoteStatus } = editing;
  // Merges into the draft as it is when the update runs, not into the one drawn here, so two edits
  // before the next draw both stay. Whole top-level values are replaced: `set({ icon })` leaves
  // the name and the fields as they were.
  const set = (part: Partial<SchemaDraft>) => editing.change((before) => ({ ...before, ...part }));
  return (
    <>
      <section className="entry-types__rail">
        <div className="entry-types__kind">
          <TypeIconChooser typeId={draft.id} icon={draft.icon} onChange={(icon) => set({ icon })} />
          <span>
            <span className="hvk-eyebrow">{builtIn ? "Built-in" : "Custom"}</span>
            <span className="hvk-note hvk-line hvk-code">{draft.folder}/</span>
          </span>
        </div>
        <TextField
          optional
          label="Name for several"
          placeholder={draft.name ? `${draft.name}s` : undefined}
          value={draft.plural_name}
          onChange={(plural_name) => set({ plural_name })}
        />
        <TextAreaField
          optional
          label="What it is for"
          rows={3}
          value={draft.description}
          onChange={(description) => set({ description })}
        />
        <TickBox
          checked={draft.supports_relationships}
          onChange={(supports_relationships) => set({ supports_relationships })}
        >
          Its entries have relationships
        </TickBox>
      </section>
      <section className="entry-types__rail">
        <h2 className="hvk-eyebrow">The whole type</h2>
        <div className="entry-types__whole">
          <Button
            size="small"
            look="quiet"
            busy={promoteStatus === "promoting"}
            busyLabel="Keeping…"
            disabled={isBusy}
            onClick={() => void editing.promote()}
          >
            {promoteStatus === "saved" ? "Kept for new worlds ✓" : "Use it in new worlds"}
          </Button>
          {editing.resetToPersonalDefault && (
            <Button
              size="small"
              look="quiet"
              disabled={isBusy}
              onClick={() => void editing.resetToPersonalDefault?.()}
            >
              Reset to my own default…
            </Button>
          )}
          {editing.resetToBuiltIn && (
            <Button
              size="small"
              look="quiet"
              disabled={isBusy}
              onClick={() => void editing.resetToBuiltIn?.()}
            >
              Reset to the built-in type…
            </Button>
          )}
          {editing.moveToBin && (
            <Button
              size="small"
              look="danger"
              disabled={isBusy}
              onClick={() => void editing.moveToBin?.()}
              data-testid="schema-delete-type"
            >
              Move to Bin…
            </Button>
          )}
        </div>
        {!saved.schema && <p className="hvk-note">This world does not have this type yet.</p>}
      </section>
    </>
  );
}
