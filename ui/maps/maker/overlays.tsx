/** What lies over the drawing and keeps its size on the screen: the selection, drafts, the wet stroke and the pins. */
import { useCallback, useEffect, useMemo, useRef } from "react";
import { useShallow } from "zustand/react/shallow";

import type { MapPin } from "../../store/rules/map-pins.ts";
import { guideOf, knownItems } from "../drawing/drawing-edits.ts";
import { isClosed, PAPER, type Point } from "../drawing/drawing.ts";
import { boxAround, cornersOf } from "../drawing/geometry.ts";
import { sheetCorners } from "../drawing/hit-test.ts";
import { traceStroke } from "../files/layer-paint.ts";
import { handlesOf } from "../gestures/handles.ts";
import { guidePoints } from "../picture/paint-items.ts";
import { pathData } from "../picture/path-data.ts";
import { MapPins } from "../pins/map-pins.tsx";
import { partNear } from "../pins/pin-looks.ts";
import { useShownPins } from "../pins/shown-pins.ts";
import { ScreenPlane } from "./plane.tsx";
import { useMapEditor, useMapMakerStore } from "./session-context.ts";
import { useMeasuredWay } from "./use-measured-way.ts";

/**
 * Draws the same path twice, the casing first so that it lies beneath the line. `isDraft ||
 * undefined` leaves the attribute out for false, where `data-draft="false"` would still match a
 * selector for its presence.
 */
function Outline({ d, isDraft }: { d: string; isDraft?: boolean }) {
  return (
    <>
      <path className="hvk-map__casing" d={d} />
      <path className="hvk-map__selected" d={d} data-draft={isDraft || undefined} />
    </>
  );
}

/**
 * Multiplies points by the zoom here instead of having the SVG scaled, which would swell lines and
 * handles too. It selects only the zoom from the viewport, so panning moves the plane without a
 * render, while each step of the zoom computes all the marks again.
 */
export function SelectionOverlay() {
  const zoom = useMapMakerStore((state) => state.viewport.zoom);
  // The selector builds a new object each time; `useShallow` compares its fields, so changes
  // elsewhere in the store cause no render.
  const state = useMapMakerStore(
    useShallow(({ drawing, selection, tool, penDraft, marquee, measured, activePreset }) => ({
      drawing,
      selection,
      tool,
      penDraft,
      marquee,
      measured,
      activePreset,
    })),
  );
  const { drawing, selection, tool, penDraft, marquee, measured, activePreset } = state;
  const way = useMeasuredWay();
  // From sheet to screen pixels without the pan, which the plane adds: at zoom 2 the sheet point
  // [100, 40] becomes [200, 80].
  const onScreen = ([x, y]: Point): Point => [x * zoom, y * zoom];
  const line = (points: readonly Point[], manner = {}) => pathData(points.map(onScreen), manner);
  const handles = handlesOf(state, zoom);
  // An item with a guide is outlined along that guide, any other by its four corners. With the
  // line or region pen in hand the corners give an empty string, which adds nothing to the joined
  // path.
  const outlines = knownItems(drawing, selection).map((item) => {
    const guide = guideOf(drawing, item);
    if (guide) return line(guidePoints(guide), { smooth: guide.smooth, closed: isClosed(guide) });
    return tool === "line" || tool === "region" ? "" : line(sheetCorners(item), { closed: true });
  });
  const stems = handles.map((handle) => (handle.kind === "rotate" ? line([handle.stem, handle.at]) : ""));
  // Scale handles are left out because they are drawn as squares below. Points of the pen draft
  // and of the measured way look the same as the remaining handles.
  const dots = [
    ...handles.filter(({ kind }) => kind !== "scale").map(({ at }) => at),
    ...(penDraft?.points ?? []),
    ...measured,
  ];
  return (
    <ScreenPlane zoom={zoom}>
      <svg className="map-marks" aria-hidden>
        <Outline d={[...outlines, ...stems].join("")} />
        {way && <Outline d={line(way.points)} isDraft={!way.isByRoute} />}
        {penDraft && (
          <Outline
            d={line(penDraft.points, { smooth: penDraft.mode === "line" && activePreset.smooth })}
            isDraft
          />
        )}
        {marquee && <Outline d={line(cornersOf(boxAround(marquee)), { closed: true })} isDraft />}
        {handles.map(
          ({ kind, at: [x, y] }, place) =>
            kind === "scale" && (
              <rect
                key={place}
                className="hvk-map__handle"
                x={x * zoom - 3.5}
                y={y * zoom - 3.5}
                width={7}
                height={7}
              />
            ),
        )}
        {dots.map(onScreen).map(([x, y], place) => (
          <circle key={place} className="hvk-map__handle" cx={x} cy={y} r={3.5} />
        ))}
      </svg>
    </ScreenPlane>
  );
}

/**
 * Draws the stroke under way straight from the store's changes, without React rendering for each
 * point. Its points are in sheet pixels, so the pan and zoom are applied here.
 */
export function WetStroke() {
  const { store } = useMapEditor();
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(
    () =>
      store.subscribe(({ wetStroke: stroke, viewport: { x, y, zoom } }, before) => {
        // Without a new `wetStroke` this is false and the change is passed over, so moving the
        // viewport alone redraws nothing.
        const context = stroke !== before.wetStroke && canvas.current?.getContext("2d");
        if (!context) return;
        const { clientWidth: width, clientHeight: height } = context.canvas;
        // Setting the size of a canvas wipes it and resets its context, so it is done once, as a
        // stroke begins. That also fits the canvas to its present size on the page, in place of
        // the 1 by 1 it is rendered with.
        if (!before.wetStroke) Object.assign(context.canvas, { width, height });
        // Comes before the check for a stroke, so that the end of one, when `wetStroke` turns
        // empty, still clears its last trace.
        context.clearRect(0, 0, width, height);
        if (!stroke) return;
        // A stroke with a null colour has none to show, so it is drawn in the paper colour and
        // fainter.
        context.globalAlpha = stroke.colour === null ? 0.6 : 0.9;
        context.strokeStyle = stroke.colour ?? PAPER;
        // The width follows the zoom but stays at least one pixel: size 4 at zoom 0.1 would be 0.4
        // and is drawn as 1.
        traceStroke(
          context,
          stroke.points.map((point) => [x + point[0] * zoom, y + point[1] * zoom]),
          Math.max(1, stroke.size * zoom),
        );
      }),
    [store],
  );
  return <canvas ref={canvas} className="hvk-map__overlay" width={1} height={1} />;
}

/**
 * Works with two zooms. The plane and the div around the pins follow the live zoom, while the
 * sheet size and part given to `MapPins` are reckoned at the settled one, so they hold still while
 * the zoom is changing.
 */
export function CanvasPins({ hasCards }: { hasCards: boolean }) {
  const editor = useMapEditor();
  const zoom = useMapMakerStore((state) => state.viewport.zoom);
  const sheet = useMapMakerStore(useShallow(({ drawing: { width, height } }) => ({ width, height })));
  const selected = useMapMakerStore((state) => state.selectedPin);
  // With no settled zoom in the store yet, the live one stands in.
  const settled = useMapMakerStore((state) => state.settledZoom) ?? zoom;
  const seen = useMemo(
    () => ({ width: sheet.width * settled, height: sheet.height * settled }),
    [sheet, settled],
  );
  // Runs on each change of the store, yet `useShallow` lets a pan render the pins again only when
  // a field of the resulting part differs.
  const part = useMapMakerStore(
    useShallow(({ viewport }) => {
      // Turns the pan, in screen pixels at the live zoom, into the place on the settled sheet that
      // lies at the canvas's corner. With x at -300, zoom 2 and settled zoom 1 the share is -0.5,
      // which gives 150.
      const share = -settled / viewport.zoom;
      return partNear(viewport.x * share, viewport.y * share, { width: innerWidth, height: innerHeight });
    }),
  );
  const { pins } = useShownPins(useMapMakerStore((state) => state.pins));
  const pick = useCallback(({ id }: MapPin) => editor.selectPin(id), [editor]);
  return (
    <ScreenPlane zoom={zoom}>
      <div className="map-pins" style={{ width: sheet.width * zoom, height: sheet.height * zoom }}>
        <MapPins
          pins={pins}
          sheet={seen}
          part={part}
          selectedId={selected}
          onPick={pick}
          hasCards={hasCards}
        />
      </div>
    </ScreenPlane>
  );
}
