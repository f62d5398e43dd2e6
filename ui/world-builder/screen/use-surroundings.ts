/*
 * Gathers from the stores and the bridge what the World Builder asks its questions with. The
 * library grows in steps, from the core questions through those of packs to those for schema
 * fields, and the entries become a snapshot under the current spoiler threshold. Each step is
 * memoised, so a change in one store rebuilds only what rests on it.
 */
import { useEffect, useMemo, useState } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { useInstalledPacksStore } from "../../store/installed-packs-store.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldProfileStore } from "../../store/world-profile-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { mergePackQuestions, packQuestionNotes } from "../../../common/world-builder/assemble-library.ts";
import { coreQuestionLibrary } from "../library/core-library.ts";
import { withFieldQuestions } from "../library/field-questions.ts";
import type { Surroundings } from "../offers.ts";
import type { QuestionContext } from "../question-engine.ts";
import { worldBuilderSnapshot } from "../snapshot.ts";

/** The screen is made anew for each world, so what it asked for once holds as long as it does. */
function useQuestionContext(): QuestionContext {
  useLoaded(useWorldProfileStore);
  const { world_type: worldType, genre } = useWorldProfileStore((state) => state.profile);
  const [packs, setPacks] = useState<readonly string[]>([]);
  useEffect(() => {
    void useInstalledPacksStore.getState().refresh();
    // Without the list, only the packs' own questions go unasked.
    bridge()
      .marketplaceInstalledPacks()
      .then(
        (installed) => setPacks(installed.map(({ pack_uid }) => pack_uid)),
        () => {},
      );
  }, []);
  return useMemo(() => ({ worldType, genre, packs }), [worldType, genre, packs]);
}

export function useSurroundings(): { around: Surroundings; packNotes: string[] } {
  useLoaded(useSchemasStore);
  useLoaded(useRelationshipTypesStore);
  useLoaded(useRelationshipEdgesStore);
  const rows = useWorldStore((world) => world.entries);
  const schemas = useSchemasStore((state) => state.schemas);
  const relationshipTypes = useRelationshipTypesStore((state) => state.types);
  const edges = useRelationshipEdgesStore((state) => state.edges);
  // These records bring the packs' questions and notes. The pack ids in `context` are a separate
  // list that comes from the bridge.
  const records = useInstalledPacksStore((state) => state.packs);
  const threshold = useSpoilerThreshold();
  const context = useQuestionContext();

  const merged = useMemo(() => mergePackQuestions(coreQuestionLibrary(), records), [records]);
  const library = useMemo(() => withFieldQuestions(merged.library, schemas), [merged, schemas]);
  // The threshold is an input, so moving the spoiler filter makes a new snapshot and with it a new
  // `around`, which has the screen filter its sessions again.
  const snapshot = useMemo(
    () => worldBuilderSnapshot({ rows, schemas, relationshipTypes, edges, threshold }),
    [rows, schemas, relationshipTypes, edges, threshold],
  );
  // A fresh object on each render would undo the memos that depend on it, such as the session list
  // of the screen and the needy entries of the start page.
  const around = useMemo(() => ({ library, snapshot, context }), [library, snapshot, context]);
  return { around, packNotes: packQuestionNotes(records, merged.leftOut) };
}
