/*
 * Declares the editor of a map entry: the map maker as its workspace, one tab for the written
 * fields, and the saving and copying of the drawing file beside the entry. The code for each of
 * these is imported at its first use.
 */
import { lazy } from "react";

import { editorOf } from "../editors/frame/dedicated-editor.tsx";
import { UNSAVED_DRAWING_KEY } from "./files/world-pictures.ts";

const MapMaker = lazy(async () => ({ default: (await import("./maker/map-maker.tsx")).MapMaker }));

export const MapEntryEditor = editorOf({
  workspace: { label: "Map", Content: MapMaker, keys: ["drawing", "pins", UNSAVED_DRAWING_KEY] },
  tabs: [
    { value: "about", label: "Map", parts: ["identity", "body", "other-fields", "universal", "stranded"] },
  ],
  ownFiles: {
    draftKey: UNSAVED_DRAWING_KEY,
    // The session is found through the controller being saved, so both work on the same editing.
    async save(controller) {
      const { sessionOf } = await import("./maker/map-session.ts");
      await (await sessionOf(controller)).save();
    },
    copy: async (entry, copyId) => (await import("./files/map-files.ts")).copyMapFiles(entry, copyId),
  },
});
