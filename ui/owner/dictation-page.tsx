import { useEffect, useState } from "react";

import type { DictationVersion } from "../../common/owner/answers.ts";
import { normaliseReason } from "../../common/owner/vocabulary.ts";
import { longDate } from "../widgets/written-dates.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { Button } from "../widgets/button.tsx";
import { Facts } from "../widgets/facts.tsx";
import { LinkButton } from "../widgets/link-button.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { useTypedWords } from "../widgets/typed-words.ts";
import { sizeText } from "../capture/dictation/install-words.ts";
import { checkResultMessage, useOwnerDictationStore } from "./model/dictation-store.ts";
import { OwnerFailureNotice } from "./owner-failure-notice.tsx";
import { OWNER_ROUTES } from "./owner-routes.ts";

export function OwnerDictation() {
  const { status, loadFailure, publication, check, load, checkNow, publish } = useOwnerDictationStore();
  useEffect(() => void load(), [load]);
  return (
    <>
      <RouteHero
        title="Dictation"
        subtitle="The speech model that people download. They are offered only what you publish."
        actions={
          <Button
            icon="refresh-cw"
            disabled={publication.phase === "publishing"}
            busy={check.phase === "checking"}
            busyLabel="Checking…"
            onClick={() => void checkNow()}
          >
            Check now
          </Button>
        }
      />
      {loadFailure && <OwnerFailureNotice failure={loadFailure} onRetry={load} />}
      {!status && !loadFailure && <Spinner>Reading the versions…</Spinner>}
      {status && (
        <div className="owner-pair">
          <section className="community-card" aria-label="Published">
            <h2 className="hvk-heading">Published</h2>
            {status.published ? (
              <DictationVersionCard version={status.published} />
            ) : (
              <p className="hvk-note">Nothing is published, so nobody can install dictation.</p>
            )}
          </section>
          <section className="community-card" aria-label="Staged">
            <h2 className="hvk-heading">Staged</h2>
            {status.staged ? (
              <DictationVersionCard version={status.staged} />
            ) : (
              <p className="hvk-note">Nothing is waiting.</p>
            )}
            {status.staged && status.updateReady && <Publish revision={status.staged.revision} />}
          </section>
        </div>
      )}
      {check.phase === "done" && publication.phase === "idle" && (
        <SeverityNotice severity={check.result.outcome === "failed" ? "warn" : "info"} live>
          {checkResultMessage(check.result)}
        </SeverityNotice>
      )}
      {check.phase === "failed" && <OwnerFailureNotice failure={check.failure} onRetry={checkNow} />}
      {publication.phase === "published" && (
        <SeverityNotice severity="ok" live>
          Published. People are offered this version from now on.
        </SeverityNotice>
      )}
      {publication.phase === "already-published" && (
        <SeverityNotice severity="info" live>
          That version was already published.
        </SeverityNotice>
      )}
      {publication.phase === "failed" && (
        <OwnerFailureNotice
          failure={publication.failure}
          onRetry={() =>
            // Only a new look shows what is staged by now.
            publication.failure.code === "dictation-changed"
              ? checkNow()
              : publish(publication.revision, publication.reason)
          }
        />
      )}
    </>
  );
}

function DictationVersionCard({
  version: { revision, totalBytes, stagedAt, publishedAt },
}: {
  version: DictationVersion;
}) {
  const shortRevision = (
    <span className="hvk-code" title={revision}>
      {revision.slice(0, 12)}
    </span>
  );
  return (
    <Facts
      facts={[
        ["Upstream revision", shortRevision],
        ["Download size", sizeText(totalBytes)],
        ["Staged", longDate(stagedAt) || "Not set"],
        ...(publishedAt === null ? [] : [["Published", longDate(publishedAt) || "Not set"] as const]),
      ]}
    />
  );
}

function Publish({ revision }: { revision: string }) {
  const { publication, publish } = useOwnerDictationStore();
  const [reason, setReason] = useState("");
  const words = useTypedWords(true);
  async function askAndPublish(): Promise<void> {
    const question = { title: "Publish this version?", okLabel: "Publish", cancelLabel: "Not now" };
    if (await confirmDialog("Everybody who uses dictation will be offered it.", question))
      await publish(revision, reason);
  }
  return (
    <div className="community-stack community-stack--close" {...words.handlers}>
      <TextField label="Reason" hint="Kept in the audit record." value={reason} onChange={setReason} />
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={!normaliseReason(reason)}
          busy={publication.phase === "publishing"}
          busyLabel="Publishing…"
          onClick={() => void askAndPublish()}
        >
          Publish this version…
        </Button>
      </div>
    </div>
  );
}

export function DictationUpdateBanner() {
  const staged = useOwnerDictationStore(({ status }) => (status?.updateReady ? status.staged : null));
  if (!staged) return null;
  return (
    <SeverityNotice
      severity="info"
      live
      actions={
        <LinkButton size="small" href={`#${OWNER_ROUTES.dictation}`}>
          Review and publish
        </LinkButton>
      }
    >
      <strong className="hvk-line">Dictation model update ready</strong>
      A new version of the speech model ({sizeText(staged.totalBytes)}) was staged on{" "}
      {longDate(staged.stagedAt)}. Users will not see it until you publish it.
    </SeverityNotice>
  );
}
