import type { TimelineEvent } from "./timeline-events.ts";

export interface PlacedEvent {
  event: TimelineEvent;
  /** Lanes lie to both sides of the axis in turn, 0 next to it. */
  lane: number;
  /** What its name needs, in pixels. */
  labelWidth: number;
}

/** Events for which there was no lane left, drawn as one. */
export interface EventBundle {
  id: string;
  events: TimelineEvent[];
}

export interface TimelineLayout {
  placed: PlacedEvent[];
  bundles: EventBundle[];
}

export interface LaneRoom {
  /** Pixels a day. */
  scale: number;
  lanes: number;
  widthOf: (event: TimelineEvent) => number;
}

export const BUNDLE_WIDTH = 60;
const GAP = 6;

/**
 * Gives each event the first lane where nothing is in its way; `events` come in the order of time. What does not overlap
 * at one scale does not at any larger one.
 */
export function layOutLanes(events: readonly TimelineEvent[], room: LaneRoom): TimelineLayout {
  const { scale, lanes, widthOf } = room;
  /** Where each lane is free again. */
  const ends: number[] = [];
  const placed: PlacedEvent[] = [];
  const bundles: EventBundle[] = [];
  let bundleEnd = -Infinity;
  for (const event of events) {
    const left = event.startEpoch * scale;
    const free = ends.findIndex((end) => end <= left);
    const lane = free >= 0 ? free : ends.length;
    if (lane < lanes) {
      const labelWidth = widthOf(event);
      ends[lane] = left + Math.max(labelWidth, spanDays(event) * scale) + GAP;
      placed.push({ event, lane, labelWidth });
    } else if (left < bundleEnd) {
      bundles.at(-1)!.events.push(event);
    } else {
      bundles.push({ id: `${event.id}+`, events: [event] });
      bundleEnd = left + BUNDLE_WIDTH + GAP;
    }
  }
  return { placed, bundles };
}

/** How long an event lasts; its last day counts. */
export function spanDays({ startEpoch, endEpoch, isPoint }: TimelineEvent): number {
  return isPoint ? 0 : endEpoch - startEpoch + 1;
}

/** The scale to lay out by, a little below the shown one, so that events keep their lanes while one zooms. */
export function layoutScale(scale: number): number {
  return 2 ** (Math.floor(Math.log2(scale) * 2) / 2);
}
