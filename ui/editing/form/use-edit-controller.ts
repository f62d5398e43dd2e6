import type { TiptapEditorHTMLElement } from "@tiptap/core";
import { createContext, useContext, useEffect, useState } from "react";
import { useNavigate } from "react-router";
import { useStore } from "zustand";

import { bridge } from "../../bridge/devadidov.ts";
import { moveEntryToBin } from "../../entries/move-to-bin.ts";
import { useWindowCloseGuard } from "../../services/close-guard.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { goBack } from "../../entries/way-back.ts";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { finishField } from "../../widgets/typing-target.ts";
import { useEditingLockStore, useEntryModeStore } from "../../store/editing-stores.ts";
import { entryAddress } from "../../store/entry-address.ts";
import { flushKeptDrafts, useEditorRecoveryStore } from "../../store/kept-drafts.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { changedPart } from "../rich-text/changed-part.ts";
import {
  createEntryEditController,
  type EditControllerOptions,
  type EditState,
  type EntryEditController,
} from "./edit-controller.ts";
import { useRestoreRequest } from "./use-restore-request.ts";

/** On an entry's page and on the desk. */
const TEXT_OF_ENTRY = ":is(.editing-body, .hvk-desk__page) [contenteditable]";

/**
 * The controller of the entry that a screen edits. The screen is drawn anew for another entry: give it a `key`. It
 * does not draw again while a person types; what shows a part of the draft reads it with `useEditState`.
 */
export function useEntryEditController(
  entry: LoadedEntry,
  { externallyManagedKeys, ownFiles }: Pick<EditControllerOptions, "externallyManagedKeys" | "ownFiles"> = {},
): EntryEditController {
  const navigate = useNavigate();
  const [controller] = useState(() => {
    const page = pageShown();
    return createEntryEditController(entry, {
      externallyManagedKeys,
      ownFiles,
      openEntry(type, id) {
        // In its form, also where the filter hides something of it.
        useEntryModeStore.getState().setMode("edit");
        void navigate(entryRoute(id, type));
      },
      moveToBin: moveEntryToBin,
      leave: () => {
        // The person may have gone elsewhere while it went.
        if (pageShown() !== page) return;
        const go = (route: string) => void navigate(route);
        if (!goBack(entryAddress(entry.entry.id), go)) go(LIBRARY_ROUTE);
      },
    });
  });
  useEffect(() => controller.connect(), [controller]);

  const dirty = useEditState(controller, (state) => state.dirty);
  useWindowCloseGuard(dirty, {
    canSave: true,
    save: () => {
      finishField();
      return controller.handleSave();
    },
    discard: () => controller.discard(),
    isKept: isKeptForNewPlace,
  });

  useRestoreRequest(controller.draftKey, (loadedAs) => void restoreAndWriteOn(controller, loadedAs));
  return controller;
}

const pageShown = () => location.hash.split("?", 1)[0];

/** Nothing can be saved into a world whose folder has left. What was typed follows it to where it is opened next. */
async function isKeptForNewPlace(): Promise<boolean> {
  const { path } = useWorldStore.getState();
  const whereabouts = path === null ? "unknown" : await bridge().recentFoldersWhereabouts(path);
  const isKept = whereabouts === "gone" || whereabouts === "away";
  if (!isKept) return false;
  // The window may be about to close.
  await flushKeptDrafts();
  useNotificationStore.getState().push({
    kind: "problem",
    message:
      "The folder of this world is not where it was, so your changes are not saved. Tavro keeps them, and offers them to you when you open the world again, also in another place.",
    dedupeKey: "kept for a world's new place",
  });
  return true;
}

/** Who comes back after a crash writes on behind the last words, and not at the button that brought those back. */
async function restoreAndWriteOn(controller: EntryEditController, loadedAs: LoadedEntry): Promise<void> {
  const editor = document.querySelector<TiptapEditorHTMLElement>(TEXT_OF_ENTRY)?.editor;
  const saved = editor?.state.doc;
  await controller.restoreKeptDraft(loadedAs);
  // The text is drawn first.
  setTimeout(() => {
    if (!editor || !saved || editor.isDestroyed) return;
    const changed = changedPart(saved, editor.state.doc);
    if (changed) editor.chain().setTextSelection(changed.endAfter).focus().run();
  });
}

/** One part of what is being edited. The component draws again only when that part changes. */
export function useEditState<Part>(
  controller: EntryEditController,
  select: (state: EditState) => Part,
): Part {
  return useStore(controller.state, select);
}

/** Whether the entry can only be looked at. */
export function useIsReadOnly({ draftKey }: EntryEditController): boolean {
  const isLocked = useEditingLockStore((state) => state.locked);
  // Whoever wrote on would write over the kept changes that are being offered.
  const isDeciding = useEditorRecoveryStore(({ waiting }) => waiting.has(draftKey));
  return isLocked || isDeciding;
}

const ControllerContext = createContext<EntryEditController | null>(null);
export const EditControllerProvider = ControllerContext.Provider;

/** The type of the entry that the form around a component edits, for what is given its id alone. */
export function useEditedType(id: string | undefined): string | undefined {
  const controller = useContext(ControllerContext);
  return controller?.id === id ? controller?.type : undefined;
}

/** What the draft of the form around a component is kept under; undefined outside of one. */
export const useDraftPlace = (): string | undefined => useContext(ControllerContext)?.draftKey;

/** The controller of the form around a component. */
export function useEditController(): EntryEditController {
  const controller = useContext(ControllerContext);
  if (!controller) throw new Error("This part of an entry's form stands outside of one.");
  return controller;
}

/** The same for what can also stand outside of a form. */
export const useFormAround = (): EntryEditController | null => useContext(ControllerContext);
