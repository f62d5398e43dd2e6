/*
 * Leads through the import of a pack file, drawing whatever step the import store is at. Choosing
 * a file takes it through choosing and reading to a preview or a refusal, and an import ends in a
 * result. The preview has a component to itself; the other steps share one page, whose button
 * starts again with another file. Leaving the screen puts the import away.
 */
import { useEffect } from "react";

import { counted } from "../../../common/display-words.ts";
import type { PackImportEntryResult, PackImportResult } from "../../../common/packs/import.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { packBrowserPath } from "../../widgets/routes.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { countedEntries, relationshipSentence } from "../pack-words.ts";
import { ImportPreview } from "./import-preview.tsx";
import { usePackImportStore } from "./import-store.ts";

export function PackImportScreen() {
  const { step, choose, putAway } = usePackImportStore();
  // A preview speaks of the world as it was, so it does not wait for the next visit.
  useEffect(() => putAway, [putAway]);
  // Both steps return the same component in the same place, so React keeps its state when the
  // import begins. Drawn from separate places in the tree, the preview could lose the chosen
  // action and the support answers halfway through.
  if (step.kind === "preview" || step.kind === "importing") {
    return <ImportPreview preview={step.preview} isBusy={step.kind === "importing"} />;
  }
  // Set only after a successful import. The manifest's pack_id is an unknown value, so hasText
  // checks it before it goes into the link to the entries.
  const imported = step.kind === "done" && step.result.ok ? step.result.manifest["pack_id"] : undefined;
  // "refused" carries a single message and no result, while a failed import arrives as "done" with
  // a result that is not ok. Both offer "Choose another file…". The button gives up its primary
  // look when the link to the imported entries is there to take it.
  return (
    <Page narrow className="packs-stack" data-testid="pack-import">
      <RouteHero
        title="Import a pack file"
        subtitle="A pack that somebody gave you, or that you made yourself."
      />
      {step.kind === "done" ? (
        <ImportResult result={step.result} />
      ) : (
        <p className="hvk-text">
          You see what the pack holds before anything is written. Its entries become ordinary entries of this
          world; unlike a pack from the Marketplace, it cannot be updated or uninstalled as a whole.
        </p>
      )}
      {step.kind === "refused" && (
        <SeverityNotice severity="danger" live data-testid="pack-import-refused">
          {step.message}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        {hasText(imported) && (
          <LinkButton look="primary" href={`#${packBrowserPath(imported)}`}>
            Show its entries
          </LinkButton>
        )}
        <Button
          look={imported ? "plain" : "primary"}
          icon="folder-open"
          busy={step.kind === "choosing" || step.kind === "reading"}
          busyLabel={step.kind === "reading" ? "Reading the pack…" : "Choosing…"}
          onClick={() => void choose()}
        >
          {step.kind === "done" || step.kind === "refused" ? "Choose another file…" : "Choose a pack file…"}
        </Button>
      </div>
    </Page>
  );
}

function ImportResult({ result }: { result: PackImportResult }) {
  const { ok, entries, images_copied, relationships } = result;
  if (!ok) {
    // Many entries can fail for the same reason, and the Set says it once: 50 rows with one error
    // give one sentence. Rows that did not fail add an empty array, which flatMap removes.
    const reasons = new Set(entries.flatMap((row) => (row.status === "failed" ? row.error : [])));
    return (
      <SeverityNotice severity="danger" live data-testid="pack-import-result">
        <strong>The import did not go through.</strong>
        <p>{[...reasons].join(" ")}</p>
      </SeverityNotice>
    );
  }
  // Counts the entries with one status and gives false for none, which React does not draw. With 3
  // written and 1 renamed there are two such lines, and the two for skipped entries are missing.
  const line = (status: PackImportEntryResult["status"], words: string) => {
    const count = entries.filter((row) => row.status === status).length;
    return count > 0 && <li>{`${countedEntries(count)} ${words}.`}</li>;
  };
  // The line on relationships is always drawn, so the list is never empty, even when no entry was
  // written and no picture copied.
  return (
    <SeverityNotice severity="ok" live data-testid="pack-import-result">
      <strong>The pack was imported.</strong>
      <ul>
        {line("written", "written")}
        {line("renamed", "added beside what was here")}
        {line("skipped-content-equal", "already here, word for word")}
        {line("skipped-by-action", "left out, as you chose")}
        {images_copied > 0 && <li>{`${counted(images_copied, "picture")} copied.`}</li>}
        <li>{relationshipSentence(relationships)}</li>
      </ul>
    </SeverityNotice>
  );
}
