/** Loads, saves and removes the one word that is open. */
import { dequal } from "dequal";
import { useEffect, useState } from "react";

import type { VocabularyEntry, VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { messageOf, textOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import {
  draftFor,
  type EditDraft,
  expectedTokenFor,
  newDraft,
  takenUpAgain,
} from "../../store/edit-drafts.ts";
import { letGoOfForm, useKeptForm } from "../../store/kept-form.ts";
import { useVocabularyStore } from "../../store/vocabulary-store.ts";
import { vocabularyRoute } from "../routes.ts";
import { moveWordToBin, wordsWereSaved } from "../word-changes.ts";
import type { WorldLanguage } from "../world-languages.ts";
import { draftOfWord, newWordDraft, planWordSave, type WordDraft } from "./word-draft.ts";

interface OpenWord {
  kind: "open";
  /** The file and the world that the edit began from. */
  origin: EditDraft;
  /**
   * The word as last read from its file. The difference between this and `draft` is what counts as
   * unsaved.
   */
  saved: WordDraft;
  draft: WordDraft;
  /** Why the file cannot be understood; it can then only be moved to the Bin. */
  damage: string | undefined;
}

export type WordEditorState =
  | { kind: "loading" }
  | { kind: "missing" }
  | { kind: "failed"; message: string }
  | OpenWord;

export interface WordEditorOptions {
  language: WorldLanguage;
  words: readonly VocabularyIndexEntry[];
  /** Null for a word that is not saved yet. */
  wordId: string | null;
  onSaved: (wordId: string) => void;
  onRemoved: () => void;
}

/**
 * Compares by content, so a change that is typed back counts as none.
 */
const isChanged = (state: WordEditorState): boolean =>
  state.kind === "open" && !dequal(state.draft, state.saved);

/**
 * `saved` and `draft` begin as the same object, so a word just opened has no changes. The token in
 * `origin` later shows whether the file has moved on.
 */
function opened(wordId: string, word: VocabularyEntry): OpenWord {
  const saved = draftOfWord(wordId, word);
  return {
    kind: "open",
    origin: draftFor(wordId, word.token),
    saved,
    draft: saved,
    damage: word.parseErrors[0],
  };
}

/**
 * The proposed defaults are the baseline too: a new word left untouched is not unsaved work.
 */
function blankWord(languageId: string): OpenWord {
  const saved = newWordDraft(languageId, new Date());
  return { kind: "open", origin: newDraft(), saved, draft: saved, damage: undefined };
}

/**
 * Does not reject: a failed read becomes a state that the screen can show.
 */
async function readWord(languageId: string, wordId: string): Promise<WordEditorState> {
  try {
    const word = await bridge().loadVocabularyEntry(languageId, wordId);
    return word ? opened(wordId, word) : { kind: "missing" };
  } catch (error) {
    return { kind: "failed", message: messageOf(error) };
  }
}

export function useWordEditor({ language, words, wordId, onSaved, onRemoved }: WordEditorOptions) {
  const languageId = language.id;
  const address = vocabularyRoute(languageId, wordId ?? "");
  const [state, setState] = useState<WordEditorState>(() =>
    wordId === null ? blankWord(languageId) : { kind: "loading" },
  );
  /** The word as another program has left it since it was opened. */
  const [rival, setRival] = useState<WordEditorState | null>(null);
  const [isSaving, setSaving] = useState(false);
  const isDirty = isChanged(state);
  const revision = useVocabularyStore((vocabulary) => vocabulary.revision);

  // A word without changes follows its file: it may have been given a pronunciation, or edited by another program.
  useEffect(() => {
    // A new word has no file to follow, and changes by the person must not be overwritten by a
    // read.
    if (wordId === null || isDirty) return;
    let isWanted = true;
    // Asked again on arrival, since the person may have begun to type while the file was read.
    void readWord(languageId, wordId).then(
      (read) => isWanted && setState((now) => (isChanged(now) ? now : read)),
    );
    return () => void (isWanted = false);
  }, [languageId, wordId, isDirty, revision]);

  const edit = (change: (draft: WordDraft) => WordDraft) =>
    setState((now) => (now.kind === "open" ? { ...now, draft: change(now.draft) } : now));
  // Gives up the draft and any notice of a rival. The word is then without changes, so the effect
  // above reads the file afresh.
  const discard = () => {
    setState((now) => (now.kind === "open" ? { ...now, draft: now.saved } : now));
    setRival(null);
  };

  // Tells by its result whether the work went through. The message is not awaited, so the form is
  // free again while it is still open.
  async function whileSaving(work: () => Promise<void>, title: string, before = ""): Promise<boolean> {
    setSaving(true);
    try {
      await work();
      return true;
    } catch (error) {
      void alertDialog(`${before}${messageOf(error)}`, { title });
      return false;
    } finally {
      setSaving(false);
    }
  }

  async function save(): Promise<boolean> {
    if (state.kind !== "open" || isSaving) return false;
    const { origin, draft } = state;
    const runes = { map: language.writing_system.transliteration_map };
    // The word itself is left out, or it would be compared with its own saved entry.
    const others = words.filter(({ id }) => id !== origin.id);
    const plan = planWordSave(draft, languageId, runes, others);
    if (!plan.ok) {
      await alertDialog(plan.message, { title: plan.title });
      return false;
    }
    let isRivalled = false;
    const isDone = await whileSaving(async () => {
      const id = plan.wordId;
      // Under another id the word is a new file, and the old one stays.
      const token = expectedTokenFor(origin.id === id ? origin : { ...origin, id: null, token: ABSENT }, id);
      const answer = await bridge().saveVocabularyEntry(languageId, id, plan.frontmatter, draft.notes, token);
      if (!answer.ok) {
        // After a refusal the file is read again to learn why. If it is gone or has another token,
        // someone else changed it; otherwise the refusal is an ordinary error. Under a new id
        // there is no earlier state to compare with.
        const now = origin.id === id ? await readWord(languageId, id) : null;
        isRivalled = now?.kind === "missing" || (now?.kind === "open" && now.origin.token !== origin.token);
        if (!isRivalled) throw new Error(answer.error || "Could not save this word.");
        // Returns without an error, so `whileSaving` counts this as done. That is why the result
        // below also asks for `isRivalled`.
        return setRival(now);
      }
      // Brings the new token, without which the next save would still name the file as it was
      // before this one.
      const read = await readWord(languageId, id);
      // The person may have typed on while it was written.
      setState((now) =>
        now.kind === "open" && now.draft !== draft && read.kind === "open"
          ? { ...read, draft: { ...now.draft, fields: { ...now.draft.fields, id } } }
          : read,
      );
      setRival(null);
      onSaved(id);
      wordsWereSaved(languageId, [id], origin);
    }, "Save failed");
    return isDone && !isRivalled;
  }

  /** After a change elsewhere: the next save replaces it, or brings the word back. */
  function keepMine(): void {
    // Only prepares the draft and writes nothing; the following save does.
    setState((now) => {
      if (now.kind !== "open") return now;
      // The file is gone, so the word starts over as a new one and the next save can create it.
      if (rival?.kind !== "open") return { ...now, origin: newDraft() };
      // What came into the file since, and no field of the form shows, is nobody's to remove.
      const { fields } = now.draft;
      // Say the file gained a field x that neither the opened word nor the draft has: it is taken
      // over. A field that the person removed is still in `now.saved`, so it stays removed.
      const added = Object.entries(rival.saved.fields).filter(
        ([key]) => !Object.hasOwn(now.saved.fields, key) && !Object.hasOwn(fields, key),
      );
      const draft = { ...now.draft, fields: { ...fields, ...Object.fromEntries(added) } };
      // With the rival's origin the next save expects the file as it is now. `saved` stays the old
      // baseline, so the draft still counts as changed.
      return { ...now, origin: rival.origin, draft };
    });
    setRival(null);
  }

  /** After a change elsewhere: gives up this draft for what is saved. */
  function showSaved(): void {
    // The rival was just read, so its draft equals its saved word and the form is without changes.
    if (rival) setState(rival);
    setRival(null);
  }

  async function remove(): Promise<void> {
    // A word that was never saved has no file to move.
    if (state.kind !== "open" || state.origin.id === null) return;
    const { origin } = state;
    const id = state.origin.id;
    // Taken from the saved word, not the draft, so the question names what is in the file even if
    // the headword was retyped.
    const headword = textOrEmpty(state.saved.fields["headword"]).trim() || id;
    const question = `Move the word "${headword}" to the Bin? You can restore it from the Bin.`;
    const words = {
      title: "Move word to the Bin",
      okLabel: "Move to Bin",
      cancelLabel: "Keep it",
      danger: true,
    };
    if (!(await confirmDialog(question, words))) return;
    const move = () => moveWordToBin({ languageId, id, headword }, origin);
    // If the move fails, the form and its unsaved changes stay. They are let go only once the word
    // is in the Bin.
    if (!(await whileSaving(move, "Delete failed", "Nothing was deleted: "))) return;
    void letGoOfForm(address);
    onRemoved();
  }

  // Offers the word for keeping only while it differs from its file; null says that there is
  // nothing to keep.
  useKeptForm<OpenWord>({
    address,
    unsaved: state.kind === "open" && isDirty ? state : null,
    bringBack: (word) => setState({ ...word, origin: takenUpAgain(word.origin) }),
    canSave: true,
    isSaving,
    save,
    discard,
  });
  // `showSaved` is there only when the rival can be opened. Where the file was removed elsewhere,
  // nothing is saved to show, and `keepMine` or `discard` remain.
  return {
    state,
    isDirty,
    isSaving,
    isChangedElsewhere: rival !== null,
    keepMine,
    showSaved: rival?.kind === "open" ? showSaved : undefined,
    edit,
    discard,
    save,
    remove,
  };
}
