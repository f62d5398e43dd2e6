/** The way a person took through a world's entries, so that "Back" leads to the entry they came from. */
import { create } from "zustand";

import { decodeUriSafely } from "../../common/decoded-uri.ts";

/** A screen from which an entry was opened, such as the timeline. */
export interface TrailOrigin {
  route: string;
  label: string;
}

export interface RouteTrail {
  /** The world that the trail belongs to. */
  worldPath: string | null;
  /** The routes of the current chain of visits, oldest first. */
  stack: readonly string[];
  /** The latest first. */
  recent: readonly string[];
  /** Where the chain was entered from. */
  origin: TrailOrigin | null;
}

export interface TrailContext {
  worldPath: string | null;
  entryExists: (id: string) => boolean;
}

interface RouteTrailState extends RouteTrail {
  recordVisit(route: string, worldPath: string | null, origin: TrailOrigin | null): void;
  /** Goes back from an entry; false when there is nowhere to go. */
  goBackFrom(entryId: string, context: TrailContext, navigate: (route: string) => void): boolean;
}

const MOST_RECENT = 20;
const ENTRY_ROUTE = "/entries/";

export const useRouteTrailStore = create<RouteTrailState>()((set, get) => ({
  worldPath: null,
  stack: [],
  recent: [],
  origin: null,
  recordVisit(route, worldPath, origin) {
    const before = get();
    const after = trailAfterVisit(before, route, worldPath, origin);
    if (after !== before) set(after);
  },
  goBackFrom(entryId, context, navigate) {
    const back = stepBackFrom(get(), entryId, context);
    if (!back) return false;
    set(back.kind === "entry" ? { stack: back.stack } : { stack: [], origin: null });
    navigate(back.route);
    return true;
  },
}));

/** The same trail when the visit changes nothing. */
export function trailAfterVisit<Trail extends RouteTrail>(
  trail: Trail,
  route: string,
  worldPath: string | null,
  givenOrigin: TrailOrigin | null,
): Trail {
  // One entry leading to another is a step of the chain, not the start of a new one.
  const origin = givenOrigin?.route.startsWith(ENTRY_ROUTE) ? null : givenOrigin;
  if (trail.worldPath !== worldPath) {
    return { ...trail, worldPath, stack: [route], recent: [route], origin };
  }
  const recent = withRecent(trail.recent, route);
  if (origin) {
    const isSameStart =
      trail.stack.length === 1 && trail.stack[0] === route && trail.origin?.route === origin.route;
    return isSameStart && recent === trail.recent ? trail : { ...trail, stack: [route], recent, origin };
  }
  const stack = withVisit(trail.stack, route);
  return stack === trail.stack && recent === trail.recent ? trail : { ...trail, stack, recent };
}

/** Coming back to a route of the chain cuts off what lay behind it. */
function withVisit(stack: readonly string[], route: string): readonly string[] {
  if (stack.at(-1) === route) return stack;
  const earlier = stack.indexOf(route);
  return earlier < 0 ? [...stack, route] : stack.slice(0, earlier + 1);
}

function withRecent(recent: readonly string[], route: string): readonly string[] {
  if (recent[0] === route) return recent;
  return [route, ...recent.filter((other) => other !== route)].slice(0, MOST_RECENT);
}

export type TrailStep =
  | { kind: "entry"; route: string; entryId: string; stack: readonly string[] }
  | { kind: "origin"; route: string; label: string };

/** Where "Back" leads from an entry: to the nearest earlier entry that still exists, else to the first screen. */
export function stepBackFrom(
  trail: RouteTrail,
  entryId: string,
  { worldPath, entryExists }: TrailContext,
): TrailStep | null {
  if (trail.worldPath !== worldPath) return null;
  const current = trail.stack.findLastIndex((route) => entryIdOf(route) === entryId);
  for (let index = (current < 0 ? trail.stack.length : current) - 1; index >= 0; index -= 1) {
    const route = trail.stack[index]!;
    const earlierId = entryIdOf(route);
    if (earlierId !== null && earlierId !== entryId && entryExists(earlierId)) {
      return { kind: "entry", route, entryId: earlierId, stack: trail.stack.slice(0, index + 1) };
    }
  }
  return trail.origin && { kind: "origin", ...trail.origin };
}

function entryIdOf(route: string): string | null {
  if (!route.startsWith(ENTRY_ROUTE)) return null;
  const [id = ""] = route.slice(ENTRY_ROUTE.length).split(/[?#]/);
  return decodeUriSafely(id);
}
