import { create } from "zustand";

import { isMapping } from "../../common/unknown-values.ts";
import { showSameForm } from "../widgets/routes.ts";

/**
 * Short notices from any part of the window. Each is shown once as a toast and kept for a while under the bell.
 * The list and the preferences outlive the window; the toasts do not.
 */

const NOTICE_KINDS = ["account", "security", "problem", "product"] as const;
export type NoticeKind = (typeof NOTICE_KINDS)[number];

export interface NotificationEvent {
  id: number;
  kind: NoticeKind;
  message: string;
  /** In milliseconds since 1970. */
  at: number;
  read: boolean;
  /** The route that the notice opens. */
  to: string | null;
  /** A newer notice with the same key takes this one's place. */
  key: string | null;
}

export interface NotificationInput {
  kind: NoticeKind;
  message: string;
  /** The same news, told twice, is heard once. */
  dedupeKey?: string | undefined;
  to?: string | undefined;
  /** Tells how the person's own work has ended, which nobody can switch off with the news. */
  isResult?: true;
}

export interface ToastNotice extends NotificationInput {
  id: number;
}

export type NoticePreferences = Record<NoticeKind, boolean>;

export interface StoredNotifications {
  events: readonly NotificationEvent[];
  prefs: NoticePreferences;
}

interface NotificationState extends StoredNotifications {
  /** The latest dedupe keys, oldest first. */
  seen: readonly string[];
  /** The toast on screen. */
  current: ToastNotice | null;
  queue: readonly ToastNotice[];
  /** Toasts that were not shown, because too many were waiting. */
  collapsed: number;
  /** How often the bell flashes for news: only for someone who has never looked under it. */
  flashes: number;
  everOpened: boolean;
  push(notice: NotificationInput): void;
  /** Takes the toast away; the next one follows. */
  dismiss(): void;
  /** The centre was opened. */
  markOpened(): void;
  markRead(id: number): void;
  markAllRead(): void;
  clear(): void;
  setPreference(kind: NoticeKind, isWanted: boolean): void;
}

const MOST_KEPT = 100;
const MOST_SEEN = 64;
const MOST_WAITING = 3;
const FLASHES = 4;
const STORAGE_KEY = "halvek-notifications";

/** Nobody can switch off what concerns their safety or the work that was not done. */
const ALWAYS_ON: ReadonlySet<NoticeKind> = new Set(["security", "problem"]);
const ALL_WANTED: NoticePreferences = { account: true, security: true, problem: true, product: true };

export const useNotificationStore = create<NotificationState>()((set, get) => {
  const kept = parseNotificationState(readStored());
  let lastId = Math.max(0, ...kept.events.map((event) => event.id));
  return {
    ...kept,
    seen: [],
    current: null,
    queue: [],
    collapsed: 0,
    flashes: 0,
    everOpened: kept.events.some((event) => event.read),

    push(notice) {
      const { prefs, seen } = get();
      const { kind, message, dedupeKey = null, to, isResult } = notice;
      if (!isResult && !ALWAYS_ON.has(kind) && !prefs[kind]) return;
      if (dedupeKey !== null && seen.includes(dedupeKey)) return;
      lastId += 1;
      const id = lastId;
      const event = { id, kind, message, at: Date.now(), read: false, to: to ?? null, key: dedupeKey };
      set((state) => {
        const others =
          dedupeKey === null ? state.events : state.events.filter((other) => other.key !== dedupeKey);
        return {
          seen: dedupeKey === null ? state.seen : [...state.seen, dedupeKey].slice(-MOST_SEEN),
          events: [event, ...others].slice(0, MOST_KEPT),
          flashes: state.everOpened ? 0 : FLASHES,
          ...withToast(state, { ...notice, id }),
        };
      });
    },
    dismiss() {
      const [next = null, ...queue] = get().queue;
      set({ current: next, queue, ...(next === null && { collapsed: 0 }) });
    },
    // What waits as a toast stands in the list that was just opened.
    markOpened: () => set({ everOpened: true, flashes: 0, current: null, queue: [], collapsed: 0 }),
    markRead: (id) =>
      set(({ events }) => ({
        events: events.map((event) => (event.id === id ? { ...event, read: true } : event)),
      })),
    markAllRead: () =>
      set(({ events }) => ({
        events: events.map((event) => (event.read ? event : { ...event, read: true })),
      })),
    clear: () => set({ events: [] }),
    setPreference(kind, isWanted) {
      if (!ALWAYS_ON.has(kind)) set(({ prefs }) => ({ prefs: { ...prefs, [kind]: isWanted } }));
    },
  };
});

useNotificationStore.subscribe((state, before) => {
  if (state.events === before.events && state.prefs === before.prefs) return;
  const { events, prefs } = state;
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ events, prefs } satisfies StoredNotifications));
  } catch (error) {
    console.warn("[devadidov] notices could not be kept:", error);
  }
});

/** How work has ended that goes on when its screen is left. Whoever is still there sees it there. */
export function sayIfElsewhere(notice: NotificationInput & { to: string }): void {
  if (showSameForm(notice.to, location.hash.slice(1))) return;
  useNotificationStore.getState().push({ ...notice, isResult: true });
}

function withToast(state: NotificationState, toast: ToastNotice): Partial<NotificationState> {
  if (!state.current) return { current: toast };
  if (state.queue.length >= MOST_WAITING) return { collapsed: state.collapsed + 1 };
  return { queue: [...state.queue, toast] };
}

function readStored(): unknown {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "null");
  } catch {
    return null;
  }
}

/** Keeps of a stored record what is sound. */
export function parseNotificationState(stored: unknown): StoredNotifications {
  const { events, prefs } = isMapping(stored) ? stored : {};
  const choices = isMapping(prefs) ? prefs : {};
  return {
    events: (Array.isArray(events) ? events : []).flatMap(parseEvent).slice(0, MOST_KEPT),
    prefs: Object.fromEntries(
      NOTICE_KINDS.map((kind) => {
        const choice = choices[kind];
        return [kind, ALWAYS_ON.has(kind) || (typeof choice === "boolean" ? choice : ALL_WANTED[kind])];
      }),
    ) as NoticePreferences,
  };
}

function parseEvent(stored: unknown): NotificationEvent[] {
  if (!isMapping(stored)) return [];
  const { id, kind, message, at, read, to, key } = stored;
  const isSound = Number.isFinite(id) && Number.isFinite(at) && typeof message === "string";
  if (!isSound || !NOTICE_KINDS.includes(kind as NoticeKind)) return [];
  return [
    {
      id: id as number,
      kind: kind as NoticeKind,
      message,
      at: at as number,
      read: read === true,
      to: typeof to === "string" && to.startsWith("/") ? to : null,
      key: typeof key === "string" ? key : null,
    },
  ];
}

export function notificationTimeText(at: number, now: number): string {
  const seconds = Math.max(0, Math.round((now - at) / 1000));
  if (seconds < 45) return "Just now";
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours} hr ago`;
  const days = Math.round(hours / 24);
  if (days === 1) return "Yesterday";
  if (days < 7) return `${days} days ago`;
  return new Date(at).toLocaleDateString(undefined, { day: "numeric", month: "short" });
}
