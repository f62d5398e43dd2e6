/*
 * Puts the map's surface and its floating bars together, and looks after how much of the sheet is
 * in view. Fitting and the zoom buttons write the viewport to the editor's store, where gestures
 * and overlays share it. The sheet is painted at a second, settled zoom that follows the live one
 * after a short rest. Observers fit the sheet anew when the room changes, as long as nobody has
 * moved it.
 */
import { useCallback, useEffect, useLayoutEffect, useRef } from "react";

import { PageFileDrop } from "../../editing/assets/page-file-drop.tsx";
import type { Viewport } from "./map-editor.ts";
import { useMapPictures } from "./use-map-pictures.ts";
import { FileBar, MapToolsBar, TimeBar, ViewBar } from "./canvas-bars.tsx";
import { MapSheet } from "./map-sheet.tsx";
import { CanvasPins, SelectionOverlay, WetStroke } from "./overlays.tsx";
import { SettledZoom } from "./plane.tsx";
import { useMapEditor, useMapMakerStore } from "./session-context.ts";
import { useCanvasInput } from "./use-canvas-input.ts";
import { fitted, zoomedAt } from "./viewport.ts";
import { ShowInFolder } from "../../widgets/show-in-folder.tsx";

export function MapCanvas({ isReadOnly }: { isReadOnly: boolean }) {
  const editor = useMapEditor();
  const surface = useRef<HTMLDivElement>(null);
  const input = useCanvasInput(surface, isReadOnly);
  // Read-only pins the surface to panning, whatever tool the store holds.
  const tool = useMapMakerStore((state) => (isReadOnly ? "pan" : state.tool));
  const refusal = useMapMakerStore((state) => state.refusal);
  // A string compares by value. A new object from the selector would look like a change each time.
  const sheetSize = useMapMakerStore(({ drawing }) => `${drawing.width} ${drawing.height}`);
  const pictures = useMapPictures();
  const settled = useMapMakerStore((state) => state.settledZoom);

  // Keeps the very object that `fit` stored. Any other write to the viewport puts a different
  // object there, and that is how `refit` knows the sheet was moved.
  const fittedView = useRef<Viewport>(null);
  const fit = useCallback(() => {
    const viewport = fitted(editor.get().drawing, roomBetweenBars(surface.current));
    fittedView.current = viewport;
    editor.set({ viewport });
  }, [editor]);
  // Zooms about the middle of the surface, as a button has no pointer position to go by.
  function zoomBy(factor: number): void {
    const { clientWidth: width = 0, clientHeight: height = 0 } = surface.current ?? {};
    editor.set({ viewport: zoomedAt(editor.get().viewport, [width / 2, height / 2], factor) });
  }

  // Runs before the browser paints, so the sheet is not seen unfitted. It sets the settled zoom
  // directly, because the sheet is not rendered while that is null. A new sheet size runs it
  // again.
  useLayoutEffect(() => {
    fit();
    editor.set({ settledZoom: editor.get().viewport.zoom });
  }, [editor, fit, sheetSize]);

  // Whoever has not moved the sheet keeps seeing all of it in a window of another size. Beside a bar that has come it is
  // fitted anew only until something is drawn: then it would move away from under the pen.
  useEffect(() => {
    const refit = () => {
      if (editor.get().viewport === fittedView.current) fit();
    };
    const sizes = new ResizeObserver(refit);
    // Only a bar's coming or going is held back by the history; a resized window refits regardless
    // of it.
    const bars = new MutationObserver(() => editor.get().past.length === 0 && refit());
    sizes.observe(surface.current!);
    // The bars are direct children of the surface's parent, so `childList` without the subtree is
    // enough to notice the time bar.
    bars.observe(surface.current!.parentElement!, { childList: true });
    return () => {
      sizes.disconnect();
      bars.disconnect();
    };
  }, [editor, fit]);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Panning leaves the zoom alone and is passed over. Each zoom change restarts the 150 ms, so a
    // run of wheel steps repaints the sheet once, at the last zoom.
    const stop = editor.store.subscribe(({ viewport }, before) => {
      if (viewport.zoom === before.viewport.zoom) return;
      clearTimeout(timer);
      timer = setTimeout(() => editor.set({ settledZoom: viewport.zoom }), 150);
    });
    // The pending timer must go too, or it would still write to the store after the canvas is
    // gone.
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [editor]);

  return (
    <div className="hvk-room__work hvk-canvas hvk-map__canvas">
      <div
        ref={surface}
        className="map-surface"
        role="application"
        aria-label="Map"
        tabIndex={0}
        data-tool={tool}
        {...input}
      >
        {settled !== null && (
          <SettledZoom value={settled}>
            <MapSheet backing={pictures.backing} />
          </SettledZoom>
        )}
        <WetStroke />
        <SelectionOverlay />
        <CanvasPins hasCards={tool === "select" || tool === "pan"} />
      </div>
      {!isReadOnly && (
        <>
          <MapToolsBar />
          <PageFileDrop onFiles={(paths) => void pictures.importBackingImage(paths)}>
            Drop the picture to lay it under the map
          </PageFileDrop>
        </>
      )}
      <FileBar pictures={pictures} isReadOnly={isReadOnly} />
      <ViewBar onZoom={zoomBy} onFit={fit} />
      <TimeBar />
      {(refusal ?? pictures.outcome) && (
        <div className="hvk-canvas__panel hvk-actions map-word" role="status">
          {refusal ?? pictures.outcome?.words}
          {!refusal && pictures.outcome?.path && <ShowInFolder path={pictures.outcome.path} />}
        </div>
      )}
    </div>
  );
}

const GAP = 12;
/**
 * Floor for both sides of the room, so that a tiny window or a missing surface never yields a zero
 * or negative size to fit into.
 */
const LEAST_ROOM = 120;

/** The bars float on the canvas. They grow with the text, and take more lines in a narrow window. */
function roomBetweenBars(surface: HTMLElement | null) {
  const { clientWidth = 0, clientHeight = 0 } = surface ?? {};
  const barAt = (side: string) =>
    surface?.parentElement?.querySelector<HTMLElement>(`.hvk-map__bar--${side}`);
  // A bar may be absent: the tools when read-only, the time bar when nothing has a time. That side
  // then keeps only the gap.
  const [tools, file, view, time] = ["tools", "file", "view", "time"].map(barAt);
  // A tools bar at 12 and 44 wide gives 12 + 44 + 12 = 68; a surface 1000 wide leaves 1000 - 68 -
  // 12 = 920.
  const left = (tools ? tools.offsetLeft + tools.offsetWidth : 0) + GAP;
  const top = (file ? file.offsetTop + file.offsetHeight : 0) + GAP;
  // Whichever of the two lower bars reaches higher sets the limit; a missing one counts as the
  // surface's full height.
  const bottom = Math.min(...[view, time].map((bar) => bar?.offsetTop ?? clientHeight)) - GAP;
  return {
    left,
    top,
    width: Math.max(LEAST_ROOM, clientWidth - left - GAP),
    height: Math.max(LEAST_ROOM, bottom - top),
  };
}
