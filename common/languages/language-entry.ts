/** What the translator and the vocabulary read of a language's entry. A value of another form counts as absent. */
import type { FrontMatter } from "../entries.ts";
import { hasText, isFilledText, isMapping, isText, recordsIn, textsOf } from "../unknown-values.ts";

export interface TranslationMode {
  id: string;
  name: string;
  description: string;
}

export interface LanguageRegister extends TranslationMode {
  /**
   * A lone text is accepted here and in `characteristics`, because the reader wraps the value and
   * flattens it: "court" becomes ["court"], while ["court", "prayer"] stays as it is.
   */
  use_cases: string[];
  characteristics: string[];
}

export interface CalibrationPhrase {
  english: string;
  translations: { register_id: string; translation: string; literal_gloss: string }[];
}

/** An absent text is empty here, and so is an absent list. */
export interface LanguageEntry {
  id: string;
  name: string;
  /**
   * True only for the boolean `true`; the text "true" or the number 1 leaves the translator off.
   */
  translator_enabled: boolean;
  speakers: string[];
  /**
   * Rows with the same id are all kept, in the order of the entry.
   */
  registers: LanguageRegister[];
  translation_modes: TranslationMode[];
  translation_rules: string;
  source_inspirations: string[];
  cultural_bias: string;
  elemental_expression: string;
  grammar_notes: string;
  command_structure: string;
  naming_rules: string;
  /**
   * A row without a title is dropped, but one without a meaning or notes stays, with empty texts.
   * The pronoun rows depend on `form` in the same way.
   */
  known_titles: { title: string; meaning: string; usage_notes: string }[];
  pronoun_hierarchy: { form: string; meaning: string; usage_context: string }[];
  taboo_concepts: string[];
  writing_system: {
    name: string;
    unicode_block: string;
    default_display: string;
    /** Absent for the standard runes. */
    transliteration_map: Readonly<Record<string, unknown>> | undefined;
  };
  /**
   * Nothing is dropped for an empty text here, and no `register_id` is checked against
   * `registers`, so whoever uses a phrase must allow for both.
   */
  calibration_phrases: CalibrationPhrase[];
}

/**
 * Builds a new object field by field, so a key not named here is lost and the result cannot stand
 * in for the front matter in a save. `fileId` replaces a missing id and, separately, a missing
 * name: with id "elv", no name and the file id "elvish", the name is "elvish".
 */
export function readLanguageEntry(fields: FrontMatter, fileId: string): LanguageEntry {
  const { id, name, writing_system } = fields;
  // The empty mapping lets the reads below go on without a check when the entry has no writing
  // system.
  const script = isMapping(writing_system) ? writing_system : {};
  const table = script["transliteration_map"];
  return {
    id: isText(id) ? id : fileId,
    name: isText(name) ? name : fileId,
    translator_enabled: fields["translator_enabled"] === true,
    speakers: filledTexts(fields["speakers"]),
    registers: choices(fields["registers"]).map((row) => ({
      ...readMode(row),
      use_cases: filledTexts([row["use_cases"]].flat()),
      characteristics: filledTexts([row["characteristics"]].flat()),
    })),
    translation_modes: choices(fields["translation_modes"]).map(readMode),
    ...textsOf(
      fields,
      "translation_rules",
      "cultural_bias",
      "elemental_expression",
      "grammar_notes",
      "command_structure",
      "naming_rules",
    ),
    source_inspirations: filledTexts(fields["source_inspirations"]),
    known_titles: recordsIn(fields["known_titles"])
      .map((row) => textsOf(row, "title", "meaning", "usage_notes"))
      .filter(({ title }) => hasText(title)),
    pronoun_hierarchy: recordsIn(fields["pronoun_hierarchy"])
      .map((row) => textsOf(row, "form", "meaning", "usage_context"))
      .filter(({ form }) => hasText(form)),
    taboo_concepts: filledTexts(fields["taboo_concepts"]),
    writing_system: {
      ...textsOf(script, "name", "unicode_block", "default_display"),
      transliteration_map: isMapping(table) && Object.keys(table).length > 0 ? table : undefined,
    },
    calibration_phrases: recordsIn(fields["calibration_phrases"]).map((phrase) => ({
      ...textsOf(phrase, "english"),
      translations: recordsIn(phrase["translations"]).map((row) =>
        textsOf(row, "register_id", "translation", "literal_gloss"),
      ),
    })),
  };
}

/**
 * A lone text gives an empty list here, unless the caller wraps it first.
 */
const filledTexts = (value: unknown) => (Array.isArray(value) ? value.filter(hasText) : []);

/** Without an id a register or a mode could not be chosen. */
const choices = (value: unknown) => recordsIn(value).filter((row) => isFilledText(row["id"]));

/**
 * Serves modes and registers alike. The name falls back to the id, which `choices` has already
 * made sure of.
 */
function readMode(row: Record<string, unknown>): TranslationMode {
  const { id, name, description } = textsOf(row, "id", "name", "description");
  return { id, name: hasText(name) ? name : id, description };
}
