import { entryRoute } from "../store/entry-route.ts";

/** The address of an entry's history: below the entry's own. */
export function historyRoute(id: string, type: string): string {
  const [path, search] = entryRoute(id, type).split("?");
  return `${path}/history${search ? `?${search}` : ""}`;
}
