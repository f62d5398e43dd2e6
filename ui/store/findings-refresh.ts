import { useAssetManifestStore } from "./asset-manifest-store.ts";
import { useCalendarsStore } from "./calendars-store.ts";
import { useEnumListsStore } from "./enum-lists-store.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import { doInSteps } from "./in-steps.ts";
import { lookForMissingFiles, useMissingFilesStore } from "./missing-files.ts";
import { useRelationshipEdgesStore } from "./relationship-edges-store.ts";
import { useRelationshipTypesStore } from "./relationship-types-store.ts";
import { useSchemasStore } from "./schemas-store.ts";
import { useVariablesStore } from "./variables-store.ts";
import { currentReferenceData, isReportOutdated, prepareRows, worldStateOf } from "./world-report.ts";
import { useWorldStore } from "./world-store.ts";

/** What entries are checked against. */
const REFERENCES = [
  useSchemasStore,
  useEnumListsStore,
  useCalendarsStore,
  useEventTypesStore,
  useVariablesStore,
  useRelationshipTypesStore,
  useRelationshipEdgesStore,
] as const;

/** Several of them change together, as when a world is opened. */
const SETTLE_MS = 300;

/**
 * Whoever does what a finding asks outside its entry, such as adding an event type or switching the calendar, sees it
 * go. Answers its undo.
 */
export function keepFindingsCurrent(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const renewSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void renewFindings(), SETTLE_MS);
  };
  const undos = [
    ...REFERENCES.map((store) => store.subscribe(renewSoon)),
    useMissingFilesStore.subscribe(renewSoon),
    // A picture has arrived, or other programs have changed the world.
    useAssetManifestStore.subscribe(({ assets }, before) => {
      const { status, entries } = useWorldStore.getState();
      if (status === "ready" && assets !== before.assets) void lookForMissingFiles(entries);
    }),
  ];
  return () => {
    clearTimeout(timer);
    for (const undo of undos) undo();
  };
}

async function renewFindings(): Promise<void> {
  // What is being read is missing meanwhile, and its rules would fall silent. The end of the reading leads here again.
  const isReading = () => REFERENCES.some((store) => store.getState().status === "loading");
  for (;;) {
    const { status, entries, report } = useWorldStore.getState();
    if (status !== "ready" || !report || isReading() || !isReportOutdated(report)) return;
    const references = currentReferenceData();
    const isWanted = () => useWorldStore.getState().report === report;
    await doInSteps(prepareRows(entries, references), isWanted);
    if (isWanted()) useWorldStore.setState({ report: worldStateOf(entries, references).report });
  }
}
