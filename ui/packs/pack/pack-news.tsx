/** What is under way for one pack, and what became of the last thing that was asked. */
import { inWords } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { versionKey } from "../model/marketplace-model.ts";
import { useMarketplaceStore } from "../model/marketplace-store.ts";
import { usePackNames } from "../model/use-library.ts";
import {
  binnedInWords,
  countedEntries,
  DOWNLOAD_PROBLEMS,
  installSentence,
  updateSentence,
} from "../pack-words.ts";
import { GameSystemWarning } from "./game-system-notes.tsx";

interface NewsProps {
  packUid: string;
}

/**
 * The two halves are independent, so a download can show its progress while the outcome of an
 * install still stands below it.
 */
export function PackNews({ packUid }: NewsProps) {
  return (
    <>
      <DownloadNews packUid={packUid} />
      <InstallNews packUid={packUid} />
    </>
  );
}

function DownloadNews({ packUid }: NewsProps) {
  const { downloading, downloadedShare, downloadProblem, downloadPack, stopDownload } = useMarketplaceStore();
  // An empty version turns the key into a prefix that fits any version of this pack. That holds
  // only as long as `versionKey` puts the version last. A running download also hides the problem
  // of an earlier one.
  if (downloading?.startsWith(versionKey(packUid, ""))) {
    return (
      <div className="packs-progress">
        <ProgressBar value={downloadedShare} label="Download" />
        <span className="hvk-count">{`${Math.round(100 * downloadedShare)}%`}</span>
        <Button look="quiet" size="small" onClick={stopDownload}>
          Stop
        </Button>
      </div>
    );
  }
  // Also covers the case without a problem: `undefined` never equals a uid, so the code below can
  // rely on `downloadProblem`.
  if (downloadProblem?.packUid !== packUid) return null;
  const { kind, version } = downloadProblem;
  // These three kinds concern the service and not the pack, so they get a notice with a retry for
  // the same version. The other kinds are only stated.
  if (kind === "signed-out" || kind === "unreachable" || kind === "not-configured") {
    return (
      <ServiceNotice
        why={kind}
        onRetry={() => downloadPack(packUid, version)}
        data-testid="pack-download-problem"
      >
        {DOWNLOAD_PROBLEMS[kind]}
      </ServiceNotice>
    );
  }
  return (
    <SeverityNotice severity="danger" live data-testid="pack-download-problem">
      {DOWNLOAD_PROBLEMS[kind]}
    </SeverityNotice>
  );
}

function InstallNews({ packUid }: NewsProps) {
  const store = useMarketplaceStore();
  const { installClash: clash, installSystemWarning: warning, installResult: result } = store;
  const nameOf = usePackNames();
  // The order decides what is seen when several are set: a clash comes before a warning, and a
  // warning before a result. An open question is thus not covered by an older outcome.
  if (clash?.packUid === packUid) {
    return (
      <SeverityNotice severity="warn" live data-testid="pack-install-clash">
        {`The pack was not installed. It would replace ${countedEntries(clash.entryCount)} of ${inWords(clash.packs.map(nameOf))}. Give those other file names, or take them out of this world, then install again.`}
      </SeverityNotice>
    );
  }
  // The install has stopped to ask. "Install anyway" repeats the same call for the warned version
  // with `acknowledgedGameSystem`, which lets it pass the point where it stopped. `InstallButton`
  // hides itself for that version meanwhile.
  if (warning?.packUid === packUid) {
    const actions = (
      <>
        <Button
          disabled={store.installing !== null}
          data-testid="marketplace-install-anyway"
          onClick={() => void store.installPack(packUid, warning.version, { acknowledgedGameSystem: true })}
        >
          Install anyway
        </Button>
        <Button
          look="quiet"
          data-testid="marketplace-install-system-cancel"
          onClick={store.dismissInstallSystemWarning}
        >
          Cancel
        </Button>
      </>
    );
    return <GameSystemWarning check={warning.check} actions={actions} />;
  }
  // A result for another pack is left to that pack's own news.
  if (result?.packUid !== packUid) return null;
  return (
    <SeverityNotice
      severity={result.answer.kind === "installed" ? "ok" : "danger"}
      live
      data-testid="pack-install-result"
    >
      {installSentence(result)}
    </SeverityNotice>
  );
}

/** Stands above the packs: one that was uninstalled may have left their list. */
export function ChangeNews() {
  const updateReview = useMarketplaceStore((state) => state.updateReview);
  const uninstall = useMarketplaceStore((state) => state.uninstall);
  const nameOf = usePackNames();
  // Shared by both outcomes below, and handed over only where something did go to the Bin.
  const toBin = (
    <LinkButton size="small" href="#/trash">
      Open the Bin
    </LinkButton>
  );
  // An applied update takes precedence, so if both states are set, the uninstall is not reported.
  if (updateReview.kind === "applied") {
    const { binnedEntries, packUid } = updateReview;
    return (
      <SeverityNotice
        severity="ok"
        live
        actions={binnedEntries > 0 && toBin}
        data-testid="pack-update-result"
      >
        {updateSentence(nameOf(packUid), updateReview)}
      </SeverityNotice>
    );
  }
  if (uninstall.kind !== "done") return null;
  // Empty when nothing was binned, which drops both the sentence and the link to the Bin.
  const binned = binnedInWords(uninstall.removed, uninstall.images);
  // Parts that do not apply are falsy and are filtered out before joining. With nothing binned and
  // one entry kept, the text is "The pack is uninstalled. 1 entry stayed in your world."
  const sentences = [
    "The pack is uninstalled.",
    binned && `${binned} went to the Bin.`,
    uninstall.kept > 0 && `${countedEntries(uninstall.kept)} stayed in your world.`,
  ];
  return (
    <SeverityNotice severity="ok" live actions={binned && toBin} data-testid="pack-uninstall-result">
      {sentences.filter(Boolean).join(" ")}
    </SeverityNotice>
  );
}
