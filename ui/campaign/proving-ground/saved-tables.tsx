/*
 * Lists the tables of the session store except the one at hand, and hands the chosen id to the
 * caller, who does the opening. It renders nothing when no other table is left.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { CampaignSection } from "../section-card.tsx";
import { dateLabel } from "../words.ts";
import { useProvingGroundSessionStore } from "./session-store.ts";

export function SavedTables({ onReturn }: { onReturn: (id: string) => void }) {
  const { sessions, active } = useProvingGroundSessionStore();
  // With no active table the comparison is against undefined, so the whole list stays.
  const others = sessions.filter(({ id }) => id !== active?.metadata.id);
  if (others.length === 0) return null;
  // The date is added only if it can be parsed; otherwise the line ends after the number of turns.
  return (
    <CampaignSection title="Your tables">
      <ul className="proving-tables">
        {others.map(({ id, title, turnNumber, updated }, place) => (
          <li key={place}>
            <div>
              <b>{title}</b>
              <span className="hvk-note">
                {turnNumber === 0 ? "not started" : `${counted(turnNumber, "turn")} played`}
                {!Number.isNaN(Date.parse(updated)) && ` · ${dateLabel(updated)}`}
              </span>
            </div>
            <Button size="small" onClick={() => onReturn(id)}>
              Return to table
            </Button>
          </li>
        ))}
      </ul>
    </CampaignSection>
  );
}
