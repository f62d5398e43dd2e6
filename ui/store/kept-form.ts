import { useEffect, useLayoutEffect, useRef, useState } from "react";

import { ABSENT } from "../../common/persistence.ts";
import { type CloseGuardOptions, useWindowCloseGuard } from "../services/close-guard.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "./kept-drafts.ts";
import { useWorldStore } from "./world-store.ts";

const openWorld = () => useWorldStore.getState().path ?? "";
/** In place of an entry type. None has a space in its id. */
export const KEPT_FORM = "kept form";
const keyOf = (world: string, address: string) => recoveryDraftKey(world, KEPT_FORM, address);

export const letGoOfForm = (address: string): Promise<void> => discardKeptDraft(keyOf(openWorld(), address));

interface KeptFormOptions<Form> extends CloseGuardOptions {
  save: () => Promise<boolean>;
  discard: () => unknown;
  /** Where the form is found again, with what it is about. */
  address: string;
  /** All that `bringBack` needs, with the version of the file that it was made from; null while nothing is unsaved. */
  unsaved: Form | null;
  bringBack: (unsaved: Form) => void;
}

/**
 * `useWindowCloseGuard` for a form that is no entry's. After a crash or a power cut, what was typed stands in it again when
 * it is next opened. What closes the form while it holds something unsaved says so with `letGoOfForm`.
 */
export function useKeptForm<Form extends object>(options: KeptFormOptions<Form>): void {
  const { address, unsaved, save, discard } = options;
  // The words belong there, also while another world is on its way.
  const [world] = useState(openWorld);
  const key = keyOf(world, address);
  const latest = useRef({ ...options, key });
  useLayoutEffect(() => void (latest.current = { ...options, key }));

  useEffect(() => {
    let isOpen = true;
    void loadKeptDraft(key).then((kept) => {
      const { current } = latest;
      if (isOpen && kept && current.unsaved === null) current.bringBack(kept.entry["form"] as Form);
    });
    return () => void (isOpen = false);
  }, [key]);

  const isUnsaved = unsaved !== null;
  const letGo = () => discardKeptDraft(key);
  useEffect(() => {
    if (!isUnsaved) return;
    return () => {
      const { current } = latest;
      // A form can also go before anybody saw in it what was brought back.
      if (current.unsaved === null || current.key !== key) void discardKeptDraft(key);
    };
  }, [key, isUnsaved]);
  useEffect(() => {
    if (unsaved) keepDraft(key, { loadedAs: ABSENT, entry: { form: unsaved }, body: "" });
  }, [key, unsaved]);

  // The window closes with the answer, and what the disk still holds then would come back.
  useWindowCloseGuard(isUnsaved, {
    ...options,
    async save() {
      const isSaved = await save();
      if (isSaved) await letGo();
      return isSaved;
    },
    async discard() {
      await discard();
      await letGo();
    },
  });
}
