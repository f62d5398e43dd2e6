/**
 * What the model is told of a language. Nothing in it varies with the passage or with the words accepted so far, so
 * that the broker can keep it cached from one request to the next.
 */
import type {
  LanguageEntry,
  LanguageRegister,
  TranslationMode,
} from "../../common/languages/language-entry.ts";
import type { TranslationDirection } from "../../common/languages/translator.ts";
import { hasText } from "../../common/unknown-values.ts";
import { outputFormatBlock, type PromptTask } from "./output-format.ts";
import { bullets, lines, paragraphs, section } from "./prompt-layout.ts";

const PRECEDENCE = `When two pieces of guidance below disagree, resolve the conflict in this order, highest first:
1. Established vocabulary the writer has accepted. The writer's choice of word is settled: where a meaning already has a word, use that word, never a synonym and never a rival coinage. What is protected is which word, not one frozen written form: inflecting it as the grammar requires (endings, case, agreement, possession, plurals, contractions, prefixes) is using the word, not replacing it.
2. Translation rules, the writer's rules. They govern how the language behaves, including how settled words inflect. They do not license swapping a settled word for another.
3. Grammar notes.
4. The selected register and mode.
5. Cultural, elemental and naming guidance.
6. Your own judgement.

A rule and a settled word truly conflict only when no regular inflection of the word can satisfy the rule, so that obeying it would need a different root or another word. Then keep the writer's word, apply the rule everywhere else, and name the word and the rule in notes. Never resolve such a conflict silently in either direction: the writer decides whether the word or the rule changes.
Calibration phrases are evidence of how the language actually sounds: when a phrase contradicts a description, trust the phrase.`;

const LIMITED_INFORMATION = `This language is still being built, so much of it is unwritten. Where a rule you need has not been given:
- Stay consistent with the vocabulary and examples that were given. Internal consistency matters more than sophistication.
- Keep sound and structure plausible for the same speakers, without drifting in style between sentences.
- Prefer a compound of existing words over a brand-new root.
- Say in notes which choices you had to make without a rule, so that the writer can turn the ones they like into rules.`;

const BOUNDARIES = `Work only from this language's own material above. Never import real-world words, names, deities or mythology, and never borrow from another of the writer's languages.
Never present a guess as established: anything you invented or inferred belongs in notes.`;

const PUNCTUATION =
  "In notes, glosses and explanations, never use em dashes or en dashes: use commas, colons, full stops or brackets instead. A quoted source text keeps its own punctuation.";

export interface SystemPromptOptions {
  register: LanguageRegister | null;
  mode: TranslationMode | null;
  direction?: TranslationDirection;
  task?: PromptTask;
}

export function composeSystemPrompt(language: LanguageEntry, options: SystemPromptOptions): string {
  const { register, mode, direction = "to-language", task = "translate" } = options;
  const { source_inspirations: inspirations, known_titles, pronoun_hierarchy, taboo_concepts } = language;
  const isCalibrated = hasCalibrationFor(language, register);
  return paragraphs(
    roleStatement(language, task, direction),
    PRECEDENCE,
    section(
      "Translation rules",
      language.translation_rules.trim(),
      "These are the writer's own rules for this language. Follow them exactly, including any that contradict ordinary linguistic expectations.",
    ),
    inspirations.length > 0 &&
      `This language draws stylistic inspiration from ${inspirations.join(", ")}. Echo their sound and shape only. Never borrow their actual words, names or mythology.`,
    section("Cultural bias", language.cultural_bias.trim()),
    section("Elemental expression", language.elemental_expression.trim()),
    section("Grammar notes", language.grammar_notes.trim()),
    section("Command structure", language.command_structure.trim()),
    section("Naming and word formation", language.naming_rules.trim()),
    section(
      "Known titles",
      bullets(known_titles.map((row) => explained(row.title, row.meaning, row.usage_notes))),
      "Established titles in this language. Reuse these rather than inventing a new form for the same office.",
    ),
    task !== "coin-word" &&
      section(
        "Pronoun hierarchy",
        bullets(pronoun_hierarchy.map((row) => explained(row.form, row.meaning, row.usage_context))),
      ),
    taboo_concepts.length > 0 &&
      section(
        "Taboo concepts",
        "Do not render them literally. Work around them using this language's own conventions as described above; if the translation rules say how such ideas are handled, follow that. Say what you did in notes.",
        lines("This language avoids the following ideas:", bullets(taboo_concepts)),
      ),
    mode && section("Translation mode", formatModeBlock(mode, isCalibrated)),
    register && section("Register", formatRegisterBlock(register, isCalibrated)),
    section("Writing system", formatWritingSystem(language)),
    section("Calibration phrases", formatCalibrationPhrases(language, register)),
    languageDetailLevel(language) === "sparse" &&
      section("Working with limited information", LIMITED_INFORMATION),
    section("Boundaries", BOUNDARIES),
    section("Punctuation", PUNCTUATION),
    section("Output format", outputFormatBlock(task, direction)),
  );
}

function roleStatement(
  { name, speakers }: LanguageEntry,
  task: PromptTask,
  direction: TranslationDirection,
): string {
  const spokenBy =
    speakers.map((link) => link.replace(/^\[\[|\]\]$/g, "").replaceAll("-", " ")).join(", ") ||
    "its speaker community";
  if (task === "coin-word") {
    return `You are a linguistic engine working in ${name}, a constructed language spoken by ${spokenBy}. Your job is to coin ONE new word that a fluent speaker would accept as belonging to this language.`;
  }
  return direction === "to-english"
    ? `You are a linguistic engine translating ${name} (a constructed language spoken by ${spokenBy}) into natural English. You are reading this language, not writing it.`
    : `You are a linguistic engine translating English into ${name}, a constructed language spoken by ${spokenBy}.`;
}

const explained = (form: string, meaning: string, usage: string): string =>
  `${form}: ${meaning}${usage && ` (${usage})`}`;

/** Every rendering in the register, or in any when none is chosen. */
function renderingsIn({ calibration_phrases }: LanguageEntry, register: LanguageRegister | null) {
  return calibration_phrases.flatMap(({ english, translations }) =>
    translations
      .filter(({ register_id }) => !register || register_id === register.id)
      .map((rendering) => ({ english, ...rendering })),
  );
}

function hasCalibrationFor(language: LanguageEntry, register: LanguageRegister | null): boolean {
  return renderingsIn(language, register).some((row) => hasText(row.english) && hasText(row.translation));
}

function languageDetailLevel(language: LanguageEntry): "rich" | "sparse" {
  const weighty = [
    hasText(language.translation_rules),
    hasText(language.grammar_notes),
    hasCalibrationFor(language, null),
  ];
  const slight = [
    hasText(language.cultural_bias),
    hasText(language.naming_rules),
    language.source_inspirations.length > 0,
    language.registers.length > 0,
  ];
  return 2 * weighty.filter(Boolean).length + slight.filter(Boolean).length >= 3 ? "rich" : "sparse";
}

function formatModeBlock({ name, description }: TranslationMode, isCalibrated: boolean): string {
  return lines(
    `CRITICAL: The user has selected '${name}' mode. This is not a suggestion.`,
    `The output MUST match this mode's tone${hasText(description) ? `: ${description.trim()}` : "."}`,
    isCalibrated &&
      "The calibration phrases below show how this mode sounds alongside the selected register.",
  );
}

function formatRegisterBlock(register: LanguageRegister, isCalibrated: boolean): string {
  const { name, description, characteristics, use_cases } = register;
  return lines(
    `CRITICAL: The user has selected the '${name}' register. This is not a suggestion.`,
    description.trim(),
    characteristics.length > 0 &&
      `The output MUST match this register's characteristics: ${characteristics.join("; ")}.`,
    use_cases.length > 0 && `This register is used for: ${use_cases.join("; ")}.`,
    isCalibrated &&
      "The calibration phrases below show how this register sounds: your output should feel like those examples in density, tone, and length.",
  );
}

/** Empty when the language says nothing of its script. */
export function formatWritingSystem({ writing_system: { name, unicode_block } }: LanguageEntry): string {
  return [hasText(name) && `Script: ${name}.`, hasText(unicode_block) && `Unicode block: ${unicode_block}.`]
    .filter(Boolean)
    .join(" ");
}

function formatCalibrationPhrases(language: LanguageEntry, register: LanguageRegister | null): string {
  const rows = renderingsIn(language, register)
    .filter(({ english, translation }) => english !== "" && translation !== "")
    .map(
      ({ english, translation, literal_gloss: gloss }) =>
        `  "${english}" → "${translation}"${gloss && ` (gloss: "${gloss}")`}`,
    );
  if (rows.length === 0) return "";
  return lines(register ? `Reference translations in ${register.name}:` : "Reference translations:", ...rows);
}
