/*
 * Offers an event's type as a choice from the world's own list, and elsewhere shows a stored type
 * id by its name. Both components have the list loaded and read it from the same store. An id that
 * the list lacks is never dropped: the field keeps it as an extra option, and the name falls back
 * to the id.
 */
import { useEventTypesStore } from "../../../store/event-types-store.ts";
import { useLoaded } from "../../../store/world-data.ts";
import type { FieldWords } from "../../../widgets/field.tsx";
import { humanizeLabel } from "../../../widgets/labels.ts";
import { SelectField } from "../../../widgets/select-field.tsx";

/** The type of an event, which its entry stores as a key of the world's own list. */
export const isEventTypeField = (entryType: string, fieldId: string): boolean =>
  entryType === "event" && fieldId === "type";

export interface EventTypeFieldProps extends FieldWords {
  value: string;
  onChange: (type: string | undefined) => void;
}

export function EventTypeField({ value, onChange, ...words }: EventTypeFieldProps) {
  const status = useLoaded(useEventTypesStore);
  const types = useEventTypesStore((state) => state.types);
  const options = types.map(({ id, name }) => ({ value: id, label: name || id }));
  // Also true for any set value while the list is still loading. The extra option is needed then
  // too, but the warning waits until the list is ready.
  const isUnknown = value !== "" && !types.some(({ id }) => id === value);
  const toList = <a href="#/event-types">Event types</a>;
  return (
    <SelectField
      {...words}
      hint={status === "ready" && types.length === 0 && <>This world has none yet. Make them in {toList}.</>}
      warning={
        words.warning ??
        (isUnknown && status === "ready" ? <>This type is not among the world’s {toList}.</> : undefined)
      }
      value={value}
      options={isUnknown ? [...options, { value, label: humanizeLabel(value) }] : options}
      onChange={onChange}
      data-testid="event-type"
    />
  );
}

export function EventTypeName({ id }: { id: string }) {
  useLoaded(useEventTypesStore);
  // With `||`, an empty name gives the id as well, just like a type not found or not loaded yet.
  return useEventTypesStore(({ types }) => types.find((type) => type.id === id)?.name) || id;
}
