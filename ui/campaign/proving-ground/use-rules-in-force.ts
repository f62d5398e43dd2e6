import { useMemo } from "react";

import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useLiveTableStore } from "./live-table-store.ts";
import { type ResolvedRule, resolveRules } from "./table-rules.ts";

/** Those that the referee would read if a turn were taken now. */
export function useRulesInForce(ids: readonly string[]): ResolvedRule[] {
  const entries = useWorldStore((world) => world.entries);
  const hasGuests = useLiveTableStore(({ mode }) => mode === "host");
  const threshold = useSpoilerThreshold();
  return useMemo(
    () => resolveRules(ids, { entries, threshold, hasGuests }),
    [ids, entries, threshold, hasGuests],
  );
}
