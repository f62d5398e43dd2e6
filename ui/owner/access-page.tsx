/*
 * Shows who is signed in and with what role, both read from the account store, above a fixed text
 * about the operator roles. Nothing here changes a role, and an identity without an email address
 * reads "Not set".
 */
import { useAccountStore } from "../account/account-store.ts";
import { PanelHead } from "../community/panels/parts.tsx";
import { Facts } from "../widgets/facts.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { roleLabel } from "./owner-routes.ts";

export function OwnerAccess() {
  const { identity, snapshot } = useAccountStore();
  return (
    <>
      <RouteHero title="Access" subtitle="Who may use this console. No role can be given or taken here." />
      <Facts
        facts={[
          ["Signed in as", identity?.email ?? "Not set"],
          ["Your role", roleLabel(snapshot.platformRoles)],
        ]}
      />
      <PanelHead title="Operator roles" />
      <Facts
        facts={[
          ["Support", "Would look up an account and read its standing."],
          ["Operator", "Would suspend and reinstate accounts."],
        ]}
      />
    </>
  );
}
