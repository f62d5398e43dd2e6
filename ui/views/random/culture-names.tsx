/*
 * Edits the kinds of names a culture has, either as plain fields that pass each change up or as a
 * section that saves on its own. The section holds unsaved kinds in its state, together with the
 * row they started from, and shows the stored ones while it has none. Its save fetches the newest
 * row, puts the tidied kinds into it and hands it to the world store. A stored value in an
 * unexpected form is not edited, only shown with a way to clear it.
 */
import { useState } from "react";

import type { EnumList } from "../../../common/one-file.ts";
import { withReason } from "../../../common/display-words.ts";
import { hasTexts, messageOf } from "../../../common/unknown-values.ts";
import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { useKeptForm } from "../../store/kept-form.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { isSame, newestOf, newestRow, saveOnNewest } from "../../store/newest-rows.ts";
import { tableRowsOf, textOf } from "../../store/rules/stored-shapes.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { CULTURE_NAMES_KEY, type CultureNameType } from "./random-name.ts";

export interface CultureNamesFieldsProps {
  /** As the culture holds them. */
  stored: unknown;
  lists: readonly EnumList[];
  /**
   * Undefined means the value was cleared, an empty list that the last kind was removed.
   * `withNameTypes` treats both as no names.
   */
  onChange: (types: readonly CultureNameType[] | undefined) => void;
}

/** The kinds of names that a culture has, each with the pick list that holds its names. */
export function CultureNamesFields({ stored, lists, onChange }: CultureNamesFieldsProps) {
  // Nothing is held here: each change makes a new list from `stored`, so a caller has to pass that
  // list back in for the next edit to build on it.
  const types = shownTypes(stored);
  if (types === null) return <KeptValue label="Names" value={stored} onClear={() => onChange(undefined)} />;
  return (
    <div className="random-name-types">
      {types.map((type, place) => (
        <div key={place} className="random-name-type">
          <TextInput
            aria-label={`Kind of name ${place + 1}`}
            placeholder="Family name"
            value={type.label}
            onChange={(label) => onChange(types.with(place, { ...type, label }))}
          />
          <Select
            aria-label={`Names for ${type.label || "this kind"}`}
            value={type.list}
            options={[
              { value: "", label: "Choose a pick list" },
              ...lists.map(({ id, name }) => ({ value: id, label: name })),
            ]}
            onChange={(list) => onChange(types.with(place, { ...type, list }))}
          />
          <IconButton
            small
            icon="x"
            label={`Remove ${type.label || "this kind"}`}
            onClick={() => onChange(types.toSpliced(place, 1))}
          />
        </div>
      ))}
      <div>
        <Button
          size="small"
          look="quiet"
          icon="plus"
          onClick={() => onChange([...types, { label: "", list: "" }])}
          data-testid="culture-names-add"
        >
          Add a kind of name
        </Button>
      </div>
    </div>
  );
}

/** With all else that their rows hold; null when one of them is written in another form. */
function shownTypes(stored: unknown): CultureNameType[] | null {
  // The spread carries along keys that this form does not know. The two it edits come after it, so
  // their read values win.
  const types = tableRowsOf(stored)?.map((row) => ({
    ...row,
    label: textOf(row["label"]),
    list: textOf(row["list"]),
  }));
  // A single row without texts in both keys turns the whole value down, so that no edit can write
  // back a list that has lost part of it.
  return types?.every((type) => hasTexts(type, "label", "list")) ? (types as CultureNameType[]) : null;
}

/** The same for a screen that does not edit the whole culture. */
export function CultureNames({ row, lists }: { row: LoadedEntry; lists: readonly EnumList[] }) {
  const stored = row.entry[CULTURE_NAMES_KEY];
  /** What the person has changed, and the culture that the next save may replace; null while it is all saved. */
  const [own, setOwn] = useState<{
    /**
     * May be undefined once the value was cleared, so whether something is unsaved is told by the
     * outer null and not by this.
     */
    types: readonly CultureNameType[] | undefined;
    /**
     * The row as it was at the first unsaved change. Later edits keep it, which is how a change
     * made elsewhere in between is noticed; keeping one's own list moves it on to the current row.
     */
    basis: LoadedEntry;
  } | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const isDirty = own !== null;
  // The stored names are no longer those that the edit started from. This is not asked during a
  // save, when our own write would look just like a rival's.
  const hasRival = own !== null && !isBusy && !isSame(stored, own.basis.entry[CULTURE_NAMES_KEY]);
  const discard = () => setOwn(null);
  const save = async (): Promise<boolean> => {
    // With nothing unsaved there is nothing that can fail, so the caller is told that it went
    // well.
    if (!own) return true;
    setBusy(true);
    setRefusal(null);
    try {
      await saveOnNewest(async () => {
        // Starts from the row that the edit began with and names the one field at stake. The kinds
        // then go into the row that comes back, so its other fields are taken from there and not
        // from the older basis.
        const [now] = newestOf([own.basis], { fieldId: CULTURE_NAMES_KEY, fieldLabel: "The names" });
        await useWorldStore.getState().updateEntry(withNameTypes(now!, own.types));
      });
      // What was typed while it was saved stays.
      setOwn((now) => (now === own ? null : now && { ...now, basis: newestRow(row) ?? row }));
      return true;
    } catch (error) {
      // The edits remain in `own`, so they stay on screen and can be saved again.
      setRefusal(messageOf(error));
      return false;
    } finally {
      // Runs after success and failure alike, so the button does not stay busy.
      setBusy(false);
    }
  };
  // The culture's id is part of the address, so unsaved names are kept for each culture
  // separately. It is encoded because an id with `&` in it would break up the query.
  useKeptForm({
    address: `/random-names?type=culture&for=${encodeURIComponent(row.entry.id)}`,
    unsaved: own,
    bringBack: setOwn,
    canSave: true,
    isSaving: isBusy,
    save,
    discard,
  });
  // When there is both a rival and a refusal, only the rival is shown, since it offers the choice
  // between the two lists.
  return (
    <section className="random-culture">
      <h2 className="hvk-heading">Names of {row.entry.name || row.entry.id}</h2>
      <CultureNamesFields
        stored={own ? own.types : stored}
        lists={lists}
        onChange={(types) => setOwn({ types, basis: own?.basis ?? row })}
      />
      {hasRival ? (
        <ChangedElsewhere
          what="This list of names"
          onShowSaved={discard}
          onKeepMine={() => setOwn({ ...own, basis: row })}
        />
      ) : (
        refusal && (
          <SeverityNotice severity="danger" live>
            {withReason("Nothing was saved:", refusal)}
          </SeverityNotice>
        )
      )}
      {isDirty && (
        <div className="hvk-actions">
          <Button
            busy={isBusy}
            busyLabel="Saving…"
            onClick={() => void save()}
            data-testid="culture-names-save"
          >
            Save
          </Button>
          <Button look="quiet" onClick={discard}>
            Discard
          </Button>
        </div>
      )}
    </section>
  );
}

/** Kinds without a word are nothing yet, unless another program wrote more into them; without any the key goes. */
function withNameTypes(row: LoadedEntry, types: readonly CultureNameType[] = []): LoadedEntry {
  const { [CULTURE_NAMES_KEY]: _before, ...rest } = row.entry;
  // A label " Clan " without a chosen list is stored as just the label "Clan". A blank label with
  // only a list beside it is dropped, but a third key in the row keeps it.
  const named = types
    // Its two own keys are always there.
    .filter((type) => type.label.trim() !== "" || Object.keys(type).length > 2)
    .map(({ list, ...type }) => ({ ...type, label: type.label.trim(), ...(list && { list }) }));
  // Spreading the whole entry instead of `rest` leaves the key at its old place among the fields.
  const entry = named.length === 0 ? rest : { ...row.entry, [CULTURE_NAMES_KEY]: named };
  return { ...row, entry: entry as EntryRecord };
}
