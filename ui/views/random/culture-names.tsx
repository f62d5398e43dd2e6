import { useState } from "react";

import type { EnumList } from "../../../common/one-file.ts";
import { withReason } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { useWindowCloseGuard } from "../../services/close-guard.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { CULTURE_NAMES_KEY, readCultureNameTypes, type CultureNameType } from "./random-name.ts";

export interface CultureNamesFieldsProps {
  types: readonly CultureNameType[];
  lists: readonly EnumList[];
  onChange: (types: readonly CultureNameType[]) => void;
}

/** The kinds of names that a culture has, each with the pick list that holds its names. */
export function CultureNamesFields({ types, lists, onChange }: CultureNamesFieldsProps) {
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

/** The same for a screen that does not edit the whole culture. */
export function CultureNames({ row, lists }: { row: LoadedEntry; lists: readonly EnumList[] }) {
  /** What the person has changed; null while it is all saved. */
  const [own, setOwn] = useState<readonly CultureNameType[] | null>(null);
  const types = own ?? readCultureNameTypes(row.entry);
  const [isBusy, setBusy] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const isDirty = own !== null;
  const discard = () => setOwn(null);
  const save = async (): Promise<boolean> => {
    setBusy(true);
    setRefusal(null);
    try {
      await useWorldStore.getState().updateEntry(withNameTypes(row, types));
      // What was typed while it was saved stays.
      setOwn((now) => (now === types ? null : now));
      return true;
    } catch (error) {
      setRefusal(messageOf(error));
      return false;
    } finally {
      setBusy(false);
    }
  };
  useWindowCloseGuard(isDirty, { canSave: true, isSaving: isBusy, save, discard });
  return (
    <section className="random-culture">
      <h2 className="hvk-heading">Names of {row.entry.name || row.entry.id}</h2>
      <CultureNamesFields types={types} lists={lists} onChange={setOwn} />
      {refusal && (
        <SeverityNotice severity="danger" live>
          {withReason("Nothing was saved:", refusal)}
        </SeverityNotice>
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

/** Kinds without a word are nothing yet; without any the key goes. */
function withNameTypes(row: LoadedEntry, types: readonly CultureNameType[]): LoadedEntry {
  const { [CULTURE_NAMES_KEY]: _before, ...rest } = row.entry;
  const named = types
    .filter(({ label }) => label.trim() !== "")
    .map(({ label, list }) => ({ label: label.trim(), ...(list && { list }) }));
  const entry = named.length === 0 ? rest : { ...row.entry, [CULTURE_NAMES_KEY]: named };
  return { ...row, entry: entry as EntryRecord };
}
