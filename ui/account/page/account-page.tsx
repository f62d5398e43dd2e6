/*
 * Draws the account page: a frame with tabs and notices, and below it the content of one tab. The
 * address decides the tab, through its `tab` query, while the account store supplies the snapshot,
 * the profile and whether the service could be reached. Opening a tab asks for a refresh, and its
 * results come back through the store and redraw what depends on them. A closing account changes
 * both the frame and the data tab, so those two conditions have to be altered together.
 */
import { useEffect } from "react";
import { useLocation, useSearchParams } from "react-router";

import type { AccountIdentity } from "../../../common/account/account.ts";
import { formatMemberSince } from "../../../common/account/profile.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { supportMailLink } from "../../widgets/support-contact.ts";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { mayOfferOwnerConsole, useAccountStore } from "../account-store.ts";
import { AccountCard } from "../parts/account-card.tsx";
import { InlineAlert, LocalWorkNote } from "../parts/notices.tsx";
import { ResolvedSummary, StandingBanner } from "../parts/status-pieces.tsx";
import { ConfirmAddressForm } from "../sign-in/confirm-address-step.tsx";
import { SyncCard } from "../sync/sync-card.tsx";
import { ExportCard } from "./account-export.tsx";
import { DeletionScheduledPanel } from "./deletion-scheduled-panel.tsx";
import { EmailCard } from "./email-change.tsx";
import { accountStanding } from "./lifecycle-texts.ts";
import { NewsConsentCard } from "./news-consent-card.tsx";
import { PasswordCard } from "./password-card.tsx";
import { SignOutButton } from "./sign-out-button.tsx";

interface TabProps {
  identity: AccountIdentity;
}

/**
 * The order is that of the navigation, and the first entry is also the fallback. `Content` names
 * function declarations further down, which are hoisted; turned into arrow constants, they would
 * be read here before they exist and the module would fail to load.
 */
const TABS = [
  { id: "overview", label: "Overview", href: ACCOUNT_ROUTES.home, Content: OverviewTab },
  { id: "security", label: "Security", href: ACCOUNT_ROUTES.security, Content: SecurityTab },
  { id: "data", label: "Your data", href: ACCOUNT_ROUTES.data, Content: DataTab },
] as const;

/**
 * The query is matched against the ids in `TABS`: `?tab=data` draws `DataTab`, while a missing or
 * unknown value such as `?tab=other` draws the overview, so no address leaves the page without
 * content.
 */
export function AccountPage({ identity }: TabProps) {
  const [query] = useSearchParams();
  const { id, Content } = TABS.find((tab) => tab.id === query.get("tab")) ?? TABS[0];
  // Whatever the navigation left behind, which may be null or of another shape. It stays `unknown`
  // so that `ownerAccessEnded` can be read only after the `isMapping` check.
  const state: unknown = useLocation().state;
  // The store creates `refreshAccount` once, so as a dependency it does not change. The effect
  // below therefore runs on mount and when `id` changes, and not after the redraw that a refresh
  // itself causes, which would start the next refresh without end.
  const { snapshot, isAway, refreshAccount } = useAccountStore();
  // At every tab: nothing says here that the session was ended elsewhere.
  useEffect(() => void refreshAccount(), [refreshAccount, id]);
  // Decides what stands above the tab. A suspended account gets its banner at every tab. A closing
  // one gets the full deletion panel at the overview and data tabs, but at security only a short
  // banner whose link leads to the overview, where the panel is. The tab content is drawn in each
  // of these cases.
  const standing = accountStanding(snapshot);

  return (
    <Page narrow className="account-page">
      <RouteHero title="Your account" />
      <AccountTabs current={id} />
      {isAway && (
        <ServiceNotice
          why="unreachable"
          stillWorks="You are still signed in, and your worlds work as before."
          onRetry={refreshAccount}
        >
          Tavro could not reach your account.
        </ServiceNotice>
      )}
      {isMapping(state) && state.ownerAccessEnded === true && (
        <InlineAlert tone="info" title="This account no longer has access to the Owner Console" />
      )}
      {standing === "suspended" && <SuspendedBanner />}
      {standing === "closing" && id !== "security" && <DeletionScheduledPanel userId={identity.userId} />}
      {standing === "closing" && id === "security" && <ClosingBanner />}
      <Content identity={identity} />
      <LocalWorkNote />
    </Page>
  );
}

function AccountTabs({ current }: { current: string }) {
  // The selector returns a boolean, so a new snapshot redraws the tabs only if the answer differs
  // from the last one.
  const isOwner = useAccountStore((account) => mayOfferOwnerConsole(account.snapshot));
  // Unlike these pages, the console is a screen of an open world.
  const mayOpenConsole = useWorldStore((world) => world.path !== null) && isOwner;
  // The current tab is plain text marked with `aria-current`; the others are hash links. Following
  // one changes the query, from which `AccountPage` works out the new `current`, so no selected
  // tab is kept in state here. The console is not in `TABS` because it leads to another route and
  // has no `Content`.
  return (
    <nav className="hvk-tabs account-tabs" aria-label="Account">
      {TABS.map(({ id, label, href }) =>
        id === current ? (
          <span key={id} className="hvk-tab" aria-current="page">
            {label}
          </span>
        ) : (
          <a key={id} className="hvk-tab" href={`#${href}`}>
            {label}
          </a>
        ),
      )}
      {mayOpenConsole && (
        <a className="hvk-tab" href="#/owner">
          Owner Console
        </a>
      )}
    </nav>
  );
}

function SuspendedBanner() {
  return (
    <StandingBanner
      tone="bad"
      glyph="⊘"
      heading="This account is suspended"
      text="Write to us if you think this is a mistake."
      facts={[
        { key: "Paused", value: "Tavro AI, shared worlds and the other hosted services" },
        { key: "Unaffected", value: "Every world on this machine" },
      ]}
      actions={
        <LinkButton size="small" href={supportMailLink("My Tavro account is suspended")}>
          Contact support
        </LinkButton>
      }
    />
  );
}

function ClosingBanner() {
  return (
    <StandingBanner
      tone="warn"
      glyph="◷"
      heading="This account is closing"
      text="It is scheduled to be deleted. You can still cancel that."
      actions={
        <LinkButton size="small" href={`#${ACCOUNT_ROUTES.home}`}>
          See the date
        </LinkButton>
      }
    />
  );
}

function OverviewTab({ identity: { email, emailVerified } }: TabProps) {
  const profile = useAccountStore((account) => account.profile);
  const hasWorld = useWorldStore((world) => world.path !== null);
  const rows = [
    { k: "Email address", v: email },
    { k: "Display name", v: profile?.displayName },
    { k: "Handle", v: profile?.handle && `@${profile.handle}` },
    { k: "Member since", v: formatMemberSince(profile?.memberSince ?? null) },
  ].flatMap(({ k, v }) => (v ? [{ k, v }] : []));
  // The notice holds a form that needs an address to confirm, so an identity without one gets no
  // notice, even when `emailVerified` is false.
  return (
    <>
      {email && !emailVerified && <UnconfirmedEmailNotice email={email} />}
      <AccountCard
        eyebrow="You"
        title="Signed in on this machine"
        foot={
          <>
            {hasWorld && <LinkButton href="#/community?tab=profile">Your profile</LinkButton>}
            <SignOutButton scope="local" label="Sign out…" />
          </>
        }
      >
        <ResolvedSummary rows={rows} />
      </AccountCard>
      <NewsConsentCard />
    </>
  );
}

function UnconfirmedEmailNotice({ email }: { email: string }) {
  return (
    <>
      <InlineAlert
        tone="warning"
        title="This address has not been confirmed yet"
        body="Tavro AI needs a confirmed address. Type the code we emailed when the account was created, or send yourself a new one. It can take a minute to arrive, so check your spam folder too. Your worlds on this machine are not affected."
      />
      <ConfirmAddressForm email={email} />
    </>
  );
}

/**
 * Both sign-out buttons are the same component, and `scope` makes the difference: `local` for this
 * machine, `global` for every one. Swapping them would end sessions the person meant to keep.
 */
function SecurityTab({ identity }: TabProps) {
  return (
    <>
      <PasswordCard />
      <EmailCard identity={identity} />
      <AccountCard eyebrow="Machines" title="Where you are signed in">
        <div>
          <SettingRow title="This machine" note="Your worlds stay here, and open as before.">
            <SignOutButton scope="local" label="Sign out…" />
          </SettingRow>
          <SettingRow title="Every machine" note="If one is lost, or somebody else may know your password.">
            <SignOutButton scope="global" label="Sign out everywhere…" danger />
          </SettingRow>
        </div>
      </AccountCard>
    </>
  );
}

function DataTab() {
  // Reads the standing from the store by the same function as the frame, so the panel above and
  // this shorter tab appear together.
  const isClosing = useAccountStore((account) => accountStanding(account.snapshot) === "closing");
  // Until the day comes everything continues; the export is in the panel above.
  if (isClosing) return <SyncCard />;
  // The last card only links to the deletion route; nothing is deleted from this tab.
  return (
    <>
      <SyncCard />
      <ExportCard />
      <AccountCard
        eyebrow="Deletion"
        title="Delete your account"
        tone="danger"
        foot={
          <LinkButton look="danger" className="hvk-button--flush" href={`#${ACCOUNT_ROUTES.delete}`}>
            Delete your account…
          </LinkButton>
        }
      >
        <p className="hvk-text">
          There is a waiting time in which you can change your mind. The worlds on this machine stay.
        </p>
      </AccountCard>
    </>
  );
}
