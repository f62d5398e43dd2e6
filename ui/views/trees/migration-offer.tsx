import { useKeepsHistory } from "../../store/history-status-store.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { FACTION_MIGRATION_ROUTE } from "../../widgets/routes.ts";

const hasRows = (list: unknown) => Array.isArray(list) && list.length > 0;

/** Whether any faction or character still records a membership in the older way. */
export function useHasLegacyMembers(): boolean {
  const factions = useEntriesOfType("faction");
  const characters = useEntriesOfType("character");
  return (
    factions.some(({ entry }) => hasRows(entry["members"])) ||
    characters.some(({ entry }) => hasRows(entry["faction_memberships"]))
  );
}

/** For a world that keeps a history, in which the update would be refused. */
export const MEMBERS_BY_HAND =
  "As world history is on, Tavro cannot turn them into offices. In the faction’s editor, remove its members and add its offices.";

/** Leads to the review of the update, in a world that needs it. Nothing is read or changed before that. */
export function MigrationOffer({ isNarrow = false }: { isNarrow?: boolean }) {
  const keepsHistory = useKeepsHistory();
  if (!useHasLegacyMembers()) return null;
  const link = (
    <LinkButton size="small" href={`#${FACTION_MIGRATION_ROUTE}`} data-testid="faction-migration-offer">
      Review the update
    </LinkButton>
  );
  return (
    <SeverityNotice
      severity="info"
      actions={!isNarrow && !keepsHistory && link}
      className="faction-migration-offer"
    >
      <p>
        This world still lists members in the older way.{" "}
        {keepsHistory ? MEMBERS_BY_HAND : "Tavro can turn them into offices and their holders."}
      </p>
      {isNarrow && !keepsHistory && link}
    </SeverityNotice>
  );
}
