/*
 * Draws the form for a passage: the two languages, register, mode, text and vocabulary depth. Its
 * values live in the translator store and not in the component, so `translate` is called without
 * any of them. The submit button and Ctrl or Cmd with Enter both end in `start`, which does
 * nothing unless AI can be used, a language is chosen and there is text.
 */
import { ENGLISH, type VocabularyDepth } from "../../../common/languages/translator.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { keysText } from "../../services/shortcuts-keys.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Select } from "../../widgets/select.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { choicesOf, type WorldLanguage } from "../world-languages.ts";
import { cancelTranslation, swapLanguages, translate } from "./translating.ts";
import { chooseLanguage, useTranslatorStore, write } from "./translator-store.ts";

const DEPTHS: readonly { value: VocabularyDepth; label: string }[] = [
  { value: "quick", label: "Quick" },
  { value: "standard", label: "Standard" },
  { value: "thorough", label: "Thorough" },
];

export interface PassageFormProps {
  /** Those whose translator is switched on. */
  languages: readonly WorldLanguage[];
  /**
   * Undefined while none is chosen. The form can be filled in all the same, but not sent.
   */
  language: WorldLanguage | undefined;
  canUseAi: boolean;
}

export function PassageForm({ languages, language, canUseAi }: PassageFormProps) {
  // Without a selector the form draws again at every change in the store.
  const { intoEnglish, register, mode, depth, input, running } = useTranslatorStore();
  // Merges a change into the store. The language and the text do not go this way but through
  // `chooseLanguage` and `write`; keep to those two when changing them.
  const set = useTranslatorStore.setState;
  const canTranslate = canUseAi && language !== undefined && hasText(input);
  // The check is needed here too, because the key handler calls this without passing the disabled
  // button.
  const start = () => void (canTranslate && translate());
  // The defaults cover a missing language as well as one without these lists. An empty list hides
  // its field below.
  const { registers = [], translation_modes: modes = [] } = language ?? {};
  const english = <span className="language-word">English</span>;
  // Made once and placed on the left or the right by `intoEnglish`. The disabled placeholder is
  // there only while no language is chosen, to match the value "".
  const constructed = (
    <Select
      aria-label="Language"
      value={language?.id ?? ""}
      onChange={chooseLanguage}
      options={[
        ...(language ? [] : [{ value: "", label: "Choose a language", disabled: true }]),
        ...choicesOf(languages),
      ]}
    />
  );
  // Key presses bubble up from the text area, where Enter alone has to stay a line break; hence
  // the check for Ctrl or Cmd.
  return (
    <form
      className="translator-section"
      aria-label="Passage"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        start();
      }}
      onKeyDown={(event) => event.key === "Enter" && (event.ctrlKey || event.metaKey) && start()}
    >
      <div className="translator-pair">
        {intoEnglish ? constructed : english}
        <IconButton
          icon="arrow-left-right"
          label="Swap the languages"
          // A language with the id of English could not be told from it as the source.
          disabled={language?.id === ENGLISH && !intoEnglish}
          onClick={swapLanguages}
        />
        {intoEnglish ? english : constructed}
      </div>
      <div className="hvk-fields">
        {registers.length > 0 && (
          <SelectField
            label="Register"
            emptyLabel="Any"
            value={register}
            options={choicesOf(registers)}
            onChange={(id) => set({ register: id ?? null })}
          />
        )}
        {modes.length > 0 && (
          <SelectField
            label="Mode"
            emptyLabel="Any"
            value={mode}
            options={choicesOf(modes)}
            onChange={(id) => set({ mode: id ?? null })}
          />
        )}
        <TextAreaField
          label={`Text in ${intoEnglish ? (language?.name ?? "the language") : "English"}`}
          prose
          rows={4}
          value={input}
          onChange={(text) => write({ input: text })}
          data-testid="translator-input"
        />
      </div>
      <div className="hvk-actions">
        <Segments
          label="Vocabulary depth"
          value={depth}
          options={DEPTHS}
          onChange={(chosen) => set({ depth: chosen })}
        />
        {running ? (
          // Beside Translate it would push that out of its place, and take the second press of a double click.
          <Button look="quiet" onClick={cancelTranslation}>
            Cancel
          </Button>
        ) : (
          <span className="hvk-note">How much of a large vocabulary is sent along.</span>
        )}
        <span className="hvk-end" />
        <Button
          look="primary"
          type="submit"
          title={keysText("Enter")}
          disabled={!canTranslate}
          busy={running !== null}
          busyLabel="Translating…"
          data-testid="translator-translate"
        >
          Translate
        </Button>
      </div>
    </form>
  );
}
