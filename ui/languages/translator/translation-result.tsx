/*
 * Shows one translation with its text field, its word-for-word gloss and notes, and, for a text in
 * a language of the world, the proposed words and the pronunciation. The text lives in the
 * translator store: typing goes there through changeResult, and redoSpan and translate put their
 * answers there, from where they come back as the result prop. Only the editing mode and the
 * selection are kept here.
 */
import { useRef, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type { VocabularyUsage } from "../../../common/languages/translator.ts";
import { AiErrorNotice } from "../../ai/ai-error-actions.tsx";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { WorldLanguage } from "../world-languages.ts";
import { CopyTextButton } from "./copy-text-button.tsx";
import { PronunciationPanel } from "./pronunciation-panel.tsx";
import { ProposalList } from "./proposal-list.tsx";
import type { TextSpan, TranslatorResultView } from "./result-view.ts";
import { redoSpan, translate } from "./translating.ts";
import { changeResult, useTranslatorStore } from "./translator-store.ts";

export interface TranslationResultProps {
  result: TranslatorResultView;
  /** Absent for a translation from the history whose language is not of this world: it can then only be read. */
  language: WorldLanguage | undefined;
  canUseAi: boolean;
}

export function TranslationResult({ result, language, canUseAi }: TranslationResultProps) {
  const { translation, intoEnglish, literal_gloss, notes, languageId } = result;
  // Both come from the store because redoSpan sets them there, at the start of a request and again
  // when its answer arrives.
  const isRedoing = useTranslatorStore((state) => state.isRedoing);
  const phraseMessage = useTranslatorStore((state) => state.phraseMessage);
  const field = useRef<HTMLTextAreaElement>(null);
  // The screen gives this component the result's key, so another result starts out read-only and
  // with nothing selected.
  const [isEditing, setEditing] = useState(false);
  // A selection means nothing in another text than the one it was made in.
  const [selection, setSelection] = useState<TextSpan & { of: string }>({ start: 0, end: 0, of: "" });
  // Trimmed for the label and for the test whether anything is selected. The button passes on the
  // untrimmed positions: with "karn" and its trailing space selected at 4 to 9, the label says
  // "karn" and redoSpan gets 4 to 9. Once the text changes, by typing or by a redone part, this is
  // empty until a new selection is made.
  const selected =
    selection.of === translation ? translation.slice(selection.start, selection.end).trim() : "";
  // The parts below that work on words need a known language and a text written in it. The check
  // for undefined is also what lets TypeScript accept language.registers further down.
  const writes = language !== undefined && !intoEnglish;

  function toggleEditing(): void {
    // isEditing keeps the value of this render after the call, so the test below still sees the
    // old one: false there means that editing has just been switched on, and only then is the
    // field focused.
    setEditing(!isEditing);
    // The menu gives the focus back to its button as it closes.
    if (!isEditing) setTimeout(() => field.current?.focus());
  }

  // The field stays selectable while it is read-only, so a part can be redone without switching to
  // editing.
  return (
    <>
      <section className="translator-section" aria-label="Result" data-testid="translator-result">
        <div className="language-head">
          <h2 className="hvk-eyebrow">In {intoEnglish ? "English" : (language?.name ?? languageId)}</h2>
          <CopyTextButton label="Copy" text={translation} />
          <Menu
            align="end"
            trigger={
              <Button size="small" look="quiet">
                {isEditing ? "Editing ▾" : "More ▾"}
              </Button>
            }
            lines={[
              {
                label: isEditing ? "Done editing" : "✎ Edit text",
                title: "Edit the translation text by hand",
                onSelect: toggleEditing,
              },
              {
                label: "↻ Translate again",
                title: "Run the whole passage again. Words already added are kept.",
                disabled: !canUseAi || !language,
                // Passing the result makes translate use its passage and direction instead of what
                // the box holds by now. The promise can be dropped because translate turns its
                // failures into an error in the store.
                onSelect: () => void translate(result),
              },
            ]}
          />
        </div>
        <textarea
          ref={field}
          className="hvk-input translation-text"
          aria-label="Translation"
          readOnly={!isEditing}
          spellCheck={intoEnglish}
          value={translation}
          onChange={({ target: { value } }) =>
            changeResult(result, (now) => ({ ...now, translation: value, userEdited: true }))
          }
          onSelect={({ currentTarget: { selectionStart: start, selectionEnd: end, value } }) =>
            setSelection({ start, end, of: value })
          }
        />
        {writes && (
          <div className="language-head">
            <span className="hvk-note hvk-clip">
              {selected ? `Selected: “${selected}”` : "Select a part of the translation to have it redone."}
            </span>
            <Button
              size="small"
              icon="refresh-cw"
              disabled={!canUseAi || !selected}
              busy={isRedoing}
              busyLabel="Redoing…"
              onClick={() => void redoSpan(selection)}
            >
              Redo selection
            </Button>
          </div>
        )}
        {phraseMessage &&
          ("note" in phraseMessage ? (
            <SeverityNotice severity="info" live>
              {phraseMessage.note}
            </SeverityNotice>
          ) : (
            <AiErrorNotice {...phraseMessage} testId="phrase-error" where="Translator" />
          ))}
        {(literal_gloss || notes) && (
          <Facts
            facts={[
              ...(literal_gloss
                ? [
                    [
                      result.userEdited ? "Word for word, before your changes" : "Word for word",
                      literal_gloss,
                    ] as const,
                  ]
                : []),
              ...(notes ? [["Notes", notes] as const] : []),
            ]}
          />
        )}
        <p className="hvk-note" title={result.model}>
          Translated by Tavro AI. {usageText(result.vocabulary)}
        </p>
      </section>
      {writes && (
        <>
          <ProposalList
            rows={result.proposals}
            languageId={languageId}
            registers={language.registers}
            canUseAi={canUseAi}
          />
          <PronunciationPanel languageId={languageId} translation={translation} canUseAi={canUseAi} />
        </>
      )}
    </>
  );
}

/**
 * Says how much of the vocabulary went along with the passage. For example, 12 sent out of 300
 * with the strategy "retrieved" reads as 12 of 300 words, chosen for this passage. A translation
 * from the history has no usage and gets no sentence.
 */
function usageText(usage: VocabularyUsage | null): string {
  if (!usage) return "";
  const { sent, total, strategy } = usage;
  // This has to come before the comparison of sent and total: with no words both are 0, and the
  // text would claim that the whole vocabulary was given.
  if (total === 0)
    return strategy === "fallback"
      ? "The vocabulary could not be read."
      : "The language had no words to draw on.";
  if (sent === total) return `It was given the whole vocabulary, ${counted(total, "word")}.`;
  // Reached only when the two numbers differ. The ending about the passage is kept for
  // "retrieved", as another strategy did not pick the words by it.
  return `It was given ${sent} of ${counted(total, "word")}${strategy === "retrieved" ? ", chosen for this passage" : ""}.`;
}
