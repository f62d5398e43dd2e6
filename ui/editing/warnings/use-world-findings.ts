import { useMemo } from "react";

import { useInSteps } from "../../store/use-in-steps.ts";
import { useLastKnown } from "../../store/use-last-known.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { isReportOutdated } from "../../store/world-report.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useIgnored, useReviews } from "./entry-issues.ts";
import { findingsOfWorld, type WorldFindings } from "./world-findings.ts";

/** Null until the world has been checked, which an open world is in its first idle moments. */
export function useWorldFindings(): WorldFindings | null {
  const world = useWorldStore(({ path }) => path);
  const report = useWorldStore((state) => state.report);
  const reviews = useReviews();
  const ignored = useIgnored();
  const threshold = useSpoilerThreshold();
  // After a save the earlier findings stay until there are new ones, but never for another world or reader.
  const reader = `${threshold} ${world}`;
  const begin = useMemo(
    () =>
      // Until then it lacks what the entries are checked against, and would say that little is wrong.
      report && ignored && !isReportOutdated(report)
        ? function* () {
            const findings = yield* findingsOfWorld({ report, reviews, ignored, threshold });
            return { reader, findings };
          }
        : null,
    [reader, report, reviews, ignored, threshold],
  );
  const known = useLastKnown(useInSteps(begin));
  return known?.reader === reader ? known.findings : null;
}
