import { expect, test } from "vitest";

import { readLanguageEntry } from "../../common/languages/language-entry.ts";
import { composeSystemPrompt, type SystemPromptOptions } from "./system-prompt.ts";

const FULL = {
  name: "Wallspeech",
  speakers: ["[[river-folk]]", "[[eelkin]]"],
  registers: [
    { id: "high", name: "High", use_cases: "oaths", characteristics: ["slow", " ", "old"] },
    { id: "low" },
  ],
  translation_modes: [{ id: "sung", name: "Sung", description: " lilting " }],
  translation_rules: "Verb first.",
  cultural_bias: "Upkeep.",
  elemental_expression: "Water.",
  grammar_notes: "No future.",
  command_structure: "Shouted.",
  naming_rules: "Compounds.",
  known_titles: [{ title: "Reev", meaning: "warden", usage_notes: "elected" }],
  pronoun_hierarchy: [{ form: "du", meaning: "you" }],
  taboo_concepts: ["later"],
  writing_system: { name: "Notches", unicode_block: "Runic" },
  calibration_phrases: [
    { english: "Hold", translations: [{ register_id: "high", translation: "Veth", literal_gloss: "hold!" }] },
  ],
};

function promptOf(fields: object, registerId?: string, more: Partial<SystemPromptOptions> = {}): string {
  const language = readLanguageEntry({ ...fields }, "wall");
  const register = language.registers.find(({ id }) => id === registerId) ?? null;
  return composeSystemPrompt(language, { register, mode: language.translation_modes[0] ?? null, ...more });
}

const headings = (prompt: string) => prompt.match(/(?<=^## ).*/gm)?.join(", ");

test("all that a language says of itself reaches the model, in the order of its weight", () => {
  const prompt = promptOf(FULL, "high");
  expect(headings(prompt)).toBe(
    "Translation rules, Cultural bias, Elemental expression, Grammar notes, Command structure, Naming and word formation, Known titles, Pronoun hierarchy, Taboo concepts, Translation mode, Register, Writing system, Calibration phrases, Boundaries, Punctuation, Output format",
  );
  for (const line of [
    "spoken by river folk, eelkin.\n",
    "- Reev: warden (elected)\n",
    "- du: you\n",
    "the following ideas:\n- later\n\nDo not render",
    "this mode's tone: lilting\nThe calibration phrases below",
    "characteristics: slow; old.\nThis register is used for: oaths.\n",
    "Script: Notches. Unicode block: Runic.\n",
    'Reference translations in High:\n  "Hold" → "Veth" (gloss: "hold!")\n',
  ]) {
    expect(prompt).toContain(line);
  }
});

test("a register without phrases of its own is promised none, and coining a word needs no pronouns", () => {
  expect(promptOf(FULL, "low")).not.toMatch(/phrases below|## Calibration/);
  expect(promptOf(FULL)).toContain("Reference translations:\n");
  expect(promptOf(FULL, "high", { task: "coin-word" })).not.toContain("## Pronoun");
});

test.each([
  [{ grammar_notes: "x" }, true],
  [{ grammar_notes: "x", naming_rules: "x" }, false],
  [{ calibration_phrases: FULL.calibration_phrases }, true],
  [{ calibration_phrases: FULL.calibration_phrases, source_inspirations: ["bells"] }, false],
])("%j is little to go on: %s", (fields, isSparse) => {
  expect(promptOf(fields).includes("## Working with limited information")).toBe(isSparse);
});

test.each([[7], [[null, 3, [], { id: {} }]], [{ name: [] }]])(
  "a language whose every field is %j reads as an empty one",
  (odd) => {
    const fields = Object.fromEntries(Object.keys(FULL).map((key) => [key, odd]));
    expect(promptOf(fields)).toBe(promptOf({}));
  },
);
