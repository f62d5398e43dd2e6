/** Where the author left a pack's wizard. */
import { DEFAULT_WIZARD_STATE, WIZARD_STEPS, type WizardState } from "../../../common/studio/drafting.ts";
import { isOneOf, mappingOrEmpty, shown } from "../../../common/unknown-values.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  filledTexts,
  readAuthorFile,
  ShapeError,
} from "./author-files.ts";

/**
 * Makes a full state from whatever mapping it is given and refuses nothing: an unknown step
 * becomes `library`, and only a real `true` sets a flag, so the text `true` counts as false.
 */
function stateOf(document: Record<string, unknown>): WizardState {
  const { current_step: step } = document;
  const isKnown = isOneOf(WIZARD_STEPS, step);
  if (!isKnown)
    console.warn(`[devadidov] wizard-state: current_step "${shown(step)}" invalid; resetting to library`);
  return {
    current_step: isKnown ? step : "library",
    ...filledTexts(document, "last_visited_at"),
    skipped_library: document["skipped_library"] === true,
    skipped_entry_types: document["skipped_entry_types"] === true,
  };
}

const FILE: AuthorFile<WizardState> = {
  path: "_author/wizard-state.yaml",
  name: "wizard-state",
  lineWidth: 100,
  empty: () => DEFAULT_WIZARD_STATE,
  salvage: stateOf,
};

export const readWizardState = (base: AuthorFolder): Promise<WizardState> => readAuthorFile(base, FILE);

/**
 * Refuses what reading would mend, so a faulty step is not quietly stored as `library`.
 */
export async function writeWizardState(base: AuthorFolder, state: unknown): Promise<void> {
  const refuse = (field: string, detail: string) =>
    new ShapeError("WizardStateShapeError", field, `wizard-state invalid (${field}): ${detail}`);
  const given = mappingOrEmpty(state);
  if (!isOneOf(WIZARD_STEPS, given["current_step"]))
    throw refuse("current_step", `must be one of ${WIZARD_STEPS.join(" | ")}`);
  // Both flags must be given as booleans; leaving one out is refused too, since its type is then
  // `undefined`.
  const noFlag = ["skipped_library", "skipped_entry_types"].find((key) => typeof given[key] !== "boolean");
  if (noFlag) throw refuse(noFlag, "must be a boolean");
  // stateOf runs here to keep only the known keys; the earlier content is replaced, not merged.
  await changeAuthorFile(base, FILE, () => stateOf(given));
}
