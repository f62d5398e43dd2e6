/** The game master's small aids in play: cards, pinned entries, timers and ambience. */
import {
  distinctTexts,
  filled,
  flag,
  list,
  notBlank,
  number,
  object,
  optional,
  text,
  unlessEmpty,
  where,
  whole,
} from "../../../common/strict-readers.ts";

export interface NoteCard {
  cardUid: string;
  title: string;
  body: string;
}

/** With neither `endsAtIso` nor `pausedMs` it is stopped. */
export interface Timer {
  timerUid: string;
  label: string;
  durationMs: number;
  endsAtIso?: string;
  /** What was left when it was paused. */
  pausedMs?: number;
}

export interface TimerPreset {
  presetUid: string;
  label: string;
  durationMs: number;
}

export interface SoundLayer {
  layerUid: string;
  name: string;
  assetRef: string;
  loop: boolean;
  /** From 0 to 1. */
  volume: number;
}

/**
 * Holds whole layers, not just their uids, so a mix keeps its own volumes and loops when the
 * current layers change or are removed.
 */
export interface SoundMix {
  mixUid: string;
  name: string;
  layers: readonly SoundLayer[];
}

export interface TableTools {
  cards: readonly NoteCard[];
  pinnedEntryUids: readonly string[];
  timers: readonly Timer[];
  timerPresets: readonly TimerPreset[];
  ambience: { layers: readonly SoundLayer[]; mixes: readonly SoundMix[] };
}

export const TOOL_SENTENCES = {
  "no-title": "Give the card a title first.",
  "no-label": "Name the timer first.",
  "no-duration": "Type how long: minutes (5), minutes and seconds (2:30) or hours (1:00:00), up to 24 hours.",
  "no-name": "Name the mix first.",
  "no-layers": "Add a sound before saving a mix.",
} as const;

const SECOND = 1000;
/**
 * Both ends count: exactly one second and exactly 24 hours are allowed. Typed durations and stored
 * ones are held to this same range.
 */
const isDuration = (ms: number) => ms >= SECOND && ms <= 24 * 3600 * SECOND;

/** Minutes, minutes and seconds, or hours, minutes and seconds; in milliseconds. */
export function parseDuration(typed: string): number | null {
  const trimmed = typed.trim();
  // The first part may have any number of digits, while those after a colon need two, from 00 to
  // 59. So "90:00" passes, but "2:5" and "1:75" do not.
  if (!/^\d+(?::[0-5]\d){0,2}$/.test(trimmed)) return null;
  const parts = trimmed.split(":").map(Number);
  // A lone number means minutes, so "5" is 300 seconds. Otherwise each step multiplies by 60 and
  // adds the next part: "1:02:03" gives 62, then 3723.
  const seconds = parts.length === 1 ? parts[0]! * 60 : parts.reduce((sum, part) => sum * 60 + part);
  return isDuration(seconds * SECOND) ? seconds * SECOND : null;
}

export function durationLabel(ms: number): string {
  // Rounded up, so a countdown shows 0:00 only when nothing is left: 400 ms still reads 0:01.
  const seconds = Math.ceil(ms / SECOND);
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  const two = (part: number) => String(part).padStart(2, "0");
  // Minutes are padded only after an hour: 300000 ms gives "5:00" and 3723000 ms gives "1:02:03".
  // parseDuration reads both back as the same length.
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}

/** Kept within the duration, whatever happened to the computer's clock. */
export function timeLeft({ durationMs, endsAtIso, pausedMs }: Timer, now: number): number {
  // Not running: the paused remainder, or the full duration when stopped. A remainder of 0 is kept
  // as 0.
  if (endsAtIso === undefined) return pausedMs ?? durationMs;
  return Math.min(durationMs, Math.max(0, Math.round(Date.parse(endsAtIso) - now)));
}

/**
 * Drops both the end and the remainder. Starting and pausing build on this, so a timer never
 * carries the two at once, which readTimer would refuse.
 */
export function resetTimer({ timerUid, label, durationMs }: Timer): Timer {
  return { timerUid, label, durationMs };
}

export function startTimer(timer: Timer, now: number): Timer {
  // A timer that has run out has 0 left and starts over at its full duration. One paused with 40
  // of its 60 seconds left ends 40 seconds from now.
  const left = timeLeft(timer, now) || timer.durationMs;
  return { ...resetTimer(timer), endsAtIso: new Date(now + left).toISOString() };
}

export function pauseTimer(timer: Timer, now: number): Timer {
  return { ...resetTimer(timer), pausedMs: timeLeft(timer, now) };
}

const readDuration = where(whole, isDuration, "is not from a second to a day");

/**
 * The time is checked because timeLeft would turn an unreadable one into NaN. The outer check
 * compares members with each other: a remainder excludes an end and lies from 0 to the duration.
 */
const readTimer = where(
  object<Timer>({
    timerUid: filled,
    label: notBlank,
    durationMs: readDuration,
    endsAtIso: optional(where(text, (iso) => !Number.isNaN(Date.parse(iso)), "is not a time")),
    pausedMs: optional(whole),
  }),
  ({ endsAtIso, pausedMs, durationMs }) =>
    pausedMs === undefined || (endsAtIso === undefined && pausedMs >= 0 && pausedMs <= durationMs),
  "is paused at a time that it cannot have",
);

const readLayers = list(
  object<SoundLayer>({ layerUid: filled, name: text, assetRef: filled, loop: flag, volume: number }),
  (layer) => layer.layerUid,
);

/**
 * A new list in TableTools must be counted here too, or tools that hold only that list would pass
 * for empty.
 */
function holdsNothing({ cards, pinnedEntryUids, timers, timerPresets, ambience }: TableTools): boolean {
  return [cards, pinnedEntryUids, timers, timerPresets, ambience.layers, ambience.mixes].every(
    (items) => items.length === 0,
  );
}

export const readTableTools = unlessEmpty(
  object<TableTools>({
    cards: list(object<NoteCard>({ cardUid: filled, title: text, body: text }), (card) => card.cardUid),
    pinnedEntryUids: distinctTexts,
    timers: list(readTimer, (timer) => timer.timerUid),
    timerPresets: list(
      object<TimerPreset>({ presetUid: filled, label: text, durationMs: readDuration }),
      (preset) => preset.presetUid,
    ),
    ambience: object({
      layers: readLayers,
      mixes: list(object<SoundMix>({ mixUid: filled, name: text, layers: readLayers }), (mix) => mix.mixUid),
    }),
  }),
  holdsNothing,
);

/**
 * One shared object, so toolsOf returns the same reference each time for a campaign without tools.
 * It must not be changed in place.
 */
const NO_TOOLS: TableTools = {
  cards: [],
  pinnedEntryUids: [],
  timers: [],
  timerPresets: [],
  ambience: { layers: [], mixes: [] },
};

export function toolsOf(campaign: { tableTools?: TableTools }): TableTools {
  return campaign.tableTools ?? NO_TOOLS;
}
