import {
  memo,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type RefObject,
} from "react";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import { classNames } from "../../widgets/class-names.ts";
import { useCanvasGestures } from "./canvas-gestures.ts";
import { CanvasTools, handleCanvasKey } from "./canvas-tools.tsx";
import { axisPlaceText, axisTicks } from "./timeline-axis.ts";
import type { TimelineEvent } from "./timeline-events.ts";
import {
  BUNDLE_WIDTH,
  layOutLanes,
  layoutScale,
  spanDays,
  type EventBundle,
  type PlacedEvent,
} from "./timeline-lanes.ts";
import { useTimelineView, type DayRange, type TimelineView } from "./use-timeline-view.ts";

/** What is open in the inspector: an event, or those that share one place. */
export type TimelineSelection =
  | { kind: "event"; id: string }
  | { kind: "bundle"; events: readonly TimelineEvent[] };

export interface TimelineCanvasProps {
  /** In the order of time, and not empty. */
  events: readonly TimelineEvent[];
  calendar: CalendarDefinition;
  typesById: ReadonlyMap<string, EventTypeConfig>;
  selection: TimelineSelection | null;
  onSelect: (selection: TimelineSelection | null) => void;
  onOpen: (event: TimelineEvent) => void;
}

/** Kept free for the tools above and below the events. */
const TOOLS_ROOM = 60;
const INSPECTOR_ROOM = 324;
/** Times the size of the letters. */
const LONGEST_LABEL = 14.6;
const USUAL_FONT_SIZE = 13;
/** The part of the window by which one can move before events are drawn anew. */
const STRIDE = 0.25;
/** How far events are drawn beyond where they would be cut off. */
const EDGE = 20;

export function TimelineCanvas(props: TimelineCanvasProps) {
  const { events, calendar, typesById, selection, onSelect, onOpen } = props;
  const surface = useRef<HTMLDivElement>(null);
  const { width, height, lane, textScale, widthOf } = useSurface(surface);
  const range = useMemo(() => rangeOf(events), [events]);
  const yearDays = useMemo(() => calendar.months.reduce((sum, { days }) => sum + days, 0), [calendar]);
  const { view, dragBy, zoomAt, zoomBy, fit, fitRange, glideTo } = useTimelineView(
    width,
    range,
    yearDays,
    textScale,
  );
  useCanvasGestures(surface, { onDrag: dragBy, onZoom: zoomAt });

  const perSide = Math.max(1, Math.floor((height / 2 - lane - TOOLS_ROOM) / lane));
  const stepScale = useLayoutScale(view.scale, width > 0);
  const layout = useMemo(
    () => layOutLanes(events, { scale: stepScale, lanes: perSide * 2, widthOf }),
    [events, stepScale, perSide, widthOf],
  );

  // What a filter left may lie far from what is in sight.
  const isAnyInSight = events.some((event) => isInSight(event, view, width));
  const shownEvents = useRef(events);
  useEffect(() => {
    if (shownEvents.current !== events && width > 0 && !isAnyInSight) fit();
    shownEvents.current = events;
  }, [events, width, isAnyInSight, fit]);

  const selectedId = selection?.kind === "event" ? selection.id : undefined;
  const choose = useCallback((id: string) => onSelect({ kind: "event", id }), [onSelect]);

  function goTo(event: TimelineEvent | undefined): void {
    if (!event) return;
    choose(event.id);
    const left = (event.startEpoch - view.start) * view.scale;
    const room = width - INSPECTOR_ROOM;
    if (left < 12 || left > room - widthOf(event)) {
      glideTo({ ...view, start: event.startEpoch - Math.max(24, room * 0.35) / view.scale });
    }
  }

  function onKeyDown(press: KeyboardEvent): void {
    if (press.ctrlKey || press.metaKey || press.altKey) return;
    const at = events.findIndex(({ id }) => id === selectedId);
    const { key } = press;
    const isHandled = () => {
      if (handleCanvasKey(key, { onZoom: zoomBy, onFit: fit })) return true;
      if (key === "ArrowRight" || key === "ArrowDown") {
        goTo(at < 0 ? events.find((event) => isInSight(event, view, width)) : events[at + 1]);
      } else if (key === "ArrowLeft" || key === "ArrowUp") goTo(events[Math.max(0, at - 1)]);
      else if (key === "Home") goTo(events[0]);
      else if (key === "End") goTo(events.at(-1));
      else if (key === "PageDown") glideTo({ ...view, start: view.start + (width * 0.8) / view.scale });
      else if (key === "PageUp") glideTo({ ...view, start: view.start - (width * 0.8) / view.scale });
      else if (key === "Enter" && events[at]) onOpen(events[at]);
      else if (key === "Escape" && selection) onSelect(null);
      else return false;
      return true;
    };
    if (isHandled()) press.preventDefault();
  }

  // Everything hangs on a day near the left edge: pixels counted from the first year would be too many to be exact.
  const stride = (Math.max(1, width) * STRIDE) / view.scale;
  const anchor = Math.floor(view.start / stride) * stride;
  const shift = (view.start - anchor) * view.scale;
  const drawn = useMemo(() => {
    const nearRight = width * (1 + STRIDE);
    const isNear = (left: number, length: number) => left < nearRight && left + length > 0;
    return {
      events: layout.placed.flatMap((placed) => {
        const left = (placed.event.startEpoch - anchor) * view.scale;
        const length = spanDays(placed.event) * view.scale;
        const right = left + Math.max(length, placed.labelWidth);
        if (!isNear(left, right - left)) return [];
        // Of an event that lasts for ages only the part near the window is drawn.
        const from = Math.min(Math.max(left, -EDGE), right - placed.labelWidth);
        const width = Math.min(right, nearRight + EDGE) - from;
        return [{ placed, left, from, width, length: Math.min(left + length - from, width) }];
      }),
      bundles: layout.bundles.flatMap((bundle) => {
        const left = (bundle.events[0]!.startEpoch - anchor) * view.scale;
        return isNear(left, BUNDLE_WIDTH) ? [{ bundle, left }] : [];
      }),
    };
  }, [layout, anchor, view.scale, width]);
  const keyOf = useRecycledKeys(drawn.events.map(({ placed }) => placed.event.id));
  const middle = Math.round(height / 2);

  return (
    <>
      <div
        ref={surface}
        className="timeline-surface"
        role="listbox"
        tabIndex={0}
        aria-label="Events in the order of time"
        aria-activedescendant={selectedId && domId(selectedId)}
        onKeyDown={onKeyDown}
        onClick={() => onSelect(null)}
        data-testid="timeline"
      >
        {width > 0 && (
          <>
            <TimelineAxis
              view={view}
              anchor={anchor}
              width={width}
              textScale={textScale}
              calendar={calendar}
            />
            <div className="timeline-layer" style={{ transform: `translateX(${-shift}px)` }}>
              <svg className="timeline-stems">
                <path
                  d={drawn.events.map((one) => stemPath(one.left, one.placed.lane, lane, middle)).join("")}
                />
              </svg>
              {drawn.events.map(({ placed, from, width: nodeWidth, length }) => (
                <EventNode
                  key={keyOf(placed.event.id)}
                  placed={placed}
                  left={from}
                  width={nodeWidth}
                  length={length}
                  inset={Math.max(0, Math.min(shift - from, nodeWidth - placed.labelWidth))}
                  top={laneTop(placed.lane, lane, middle)}
                  type={typesById.get(placed.event.type)}
                  isSelected={placed.event.id === selectedId}
                  onChoose={choose}
                  onOpen={onOpen}
                />
              ))}
              {drawn.bundles.map(({ bundle, left }) => (
                <BundleNode
                  key={bundle.id}
                  bundle={bundle}
                  left={left}
                  top={laneTop(perSide * 2 + 1, lane, middle)}
                  selectedId={selectedId}
                  onChoose={() => onSelect({ kind: "bundle", events: bundle.events })}
                  onNearer={() => {
                    onSelect(null);
                    fitRange(rangeOf(bundle.events));
                  }}
                />
              ))}
            </div>
          </>
        )}
      </div>
      <CanvasTools onZoom={zoomBy} onFit={fit} />
    </>
  );
}

interface TimelineAxisProps {
  view: TimelineView;
  anchor: number;
  width: number;
  textScale: number;
  calendar: CalendarDefinition;
}

function TimelineAxis({ view, anchor, width, textScale, calendar }: TimelineAxisProps) {
  const { scale } = view;
  // Larger labels need as much more room as if the days were narrower.
  const labelScale = scale / textScale;
  const axis = useMemo(
    () => axisTicks(anchor, anchor + (width * (1 + STRIDE)) / scale, labelScale, calendar),
    [anchor, width, scale, labelScale, calendar],
  );
  const end = view.start + width / scale;
  // Where months are long, a short time can lie between two years' marks.
  const isBetween = !axis.ticks.some(({ day }) => day >= view.start && day < end);
  const place = axisPlaceText(view.start, labelScale, isBetween ? "month" : axis.unit, calendar);
  return (
    <div className="timeline-axis" aria-hidden>
      <div className="timeline-layer" style={{ transform: `translateX(${(anchor - view.start) * scale}px)` }}>
        {axis.ticks.map(({ day, label, isStrong }) => (
          <span
            key={day}
            className={classNames("timeline-tick", isStrong && "timeline-tick--strong")}
            style={{ transform: `translateX(${(day - anchor) * scale}px)` }}
          >
            {label}
          </span>
        ))}
      </div>
      {place && <span className="timeline-place">{place}</span>}
    </div>
  );
}

interface EventNodeProps {
  placed: PlacedEvent;
  left: number;
  width: number;
  /** The part of the width that is time, and not only room for the name. */
  length: number;
  /** Keeps the name in sight when the event began before the left edge. */
  inset: number;
  top: number;
  type: EventTypeConfig | undefined;
  isSelected: boolean;
  onChoose: (id: string) => void;
  onOpen: (event: TimelineEvent) => void;
}

const EventNode = memo(function EventNode(props: EventNodeProps) {
  const { placed, left, width, length, inset, top, type, isSelected, onChoose, onOpen } = props;
  const { event } = placed;
  const colours = type && { "--event-fill": type.fill, "--event-edge": type.stroke };
  return (
    <div
      id={domId(event.id)}
      className={classNames("hvk-node timeline-event", event.stub && "timeline-event--stub")}
      role="option"
      aria-selected={isSelected}
      style={
        {
          ...colours,
          width,
          transform: `translate(${left}px, ${top}px)`,
        } as CSSProperties
      }
      onClick={(press) => {
        press.stopPropagation();
        onChoose(event.id);
      }}
      onDoubleClick={() => onOpen(event)}
    >
      {length >= LEAST_SPAN && <i className="timeline-event__span" style={{ width: length }} />}
      <span
        className="timeline-event__name"
        style={inset > 0 ? { transform: `translateX(${inset}px)`, width: placed.labelWidth } : undefined}
      >
        <i className={classNames("timeline-event__mark", !event.isPoint && "timeline-event__mark--long")} />
        <span className="hvk-clip">{event.name}</span>
        {isSelected && <span className="hvk-hidden">, {event.when}</span>}
      </span>
    </div>
  );
});

interface BundleNodeProps {
  bundle: EventBundle;
  left: number;
  top: number;
  selectedId: string | undefined;
  onChoose: () => void;
  onNearer: () => void;
}

function BundleNode({ bundle, left, top, selectedId, onChoose, onNearer }: BundleNodeProps) {
  const selected = bundle.events.find(({ id }) => id === selectedId);
  return (
    <div
      id={selected && domId(selected.id)}
      className="timeline-bundle"
      role="option"
      aria-selected={selected !== undefined}
      aria-label={selected ? `${selected.name}, ${selected.when}` : `${bundle.events.length} more events`}
      style={{ width: BUNDLE_WIDTH, transform: `translate(${left}px, ${top}px)` }}
      onClick={(press) => {
        press.stopPropagation();
        onChoose();
      }}
      onDoubleClick={onNearer}
    >
      +{bundle.events.length.toLocaleString("en-GB")}
    </div>
  );
}

/** Below it the mark alone says that an event has a length. */
const LEAST_SPAN = 16;

const REST_MS = 140;

/**
 * Events take their lanes anew when the zoom has come to rest. Until then the lanes stay as they are for as long as nothing
 * overlaps in them, since moving a screenful of events takes longer than a frame.
 */
function useLayoutScale(scale: number, isDrawn: boolean): number {
  const [held, hold] = useState<number | null>(null);
  useEffect(() => {
    if (!isDrawn) return;
    const timer = setTimeout(() => hold(layoutScale(scale)), REST_MS);
    return () => clearTimeout(timer);
  }, [scale, isDrawn]);
  if (!isDrawn || (held !== null && held <= scale)) return held ?? layoutScale(scale);
  // When it has to give way it goes farther than it must, so that it lasts for a while.
  const next = held === null ? layoutScale(scale) : layoutScale(scale) / 2;
  hold(next);
  return next;
}

/** Hands the elements of events that went out of sight to those that came in: making new ones is what takes time. */
function useRecycledKeys(ids: readonly string[]): (id: string) => number | undefined {
  const [{ keys, free }] = useState(() => ({ keys: new Map<string, number>(), free: [] as number[] }));
  const shown = new Set(ids);
  for (const [id, key] of keys) {
    if (shown.has(id)) continue;
    keys.delete(id);
    free.push(key);
  }
  for (const id of ids) if (!keys.has(id)) keys.set(id, free.pop() ?? keys.size);
  return (id) => keys.get(id);
}

const domId = (id: string) => `timeline-${encodeURIComponent(id)}`;

const AXIS_HALF = 15;

/** Even lanes lie above the axis, odd ones below it. */
function laneTop(index: number, lane: number, middle: number): number {
  const away = Math.floor(index / 2);
  return index % 2 === 0 ? middle - AXIS_HALF - (away + 1) * lane : middle + AXIS_HALF + away * lane + 6;
}

/** From an event to the axis. */
function stemPath(left: number, index: number, lane: number, middle: number): string {
  const top = laneTop(index, lane, middle);
  const axis = index % 2 === 0 ? middle - AXIS_HALF : middle + AXIS_HALF;
  return left < -EDGE ? "" : `M${Math.round(left) + 0.5} ${top + 4}V${axis}`;
}

function rangeOf(events: readonly TimelineEvent[]): DayRange {
  const from = events[0]?.startEpoch ?? 0;
  return { from, to: events.reduce((last, { endEpoch }) => Math.max(last, endEpoch), from) };
}

function isInSight({ startEpoch, endEpoch }: TimelineEvent, { start, scale }: TimelineView, width: number) {
  return endEpoch >= start && startEpoch <= start + width / scale;
}

/** The canvas's size, the height of a lane in it, and the room that each name needs. */
function useSurface(surface: RefObject<HTMLDivElement | null>) {
  const [size, setSize] = useState({ width: 0, height: 0, font: "", fontSize: USUAL_FONT_SIZE });
  useLayoutEffect(() => {
    const element = surface.current;
    if (!element) return;
    const measure = () => {
      const { fontFamily, fontSize } = getComputedStyle(element);
      const { clientWidth: width, clientHeight: height } = element;
      // A contrast theme leaves `font`, which has both, empty.
      const font = `${fontSize} ${fontFamily}`;
      setSize({ width, height, font, fontSize: Number.parseFloat(fontSize) || USUAL_FONT_SIZE });
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [surface]);

  const { font, fontSize } = size;
  const widthOf = useMemo(() => nameMeasure(font, fontSize), [font, fontSize]);
  const lane = Math.round(fontSize * 2.7);
  return { width: size.width, height: size.height, lane, textScale: fontSize / USUAL_FONT_SIZE, widthOf };
}

function nameMeasure(font: string, fontSize: number): (event: TimelineEvent) => number {
  const pen = document.createElement("canvas").getContext("2d");
  if (pen) pen.font = font;
  const widths = new Map<string, number>();
  return ({ name, isPoint }) => {
    let width = widths.get(name);
    if (width === undefined) {
      // A little more than measured: letters stand apart as the settings say.
      width = pen ? pen.measureText(name).width * 1.03 + name.length * 0.2 : name.length * fontSize * 0.55;
      widths.set(name, width);
    }
    return Math.ceil(
      Math.min(LONGEST_LABEL * fontSize, width + 25 + (isPoint ? 8 / USUAL_FONT_SIZE : 1) * fontSize),
    );
  };
}
