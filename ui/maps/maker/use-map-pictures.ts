/** The picture under a map, and the picture of it. */
import { useEffect, useMemo, useState } from "react";

import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { useEntryWords } from "../../graphs/editor/entry-words.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { MapPin } from "../../store/rules/map-pins.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { withoutItems } from "../drawing/map-time.ts";
import { importMapPicture, takeDroppedPicture, withBackingPicture } from "../files/import-picture.ts";
import { heldSize, renderMapPng } from "../files/map-picture.ts";
import { backingPictureOf } from "../files/world-pictures.ts";
import { useMapSession } from "./session-context.ts";

/** Twice the sheet, which is sharp enough to print. */
const EXPORT_SCALE = 2;
const EXPORT_EDGE = 12_000;

/**
 * Held in state while an export runs, and null otherwise.
 */
interface Exporting {
  /** What is being done. */
  stage: string;
  /** Gone once the picture is handed over to be saved. */
  stop?: () => void;
}

export type MapPictures = ReturnType<typeof useMapPictures>;

/**
 * Both tasks report through the same `outcome`, so a newer message replaces the older one. The
 * backing picture is read from the entry's draft, which is why an import shows at once, before the
 * entry is saved.
 */
export function useMapPictures() {
  const { editor, paints, hasOwnDrawing } = useMapSession();
  const controller = useEditController();
  const images = useEditState(controller, (state) => state.draft["images"]);
  const threshold = useSpoilerThreshold();
  const { spoken } = useEntryWords();
  const backing = useMemo(() => backingPictureOf({ images }, threshold), [images, threshold]);
  const [exporting, setExporting] = useState<Exporting | null>(null);
  const [outcome, setOutcome] = useState<{ words: string; path?: string } | null>(null);
  useEffect(() => {
    if (outcome === null) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // After a long export the person may be elsewhere: it goes a while after they are back.
    const leaveSoon = () => (timer ??= setTimeout(() => setOutcome(null), 6000));
    // The first of these signs starts the six seconds; `??=` keeps that timer, so further movement
    // does not put the end off.
    const signs = ["pointermove", "pointerdown", "keydown"];
    for (const sign of signs) addEventListener(sign, leaveSoon);
    // Also runs when a new outcome arrives, so the timer of an old message cannot take the new one
    // away.
    return () => {
      clearTimeout(timer);
      for (const sign of signs) removeEventListener(sign, leaveSoon);
    };
  }, [outcome]);

  // Changes two things: the images in the entry's draft, and the drawing in the editor. If no
  // picture is taken, both stay as they are.
  async function importBackingImage(dropped?: readonly string[]): Promise<void> {
    const taken = await (dropped ? takeDroppedPicture(dropped) : importMapPicture());
    if (!taken) return;
    controller.patch("images", withBackingPicture(controller.draft["images"], taken.picture));
    // Without a drawing of its own the map needs no new base, so the pin tool is picked up and the
    // drawing is not touched.
    if (!hasOwnDrawing()) return editor.setTool("pin");
    const { drawing } = editor.get();
    // A sheet without items takes on the picture's size. One with items keeps its own, since
    // spreading `false` adds nothing.
    const isEmpty = drawing.layers.every(({ items }) => items.length === 0);
    editor.commit({ drawing: { ...drawing, ...(isEmpty && taken.size), base: { kind: "image" } } });
    // The height at which the sheet, at its present width, would have the picture's shape. A sheet
    // of 1000 by 800 and a picture of 2000 by 1000 give 500; 500 / 800 is 0.375 away from 1, more
    // than the 0.02 let pass, so the stretching is told.
    const ownHeight = Math.round((drawing.width * taken.size.height) / taken.size.width);
    if (isEmpty || Math.abs(ownHeight / drawing.height - 1) < 0.02) return;
    setOutcome({
      words: `The picture is stretched to the shape of your sheet. A sheet ${ownHeight} high would show it as it is.`,
    });
  }

  // Goes through drawing, packing and saving, with `exporting` naming the stage. Only the first
  // two can be stopped, as the signal goes to the rendering alone.
  async function exportPicture(pins: readonly MapPin[]): Promise<void> {
    const stopping = new AbortController();
    const { signal } = stopping;
    const show = (stage: string) => setExporting({ stage, stop: () => stopping.abort() });
    setOutcome(null);
    show("Drawing…");
    try {
      // The drawing and the addresses of its paint are taken together from one state of the
      // editor, so they match.
      const { drawing, paintHref } = paints.embedded(editor.get());
      const size = heldSize(drawing, EXPORT_SCALE, EXPORT_EDGE);
      const parts = {
        threshold,
        backingPath: backing?.path,
        paintHref,
        pins: pins.map((pin) => ({ ...pin, label: spoken(pin.label) })),
      };
      // Items hidden in the editor are left out of the picture too.
      const bytes = await renderMapPng(withoutItems(drawing, editor.get().hiddenItems), size, parts, {
        signal,
        // The share runs from 0 to 1: 0.426 shows as 43%, and 1 means that only the packing is
        // left.
        onDrawn: (share) => show(share < 1 ? `Drawing… ${Math.round(share * 100)}%` : "Packing…"),
      });
      setExporting({ stage: "Saving…" });
      // An entry with an empty name lends the file its id instead.
      const answer = await bridge().exportMapPicture(`${controller.draft.name || controller.id}.png`, bytes);
      if (answer.saved) {
        const words = `The picture is saved as ${answer.path}`;
        setOutcome({ words, path: answer.path });
        sayIfElsewhere({ kind: "product", message: `${words}.`, to: entryRoute(controller.id, "map") });
      } else if (answer.reason) throw new Error(answer.reason);
    } catch (error) {
      // Asks the signal, not the kind of error, so whatever the rendering throws after a stop
      // counts as stopped and raises no alert.
      if (signal.aborted) setOutcome({ words: "Stopped. No picture was written." });
      else void alertDialog(messageOf(error), { title: "The picture was not exported" });
    } finally {
      // Runs after success, failure and a stop alike, so no stage is left standing.
      setExporting(null);
    }
  }

  return { backing, importBackingImage, exportPicture, exporting, outcome };
}
