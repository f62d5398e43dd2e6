import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { DEFAULT_EVENT_TYPES, type EventTypeConfig } from "../../../common/world-settings.ts";
import { alertDialog, confirmDialog, promptDialog } from "../../services/dialogs.tsx";
import { useEventTypesStore } from "../../store/event-types-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { droppedTypes, listProblem, saveWithDropped, withNewType } from "./event-type-list.ts";

type EventTypes = readonly EventTypeConfig[];

/** A saved list, with the token that is good for replacing exactly it. */
interface SavedList {
  types: EventTypes;
  token: string | null;
}

const savedList = (): SavedList => {
  const { types, token } = useEventTypesStore.getState();
  return { types, token };
};

const saySame = (one: EventTypes, other: EventTypes): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/** The working list of the event types screen. Mount it once the store has the saved one. */
export function useEventTypeList() {
  /** What the working list was made from. */
  const [basis, setBasis] = useState(savedList);
  const [types, setTypes] = useState(basis.types);
  const [lastSaved, setLastSaved] = useState(types);
  const [isBusy, setBusy] = useState(false);
  /** Why the last save was refused. */
  const [refusal, setRefusal] = useState<string | null>(null);

  const add = async () => {
    const name = await promptDialog({
      title: "New event type",
      message: "Name for the new event type (the key is generated from the name).",
      okLabel: "Add",
      placeholder: "e.g. Festival",
      validate: (text) => (text.trim() === "" ? "Name cannot be empty" : null),
    });
    if (name !== null) setTypes((before) => withNewType(before, name));
  };

  const remove = async (index: number) => {
    if (types.length > 1) return setTypes(types.toSpliced(index, 1));
    await alertDialog("A world keeps at least one event type. Rename this one, or add another first.", {
      title: "The last event type",
    });
  };

  const resetToDefaults = async () => {
    const message =
      "Reset the event-type list to the defaults? When you save, any types you added move to the Bin (you can put them back from there) and renamed defaults get their default names back. Events whose type is no longer in the list show up as Unspecified until you reassign them.";
    const words = { title: "Reset event types", okLabel: "Reset to defaults", danger: true };
    if (await confirmDialog(message, words)) setTypes([...DEFAULT_EVENT_TYPES]);
  };

  const startAgain = () => {
    const saved = savedList();
    setBasis(saved);
    setTypes(saved.types);
    setLastSaved(saved.types);
    setRefusal(null);
  };
  const isDirty = types !== lastSaved;
  const unsaved = isDirty ? { basis, types, lastSaved } : null;
  const saved = useEventTypesStore((state) => state.types);
  // A type may come back from the Bin while its list is on screen.
  if (!isDirty && !isBusy && !saySame(saved, basis.types)) startAgain();

  const save = async (): Promise<boolean> => {
    if (isBusy) return false;
    const problem = listProblem(types);
    if (problem) {
      await alertDialog(problem.message, { title: problem.title });
      return false;
    }
    setBusy(true);
    setRefusal(null);
    const outcome = await saveTypes(types, basis);
    setBusy(false);
    if (!outcome.ok) {
      setRefusal(outcome.refusal);
      if (outcome.alert) await alertDialog(outcome.alert, { title: "Save event types" });
      return false;
    }
    setBasis(savedList());
    // What was changed while this list was on its way is still unsaved.
    setLastSaved(types);
    return true;
  };

  return {
    types,
    isDirty,
    unsaved,
    bringBack: (kept: NonNullable<typeof unsaved>) => {
      setBasis(kept.basis);
      setTypes(kept.types);
      setLastSaved(kept.lastSaved);
    },
    isBusy,
    refusal,
    add,
    remove,
    resetToDefaults,
    save,
    edit: (index: number, part: Partial<EventTypeConfig>) =>
      setTypes(types.with(index, { ...types[index]!, ...part })),
    swap: (index: number, other: number) =>
      setTypes(types.with(index, types[other]!).with(other, types[index]!)),
    /** Goes back to the list as it is saved now. */
    startAgain,
    /** Lets the next save replace what was saved elsewhere. */
    keepMine: () => {
      setBasis(savedList());
      setRefusal(null);
    },
  };
}

type Outcome =
  | { ok: true }
  /** `refusal`: the saved list is not the one that ours was made from. */
  | { ok: false; refusal: string | null; alert?: string };

async function saveTypes(types: EventTypes, basis: SavedList): Promise<Outcome> {
  const store = useEventTypesStore.getState;
  const before = store();
  // Any other screen that reads the list makes our token void. While the list says the same, that is no conflict.
  const token = (saySame(before.types, basis.types) ? before.token : basis.token) ?? "";
  const dropped = droppedTypes(before.types, types);
  if (dropped.length === 0) {
    try {
      const next = await before.save(types, token);
      return next === null ? { ok: false, refusal: store().refusal } : { ok: true };
    } catch (error) {
      return { ok: false, refusal: null, alert: withReason("Nothing was saved:", error) };
    }
  }
  try {
    await useWorldStore.getState().persistCrossFamily(saveWithDropped(types, dropped, token));
    await store().refresh();
    return { ok: true };
  } catch (error) {
    await store().refresh();
    const isChanged = !saySame(store().types, basis.types);
    return {
      ok: false,
      refusal: isChanged ? "The list was changed elsewhere." : null,
      alert: withReason("Nothing was saved, and no event type was moved to the Bin:", error),
    };
  }
}
