import { useEffect, useMemo, useState } from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { useLastKnown } from "../../store/use-last-known.ts";
import type { Family, LaidOutFamily } from "./family-layout.ts";
import { inGenerations } from "./generations.ts";

/** So many take less time than a thread needs to begin. */
const MOST_AT_ONCE = 60;

/** The family in its places. For a large one that takes a while: until then the one before, and null at first. */
export function useLaidOutFamily(family: Family): LaidOutFamily | null {
  const isLarge = family.ties.ids.length > MOST_AT_ONCE;
  const atOnce = useMemo(
    () => (isLarge ? null : { ...family, positions: inGenerations(family.ties) }),
    [family, isLarge],
  );
  const [later, setLater] = useState<{ of: Family; placed: LaidOutFamily } | null>(null);
  useEffect(() => {
    if (!isLarge) return;
    const take = (positions: ReadonlyMap<string, TreePosition>) =>
      setLater({ of: family, placed: { ...family, positions } });
    const worker = new Worker(new URL("generations-worker.js", document.baseURI));
    worker.onmessage = ({ data }: MessageEvent<ReadonlyMap<string, TreePosition>>) => {
      worker.terminate();
      take(data);
    };
    // A thread has less room for families of very many generations.
    worker.onerror = () => take(inGenerations(family.ties));
    worker.postMessage(family.ties);
    return () => worker.terminate();
  }, [family, isLarge]);
  return useLastKnown(atOnce ?? (later?.of === family ? later.placed : null));
}
