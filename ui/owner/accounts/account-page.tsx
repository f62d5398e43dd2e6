/*
 * Reads the account named in the path and shows its facts, with links to the changes that its
 * standing allows. WithNamedAccount does the reading and hands the result to a render function, so
 * the pages that suspend and reactivate share the same loading, failure and own-account handling.
 * The account itself lives in the owner store, which holds one shown account at a time; the path
 * decides whether that one may be drawn.
 */
import { type ReactNode, useEffect } from "react";
import { useParams } from "react-router";

import type { OwnerAccountStatus } from "../../../common/owner/vocabulary.ts";
import { useAccountId } from "../../community/model/session-reset.ts";
import { longDate } from "../../widgets/written-dates.ts";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { type AccountView, fitsStanding, useOwnerStore } from "../model/account-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";
import { accountRoute, OWNER_ROUTES } from "../owner-routes.ts";

/**
 * The one table of words and colours for a standing: the badge reads it, and so do the pages that
 * change a standing.
 */
export const STANDINGS: Record<OwnerAccountStatus, { label: string; tone: ChipTone }> = {
  active: { label: "Active", tone: "ok" },
  suspended: { label: "Suspended", tone: "danger" },
  pending_deletion: { label: "Closing", tone: "warn" },
  missing: { label: "Not set up", tone: "neutral" },
};

export const NOT_YOUR_OWN = "This is your own account. Nobody suspends their own.";

export function StandingBadge({ standing }: { standing: OwnerAccountStatus }) {
  return <Chip tone={STANDINGS[standing].tone}>{STANDINGS[standing].label}</Chip>;
}

export const nameOf = ({ displayName, email }: AccountView) =>
  displayName ?? email ?? "An account without a name";

export interface NamedAccount {
  /** As it stands in the path; every request names this one. */
  userId: string;
  account: AccountView;
  /**
   * Compared by the id in the account that was read, not by the text in the path.
   */
  isOwn: boolean;
}

/** Reads the account that the path names, and draws `children` once it is there. */
export function WithNamedAccount({ children }: { children: (named: NamedAccount) => ReactNode }) {
  // A route without the parameter gives an empty string, so the code below can count on a string.
  const { userId = "" } = useParams();
  const { shownId, account, failure, show } = useOwnerStore();
  const ownId = useAccountId();
  // The braceless arrow would return what show returns, and React takes an effect's return value
  // for a cleanup function; void prevents that.
  useEffect(() => void show(userId), [show, userId]);
  // After a step from one account to another, the store still holds the former one during the
  // first render, since the effect runs later. Without this check its facts, and its failure,
  // would appear under the new path until then.
  const isNamed = shownId === userId;
  return (
    <>
      {isNamed && failure && <OwnerFailureNotice failure={failure} onRetry={() => show(userId)} />}
      {isNamed && account
        ? children({ userId, account, isOwn: account.userId === ownId })
        : !failure && <Spinner>Reading the account…</Spinner>}
    </>
  );
}

export function OwnerAccount() {
  return <WithNamedAccount>{(named) => <AccountFacts {...named} />}</WithNamedAccount>;
}

function AccountFacts({ userId, account, isOwn }: NamedAccount) {
  // fitsStanding decides which links appear for this standing. The link to suspend is also kept
  // from one's own account, where the note takes its place; the link to reactivate has no such
  // condition.
  const standing = account.accountStatus;
  return (
    <>
      <RouteHero
        eyebrow="Account"
        title={nameOf(account)}
        actions={
          <LinkButton look="quiet" href={`#${OWNER_ROUTES.lookup}`}>
            Find another
          </LinkButton>
        }
      />
      <Facts
        facts={[
          ["Standing", <StandingBadge key="standing" standing={standing} />],
          ["Email address", account.email ?? "Not set"],
          ["Address confirmed", longDate(account.emailConfirmedAt) || "Not set"],
          ["Handle", account.handle ? `@${account.handle}` : "Not set"],
          ["Member since", longDate(account.createdAt) || "Not set"],
          [
            "Account ID",
            <span key="id" className="hvk-code">
              {account.userId}
            </span>,
          ],
        ]}
      />
      <div className="hvk-actions">
        {isOwn && <p className="hvk-note">{NOT_YOUR_OWN}</p>}
        {!isOwn && fitsStanding("suspended", standing) && (
          <LinkButton
            look="danger"
            className="hvk-button--flush"
            href={`#${accountRoute(userId, "suspend")}`}
          >
            Suspend this account…
          </LinkButton>
        )}
        {fitsStanding("active", standing) && (
          <LinkButton href={`#${accountRoute(userId, "reactivate")}`}>Reactivate this account…</LinkButton>
        )}
      </div>
    </>
  );
}
