/*
 * Holds the form of one entry type and the actions that save, reset, promote or remove it. Edits
 * change only `draft`; `saved` is the type as last read from the disk, with the token that a write
 * has to send along. After a save or a reset the type is read again, so that the next write
 * carries the new token. Actions read `now.current` after a wait, because the values they were
 * drawn with may be old by then. Row handlers pass through `useLasting`, which keeps their
 * identity while their work follows the latest draw.
 */
import { dequal } from "dequal";
import { useLayoutEffect, useMemo, useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { WorldSaves } from "../../../common/bridge/devadidov.ts";
import type { Schema, SchemaFieldType, SchemaStatGrid } from "../../../common/schemas.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { expectedTokenFor, takenUpAgain } from "../../store/edit-drafts.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { entriesWithClassData } from "../../store/rules/classes/classes.ts";
import { saveInWorld } from "../../store/world-commits.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { classesRemoval } from "./classes-removal.ts";
import { readSavedType, type OpenedEntryType, type SavedType } from "./open-entry-type.ts";
import {
  afterSave,
  draftProblem,
  fieldLabel,
  toDraft,
  toSchema,
  withFieldMoved,
  withFieldPatch,
  withFieldType,
  withGrid,
  withNewField,
  withNewGrid,
  withNewStat,
  withoutField,
  type DraftField,
  type FieldPatch,
  type SchemaDraft,
} from "./schema-draft.ts";

/**
 * "saving" is also a lock: `save` refuses to start during it, and the hook reports it as busy.
 */
export type SaveStatus =
  | { kind: "idle" }
  | { kind: "saving" }
  | { kind: "saved" }
  /** `uid`: the field to mend. `isChangedElsewhere`: the file is not the one that this draft was made from. */
  | { kind: "error"; message: string; uid?: string | undefined; isChangedElsewhere?: boolean };

export type PromoteStatus = "idle" | "promoting" | "saved";

/**
 * The removal of the classes field while it waits for an answer. `characters` are those found when
 * the deletion was asked for, and `removeClasses` works on that same list.
 */
export interface PendingClassesRemoval {
  uid: string;
  fieldName: string;
  characters: readonly LoadedEntry[];
}

/**
 * Milliseconds for which the mark of a finished promotion stays before it goes back to idle.
 */
const PROMOTED_SHOWN_MS = 1800;

/** The state and the actions of one opened entry type. `leave` is called once it is in the Bin. */
export function useEntryTypeEditor(opened: OpenedEntryType, leave: () => void) {
  const { builtIn } = opened;
  const [saved, setSaved] = useState(opened.saved);
  // Made on the first draw only. A different `opened` later on does not replace the draft, so
  // another type needs a newly mounted editor.
  const [draft, setDraft] = useState(() => toDraft(startOf(opened)));
  const [personalDefault, setPersonalDefault] = useState(opened.personalDefault);
  const [status, setStatus] = useState<SaveStatus>({ kind: "idle" });
  const [promoteStatus, setPromoteStatus] = useState<PromoteStatus>("idle");
  const [isBusy, setBusy] = useState(false);
  const [isGone, setGone] = useState(false);
  const [classesToRemove, setClassesToRemove] = useState<PendingClassesRemoval | null>(null);
  /** The field or grid whose name has the keyboard next. */
  const [toName, setToName] = useState<string | null>(null);
  const [openField, setOpenField] = useState<string | null>(null);

  // The saved type takes the same way through `toDraft` and `toSchema` as the draft, so that what
  // the conversion itself alters does not count as an edit. A built-in type that the world lacks
  // is compared with its built-in shape, and is unchanged until something is typed.
  const isDirty = useMemo(() => {
    const unchanged = toSchema(toDraft(startOf({ saved, builtIn })));
    return !isGone && !dequal(toSchema(draft), unchanged);
  }, [draft, saved, builtIn, isGone]);
  const unsaved = isDirty ? { draft, saved } : null;
  // Actions run long after they were drawn, and the person goes on typing.
  const now = useRef({ draft, saved });
  // Filled after a draw, so right after `setDraft` it still holds the draft from before.
  useLayoutEffect(() => void (now.current = { draft, saved }), [draft, saved]);

  const name = draft.name.trim() || draft.id;
  // A function and not a value, so that each write sends the token of the latest read, also when a
  // question stood open in between.
  const token = (): string => expectedTokenFor(now.current.saved.edit, draft.id);
  const saveType = (message: string, write: (core: WorldSaves) => Promise<unknown>): Promise<unknown> =>
    saveInWorld([`_schemas/${draft.id}.yaml`], message, write);
  const fail = (message: string): void => setStatus({ kind: "error", message });

  // An edit clears "saved" or an error, which spoke of an earlier draft. A running save keeps its
  // status, since dropping it would let a second save start.
  const change = (next: (before: SchemaDraft) => SchemaDraft): void => {
    setDraft(next);
    setStatus((before) => (before.kind === "saving" ? before : { kind: "idle" }));
  };

  /** Takes over what is on the disk now, into the form too when asked. */
  const adopt = async (options: { resetDraft: boolean }): Promise<SavedType> => {
    // When the read fails, this throws before any state has changed. When the type is no longer on
    // the disk, `saved` says so, but the draft stays, as there is nothing to fill it from.
    const next = await readSavedType(draft.id);
    setSaved(next);
    if (options.resetDraft && next.schema) setDraft(toDraft(next.schema));
    return next;
  };

  /** The type has landed, so it must not pass for unsaved where it only cannot be read back. Null then. */
  const readBack = async (): Promise<SavedType | null> => {
    try {
      return await adopt({ resetDraft: false });
    } catch (error) {
      fail(`This type is saved, but Tavro could not read it again: ${messageOf(error)}`);
      return null;
    }
  };

  // True means that the write has landed, even where the type could not be read back afterwards.
  // False means that this call saved nothing.
  const save = async (): Promise<boolean> => {
    if (isBusy || status.kind === "saving") return false;
    const problem = draftProblem(now.current.draft);
    if (problem) {
      setStatus({ kind: "error", message: `Nothing was saved. ${problem.sentence}`, uid: problem.uid });
      if (problem.uid) setOpenField(problem.uid);
      return false;
    }
    setStatus({ kind: "saving" });
    // Kept for `afterSave`, which has to bring together what was sent and what the person typed
    // while the write ran.
    const sent = toSchema(now.current.draft);
    try {
      await saveType(`Save entry type ${name}`, (core) => core.schemasSave(sent, token()));
    } catch (error) {
      const message = withReason("Nothing was saved:", error);
      // The file is looked at before the new status is set, so the form stays at "saving" until
      // that answer is there.
      setStatus({ kind: "error", message, isChangedElsewhere: await hasChanged(now.current.saved) });
      return false;
    }
    const landed = await readBack();
    setDraft((before) => afterSave(before, sent));
    // Without a read-back the error that `readBack` has set stays on screen.
    if (landed) setStatus({ kind: "saved" });
    return true;
  };

  /** Runs an action on the whole type that ends with its saved form on screen. */
  const replaceWhole = async (
    { fields }: Schema,
    write: (core: WorldSaves) => Promise<unknown>,
  ): Promise<void> => {
    setStatus({ kind: "saving" });
    // Compared with the token after the write, to see whether the file was touched. The same token
    // alone is no failure: where the fields are already those that were asked for, the reset
    // counts as done.
    const before = token();
    try {
      await saveType(`Reset entry type ${name}`, write);
    } catch (error) {
      return fail(withReason("Reset failed:", messageOf(error) || "unknown error"));
    }
    const landed = await readBack();
    if (!landed?.schema) return;
    // The core writes nothing, and refuses nothing, where it no longer finds a built-in shape.
    if (landed.edit.token === before && !dequal(landed.schema.fields, fields)) {
      return fail(
        "Nothing was reset: Tavro no longer finds this type in the world’s game system. Open this world again, then try once more.",
      );
    }
    // Unlike a save, this drops whatever is in the form, including what was typed during the
    // write.
    setDraft(toDraft(landed.schema));
    setStatus({ kind: "idle" });
  };

  const resetToBuiltIn = async (): Promise<void> => {
    if (!builtIn) return;
    const message = `Reset "${name}" to its bundled default? Any custom edits you made to this entry type will be lost. Existing entries that use fields you've removed from the default will keep their on-disk values; the editor just won't surface them.`;
    const words = {
      title: "Reset entry type",
      okLabel: "Reset to default",
      cancelLabel: "Keep it",
      danger: true,
    };
    if (await confirmDialog(message, words)) {
      // `builtIn` serves only for the comparison of fields afterwards. The write sends just the id
      // and the token, and the core finds the shape itself.
      await replaceWhole(builtIn, (core) => core.schemasResetToBundled(draft.id, token()));
    }
  };

  const resetToPersonalDefault = async (): Promise<void> => {
    if (!personalDefault) return;
    const message = `Reset "${name}" to your personal default? Any custom edits you made to this entry type in this pack will be lost. Existing entries that use fields not in your personal default will keep their on-disk values; the editor just won't surface them.`;
    const words = {
      title: "Reset to personal default?",
      okLabel: "Reset to personal default",
      cancelLabel: "Keep it",
      danger: true,
    };
    if (await confirmDialog(message, words)) {
      // The entries lie in this world's folder, and would vanish from the world with another one.
      const { folder } = now.current.draft;
      const schema = { ...personalDefault.schema, folder };
      await replaceWhole(schema, (core) => core.schemasSave(schema, token()));
    }
  };

  const promote = async (): Promise<void> => {
    const message = `You already have a personal default for "${name}". Overwrite it with the current shape?`;
    const words = {
      title: "Overwrite personal default?",
      okLabel: "Overwrite personal default",
      cancelLabel: "Keep it",
      danger: true,
    };
    // The question comes only where there is a personal default to overwrite; the first promotion
    // writes at once.
    if (personalDefault && !(await confirmDialog(message, words))) return;
    setPromoteStatus("promoting");
    // Overwriting keeps the earlier choice, also when it is false, because `??` gives way only for
    // null or undefined.
    const default_for_new_packs = personalDefault?.default_for_new_packs ?? true;
    // Takes the draft as it stands after the question, with edits that the world has not saved.
    const record = { schema: toSchema(now.current.draft), default_for_new_packs };
    try {
      await bridge().personalDefaultsWrite(record);
      setPersonalDefault(record);
      setPromoteStatus("saved");
      // Goes back to idle only from "saved". If a second promotion starts after 1000 ms and is
      // still running at 1800, this timer finds "promoting" and leaves it alone.
      setTimeout(
        () => setPromoteStatus((before) => (before === "saved" ? "idle" : before)),
        PROMOTED_SHOWN_MS,
      );
    } catch (error) {
      setPromoteStatus("idle");
      fail(`Promote failed: ${messageOf(error)}`);
    }
  };

  const moveToBin = async (): Promise<void> => {
    if (builtIn) return;
    // A type without entries may have no list in the index, which counts as 0.
    const count = entryIndexOf(useWorldStore.getState().entries).byType.get(draft.id)?.length ?? 0;
    const words = {
      title: "Move entry type to the Bin",
      okLabel: "Move entry type to the Bin",
      cancelLabel: "Keep it",
      danger: true,
    };
    if (!(await confirmDialog(binQuestion(name, count), words))) return;
    setBusy(true);
    try {
      await useWorldStore.getState().removeEntryTypeWithEntries(draft.id, token(), name);
      // Set before `leave`, so that an edited draft no longer counts as unsaved for a type that is
      // in the Bin. The editor stays busy on this path; only a failure frees it again.
      setGone(true);
      leave();
    } catch (error) {
      setBusy(false);
      fail(withReason("Delete failed:", messageOf(error) || "unknown error"));
    }
  };

  const deleteField = async (field: DraftField): Promise<void> => {
    const fieldName = fieldLabel(field);
    // Where entries hold class data, this field gets a question of its own: the deletion is put
    // aside in `classesToRemove`, and the draft stays as it is until `removeClasses` runs. Without
    // such entries it goes the way of other fields.
    if (draft.id === "character" && field.id === "classes") {
      const characters = entriesWithClassData(useWorldStore.getState().entries);
      if (characters.length > 0) {
        setClassesToRemove({ uid: field._uid, fieldName, characters });
        return;
      }
    }
    const message = `Delete field "${fieldName}"? Existing entries that set this field will keep the value on disk; you can re-add the field later if needed.`;
    const words = { title: "Delete field", okLabel: "Delete field", cancelLabel: "Keep it", danger: true };
    // A field that was never saved holds nothing yet.
    if (field.isNew || (await confirmDialog(message, words)))
      change((before) => withoutField(before, field._uid));
  };

  const removeClasses = async (): Promise<void> => {
    if (!classesToRemove) return;
    setBusy(true);
    try {
      // Built from the saved type and not from the draft, so other unsaved edits are not written
      // along. This removal goes to the world at once, while deleting an ordinary field changes
      // only the draft until the next save.
      const removal = classesRemoval(now.current.saved, classesToRemove.characters);
      await useWorldStore.getState().persistCrossFamily(removal);
      // Fetches the new token for the next save and leaves the other edits in the form.
      if (removal.authored.length > 0) await adopt({ resetDraft: false });
      setDraft((before) => withoutField(before, classesToRemove.uid));
    } catch (error) {
      fail(withReason("Classes were not removed, and no character was changed:", error));
    } finally {
      setBusy(false);
      setClassesToRemove(null);
    }
  };

  /** The same functions for as long as the editor is open, so that a key press draws one row again and not a hundred. */
  const rows = useLasting({
    // One field is open at most: opening another closes the first, and the same one again closes
    // it.
    toggleField: (uid: string) => setOpenField((before) => (before === uid ? null : uid)),
    patchField: (uid: string, patch: FieldPatch) => change((before) => withFieldPatch(before, uid, patch)),
    changeFieldType: (uid: string, type: SchemaFieldType) =>
      change((before) => withFieldType(before, uid, type)),
    moveField: (uid: string, by: number) => change((before) => withFieldMoved(before, uid, by)),
    /** To where the other field stands now. */
    moveFieldTo: (uid: string, other: string) => {
      // Turns two places into the distance that `withFieldMoved` takes. With fields a, b and c,
      // moving a to c gives 2 - 0 = 2, and c to a gives 0 - 2 = -2. The draft is read at the time
      // of the call, so earlier moves are counted in.
      const places = now.current.draft.fields.map((field) => field._uid);
      const by = places.indexOf(other) - places.indexOf(uid);
      if (by !== 0) change((before) => withFieldMoved(before, uid, by));
    },
    deleteField: (field: DraftField) => void deleteField(field),
    /** Called by the input that took the keyboard. */
    named: () => setToName(null),
  });

  return {
    draft,
    rows,
    saved,
    builtIn,
    personalDefault,
    status,
    promoteStatus,
    isBusy: isBusy || status.kind === "saving",
    isDirty,
    unsaved,
    // Draft and saved type come back as a pair, so that the draft is measured against the file it
    // was made from.
    bringBack: (kept: NonNullable<typeof unsaved>) => {
      setSaved({ ...kept.saved, edit: takenUpAgain(kept.saved.edit) });
      setDraft(kept.draft);
    },
    toName,
    openField,
    classesToRemove,

    change,
    addField: (type: SchemaFieldType) => {
      // Worked out here and not inside an updater, because the new uid is needed at once to open
      // the field and to send the keyboard to its name.
      const next = withNewField(now.current.draft, type);
      change(() => next.draft);
      setOpenField(next.uid);
      setToName(next.uid);
    },
    addGrid: () => {
      const next = withNewGrid(now.current.draft);
      change(() => next.draft);
      setToName(next.gridId);
    },
    changeGrid: (gridId: string, next: (grid: SchemaStatGrid) => SchemaStatGrid | null) =>
      change((before) => withGrid(before, gridId, next)),
    addStat: (gridId: string) => {
      const next = withNewStat(now.current.draft, gridId);
      if (!next) return;
      // `withNewStat` may hand back the same draft with a uid. Then only the keyboard moves, and
      // the draft and the status stay untouched.
      if (next.draft !== now.current.draft) change(() => next.draft);
      setToName(next.uid);
    },

    save,
    discard: () => {
      // Writes nothing. Where the world does not have the type, the form goes back to the built-in
      // shape.
      setDraft(toDraft(startOf({ builtIn, saved: now.current.saved })));
      setStatus({ kind: "idle" });
    },
    /** After a change elsewhere: gives up this draft for what is saved. */
    showSaved: async () => {
      await adopt({ resetDraft: true });
      setStatus({ kind: "idle" });
    },
    /** After a change elsewhere: the next save replaces it. */
    keepMine: async () => {
      // Only the saved side is read again. Without its new token the next save would send the old
      // one once more.
      await adopt({ resetDraft: false });
      setStatus({ kind: "idle" });
    },
    promote,
    resetToPersonalDefault: personalDefault && saved.schema ? resetToPersonalDefault : null,
    resetToBuiltIn: builtIn && saved.schema ? resetToBuiltIn : null,
    moveToBin: !builtIn && saved.schema ? moveToBin : null,
    removeClasses,
    keepClasses: () => setClassesToRemove(null),
  };
}

export type EntryTypeEditing = ReturnType<typeof useEntryTypeEditor>;
export type FieldActions = EntryTypeEditing["rows"];

/** Functions that stay the same ones and do what the latest of them do. */
function useLasting<Actions extends Readonly<Record<string, (...args: never[]) => void>>>(
  latest: Actions,
): Actions {
  // Has no dependency list on purpose: the handlers are new on each draw, and the ref has to
  // follow each of them.
  const current = useRef(latest);
  useLayoutEffect(() => void (current.current = latest));
  // The wrappers are made once, from the names on the first draw, and look up their function when
  // they are called. A name that first appears on a later draw would get no wrapper, so the set of
  // names has to stay the same.
  const [lasting] = useState(() => {
    const pairs = Object.keys(latest).map((name) => [
      name,
      (...args: never[]) => current.current[name]!(...args),
    ]);
    return Object.fromEntries(pairs) as Actions;
  });
  return lasting;
}

/**
 * The world's own version goes before the built-in one. At least one of them has to exist, or the
 * editor throws while it is drawn.
 */
function startOf({ saved, builtIn }: Pick<OpenedEntryType, "saved" | "builtIn">): Schema {
  const schema = saved.schema ?? builtIn;
  if (!schema) throw new Error("an entry type was opened that nobody defines");
  return schema;
}

/**
 * Tells whether the token on the disk differs from the one in `saved`. A type that was never saved
 * has nothing to compare. A failed read gives false and must not throw, because `save` waits for
 * this while handling an error, and would otherwise stay at "saving".
 */
async function hasChanged(saved: SavedType): Promise<boolean> {
  if (!saved.schema) return false;
  try {
    const { edit } = await readSavedType(saved.schema.id);
    return edit.token !== saved.edit.token;
  } catch {
    return false;
  }
}

/**
 * For one entry the middle part reads "Its 1 entry goes to the Bin with it."; for none, both parts
 * about entries are left out.
 */
function binQuestion(name: string, count: number): string {
  const entries = count === 1 ? "entry goes" : "entries go";
  return [
    `Delete the "${name}" entry type?`,
    count > 0 ? ` Its ${count} ${entries} to the Bin with it.` : "",
    " The type disappears from every picker. You can restore it",
    count > 0 ? " and its entries together" : "",
    " from the Bin.",
  ].join("");
}
