/*
 * Shows the check and the run that give what is in a world an identity of its own. Both buttons
 * start a function from identity-migration.ts without waiting for it; the plan, the collisions,
 * the result and the busy flag arrive through the world manifest store. DryRun draws the plan and
 * holds the run button, so a run can start here once a plan exists. Outcome draws the result, and
 * both hand their blockers and unreadable folders to Obstacles. Findings about files are built by
 * the function from useFileFinding, which puts a placeholder where the spoiler settings hide a
 * name.
 */
import { counted, inWords } from "../../common/display-words.ts";
import type {
  EntryIdentityMigrationResult,
  EntryIdentityPreflight,
  IdentityCollision,
} from "../../common/identity.ts";
import { HIDDEN_ENTRY } from "../../common/spoiler-levels.ts";
import type { WorldManifest } from "../../common/world.ts";
import { useKeepsHistory } from "../store/history-status-store.ts";
import { useHiddenEntryFinder } from "../store/use-visible-entries.ts";
import { useWorldManifestStore } from "../store/world-identity-store.ts";
import { Button } from "../widgets/button.tsx";
import { SettingRow } from "../widgets/setting-row.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Findings, SnapshotLine } from "./findings.tsx";
import { checkObjectIdentities, giveObjectIdentities } from "./identity-migration.ts";
import { hasObjectIdentities, objectsInWords, refusalOf, runLabelOf, troubleOf } from "./identity-words.ts";
import { MigrationProgressLine } from "./migration-progress-line.tsx";
import { PathRow } from "./path-row.tsx";

/** Gives all that is in an older world an identity: first what would change, then, on approval, the change. */
export function ObjectIdentities({ manifest }: { manifest: WorldManifest }) {
  // One busy flag serves both the check and the run, and the plan tells them apart. Busy with no
  // plan puts "Checking…" on the check button; busy with a plan disables that button, and the run
  // button in DryRun shows the work instead.
  const { preflight, collisions, migration, busy } = useWorldManifestStore();
  return (
    <>
      <SettingRow
        title="Object identities"
        note={
          hasObjectIdentities(manifest)
            ? "Everything in this world was given an identity of its own. Check again after bringing files in by hand."
            : "Entries, relationships and calendars keep who they are through every rename. World history and hosting need this."
        }
      >
        <Button
          busy={busy && !preflight}
          busyLabel="Checking…"
          disabled={busy && preflight !== null}
          onClick={() => void checkObjectIdentities()}
          data-testid="object-identities-check"
        >
          Check what would change
        </Button>
      </SettingRow>
      {preflight && <DryRun plan={preflight} collisions={collisions} isBusy={busy} />}
      {migration && <Outcome result={migration} />}
    </>
  );
}

/**
 * Draws the plan of a check. Duplicates are listed here too, so they are seen while there is a
 * plan, whether or not anything is left to migrate.
 */
function DryRun(props: {
  plan: EntryIdentityPreflight;
  collisions: readonly IdentityCollision[];
  isBusy: boolean;
}) {
  const { plan, collisions, isBusy } = props;
  const keepsHistory = useKeepsHistory();
  // The label and the refusal decide together how the plan ends. Without a label there is neither
  // button nor refusal; with a label and a refusal the sentence takes the place of the button;
  // with a label alone the button appears.
  const refusal = refusalOf(plan);
  // In a world that keeps a history every save gives newcomers their identities, and the run would be refused.
  const runLabel = keepsHistory ? null : runLabelOf(plan);
  const fileFinding = useFileFinding();
  // The good news needs three empty lists. With nothing to migrate but two blockers and one
  // unreadable folder the sum is 3, so no "ok" notice is drawn and Obstacles speaks alone. The run
  // button hands over the fingerprint of the plan on screen, which ties the run to what the person
  // has just read.
  return (
    <div className="history-stack" data-testid="object-identities-plan" aria-live="polite">
      {plan.toMigrate.length > 0 ? (
        <>
          <p className="hvk-text">
            {keepsHistory
              ? `${objectsInWords(plan.toMigrate)} came in from outside. With your next save Tavro gives each an identity: one new line in its file, and nothing else.`
              : `${objectsInWords(plan.toMigrate)} would get an identity: one new line in each file, and nothing else. Tavro first copies these files to a backup folder inside the world.`}
          </p>
          <Findings items={plan.toMigrate.map(({ relativePath }) => fileFinding(relativePath))} />
        </>
      ) : (
        plan.blockers.length + plan.scanProblems.length === 0 && (
          <SeverityNotice severity="ok">
            Every one of this world’s {counted(plan.totalEntryFiles, "object")} has an identity.
            {runLabel && " All that is left is to record that."}
          </SeverityNotice>
        )
      )}
      <Obstacles {...plan} />
      {collisions.length > 0 && (
        <SeverityNotice severity="warn" data-testid="object-identities-duplicates">
          <b>Some files share one identity</b>
          <p>They were probably copied by hand. Tavro asks which is the original as it opens the world.</p>
          <Findings
            items={collisions.map(({ holders }) =>
              fileFinding(inWords(holders.map((one) => one.relativePath))),
            )}
          />
        </SeverityNotice>
      )}
      {runLabel && refusal && <SeverityNotice severity="danger">{refusal}</SeverityNotice>}
      {isBusy && <MigrationProgressLine />}
      {runLabel && !refusal && (
        <div className="hvk-actions">
          <Button
            look="primary"
            busy={isBusy}
            busyLabel="Working…"
            onClick={() => void giveObjectIdentities(plan.planFingerprint)}
            data-testid="object-identities-run"
          >
            {runLabel}
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * Takes just the two lists that a plan and a migration result have in common, so DryRun and
 * Outcome can both spread their whole object into it.
 */
function Obstacles({ blockers, scanProblems }: Pick<EntryIdentityPreflight, "blockers" | "scanProblems">) {
  const fileFinding = useFileFinding();
  const items = [
    ...scanProblems.map(({ folder, reason }) =>
      fileFinding(folder, `This folder cannot be read. (${reason})`),
    ),
    ...blockers.map((record) => fileFinding(record.relativePath, troubleOf(record))),
  ];
  // This return has to stay below the hook call, since React needs the same hooks in the same
  // order on each render.
  if (items.length === 0) return null;
  return (
    <SeverityNotice severity="warn" data-testid="object-identities-blockers">
      <b>This world is not complete until you have mended {items.length === 1 ? "this" : "these"}</b>
      <Findings items={items} />
    </SeverityNotice>
  );
}

function Outcome({ result }: { result: EntryIdentityMigrationResult }) {
  const { ok, reason, message, failed, skippedStale, backupPath, git } = result;
  const fileFinding = useFileFinding();
  // Files that failed come first, with their own message; then those passed over as stale, which
  // carry no message and get a fixed sentence.
  const left = [
    ...failed.map((file) => fileFinding(file.relativePath, file.message)),
    ...skippedStale.map((path) => fileFinding(path, "Another program changed it meanwhile.")),
  ];
  // The order of the severity tests matters. A stopped run is "info" even when ok is false, so
  // that test comes first; any other run that is not ok is "danger"; an ok run with the reason
  // "incomplete" is a "warn"; what remains is "ok".
  return (
    <div className="history-stack" data-testid="object-identities-result">
      <SeverityNotice
        severity={reason === "stopped" ? "info" : !ok ? "danger" : reason === "incomplete" ? "warn" : "ok"}
        live
      >
        {message}
        {left.length > 0 && <Findings items={left} />}
      </SeverityNotice>
      <Obstacles {...result} />
      {backupPath && <PathRow label="Backup" path={backupPath} />}
      {git && <SnapshotLine git={git} />}
    </div>
  );
}

/**
 * A hook that returns a plain function: call the hook at the top of a component, and the function
 * it returns as often as needed, inside loops too.
 */
function useFileFinding() {
  const namesHidden = useHiddenEntryFinder();
  return (path: string, sentence?: string) => (
    <>
      <span className="history-file">{namesHidden(path) ? HIDDEN_ENTRY : path}</span> {sentence}
    </>
  );
}
