/*
 * Builds the World Builder's addresses and reads them back from the query string. The link
 * builders and the parser share the parameter names mode, session, type and entry, so a name has
 * to change in both.
 */
import { SESSION_ID_RE } from "../../common/world-builder/session-files.ts";
import type { EntryAddress } from "./session/session.ts";

export const WORLD_BUILDER_ROUTE = "/world-builder";

export type WorldBuilderRoute =
  | { mode: "build" }
  | { mode: "continue"; session: string }
  | { mode: "develop"; entry?: EntryAddress };

export function parseWorldBuilderRoute(query: URLSearchParams): WorldBuilderRoute {
  const [mode, session, type, id] = ["mode", "session", "type", "entry"].map((key) => query.get(key));
  // A missing or malformed session id falls through to the plain build mode.
  if (mode === "continue" && session && SESSION_ID_RE.test(session)) return { mode, session };
  if (mode !== "develop") return { mode: "build" };
  // An entry needs both its type and its id, and with only one of them neither is used.
  return type && id ? { mode, entry: { type, id } } : { mode };
}

export const sessionRoute = (session: string): string =>
  `${WORLD_BUILDER_ROUTE}?mode=continue&session=${session}`;

/**
 * For a character with the id ann this ends in ?mode=develop&type=character&entry=ann. Without an
 * entry the spread adds nothing.
 */
export const developRoute = (entry?: EntryAddress): string =>
  `${WORLD_BUILDER_ROUTE}?${new URLSearchParams({ mode: "develop", ...(entry && { type: entry.type, entry: entry.id }) })}`;
