/** What the parts of a dedicated editor share beside its controller. */
import { createContext, useCallback, useContext } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { Coverage } from "./editor-layout.ts";

export interface EditorSetting {
  /** As it was last saved. */
  entry: LoadedEntry;
  schema: Schema;
  coverage: Coverage;
  allEntryTypes: readonly string[];
}

const SettingContext = createContext<EditorSetting | null>(null);
export const EditorSettingProvider = SettingContext.Provider;

export function useEditorSetting(): EditorSetting {
  const setting = useContext(SettingContext);
  if (!setting) throw new Error("This part of a dedicated editor stands outside of one.");
  return setting;
}

/** One message a field, by field id. Apart from the rest, as it changes while a person types. */
const WarningsContext = createContext<ReadonlyMap<string, string>>(new Map());
export const FieldWarningsProvider = WarningsContext.Provider;
export const useEditorWarnings = () => useContext(WarningsContext);

/** One key of the draft, as the file may hold it, and its setter. An absent value or an empty list removes the key. */
export function useDraftKey(key: string): [value: unknown, setValue: (value: unknown) => void] {
  const controller = useEditController();
  const value = useEditState(controller, (state) => ownValue(state.draft, key));
  const setValue = useCallback(
    (next: unknown) => controller.patch(key, Array.isArray(next) && next.length === 0 ? undefined : next),
    [controller, key],
  );
  return [value, setValue];
}
