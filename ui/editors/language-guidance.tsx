/** What a language tells the translator beside the fields of its type. What a row holds beyond its columns stays. */
import type { ReactNode } from "react";

import { readLanguageEntry } from "../../common/languages/language-entry.ts";
import { firstFree, slugify } from "../../common/new-ids.ts";
import { isMapping, listOrNone, ownValue, recordsIn, textOrEmpty } from "../../common/unknown-values.ts";
import { KeptValue, StoredText } from "../editing/form/fields/kept-value.tsx";
import { TagsField } from "../editing/form/fields/tags-field.tsx";
import { isBlank } from "../store/rules/stored-shapes.ts";
import { promptDialog } from "../services/dialogs.tsx";
import { Button } from "../widgets/button.tsx";
import { ChipListField } from "../widgets/chip-list-field.tsx";
import { IconButton } from "../widgets/icon-button.tsx";
import { SelectField } from "../widgets/select-field.tsx";
import { TextAreaField } from "../widgets/text-area-field.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { useDraftKey } from "./frame/editor-context.ts";
import type { EditorSection, EditorTab } from "./frame/editor-layout.ts";
import { patchedRecord } from "../store/rules/patched-record.ts";

/**
 * Values stay unknown because the file may hold anything under a key; each field tests the shape
 * before it edits.
 */
type Row = Record<string, unknown>;

/** A value as the file holds it, and how to change it. */
interface Stored {
  /**
   * Undefined when the key is not there.
   */
  value: unknown;
  /**
   * Takes the whole new value, not a part of it. The fields below pass undefined to clear it.
   */
  onChange: (value: unknown) => void;
}

/**
 * Ties one key of the open draft to the value and onChange pair that the fields here take. It is a
 * hook, so it has to be called on every render of a component and never behind a condition.
 */
function useStored(key: string): Stored {
  const [value, onChange] = useDraftKey(key);
  return { value, onChange };
}

/** The keys of a record, each as a value of its own. */
const keysOf =
  (row: Row, onChange: (row: Row) => void) =>
  (key: string): Stored => ({
    value: ownValue(row, key),
    // The patch starts from the row of this render. Two changes made from the same render would
    // both start there, and the later one would win.
    onChange: (value) => onChange(patchedRecord(row, { [key]: value })),
  });

/**
 * One text field, on a single line or on three with long. StoredText gets the raw value and calls
 * the child with the text to edit, so the inputs never see a value of another shape.
 */
function Text({ value, onChange, long, ...words }: Stored & { label: string; hint?: string; long?: true }) {
  // An emptied field hands on undefined, not an empty text: typing "a" and deleting it gives "a",
  // then undefined.
  const set = (typed: string) => onChange(typed || undefined);
  return (
    <StoredText {...words} value={value} onClear={() => onChange(undefined)}>
      {(text) =>
        long ? (
          <TextAreaField {...words} value={text} onChange={set} rows={3} />
        ) : (
          <TextField {...words} value={text} onChange={set} />
        )
      }
    </StoredText>
  );
}

interface RowsProps extends Stored {
  /** What a row is called, in small letters. */
  name: string;
  /** Null adds none. */
  newRow?: () => Promise<Row | null>;
  /**
   * Draws the fields of one row. The function it is given turns a key into a Stored, which can be
   * spread into a field or into another Rows, as the translations of a phrase are.
   */
  children: (key: (key: string) => Stored) => ReactNode;
}

/**
 * Edits a list of records. A row is known by its position alone, and each change hands a whole new
 * list to onChange. Without a newRow of its own, the button adds an empty record.
 */
function Rows({ value, onChange, name, newRow = async () => ({}), children }: RowsProps) {
  // A value that is there but is no list is only shown, with a way to clear it. If it went on to
  // the code below, the first row added would write a list in its place.
  if (!isBlank(value) && !Array.isArray(value)) {
    return <KeptValue label={`The ${name}s`} value={value} onClear={() => onChange(undefined)} />;
  }
  const rows = listOrNone(value);
  return (
    <div className="editors-stack">
      {rows.map((row, position) => {
        // Both toSpliced and with return a copy, so the list held by the draft is never changed in
        // place.
        const remove = () => onChange(rows.toSpliced(position, 1));
        const label = `${name} ${position + 1}`;
        // An item that is no record keeps its place and can only be removed. It counts in the
        // numbering too: after one such item, the first real register is "register 2".
        if (!isMapping(row))
          return <KeptValue key={position} label={`The ${label}`} value={row} onClear={remove} />;
        // The key is the position, since not every kind of row has an id. When the first of three
        // rows is removed, the second is drawn by the component that drew the first, so state
        // inside a field belongs to the place and not to the row.
        return (
          <div key={position} className="editors-record" role="group" aria-label={label}>
            <div className="hvk-fields">
              {children(keysOf(row, (next) => onChange(rows.with(position, next))))}
            </div>
            <IconButton small icon="x" label={`Remove ${label}`} onClick={remove} />
          </div>
        );
      })}
      <div>
        <Button
          look="quiet"
          size="small"
          icon="plus"
          onClick={() => void newRow().then((row) => row && onChange([...rows, row]))}
        >
          Add a {name}
        </Button>
      </div>
    </div>
  );
}

/** Words and phrases name a register by its id, so the id is made once and outlives a change of the name. */
async function askForNamedRow(what: string, placeholder: string, stored: unknown): Promise<Row | null> {
  const name = (
    await promptDialog({ title: `New ${what}`, label: "Name", placeholder, okLabel: "Add" })
  )?.trim();
  // A closed dialog and a name of spaces both end here; Rows adds nothing for null.
  if (!name) return null;
  // Read from the raw list, so that ids count as taken even in rows whose other fields are
  // unusable.
  const taken = new Set(recordsIn(stored).map((row) => row["id"]));
  // A name that leaves nothing to make an id of, such as "?!", falls back to the kind of row, here
  // "register" or "mode". The name itself is stored as it was typed, without the spaces around it.
  return { id: firstFree(slugify(name) || what, (id) => taken.has(id)), name };
}

function Rules() {
  return (
    <div className="hvk-fields">
      <Text
        long
        label="Translation rules"
        hint="Followed exactly. Lines about sounds and stress also guide pronunciations."
        {...useStored("translation_rules")}
      />
      <Text
        long
        label="Command structure"
        hint="How orders and requests are formed."
        {...useStored("command_structure")}
      />
      <Text
        long
        label="Elemental expression"
        hint="The images of nature that its speakers reach for."
        {...useStored("elemental_expression")}
      />
    </div>
  );
}

/**
 * The stored value is used twice: Rows edits it, and the dialog for a new row reads it to find an
 * id that is free. The id has no field here, so it can't be edited by hand.
 */
function Registers() {
  const stored = useStored("registers");
  return (
    <Rows
      name="register"
      {...stored}
      newRow={() => askForNamedRow("register", "e.g. Ceremonial", stored.value)}
    >
      {(key) => (
        <>
          <Text label="Name" {...key("name")} />
          <Text label="Description" {...key("description")} />
          <TagsField label="Characteristics" {...key("characteristics")} />
          <TagsField label="Used for" {...key("use_cases")} />
        </>
      )}
    </Rows>
  );
}

/**
 * Built like the registers, with an id made once from the first name. The field labelled Tone is
 * stored as description.
 */
function Modes() {
  const stored = useStored("translation_modes");
  return (
    <Rows name="mode" {...stored} newRow={() => askForNamedRow("mode", "e.g. Poetic", stored.value)}>
      {(key) => (
        <>
          <Text label="Name" {...key("name")} />
          <Text label="Tone" {...key("description")} />
        </>
      )}
    </Rows>
  );
}

function CalibrationPhrases() {
  // Only the registers are passed through the reader, which turns the raw value into rows with an
  // id and a name. They are read here for the choices and not written.
  const { registers } = readLanguageEntry({ registers: useStored("registers").value }, "");
  // A translation stores the id, so a renamed register stays chosen. With no registers the choice
  // isn't drawn, and a register_id already stored is left alone.
  const choices = registers.map(({ id, name }) => ({ value: id, label: name }));
  // Rows within Rows. Typing in the first translation of the second phrase patches that
  // translation, puts it at position 0 of translations, patches the phrase with that list, puts
  // the phrase at position 1, and hands the new list to calibration_phrases. A new phrase starts
  // with one empty translation, so its fields are there at once.
  return (
    <Rows
      name="phrase"
      {...useStored("calibration_phrases")}
      newRow={async () => ({ english: "", translations: [{}] })}
    >
      {(phrase) => (
        <div className="hvk-wide editors-stack">
          <Text label="English" {...phrase("english")} />
          <Rows name="translation" {...phrase("translations")}>
            {(key) => (
              <>
                <Text label="Translation" {...key("translation")} />
                <Text label="Word for word" {...key("literal_gloss")} />
                {choices.length > 0 && <Choice label="Register" options={choices} {...key("register_id")} />}
              </>
            )}
          </Rows>
        </div>
      )}
    </Rows>
  );
}

/**
 * Takes value out of the props so that the select gets a string whatever is stored; the rest,
 * onChange among it, goes through unchanged.
 */
function Choice({ value, ...rest }: Stored & { label: string; options: { value: string; label: string }[] }) {
  return <SelectField value={textOrEmpty(value)} {...rest} />;
}

function Titles() {
  return (
    <Rows name="title" {...useStored("known_titles")}>
      {(key) => (
        <>
          <Text label="Title" {...key("title")} />
          <Text label="Meaning" {...key("meaning")} />
          <Text label="When it is used" {...key("usage_notes")} />
        </>
      )}
    </Rows>
  );
}

function Pronouns() {
  return (
    <Rows name="pronoun" {...useStored("pronoun_hierarchy")}>
      {(key) => (
        <>
          <Text label="Form" {...key("form")} />
          <Text label="Meaning" {...key("meaning")} />
          <Text label="When it is used" {...key("usage_context")} />
        </>
      )}
    </Rows>
  );
}

/**
 * The values are what default_display stores, so a label may be reworded but a value may not
 * without losing the choice in stored entries.
 */
const DISPLAYS = [
  { value: "latin", label: "Latin letters" },
  { value: "runic", label: "Runes" },
  { value: "both", label: "Both" },
];

/**
 * Edits a single record under one key, so it uses keysOf directly where the lists go through Rows.
 */
function WritingSystem() {
  const { value, onChange } = useStored("writing_system");
  // Without this, patching would start from an empty record and the stored value would be lost at
  // the first keystroke.
  if (!isBlank(value) && !isMapping(value)) {
    return <KeptValue label="Writing system" value={value} onClear={() => onChange(undefined)} />;
  }
  // When a change leaves no keys, undefined is stored in place of an empty record.
  const key = keysOf(isMapping(value) ? value : {}, (row) =>
    onChange(Object.keys(row).length > 0 ? row : undefined),
  );
  return (
    <div className="hvk-fields">
      <Text label="Name of the script" {...key("name")} />
      <Text label="Unicode block" {...key("unicode_block")} />
      <Choice label="Show its words in" options={DISPLAYS} {...key("default_display")} />
      <RuneTable {...key("transliteration_map")} />
    </div>
  );
}

/**
 * Shows a record of letters and runes as chips, one "th = ᚦ" for each entry, and reads the chips
 * back into a record at each change.
 */
function RuneTable({ value, onChange }: Stored) {
  const label = "Its own runes";
  const rows = Object.entries(isMapping(value) ? value : {});
  // One value that is no text is enough to keep the whole table from being edited, because a chip
  // could not show it and would write something else back.
  if ((!isBlank(value) && !isMapping(value)) || rows.some(([, runes]) => typeof runes !== "string")) {
    return <KeptValue label={label} value={value} onClear={() => onChange(undefined)} />;
  }
  // Leads from the text of a chip back to the entry it was made from.
  const stored = new Map(rows.map((row) => [`${row[0]} = ${textOrEmpty(row[1])}`, row]));
  function setPairs(pairs: readonly string[]): void {
    const table = pairs.flatMap((pair): (readonly [string, unknown])[] => {
      const row = stored.get(pair);
      // An untouched chip gives back its own entry without being parsed. A stored key "Th" would
      // otherwise turn into "th" when some other chip is added.
      if (row) return [row];
      // The letters end at the first space or equals sign, and either one separates: "th = ᚦ",
      // "th=ᚦ" and "th ᚦ" all give "th" and "ᚦ". A lone "th" does not match.
      const [, letters, runes] = /^([^\s=]+)\s*[\s=]\s*(.*)$/u.exec(pair) ?? [];
      // A chip that doesn't match is dropped. New letters are put in lower case.
      return letters === undefined ? [] : [[letters.toLowerCase(), runes]];
    });
    // Where letters come twice the later pair wins: "a = ᚨ" followed by "A = ᚪ" leaves a with ᚪ.
    // An empty table is stored as undefined.
    onChange(table.length > 0 ? Object.fromEntries(table) : undefined);
  }
  return (
    <ChipListField
      label={label}
      wide
      placeholder="e.g. th = ᚦ"
      hint="Letters, an equals sign, and what stands for them. These take the place of all the standard runes, so give every letter one."
      values={[...stored.keys()]}
      onChange={setPairs}
    />
  );
}

/**
 * Content is passed as a component and not called here, since its hooks may run only while React
 * renders.
 */
const section = (title: string, Content: () => ReactNode, ...keys: string[]): EditorSection => ({
  title,
  Content,
  keys,
});

/**
 * The keys of a section match the ones its component writes through useStored; a field added to a
 * component needs its key here as well. Calibration phrases also read registers, but that key
 * stays with the section that changes it.
 */
export const TRANSLATOR_TAB: EditorTab = {
  value: "translator",
  label: "Translator",
  parts: [
    section("Rules", Rules, "translation_rules", "command_structure", "elemental_expression"),
    section("Registers", Registers, "registers"),
    section("Translation modes", Modes, "translation_modes"),
    section("Calibration phrases", CalibrationPhrases, "calibration_phrases"),
    section("Known titles", Titles, "known_titles"),
    section("Pronouns", Pronouns, "pronoun_hierarchy"),
    section("Writing system", WritingSystem, "writing_system"),
  ],
};
