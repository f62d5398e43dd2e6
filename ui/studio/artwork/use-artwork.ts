/*
 * Gives an artwork screen one object with a pack's pictures as rows, the current selection and the
 * actions on them. Imports, report and approvals are answers read for the pack, and rows and pairs
 * are derived from them at render instead of being stored. An action that changes artwork passes
 * through act, which runs it in the shared work object and then reads imports and report again.
 * Importing and approving also take a callback from stoppable, which shows their progress and
 * tells them whether to go on.
 */
import { useMemo, useRef, useState } from "react";

import {
  type ArtworkImportPatch,
  type ArtworkImportView,
  type ArtworkPair,
} from "../../../common/studio/artwork.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { isText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { useKeySet } from "../shared/studio-parts.tsx";
import { usePackAnswer } from "../shared/use-answer.ts";
import { useWork } from "../shared/use-work.tsx";
import {
  approveRows,
  type ArtworkRow,
  artworkRows,
  importPictures,
  makePrimary,
  setLeftOut,
} from "./artwork-actions.ts";
import { matchCandidates } from "./artwork-match.ts";

export type Artwork = ReturnType<typeof useArtwork>;

/** The pictures of a pack as rows, those that are selected, and what can be done with them. */
export function useArtwork({ pack_id: packId, entry_ids: members }: PackSummary) {
  const imports = usePackAnswer("artworkImportsList", packId);
  const report = usePackAnswer("artworkReport", packId);
  const approvals = usePackAnswer("artworkApprovalsList", packId, report.value);
  const entries = useWorldStore((world) => world.entries);
  const candidates = useMemo(() => matchCandidates(members, entries), [members, entries]);
  const work = useWork();
  const [batch, setBatch] = useState<{ verb: string; done: number; of: number } | null>(null);
  const isStopped = useRef(false);
  // Null stands for a report that is not there yet or is not ok. The rows are built with that
  // null, while callers of the hook get an empty list.
  const pairs = report.value?.kind === "ok" ? report.value.pairs : null;
  const rows = artworkRows(imports.value ?? [], pairs);
  const selection = useKeySet();

  /** The buttons stay off until the lists show what the action did, or a picture could be attached twice. */
  const act = (action: () => Promise<unknown>) =>
    work.start(async () => {
      // The lists are read again in the finally part, because an action that throws halfway may
      // already have changed some pictures.
      try {
        const ending = await action();
        // A text is passed on as the ending of the work; other results, such as the false of an
        // import with no files chosen, become undefined.
        return isText(ending) ? ending : undefined;
      } finally {
        setBatch(null);
        imports.take(await bridge().artworkImportsList(packId));
        report.take(await bridge().artworkReport(packId));
      }
    });
  function stoppable(verb: string) {
    const isSameWorld = markOpenWorld();
    // A ref, so that a batch already under way sees the stop at its next step; a state value would
    // stay frozen in its closure.
    isStopped.current = false;
    return (done: number, of: number): boolean => {
      setBatch({ verb, done, of });
      return !isStopped.current && isSameWorld();
    };
  }

  return {
    imports,
    report,
    approvals: approvals.value,
    pairs: pairs ?? [],
    candidates,
    rows,
    selection,
    chosen: rows.filter(({ key }) => selection.keys.has(key)),
    nameOf: ({ entry_type, entry_id }: { entry_type: string; entry_id: string }) =>
      candidates.find(({ type, id }) => type === entry_type && id === entry_id)?.name ??
      humanizeLabel(entry_id),
    work,
    batch,
    stop: () => (isStopped.current = true),
    bringIn: (choose: () => Promise<string[]>) =>
      act(async () => {
        // Taken before the file choice opens, so a world that is changed while the owner chooses
        // also ends the import.
        const goesOn = stoppable("Importing");
        const paths = await choose();
        return paths.length > 0 && importPictures(packId, paths, candidates, goesOn);
      }),
    update: ({ id }: ArtworkImportView, patch: ArtworkImportPatch) =>
      act(() => bridge().artworkImportsUpdate(id, patch, packId)),
    approve: (of: readonly ArtworkRow[]) => act(() => approveRows(packId, of, stoppable("Approving"))),
    undoApproval: (pair: ArtworkPair) => act(() => bridge().artworkApprovalsRevoke(pair, packId)),
    makePrimary: (pair: ArtworkPair) => act(() => makePrimary(pair)),
    setLeftOut: (of: readonly ArtworkRow[], leftOut: boolean) =>
      act(() => setLeftOut(packId, of, { leftOut })),
  };
}
