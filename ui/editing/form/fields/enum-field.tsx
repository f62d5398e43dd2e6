/*
 * Sets a text value from one of the world's pick lists and, where allowed, from a box for values
 * outside it. The list is looked up by id in a store, and a missing one leads to a warning while
 * the held value stays. A held value that the list lacks is offered as an option of its own, so
 * the select can still show it. The box keeps its text to itself until it is left or Enter is
 * pressed; the value itself belongs to the caller.
 */
import { useId, useState } from "react";

import type { EnumList } from "../../../../common/one-file.ts";
import { useEnumListsStore } from "../../../store/enum-lists-store.ts";
import { sameEnumValue } from "../../../store/rules/pick-lists.ts";
import { useLoaded } from "../../../store/world-data.ts";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { Select } from "../../../widgets/select.tsx";
import { TextInput } from "../../../widgets/text-input.tsx";
import { useWordInBox } from "../../../widgets/typed-words.ts";
import { useUnofferedValues } from "./unoffered-values.ts";

export interface EnumFieldProps extends FieldWords {
  value: string;
  onChange: (value: string | undefined) => void;
  /** The id of the pick list. */
  source?: string | undefined;
  allowOther?: boolean | undefined;
}

export interface PickListSource {
  list: EnumList | undefined;
  /** Why there is no list to choose from. */
  problem: string | undefined;
}

export function usePickList(source: string | undefined): PickListSource {
  const status = useLoaded(useEnumListsStore);
  const list = useEnumListsStore(({ lists }) => lists.find(({ id }) => id === source));
  // Comes after both hooks, which have to run at every render whether or not there is a source.
  if (!source) return { list: undefined, problem: "No source list chosen for this field yet." };
  // Until the lists are ready, an absent list proves nothing, so no problem is reported yet.
  const isMissing = !list && status === "ready";
  return {
    list,
    problem: isMissing
      ? `The list this field reads (“${source}”) is missing. Saved values are kept.`
      : undefined,
  };
}

export function EnumField(props: EnumFieldProps) {
  const { value, onChange, source, allowOther, ...words } = props;
  const id = useId();
  const { list, problem } = usePickList(source);
  const values = list?.values.map((item) => item.value) ?? [];
  // Returns the list's own spelling of a value that `sameEnumValue` takes for the same. The select
  // then shows the listed option even when the stored spelling differs.
  const listedAs = (wanted: string) => values.find((item) => sameEnumValue(item, wanted));
  const outside = useUnofferedValues(value, (held) => listedAs(held) !== undefined);
  // A warning from the caller comes before the one about the list.
  const allWords = { ...words, warning: words.warning ?? problem };
  return (
    <Field {...allWords} htmlFor={id}>
      <div className="editing-choice-or-text">
        <Select
          {...fieldAttributes(id, allWords)}
          value={listedAs(value) ?? value}
          onChange={(chosen) => {
            // Picking what is already held reports nothing. “Not set” is reported as undefined,
            // not as an empty text.
            if (chosen !== value) onChange(chosen === "" ? undefined : chosen);
          }}
          options={[
            { value: "", label: "Not set" },
            ...new Set(values),
            ...outside.map((held) => ({ value: held, label: `${held} (not in the list)` })),
          ]}
        />
        {allowOther && (
          <OtherValueInput
            // Another value, chosen in the list for instance, begins the input anew.
            key={value}
            label={words.label}
            initial={outside.includes(value) ? value : ""}
            onCommit={onChange}
          />
        )}
      </div>
    </Field>
  );
}

export interface OtherValueInputProps {
  label: string;
  initial?: string | undefined;
  /** Gets the trimmed text when the input is left or Enter is pressed; never an empty one. */
  onCommit: (text: string) => void;
}

export function OtherValueInput({ label, initial = "", onCommit }: OtherValueInputProps) {
  // `initial` is read only at the first render; a parent that changes it must also change the key,
  // as `EnumField` does.
  const [text, setText] = useState(initial);
  // The same condition as in `commit`: true just while the box holds text that leaving it would
  // hand over.
  useWordInBox(!["", initial].includes(text.trim()));
  const commit = () => {
    const typed = text.trim();
    // Emptying the box therefore does not clear the value; that is done in the select. With “Elf”
    // as `initial`, typing “ Elf ” changes nothing either.
    if (typed !== "" && typed !== initial) onCommit(typed);
  };
  return (
    <TextInput
      aria-label={`${label}: a value outside the list`}
      placeholder="or type a value"
      value={text}
      onChange={setText}
      onBlur={commit}
      onKeyDown={(event) => {
        // While an input method is composing, Enter accepts the suggested word and must not commit
        // half a text.
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        // Keeps Enter from submitting a form around the input.
        event.preventDefault();
        commit();
      }}
    />
  );
}
