/*
 * Draws the panel for one word and leaves the work to `useWordEditor`, which supplies both the
 * state and the actions. The state's `kind` decides what fills the form: a skeleton, an empty
 * state, a failure with a retry, or the open word. An open word whose file is damaged shows its
 * raw notes in place of the fields, and gets no Save button.
 */
import { useId } from "react";

import { refreshVocabulary } from "../../store/vocabulary-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { useWordEditor, type WordEditorOptions } from "./use-word-editor.ts";
import { writtenText } from "./word-draft.ts";
import { WordFields } from "./word-fields.tsx";

export interface WordEditorProps extends WordEditorOptions {
  onClose: () => void;
}

/** One word, beside the list of its language. */
export function WordEditor({ onClose, ...options }: WordEditorProps) {
  // The hook receives the options whole. A `wordId` of null means a word that is still to be made,
  // which changes the title and when saving is allowed.
  const { language, words, wordId } = options;
  const editing = useWordEditor(options);
  const { state, isDirty, isSaving, edit, discard, save, remove } = editing;
  // The footer with the Save button stands outside the form element. This id, given to both, is
  // what lets the button submit the form.
  const form = useId();
  // Null in every state but "open", so the fields and the whole footer are absent while there is
  // no draft to act on.
  const word = state.kind === "open" ? state : null;
  // Taken from `saved`, not from the draft, so the title does not change with each letter typed.
  // Without a saved headword, or before the word is open, the id stands in.
  const title = wordId === null ? "New word" : writtenText(word?.saved.fields["headword"]) || wordId;
  return (
    <aside className="word-editor" aria-label="Word editor" data-testid="word-editor">
      <header className="language-head">
        <h2 className="hvk-heading hvk-clip">{title}</h2>
        <IconButton icon="x" label="Close this word" onClick={onClose} />
      </header>
      <form
        id={form}
        className="hvk-scroll"
        onSubmit={(event) => {
          // The browser would otherwise send the form itself and load the page anew.
          event.preventDefault();
          // The same condition that enables the Save button, so a submit that comes another way
          // does not save an unchanged word. A new word passes even when untouched.
          if (isDirty || wordId === null) void save();
        }}
      >
        {state.kind === "loading" && <Skeleton />}
        {state.kind === "missing" && (
          <EmptyState icon="search" title="This word is not here" body="It may have been moved to the Bin." />
        )}
        {state.kind === "failed" && (
          <SeverityNotice severity="danger" actions={<RetryButton onRetry={refreshVocabulary} />}>
            This word could not be read. {state.message}
          </SeverityNotice>
        )}
        {editing.isChangedElsewhere && (
          <ChangedElsewhere what="This word" onShowSaved={editing.showSaved} onKeepMine={editing.keepMine} />
        )}
        {word &&
          (word.damage === undefined ? (
            <WordFields
              language={language}
              words={words}
              fileId={word.origin.id}
              draft={word.draft}
              edit={edit}
            />
          ) : (
            <>
              <SeverityNotice severity="warn" actions={<RetryButton onRetry={refreshVocabulary} />}>
                Tavro cannot understand this word’s file, so it cannot be edited here. Repair it in a text
                editor.
              </SeverityNotice>
              <p className="hvk-note">{word.damage}</p>
              <pre className="hvk-code">{word.draft.notes}</pre>
            </>
          ))}
      </form>
      {word && (
        <footer className="hvk-footbar">
          {word.origin.id !== null && (
            <Button look="danger" disabled={isSaving} onClick={() => void remove()}>
              Move to Bin
            </Button>
          )}
          <span className="hvk-end" />
          {isDirty && (
            <Button look="quiet" disabled={isSaving} onClick={discard}>
              Discard changes
            </Button>
          )}
          {word.damage === undefined && (
            <Button
              look="primary"
              type="submit"
              form={form}
              disabled={!isDirty && wordId !== null}
              busy={isSaving}
              busyLabel="Saving…"
              data-testid="word-save"
            >
              {isDirty || wordId === null ? "Save" : "Saved"}
            </Button>
          )}
        </footer>
      )}
    </aside>
  );
}
