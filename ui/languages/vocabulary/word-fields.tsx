/*
 * Draws the inputs for a word's draft and turns what is typed into changes of that draft. No state
 * is held here: values come from `draft`, and changes leave as functions through `edit`.
 * `Meanings` hands back a whole new list of rows, which `WordFields` stores like any other field.
 * The placeholders for runes and file name are worked out by the same rules that `planWordSave`
 * uses to fill them when they are left empty.
 */
import type { FrontMatter } from "../../../common/entries.ts";
import { VOCABULARY_ID_RE, type VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { PART_OF_SPEECH_CHOICES } from "../parts-of-speech.ts";
import { transliterateToRunes } from "../runes.ts";
import { choicesOf, type WorldLanguage } from "../world-languages.ts";
import { RunicPreview } from "./runic-preview.tsx";
import {
  freeWordId,
  headwordChange,
  type MeaningRow,
  rootLinks,
  rootNames,
  type WordDraft,
  writtenText,
} from "./word-draft.ts";

/**
 * The values are what is stored in `added_by`: `newWordDraft` writes "user", and the word list
 * puts its feather on "ai-generated". Only the labels can be changed freely.
 */
const AUTHOR_CHOICES = [
  { value: "user", label: "You" },
  { value: "ai-generated", label: "Tavro AI" },
];

export interface WordFieldsProps {
  language: WorldLanguage;
  /** The language's words, for the roots of a compound. */
  words: readonly VocabularyIndexEntry[];
  /** Null for a word that has no file yet. */
  fileId: string | null;
  draft: WordDraft;
  /**
   * Takes a function and not a finished draft, so each change builds on the draft it is given and
   * not on the one last drawn.
   */
  edit: (change: (draft: WordDraft) => WordDraft) => void;
}

export function WordFields({ language, words, fileId, draft, edit }: WordFieldsProps) {
  const { fields } = draft;
  // The passage that it was made for may tell what is hidden.
  const [accepted = "", ...passage] = writtenText(fields["ai_context"]).split(
    /(?= Coined while translating: )/,
  );
  // The split looks ahead without consuming, so each passage keeps its leading words and joining
  // with nothing restores the text exactly. "Old form. Coined while translating: X" gives "Old
  // form." for a reader with a limit and the full text for "all". This is display only; the stored
  // `ai_context` is not touched.
  const origin = useSpoilerThreshold() === "all" ? [accepted, ...passage].join("") : accepted;
  // `headwordChange` recognises made runes by making them again from the old headword, so it needs
  // the same map. Runes made with a map that gave another result count as typed and stay.
  const runes = { map: language.writing_system.transliteration_map };
  // Merges into the fields of `now`, so keys that no input shows are carried along.
  const set = (change: FrontMatter) => edit((now) => ({ ...now, fields: { ...now.fields, ...change } }));
  // Ties an input to one key. A number or a missing value is shown as text, but the draft keeps it
  // as it was until the input changes. A key set to undefined or "" is left out by `planWordSave`.
  const bind = (key: string) => ({
    value: writtenText(fields[key]),
    onChange: (value: string | undefined) => set({ [key]: value }),
  });
  const headword = writtenText(fields["headword"]);
  const typedId = writtenText(fields["id"]).trim();
  // The word's own file is left out of the comparison. Otherwise the word in "karn" would find its
  // own name taken and be offered "karn-2".
  const madeId = freeWordId(
    headword,
    words.filter(({ id }) => id !== fileId),
  );
  // An emptied file name falls back to the made one, as it does on saving. For the file "karn",
  // typing "stone" warns of a copy; clearing the name warns only if the headword no longer gives
  // "karn".
  const isCopy = fileId !== null && (typedId || madeId) !== fileId;
  return (
    <>
      <div className="hvk-fields">
        <TextField
          label="Headword"
          wide
          autoFocus={fileId === null}
          value={headword}
          onChange={(text) => set(headwordChange(draft, text, runes))}
        />
        <RunicPreview label="Preview" latin={headword.trim()} script={language.writing_system} />
        <SelectField label="Part of speech" options={PART_OF_SPEECH_CHOICES} {...bind("part_of_speech")} />
        <TextField label="Pronunciation" optional placeholder="e.g. KAR-nə" {...bind("pronunciation")} />
      </div>
      <Meanings language={language} rows={fields.meanings} onChange={(meanings) => set({ meanings })} />
      <div className="hvk-fields">
        <ChipListField
          label="Built from"
          optional
          wide
          hint="The words of this language that it is a compound of."
          values={rootNames(fields["compounds_of"], words)}
          onChange={(names) => set({ compounds_of: rootLinks(names, fields["compounds_of"], words) })}
        />
        <TextAreaField
          label="Notes"
          optional
          rows={3}
          value={draft.notes}
          onChange={(notes) => edit((now) => ({ ...now, notes }))}
        />
      </div>
      <CollapsibleSection title="Runes, origin and file name">
        <div className="hvk-fields">
          <TextField
            label="Runes"
            optional
            hint="Left empty, they are made from the headword."
            placeholder={transliterateToRunes(headword.trim(), runes)}
            data-testid="word-runic"
            {...bind("runic")}
          />
          <TextField
            label="File name"
            placeholder={madeId}
            hint={fileId === null ? "Left empty, it is made from the headword." : undefined}
            warning={isCopy ? "This saves a second word. The first one stays." : undefined}
            error={
              typedId && !VOCABULARY_ID_RE.test(typedId)
                ? "Use small letters, numbers and hyphens."
                : undefined
            }
            {...bind("id")}
          />
          <SelectField label="Added by" options={AUTHOR_CHOICES} {...bind("added_by")} />
          <TextField label="First used" optional placeholder="e.g. 2026-03-04" {...bind("first_used")} />
          {origin && <p className="hvk-note hvk-wide">{origin}</p>}
        </div>
      </CollapsibleSection>
    </>
  );
}

/**
 * Each change builds a new array with `with`, `toSpliced` or a spread; `rows` belongs to the draft
 * and is not altered in place.
 */
function Meanings(props: {
  language: WorldLanguage;
  rows: readonly MeaningRow[];
  onChange: (rows: MeaningRow[]) => void;
}) {
  const { language, rows, onChange } = props;
  return (
    <section className="word-meanings" aria-label="Meanings">
      {rows.map((row, position) => {
        const bind = (key: string) => ({
          value: writtenText(row[key]),
          // An emptied English text stays "", while any other emptied key is handed on as
          // undefined. A row left without English can be edited further, but `planWordSave` drops
          // it, context and all.
          onChange: (value: string | undefined) =>
            onChange(
              rows.with(
                position,
                patchedRecord(row, { [key]: key === "english" ? value : value || undefined }),
              ),
            ),
        });
        // Numbers start at 1 and appear only beside other meanings. The remove button has the same
        // condition, so a lone meaning cannot be removed.
        const name = rows.length > 1 ? `Meaning ${position + 1}` : "Meaning";
        // Rows carry no id, so the position is the key. When the first of three is removed, the
        // others move up and their values come from `rows` again.
        return (
          <div key={position} role="group" aria-label={name}>
            <div className="language-head">
              <h3 className="hvk-eyebrow">{name}</h3>
              {rows.length > 1 && (
                <IconButton
                  small
                  icon="x"
                  label={`Remove meaning ${position + 1}`}
                  onClick={() => onChange(rows.toSpliced(position, 1))}
                />
              )}
            </div>
            <div className="hvk-fields">
              <TextField label="English" placeholder="e.g. stone" {...bind("english")} />
              <TextField label="Context" optional placeholder="e.g. of a wall" {...bind("context")} />
              <TextField label="Remark" optional {...bind("notes")} />
              {(language.registers.length > 0 || "register" in row) && (
                <SelectField label="Register" options={choicesOf(language.registers)} {...bind("register")} />
              )}
            </div>
          </div>
        );
      })}
      <Button look="quiet" size="small" icon="plus" onClick={() => onChange([...rows, { english: "" }])}>
        Add a meaning
      </Button>
    </section>
  );
}
