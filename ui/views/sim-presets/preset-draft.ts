/** A simulation preset while it is being edited: its starting values are one text of JSON. */
import { isFiniteNumber, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { withUnsayable } from "../../store/rules/stored-values.ts";
import type { SimPreset } from "../../../common/world-settings.ts";

type PresetPayload = Pick<SimPreset, "values" | "relationships">;

/**
 * `payloadJson` is what the person edits and may be invalid at any moment; it becomes values again
 * only in `parsePresetPayload`.
 */
export interface SimPresetDraft {
  /** Empty for a preset that was never saved. */
  id: string;
  name: string;
  description: string;
  payloadJson: string;
  /** What that text was made from. */
  stored?: PresetPayload;
}

/**
 * The keys of `values` serve as the list of required sections in `missingPart`, so a section added
 * here is at once demanded of every text.
 */
export const emptyPresetPayload: PresetPayload = {
  values: { global: {}, perCharacter: {}, perFaction: {}, perPlace: {} },
  relationships: {},
};

/**
 * Picks the two sections by name, so a whole preset can be passed without its id and name ending
 * up in the text.
 */
const payloadText = ({ values, relationships }: PresetPayload): string =>
  JSON.stringify({ values, relationships }, null, 2);

export const NEW_PRESET: SimPresetDraft = {
  id: "",
  name: "",
  description: "",
  payloadJson: payloadText(emptyPresetPayload),
};

/**
 * Keeps the preset itself as `stored`, because the text has already lost whatever JSON cannot
 * write.
 */
export function presetDraftOf(preset: SimPreset): SimPresetDraft {
  const { id, name, description = "" } = preset;
  return { id, name, description, payloadJson: payloadText(preset), stored: preset };
}

/** The core checks the sections once more, but cannot say so well what one of them lacks. */
export function parsePresetPayload({
  payloadJson: text,
  stored,
}: Pick<SimPresetDraft, "payloadJson" | "stored">):
  | ({ ok: true } & PresetPayload)
  | { ok: false; error: string } {
  let payload: unknown;
  try {
    payload = JSON.parse(text);
  } catch (error) {
    return {
      ok: false,
      error: `The starting values could not be read. Check for a missing bracket, comma or quotation mark. (${messageOf(error)})`,
    };
  }
  // Valid JSON may still be null or a list, and the section lookups below need a mapping.
  if (!isMapping(payload)) {
    return { ok: false, error: "The starting values must begin with { and end with }." };
  }
  for (const section of ["values", "relationships"]) {
    if (!isMapping(payload[section])) {
      return { ok: false, error: `The starting values need a "${section}" section in curly brackets.` };
    }
  }
  // The cast runs ahead of the proof: so far both are known to be mappings, and their contents are
  // checked by `missingPart`.
  const { values, relationships } = payload as unknown as PresetPayload;
  const error = missingPart(values, relationships);
  if (error !== undefined) return { ok: false, error };
  // Compares with `stored` last, once the shape is known: an untouched null that stood for
  // Infinity becomes Infinity again, while one edited to 7 stays 7.
  return { ok: true, ...(withUnsayable({ values, relationships }, stored) as PresetPayload) };
}

function missingPart(values: object, relationships: object): string | undefined {
  // Names the first missing section only, so `{"global":{}}` is answered with "perCharacter".
  const section = Object.keys(emptyPresetPayload.values).find(
    (one) => !isMapping((values as Record<string, unknown>)[one]),
  );
  if (section) return `The "values" section needs a "${section}" section in curly brackets. It may be empty.`;
  const isComplete = (row: unknown) =>
    isMapping(row) && typeof row["type"] === "string" && isFiniteNumber(row["score"]);
  const [ends] = Object.entries(relationships).find(([, row]) => !isComplete(row)) ?? [];
  return (
    ends && `The relationship "${ends}" needs a "type" in quotation marks and a "score" that is a number.`
  );
}
