/** The frame of every console page. It only decides what is drawn; the owner service judges each operation. */
import { type ComponentType, useEffect } from "react";
import { Link, matchPath, Navigate, useLocation, useNavigate } from "react-router";

import { ACCOUNT_ROUTES } from "../account/account-routes.ts";
import { mayOfferOwnerConsole, useAccountStore } from "../account/account-store.ts";
import { useOwnerTwoStepStore } from "../account/owner-operation.ts";
import { TwoStepPanel } from "../account/two-step-panel.tsx";
import { bridge } from "../bridge/devadidov.ts";
import { hasFormWithWords } from "../services/close-guard.ts";
import { useWorldStore } from "../store/world-store.ts";
import { AppDialog } from "../widgets/app-dialog.tsx";
import { Button } from "../widgets/button.tsx";
import { LockIcon } from "../widgets/lock-icon.tsx";
import { Page } from "../widgets/page.tsx";
import { NavLink } from "../widgets/sidebar-frame.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { OwnerAccess } from "./access-page.tsx";
import { OwnerAccount } from "./accounts/account-page.tsx";
import { OwnerLookup } from "./accounts/lookup-page.tsx";
import { OwnerReactivate, OwnerSuspend } from "./accounts/standing-pages.tsx";
import { OwnerCommunityComms } from "./community/announcements-page.tsx";
import { OwnerCommunityParticipation } from "./community/participation-page.tsx";
import { OwnerCommunitySupport } from "./community/support-page.tsx";
import { OwnerCommunityWeekly } from "./community/weekly-page.tsx";
import { DictationUpdateBanner, OwnerDictation } from "./dictation-page.tsx";
import { leaveTarget } from "./leave-target.ts";
import { useOwnerStore } from "./model/account-store.ts";
import { useOwnerDictationStore } from "./model/dictation-store.ts";
import { resetOwnerStores, useRoleLostStore } from "./model/owner-calls.ts";
import { areaOf, OWNER_AREAS, OWNER_ROUTES, type OwnerPage, roleLabel } from "./owner-routes.ts";

/**
 * The Record type demands a component for each route name. Console also walks these keys to find
 * the page for a path.
 */
const PAGES: Record<OwnerPage, ComponentType> = {
  lookup: OwnerLookup,
  account: OwnerAccount,
  suspend: OwnerSuspend,
  reactivate: OwnerReactivate,
  comms: OwnerCommunityComms,
  participation: OwnerCommunityParticipation,
  weekly: OwnerCommunityWeekly,
  support: OwnerCommunitySupport,
  dictation: OwnerDictation,
  access: OwnerAccess,
};

/**
 * A lost role is tested before the offer, because Closing does the clearing up and a bare redirect
 * would skip it. The redirect for accounts without the console waits until the snapshot is ready;
 * otherwise someone who opens a console address directly would be sent home before their access is
 * known. Until then a spinner stands in for Console, so none of its effects run.
 */
export function OwnerShell() {
  const isSettled = useAccountStore(({ snapshotStatus }) => snapshotStatus === "ready");
  const isOffered = useAccountStore(({ snapshot }) => mayOfferOwnerConsole(snapshot));
  const roleLost = useRoleLostStore((state) => state.roleLost);
  if (roleLost) return <Closing />;
  if (isSettled && !isOffered) return <Navigate to={ACCOUNT_ROUTES.home} replace />;
  return (
    <Page className="owner-console" data-testid="owner-console">
      {isSettled ? <Console /> : <Spinner>Checking platform access…</Spinner>}
    </Page>
  );
}

/** The stores are emptied once the console has gone, or its pages would ask again on the way out. */
function Closing() {
  // The effect does nothing on mounting; it only returns the clean-up, which runs when the
  // redirect below has taken this component off the screen. The owner stores are emptied first,
  // and then the account is asked for again.
  useEffect(
    () => () => {
      resetOwnerStores();
      void useAccountStore.getState().refreshAccount();
    },
    [],
  );
  // With replace, the console's address leaves the history, so Back does not lead into it again.
  // The state tells the home page why the person landed there.
  return <Navigate to={ACCOUNT_ROUTES.home} replace state={ACCESS_ENDED} />;
}
/**
 * Standing below Closing does no harm: it is read when Closing renders, by which time the module
 * has been evaluated.
 */
const ACCESS_ENDED = { ownerAccessEnded: true };

function Console() {
  const { pathname } = useLocation();
  const { required, markRequired } = useOwnerTwoStepStore();
  const loadDictation = useOwnerDictationStore((state) => state.load);

  // Loaded here rather than on the dictation page, as DictationUpdateBanner stands above the other
  // pages too.
  useEffect(() => void loadDictation(), [loadDictation]);
  // Asks on entry whether the session has had its second step, so that the panel can come before
  // an operation is turned down. Only a successful answer with a level other than "aal2" marks the
  // step as required. A failed call becomes null and marks nothing.
  useEffect(() => {
    let isShown = true;
    void bridge()
      .accountMfaStatus()
      .catch(() => null)
      .then((status) => isShown && status?.ok && status.value.currentLevel !== "aal2" && markRequired());
    // An answer that arrives after the console has closed is dropped, and the two-step store is
    // left as it is.
    return () => {
      isShown = false;
    };
  }, [markRequired]);

  // Runs when the panel stood in place of the page. The page was unmounted meanwhile and starts
  // afresh, so the account store is emptied for it. Console itself stayed mounted, which means its
  // loading effect does not run again, and dictation has to be loaded by hand.
  function goOnAfterSecondStep(): void {
    useOwnerStore.getState().reset();
    void loadDictation();
  }

  // matchPath compares the whole path by default, and :userId covers a single segment.
  // "/owner/account/7/suspend" therefore matches suspend alone, neither lookup nor account, and
  // the order of the keys does not matter. A path that matches nothing falls back to the lookup
  // page.
  const page = (Object.keys(PAGES) as OwnerPage[]).find((name) => matchPath(OWNER_ROUTES[name], pathname));
  const Content = PAGES[page ?? "lookup"];
  // A session can ask for its second step under someone who is writing: then the form stays, and the step comes over it.
  const isOverForm = required && hasFormWithWords();
  // While the step is required there are two cases. Over a form with words in it, the panel opens
  // in a dialog and the page stays mounted beneath, so nothing typed is lost; its onDone resets
  // nothing for the same reason. Otherwise the panel replaces the tabs, the banner and the page.
  // Content is keyed by path, so going from one account to another mounts a new page and carries
  // over no local state.
  return (
    <>
      <OwnerRail pathname={pathname} />
      <div className="community-stack owner-main">
        {isOverForm && (
          <AppDialog title="Owner Console">
            <TwoStepPanel onDone={() => undefined} />
          </AppDialog>
        )}
        {required && !isOverForm ? (
          <TwoStepPanel onDone={goOnAfterSecondStep} />
        ) : (
          <>
            <OwnerSectionTabs pathname={pathname} />
            <DictationUpdateBanner />
            <Content key={pathname} />
          </>
        )}
      </div>
    </>
  );
}

function OwnerRail({ pathname }: { pathname: string }) {
  const navigate = useNavigate();
  const { identity, profile, snapshot } = useAccountStore();
  // The display name comes first, then the email address, then "Signed in". The avatar takes the
  // first whole character through Array.from, which does not cut a surrogate pair in half, and
  // shows "?" when there is none.
  const name = profile?.displayName ?? identity?.email;
  // Empties the account store before going, so that the account last looked at does not wait there
  // for the next visit. The world's path is read at the click; the rail does not redraw when it
  // changes.
  function leave(): void {
    useOwnerStore.getState().reset();
    void navigate(leaveTarget(useWorldStore.getState().path));
  }
  return (
    <nav className="community-stack owner-rail" aria-label="Owner Console">
      <header>
        <p className="hvk-eyebrow">Fernhollow Games</p>
        <p className="hvk-heading">Owner Console</p>
        <p className="hvk-note">Tavro · platform</p>
      </header>
      <div>
        {OWNER_AREAS.map((area) => (
          <NavLink key={area.to} href={`#${area.to}`} icon={area.icon} current={area === areaOf(pathname)}>
            {area.label}
          </NavLink>
        ))}
      </div>
      <footer className="community-stack">
        <p className="hvk-actions hvk-note" title="Privileged surface">
          <LockIcon />
          Privileged surface
        </p>
        <div className="community-emblem">
          <span className="hvk-avatar" data-entry-type="class" aria-hidden>
            {Array.from(name ?? "")[0]?.toUpperCase() ?? "?"}
          </span>
          <div>
            <p className="hvk-clip" title={name ?? undefined}>
              {name ?? "Signed in"}
            </p>
            <p className="hvk-note">{roleLabel(snapshot.platformRoles)}</p>
          </div>
        </div>
        <Button size="small" aria-label="Back to Tavro" onClick={leave}>
          ↩ Back to Tavro
        </Button>
      </footer>
    </nav>
  );
}

function OwnerSectionTabs({ pathname }: { pathname: string }) {
  const area = areaOf(pathname);
  // Areas of one page have an empty subs list and get no tabs. A tab counts as current only when
  // its path equals the address exactly.
  if (!area || area.subs.length < 2) return null;
  return (
    <nav className="hvk-tabs account-tabs" aria-label={`${area.label} sections`}>
      {area.subs.map(({ label, to }) => (
        <Link key={to} className="hvk-tab" to={to} aria-current={to === pathname ? "page" : undefined}>
          {label}
        </Link>
      ))}
    </nav>
  );
}
