/**
 * The model behind every entry editor. Fields change it, the store saves it, and screens only show it, so it works the
 * same without them. Whatever a person types is also kept on the disk until it is saved (`kept-drafts.ts`).
 */
import { createStore, type StoreApi } from "zustand/vanilla";

import type { FrontMatter } from "../../../common/entries.ts";
import { withPassagesOf } from "../../../common/hidden-words.ts";
import type { PersistenceStatus } from "../../../common/persistence.ts";
import { isFilledText, messageOf } from "../../../common/unknown-values.ts";
import { copiedFields, type EntryRecord, type LoadedEntry } from "../../store/loaded-entry.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { freeEntryId } from "../../store/entry-index.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "../../store/kept-drafts.ts";
import { newestRow } from "../../store/newest-rows.ts";
import type { SaveRefusal } from "../../store/world-state.ts";
import { tellOfWordsNotCopied } from "../../store/vocabulary-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  beginEdit,
  bodyOf,
  changesSince,
  draftOf,
  isEdited,
  BODY,
  keptChanges,
  onTopOf,
  partsChangedInBoth,
  withBody,
  withField,
  withoutChangesTo,
  withoutStubMark,
  type EntryEdit,
} from "./entry-edit.ts";
import { mendFile } from "../mend-file.ts";

export type SaveState =
  | { kind: "idle" }
  | { kind: "saving" }
  | { kind: "saved" }
  | { kind: "error"; message: string; remedy: SaveRemedy | null };

/**
 * What helps after a refused save: the entry's newer version, opening the world anew, which finishes what is left, or
 * mending the entry's file.
 */
export type SaveRemedy = "read-newer" | "open-again" | "mend-file";

const REMEDIES: ReadonlyMap<unknown, SaveRemedy> = new Map([
  ["editor-stale", "read-newer"],
  ["unreadable-target", "mend-file"],
  ["recovery-pending", "open-again"],
  ["interrupted-recoverable", "open-again"],
  ["lineage-refused", "open-again"],
  ["lineage-active-fenced", "open-again"],
] satisfies [PersistenceStatus, SaveRemedy][]);

const BOTH_CHANGED =
  "this entry was changed elsewhere too, and nothing was written over that. Above the text you can choose what stays.";

/** The entry was changed elsewhere while it is being edited here, and both changed the same parts. */
export interface EditConflict {
  newer: LoadedEntry;
  /** Front matter keys, and `BODY` for the text. */
  parts: readonly string[];
}

export interface EditState {
  draft: EntryRecord;
  body: string;
  /** The draft differs from what was loaded or last saved, or something was chosen beside it. */
  dirty: boolean;
  /** The last change was saved elsewhere, as on another computer. Undo in the form leaves it alone. */
  isFromFile: boolean;
  save: SaveState;
  conflict: EditConflict | null;
  /** The entry's file was removed while it is being edited; a save writes it again, beside whatever has its name now. */
  isGone: boolean;
}

export interface EntryEditController {
  readonly type: string;
  readonly id: string;
  /** Under which the unsaved changes are kept. */
  readonly draftKey: string;
  readonly state: Pick<StoreApi<EditState>, "getState" | "getInitialState" | "subscribe">;
  readonly draft: EntryRecord;
  readonly body: string;
  readonly save: SaveState;
  readonly dirty: boolean;
  /** Sets one front matter key; an absent value removes it. */
  patch(key: string, value: unknown): void;
  setBody(text: string): void;
  /** For a small form inside this one that saves for itself. The answer lets go of what was chosen there. */
  holdChoice(choice: ChoiceBeside): () => void;
  /** True when nothing is unsaved afterwards. */
  handleSave(): Promise<boolean>;
  handleDelete(): Promise<void>;
  handleDuplicate(): Promise<void>;
  /** Asks, then goes back to the entry as it was last saved. */
  handleCancel(): Promise<void>;
  /** Puts unsaved work in safety before a new entry is begun; false when the person would rather stay. */
  beforeNewEntry(): Promise<boolean>;
  /** Lets go of all changes. When it ends they are gone from the disk too, so that nobody offers them again. */
  discard(): Promise<void>;
  /** After a refused save: reads the world again, once the file is mended if that is what it needs. */
  readAgain(): Promise<void>;
  resolveConflict(keep: "mine" | "theirs"): void;
  /** Takes up the changes that were kept when Tavro last ended; they were made to the given version. */
  restoreKeptDraft(loadedAs: LoadedEntry): Promise<void>;
  /** Follows the world store until the answered function is called. */
  connect(): () => void;
}

/** Files beside an entry that its editor saves with it, such as the drawing of a map. */
export interface OwnFiles {
  /** Under this key the draft holds what is not written yet. It never reaches the entry's file. */
  draftKey: string;
  /** Writes that and takes it out of the draft, before the entry is saved. What it throws is why the save failed. */
  save(controller: EntryEditController): Promise<void>;
  /** Makes the files of a copy, and answers the fields that name them. */
  copy(entry: EntryRecord, copyId: string): Promise<FrontMatter>;
}

/** Chosen, and not added yet. Saving or leaving the form is meant for it too. */
export interface ChoiceBeside {
  /** False when it was refused, which the small form says itself. */
  save(): Promise<boolean>;
  discard(): void;
}

export interface EditControllerOptions {
  ownFiles?: OwnFiles | undefined;
  /** Front matter keys that the screen around the form edits itself. */
  externallyManagedKeys?: readonly string[] | undefined;
  openEntry: (type: string, id: string) => void;
  /** Asks, and answers whether the entry has gone. */
  moveToBin: (row: LoadedEntry) => Promise<boolean>;
  /** Goes elsewhere, once the entry is gone. */
  leave: () => void;
}

/** Another program may write again while a save is put on top of what it wrote. */
const MORE_TRIES = 3;

/** One object, so that what shows how saving goes is not drawn again at every letter. */
const IDLE: SaveState = { kind: "idle" };

export function createEntryEditController(
  row: LoadedEntry,
  options: EditControllerOptions,
): EntryEditController {
  const { type } = row;
  const { id } = row.entry;
  const world = useWorldStore.getState().path;
  const draftKey = recoveryDraftKey(world ?? "", type, id);
  const managed = new Set(options.externallyManagedKeys);

  let edit = beginEdit(row);
  let saving: Promise<boolean> | null = null;
  /** Another form of the entry may be open by now, when a save ends that was begun here. */
  let isLeft = false;
  const choices = new Set<ChoiceBeside>();
  const state = createStore<EditState>()(() => ({
    draft: row.entry,
    body: row.body,
    dirty: false,
    isFromFile: false,
    save: IDLE,
    conflict: null,
    isGone: false,
  }));

  const isOpenWorld = () => useWorldStore.getState().path === world;

  /** The entry as it is now, also under another file name. Changes to it never go to another one that has its name. */
  function currentRow(): LoadedEntry | undefined {
    if (!isEdited(edit)) return useWorldStore.getState().getEntryById(id, type);
    const { conflict } = state.getState();
    // A copy may get an identity of its own while the question is open. What never had one may be another entry by then.
    const hadIdentity = isFilledText(edit.loaded.entry["object_uid"]);
    return newestRow((hadIdentity && conflict?.newer) || edit.loaded);
  }

  const isUnsaved = (one: EntryEdit) => isEdited(one) || choices.size > 0;

  function show(next: EntryEdit, also: Partial<EditState> = {}): void {
    const before = edit;
    edit = next;
    const dirty = isUnsaved(next);
    const isSameDraft = before.loaded === next.loaded && sameFields(before.fields, next.fields);
    state.setState({
      ...(!isSameDraft && { draft: draftOf(next) }),
      body: bodyOf(next),
      dirty,
      isFromFile: false,
      ...also,
    });
    if (isLeft) return;
    useUnsavedEntriesStore.getState().setDirty(type, id, dirty);
    if (isEdited(next)) {
      const { draft, body } = state.getState();
      const { byteHash: loadedAs, entry, body: loadedBody } = next.loaded;
      keepDraft(draftKey, { loadedAs, base: { entry, body: loadedBody }, entry: draft, body });
    } else if (isEdited(before)) void discardKeptDraft(draftKey);
  }

  /** A person's own change: whatever the last save said is over. */
  function change(next: EntryEdit): void {
    const { conflict } = state.getState();
    // The draft shows the older version until the person has decided, so this may be over words that they never saw.
    const parts = conflict ? partsChangedInBoth(next, conflict.newer) : [];
    show(next, {
      ...(!saving && { save: IDLE }),
      ...(conflict && parts.length > 0 && { conflict: { ...conflict, parts } }),
    });
  }

  /** Takes over what was saved elsewhere, and puts the changes made here on top of it. */
  function follow(): void {
    if (saving || !isOpenWorld() || useWorldStore.getState().status !== "ready") return;
    const newer = currentRow();
    if (!newer) {
      // Once it is saved under the name that another program gave it, its page is about to open.
      if (!state.getState().isGone && !newestRow(edit.loaded)) state.setState({ isGone: true });
      return;
    }
    const { conflict, isGone } = state.getState();
    if (newer === edit.loaded && !isGone) return;
    if (newer === conflict?.newer) return;
    putOn(newer, edit);
  }

  /** Changes to an older version, on top of this one; what both changed is for the person to decide. */
  function putOn(newer: LoadedEntry, changes: EntryEdit): void {
    const parts = partsChangedInBoth(changes, newer);
    if (parts.length > 0) show(changes, { conflict: { newer, parts }, isGone: false });
    else show(onTopOf(changes, newer), { conflict: null, isGone: false, isFromFile: newer !== edit.loaded });
  }

  /** Puts what was written here on what another program saved; false when that is for the person to decide. */
  async function catchUp(): Promise<boolean> {
    await useWorldStore.getState().takeInChanges();
    if (!isOpenWorld()) return false;
    const newer = currentRow();
    if (newer && newer !== edit.loaded) putOn(newer, edit);
    return newer ? state.getState().conflict === null : state.getState().isGone;
  }

  /** The entry's file is gone. Another one may have its name by now. */
  function writeAgain(draft: EntryRecord, body: string): Promise<LoadedEntry> {
    const { entries, getEntryById, createEntry } = useWorldStore.getState();
    const freeId = getEntryById(id, type) ? freeEntryId(entries, id) : id;
    return createEntry(type, { ...draft, id: freeId }, body);
  }

  async function save(triesLeft = MORE_TRIES): Promise<boolean> {
    const { ownFiles } = options;
    let sent = edit;
    let written: LoadedEntry | undefined;
    state.setState({ save: { kind: "saving" } });
    try {
      // A copy of this world has the same entry, and would take the changes.
      if (!isOpenWorld()) throw new Error("Another world was opened, so nothing was saved.");
      if (ownFiles && edit.fields.has(ownFiles.draftKey)) {
        await ownFiles.save(controller);
        if (!isOpenWorld()) throw new Error("Another world was opened, so the entry was not saved.");
        sent = withoutChangesTo(edit, [ownFiles.draftKey]);
      }
      const { draft: current, body, isGone } = state.getState();
      const draft = withoutStubMark(sent === edit ? current : draftOf(sent), body);
      if (isGone) written = await writeAgain(draft, body);
      else await useWorldStore.getState().updateEntry({ ...sent.loaded, entry: draft, body });
    } catch (error) {
      const { status } = error as Partial<SaveRefusal>;
      const isOvertaken = status === "editor-stale" || status === "target-exists";
      if (isOvertaken && triesLeft > 0 && (await catchUp())) return save(triesLeft - 1);
      const needsDecision = status === "editor-stale" && state.getState().conflict !== null;
      const problem = needsDecision
        ? { message: BOTH_CHANGED, remedy: null }
        : { message: messageOf(error), remedy: REMEDIES.get(status) ?? null };
      state.setState({ save: { kind: "error", ...problem } });
      return false;
    }
    // The person may have typed while the core wrote.
    const saved =
      written ??
      ((isOpenWorld() && currentRow()) || {
        ...sent.loaded,
        entry: draftOf(sent),
        body: bodyOf(sent),
      });
    const rest = changesSince(sent, edit, saved);
    const isDone = !isEdited(rest);
    show(rest, { save: isDone ? { kind: "saved" } : IDLE, conflict: null, isGone: false });
    // Its page is another one under another name.
    if (isDone && !isLeft && isOpenWorld() && saved.entry.id !== id) options.openEntry(type, saved.entry.id);
    return isDone;
  }

  const controller: EntryEditController = {
    type,
    id,
    draftKey,
    state,
    get draft() {
      return state.getState().draft;
    },
    get body() {
      return state.getState().body;
    },
    get save() {
      return state.getState().save;
    },
    get dirty() {
      return state.getState().dirty;
    },

    patch(key, value) {
      if (!managed.has(key)) change(withField(edit, key, value));
    },
    setBody: (text) => change(withBody(edit, text)),
    holdChoice(choice) {
      const tell = () => {
        const dirty = isUnsaved(edit);
        state.setState({ dirty });
        if (!isLeft) useUnsavedEntriesStore.getState().setDirty(type, id, dirty);
      };
      choices.add(choice);
      tell();
      return () => {
        choices.delete(choice);
        tell();
      };
    },

    async handleSave() {
      // What was typed since is not in the save that runs.
      while (saving) {
        if (!(await saving) && state.getState().save.kind === "error") return false;
      }
      if (isEdited(edit) || state.getState().isGone) {
        saving = save().finally(() => {
          saving = null;
          follow();
        });
        if (!(await saving)) return false;
      }
      for (const choice of choices) {
        const isSaved = await choice.save();
        state.setState({ save: isSaved ? { kind: "saved" } : IDLE });
        if (!isSaved) return false;
      }
      return true;
    },

    async handleDelete() {
      if (!(await options.moveToBin(currentRow() ?? edit.loaded))) return;
      // What was not saved stays kept, and is offered again should the entry come back. Here it holds nobody up.
      state.setState({ dirty: false });
      useUnsavedEntriesStore.getState().setDirty(type, id, false);
      // The question about unsaved work goes with the next drawing.
      await new Promise((drawn) => setTimeout(drawn));
      options.leave();
    },

    async handleDuplicate() {
      if (!(await confirmLeave())) return;
      const { entries, createEntry } = useWorldStore.getState();
      const original = currentRow() ?? edit.loaded;
      const { entry, body } = original;
      const copyId = freeEntryId(entries, id);
      try {
        const files = options.ownFiles && (await options.ownFiles.copy(entry, copyId));
        await createEntry(
          type,
          { ...copiedFields(entry), ...files, id: copyId, name: `${entry.name || id} (copy)` },
          body,
        );
      } catch (error) {
        return void alertDialog(messageOf(error), { title: "No copy was made" });
      }
      options.openEntry(type, copyId);
      await tellOfWordsNotCopied(original);
    },

    async handleCancel() {
      const isSure = await confirmDialog("Your changes since the last save will be gone.", {
        title: "Discard your changes?",
        okLabel: "Discard",
        cancelLabel: "Keep editing",
        danger: true,
      });
      if (isSure) await controller.discard();
    },

    beforeNewEntry: () => confirmLeave(),

    discard() {
      for (const choice of choices) choice.discard();
      show(beginEdit(edit.loaded), { save: IDLE, conflict: null });
      const newer = isOpenWorld() && currentRow();
      if (newer) show(beginEdit(newer));
      return discardKeptDraft(draftKey);
    },

    async readAgain() {
      const { save: refused } = state.getState();
      const needsMending = refused.kind === "error" && refused.remedy === "mend-file";
      await (needsMending ? mendFile(edit.loaded.relativePath) : useWorldStore.getState().reload());
      follow();
      state.setState({ save: IDLE });
    },

    resolveConflict(keep) {
      const { conflict } = state.getState();
      if (!conflict) return;
      const { newer, parts } = conflict;
      const kept = keep === "mine" ? edit : withoutChangesTo(edit, parts);
      // What was hidden elsewhere meanwhile is still meant to be.
      const isOther = kept.body !== null && parts.includes(BODY);
      const body = isOther ? withPassagesOf(kept.body, newer.body) : kept.body;
      show(onTopOf({ ...kept, body }, newer), { conflict: null, save: IDLE });
    },

    async restoreKeptDraft(loadedAs) {
      const kept = await loadKeptDraft(draftKey);
      const changes = kept && keptChanges(kept, loadedAs);
      if (changes) putOn(edit.loaded, changes);
    },

    connect() {
      isLeft = false;
      follow();
      const unsubscribe = useWorldStore.subscribe(follow);
      return () => {
        unsubscribe();
        isLeft = true;
        // Changes that are still there were not let go of by the person; they stay kept and are offered again.
        if (isOpenWorld()) useUnsavedEntriesStore.getState().setDirty(type, id, false);
      };
    },
  };
  return controller;
}

function sameFields(one: ReadonlyMap<string, unknown>, other: ReadonlyMap<string, unknown>): boolean {
  return (
    one === other ||
    (one.size === other.size && [...one].every(([key, value]) => other.get(key) === value && other.has(key)))
  );
}
