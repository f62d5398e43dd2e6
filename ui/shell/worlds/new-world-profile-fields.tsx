/*
 * Lets a person choose the type and genre of a world from two rows of pills, with a text field for
 * the name when the genre is "other". The parent holds the profile: each change passes a whole new
 * one to onChange, and the choice shows once it comes back as a prop. Null stands for an open
 * answer throughout.
 */
import { useId } from "react";

import {
  WORLD_GENRES,
  WORLD_TYPES,
  worldTypeLabel,
  type WorldGenre,
  type WorldProfile,
} from "../../store/world-profile-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { moveBetweenRadios } from "../../widgets/radio-keys.ts";
import { TextInput } from "../../widgets/text-input.tsx";

export interface Pill<Value extends string> {
  /**
   * Null is a choice like the others here. Its button gets the test id ending in "unset".
   */
  value: Value | null;
  label: string;
}

export interface PillGroupProps<Value extends string> {
  /** What is chosen, for screen readers. */
  label: string;
  pills: readonly Pill<Value>[];
  /**
   * Should match one of the pills. Only the checked pill has tabIndex 0, so with a value that none
   * of them carries the row could not be reached with Tab.
   */
  value: Value | null;
  onPick: (value: Value | null) => void;
  disabled?: boolean | undefined;
  "data-testid": string;
}

/** One choice in a row of pills. */
function PillGroup<Value extends string>(props: PillGroupProps<Value>) {
  const { label, pills, value, onPick, disabled, "data-testid": testId } = props;
  return (
    <div
      className="hvk-actions shell-pills"
      role="radiogroup"
      aria-label={label}
      data-testid={testId}
      onKeyDown={moveBetweenRadios}
    >
      {pills.map(({ value: own, label: words }) => (
        <button
          key={own}
          type="button"
          role="radio"
          className="hvk-filter"
          aria-checked={own === value}
          tabIndex={own === value ? 0 : -1}
          disabled={disabled}
          data-testid={`${testId}-${own ?? "unset"}`}
          onClick={() => onPick(own)}
        >
          {words}
        </button>
      ))}
    </div>
  );
}

const NOT_SURE = { value: null, label: "Not sure yet" };
const typePills = [NOT_SURE, ...WORLD_TYPES.map((value) => ({ value, label: worldTypeLabel(value) }))];
/**
 * genreLabel is declared below and can be used here because function declarations are hoisted. As
 * a const it would fail when the module loads.
 */
const genrePills = [NOT_SURE, ...WORLD_GENRES.map((value) => ({ value, label: genreLabel(value) }))];

function genreLabel(genre: WorldGenre): string {
  return genre === "post_apocalyptic" ? "Post-apocalyptic" : humanizeLabel(genre);
}

export interface WorldProfileFieldsProps {
  value: WorldProfile;
  /**
   * Choosing a genre other than "other" also sets genre_name to null, so no name outlives the
   * field it was typed in. Emptying that field gives null too, not an empty string.
   */
  onChange: (next: WorldProfile) => void;
  disabled?: boolean | undefined;
}

/** What kind of world it is. Every answer may stay open. */
export function WorldProfileFields({ value, onChange, disabled }: WorldProfileFieldsProps) {
  // Ties the label to its input with an id that stays unique when the fields are on the page more
  // than once.
  const nameId = useId();
  return (
    <div className="shell-profile" data-testid="world-profile-fields">
      <span className="hvk-field__label">Type</span>
      <PillGroup
        label="World type"
        pills={typePills}
        value={value.world_type}
        disabled={disabled}
        onPick={(world_type) => onChange({ ...value, world_type })}
        data-testid="world-profile-type"
      />
      <span className="hvk-field__label">Genre</span>
      <PillGroup
        label="Genre"
        pills={genrePills}
        value={value.genre}
        disabled={disabled}
        onPick={(genre) =>
          onChange({ ...value, genre, genre_name: genre === "other" ? value.genre_name : null })
        }
        data-testid="world-profile-genre"
      />
      {value.genre === "other" && (
        <>
          <label className="hvk-field__label" htmlFor={nameId}>
            Its name
          </label>
          <TextInput
            id={nameId}
            value={value.genre_name ?? ""}
            onChange={(name) => onChange({ ...value, genre_name: name || null })}
            maxLength={60}
            placeholder="e.g. Gaslamp fantasy"
            disabled={disabled}
            data-testid="world-profile-genre-name"
          />
        </>
      )}
    </div>
  );
}
