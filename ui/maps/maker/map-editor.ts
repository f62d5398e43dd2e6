/** The map maker without its screen: the work, its history, and what is in hand. Gestures and panels change it. */
import { createStore } from "zustand/vanilla";

import {
  INK,
  LAND_LAYER,
  NAME_LAYER,
  STAMP_LAYER,
  type MapDrawing,
  type MapLayer,
  type Point,
  type Size,
} from "../drawing/drawing.ts";
import { LETTERINGS, LINE_PRESETS, type Lettering, type LinePreset } from "../drawing/new-items.ts";
import type { ToolId } from "./tools.ts";

/** A stroke of the brush that is not in its layer's paint file yet. */
export interface PaintStroke {
  layer: string;
  /** Null for the eraser. */
  colour: string | null;
  size: number;
  points: readonly Point[];
  /** As it was then: the paint stretches with the sheet. */
  sheet: Size;
}

/** What undo brings back. */
export interface MapWork {
  drawing: MapDrawing;
  /** As the entry stores them, with whatever we cannot read. */
  pins: unknown;
  strokes: readonly PaintStroke[];
}

/** The screen place of the sheet's origin, and screen pixels a sheet pixel. */
export interface Viewport {
  x: number;
  y: number;
  zoom: number;
}
export interface PenDraft {
  mode: "line" | "region";
  layer: string;
  points: readonly Point[];
}

export interface MapMakerState extends MapWork {
  past: readonly MapWork[];
  future: readonly MapWork[];
  /** May name items that undo took away: redo brings them back selected. */
  selection: readonly string[];
  selectedPin: string | null;
  /** What is selected was chosen by hand. What undo or redo brings back must not take the keyboard from the next one. */
  isChosen: boolean;
  tool: ToolId;
  viewport: Viewport;
  /** The zoom at which the sheet is painted; null until there is a canvas to fit it to. */
  settledZoom: number | null;
  /** Empty until the person chooses one: each mark then goes where a new map has room for its kind. */
  activeLayer: string;
  activePreset: LinePreset;
  stamp: { id: string; aspect: number };
  tint: string;
  lettering: Lettering;
  brush: { colour: string; size: number };
  penDraft: PenDraft | null;
  marquee: readonly [Point, Point] | null;
  wetStroke: PaintStroke | null;
  /** The one or two places between which a journey is measured. */
  measured: readonly Point[];
  /** Null for all time. */
  day: number | null;
  hiddenItems: ReadonlySet<string>;
  /** Why the last press did nothing. */
  refusal: string | null;
}

const MOST_STEPS = 200;
const workOf = ({ drawing, pins, strokes }: MapWork): MapWork => ({ drawing, pins, strokes });
const isSame = (a: MapWork, b: MapWork) =>
  a.drawing === b.drawing &&
  a.pins === b.pins &&
  a.strokes.length === b.strokes.length &&
  a.strokes.every((stroke, place) => stroke === b.strokes[place]);

export type MapEditor = ReturnType<typeof createMapEditor>;

export function createMapEditor(drawing: MapDrawing, pins?: unknown) {
  const store = createStore<MapMakerState>()(() => ({
    drawing,
    pins,
    strokes: [],
    past: [],
    future: [],
    selection: [],
    selectedPin: null,
    isChosen: false,
    tool: "select",
    viewport: { x: 0, y: 0, zoom: 1 },
    settledZoom: null,
    activeLayer: "",
    activePreset: LINE_PRESETS[0],
    stamp: { id: "mountain", aspect: 1 },
    tint: INK,
    lettering: LETTERINGS[0],
    brush: { colour: "#7d945038", size: 60 },
    penDraft: null,
    marquee: null,
    wetStroke: null,
    measured: [],
    day: null,
    hiddenItems: new Set(),
    refusal: null,
  }));
  const { getState: get, setState: set } = store;
  /** The running gesture has its step in the history already. */
  let hasStep = false;

  /** A live change. All of them up to `endGesture` are one step. */
  function replace(change: Partial<MapWork>): void {
    const before = workOf(get());
    if (isSame(before, { ...before, ...change })) return;
    const isFirst = !hasStep;
    hasStep = true;
    set({ ...change, ...(isFirst && { past: [...get().past.slice(1 - MOST_STEPS), before], future: [] }) });
  }

  function endGesture(): void {
    hasStep = false;
  }

  function goTo(work: MapWork, history: Pick<MapMakerState, "past" | "future">): void {
    endGesture();
    set({ ...work, ...history, isChosen: false });
  }

  /** Changes the present and the whole history alike, for what undo must not take back. */
  function rewrite(change: (work: MapWork) => Partial<MapWork>): void {
    // The step of a running gesture may be among those that go.
    endGesture();
    const changed = (work: MapWork) => ({ ...workOf(work), ...change(work) });
    const present = changed(get());
    // A step of which nothing is left would cost a press that does nothing.
    const past = get().past.map(changed);
    const future = get().future.map(changed);
    set({
      ...present,
      past: past.filter((work, place) => !isSame(work, past[place + 1] ?? present)),
      future: future.filter((work, place) => !isSame(work, future[place - 1] ?? present)),
    });
  }

  return {
    store,
    get,
    set,
    replace,
    beginGesture: endGesture,
    endGesture,
    commit(change: Partial<MapWork>): void {
      endGesture();
      replace(change);
      endGesture();
    },
    undo(): void {
      const { past, future, penDraft } = get();
      if (penDraft)
        return set({
          penDraft: penDraft.points.length > 1 ? { ...penDraft, points: penDraft.points.slice(0, -1) } : null,
        });
      const work = past.at(-1);
      if (work) goTo(work, { past: past.slice(0, -1), future: [workOf(get()), ...future] });
    },
    redo(): void {
      const { past, future } = get();
      if (future[0]) goTo(future[0], { past: [...past, workOf(get())], future: future.slice(1) });
    },
    /** Other work in place of this, with no way back. */
    startOver(work: MapWork): void {
      goTo(work, { past: [], future: [] });
      set({ penDraft: null });
    },
    rewrite,
    /** Paint that is in its file cannot be undone any more. That of a deleted layer is in none, and comes back with it. */
    letGoOfSavedStrokes(saved: MapWork): void {
      const hasLayer = ({ drawing: { layers } }: MapWork, { layer }: PaintStroke) =>
        layers.some(({ id }) => id === layer);
      const written = new Set(saved.strokes.filter((stroke) => hasLayer(saved, stroke)));
      rewrite((work) => ({
        strokes: work.strokes.filter((stroke) => !written.has(stroke) && hasLayer(work, stroke)),
      }));
    },
    setSelection: (selection: readonly string[]): void =>
      set({ selection, selectedPin: null, isChosen: true }),
    selectPin: (selectedPin: string): void => set({ selectedPin, selection: [], isChosen: true }),
    setTool(tool: ToolId): void {
      // The line pen adds points to a selected line; the other tools show their own choices.
      const keepsSelection = tool === "select" || tool === "pan" || tool === "line";
      set({
        tool,
        penDraft: null,
        measured: [],
        refusal: null,
        ...(!keepsSelection && { selection: [], selectedPin: null }),
      });
    },
  };
}

export function activeLayerOf({
  drawing: { layers },
  activeLayer,
  tool,
  activePreset,
}: MapMakerState): MapLayer | undefined {
  const isName = tool === "label" || (tool === "line" && activePreset.id === "frame");
  const usual = isName ? NAME_LAYER : tool === "stamp" ? STAMP_LAYER : LAND_LAYER;
  const tagged = (tag: string) => layers.find(({ id }) => id === tag);
  return tagged(activeLayer) ?? tagged(usual) ?? layers[0];
}
