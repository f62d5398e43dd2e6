/** Every screen of the studio stands behind the gate. That only decides what is drawn: the core refuses for itself. */
import { type ComponentType, type ReactNode, useCallback, useRef } from "react";
import { Link, useParams } from "react-router";

import { useAccountStore } from "../account/account-store.ts";
import { TwoStepPanel } from "../account/two-step-panel.tsx";
import { bridge } from "../bridge/devadidov.ts";
import { unsavedWork } from "../services/close-guard.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { EmptyState } from "../widgets/empty-state.tsx";
import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { ServiceNotice } from "../widgets/service-notice.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { useAttempt } from "../widgets/use-attempt.ts";
import { Dashboard } from "./dashboard/dashboard.tsx";
import { StudioEntryPage } from "./entry-page/studio-entry-page.tsx";
import { NewPackScreen } from "./new-pack/new-pack-screen.tsx";
import { PackPage } from "./pack-page/pack-page.tsx";
import { PickListImport } from "./pick-lists/pick-list-import.tsx";
import { InstalledPreview } from "./preview/installed-preview.tsx";
import { useAnswer } from "./shared/use-answer.ts";
import { STUDIO_ROUTE, studioPackRoute } from "./studio-routes.ts";

/**
 * Asks the core through check and draws the children while the answer is open. Otherwise the
 * reason picks what is drawn: a spinner while there is none, the two-step panel, a notice with a
 * retry, or one refusal that signed-out and not-owner share.
 */
function OwnerGate({ children }: { children: ReactNode }) {
  const account = useAccountStore(({ identity }) => identity?.email);
  // A ref and not state: check reads it on its next run, and setting it neither draws again nor
  // gives check a new identity.
  const wasOpen = useRef(false);
  const check = useCallback(async () => {
    const decision = await bridge().ownerGateCheck();
    // A session can end under someone who is typing. What cannot be saved then stays on the screen.
    const isOpen = decision.ok || (wasOpen.current && unsavedWork().dirty && !(await unsavedWork().save()));
    // Kept for the next check. On a first check this is still false, so a refusal closes the gate
    // whatever is unsaved. After an open one, a refusal with unsaved work closes it when save()
    // succeeds; when save() fails, the children stay and the next check tries again.
    wasOpen.current = isOpen;
    // The reason is handed on even when unsaved work holds the gate open, since isOpen is looked
    // at first.
    return { isOpen, reason: decision.ok ? undefined : decision.reason };
  }, []);
  // check keeps one identity through useCallback, so it is a change of account that has to bring a
  // new question to the core.
  const gate = useAnswer(check, account ?? "");
  if (gate.value?.isOpen) return children;
  // A refusal's own reason goes first. A check that failed without an answer counts as
  // unavailable, which can be retried.
  const reason = gate.value?.reason ?? (gate.problem === null ? undefined : "unavailable");
  return (
    <Page narrow data-testid="cs-gate">
      {reason === undefined && <Spinner>Checking platform access…</Spinner>}
      {reason === "two-step-required" && <TwoStepPanel onDone={gate.reload} />}
      {reason === "unavailable" && (
        <ServiceNotice
          why="unreachable"
          stillWorks="Your packs are in your world as before."
          onRetry={gate.reload}
        >
          Your access could not be checked.
        </ServiceNotice>
      )}
      {(reason === "signed-out" || reason === "not-owner") && (
        <EmptyState icon="lock" title="Not available" body="This is only available to the Tavro owner." />
      )}
    </Page>
  );
}

/** What is sold is whole entries, and nobody should publish a text unseen: here the filter is lifted, not applied. */
function WholeEntries({ children }: { children: ReactNode }) {
  const threshold = useSpoilerThreshold();
  const { isBusy, problem, attempt } = useAttempt();
  if (threshold === "all") return children;
  // getState is read at the click, without subscribing. The result is returned so that attempt can
  // tell when the change fails.
  const showAll = () => useSettingsStore.getState().updateView({ spoilerThreshold: "all" });
  return (
    <Page narrow data-testid="cs-spoilers">
      <EmptyState
        icon="eye-off"
        title="A pack shows its entries whole"
        body="Your spoiler filter is on. To work on this pack, let Tavro show everything, here and on every other screen."
        action={{
          label: isBusy ? "Showing…" : "Show everything",
          onClick: () => void attempt(showAll, "The spoiler filter stays on."),
        }}
      />
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
    </Page>
  );
}

/**
 * gated is a const defined further down, which works because whole is first called at the exports
 * below it. The owner's gate is the outer one, so whoever is refused is not asked about spoilers.
 */
const whole = (Inside: ComponentType) =>
  gated(() => (
    <WholeEntries>
      <Inside />
    </WholeEntries>
  ));

/**
 * Called once for each screen, at module level. A call while rendering would make a new component
 * type each time, and React would mount the screen anew and lose its state.
 */
const gated = (Inside: ComponentType) =>
  function Gated() {
    return (
      <OwnerGate>
        <Inside />
      </OwnerGate>
    );
  };

export const GatedDashboard = gated(Dashboard);
export const GatedNewPack = gated(NewPackScreen);
export const GatedPackPage = whole(PackPage);
export const GatedEntryPage = whole(StudioEntryPage);
export const GatedPickListImport = gated(() => (
  <Page>
    <Link className="hvk-note" to={STUDIO_ROUTE}>
      All packs
    </Link>
    <RouteHero title="Import pick-list packs" />
    <PickListImport />
  </Page>
));
export const GatedPreview = whole(function Preview() {
  const { packId = "" } = useParams();
  return (
    <Page>
      <Link className="hvk-note" to={studioPackRoute(packId, "publishing")}>
        Back to the pack
      </Link>
      <RouteHero title="As installed" />
      <InstalledPreview packId={packId} />
    </Page>
  );
});
