/** A simulation preset while it is being edited: its starting values are one text of JSON. */
import type { SimPreset } from "../../../common/world-settings.ts";
import { isPlainRecord } from "../../store/rules/plain-record.ts";
import { messageOf } from "../../store/world-data.ts";

type PresetPayload = Pick<SimPreset, "values" | "relationships">;

export interface SimPresetDraft {
  /** Empty for a preset that was never saved. */
  id: string;
  name: string;
  description: string;
  payloadJson: string;
}

export const emptyPresetPayload: PresetPayload = {
  values: { global: {}, perCharacter: {}, perFaction: {}, perPlace: {} },
  relationships: {},
};

const payloadText = ({ values, relationships }: PresetPayload): string =>
  JSON.stringify({ values, relationships }, null, 2);

export const NEW_PRESET: SimPresetDraft = {
  id: "",
  name: "",
  description: "",
  payloadJson: payloadText(emptyPresetPayload),
};

export function presetDraftOf(preset: SimPreset): SimPresetDraft {
  const { id, name, description = "" } = preset;
  return { id, name, description, payloadJson: payloadText(preset) };
}

/** The core checks what stands inside the two sections. */
export function parsePresetPayload(
  text: string,
): ({ ok: true } & PresetPayload) | { ok: false; error: string } {
  let payload: unknown;
  try {
    payload = JSON.parse(text);
  } catch (error) {
    return {
      ok: false,
      error: `The starting values could not be read. Check for a missing bracket, comma or quotation mark. (${messageOf(error)})`,
    };
  }
  if (!isPlainRecord(payload)) {
    return { ok: false, error: "The starting values must begin with { and end with }." };
  }
  for (const section of ["values", "relationships"]) {
    if (!isPlainRecord(payload[section])) {
      return { ok: false, error: `The starting values need a "${section}" section in curly brackets.` };
    }
  }
  const { values, relationships } = payload as unknown as PresetPayload;
  return { ok: true, values, relationships };
}
