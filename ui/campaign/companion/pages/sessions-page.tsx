/*
 * Lists the shared recaps with the highest session number first and draws each text through
 * SharedProse.
 */
import { useCompanionView } from "../table/table-context.ts";
import { SharedProse } from "./shared-prose.tsx";

export function PlayerSessionsPage() {
  // Sorting a copy leaves the shared view as it was. Sessions 2, 5 and 3 come out as 5, 3, 2, and
  // recaps with the same number keep their given order.
  const recaps = useCompanionView().recaps.toSorted((one, other) => other.session - one.session);
  if (recaps.length === 0)
    return (
      <p className="hvk-note" data-testid="player-sessions-empty">
        No recaps yet. When your GM shares one, it appears here.
      </p>
    );
  return (
    <>
      <p className="hvk-note">Recaps your GM has shared.</p>
      <ol className="companion-list" data-testid="player-sessions">
        {recaps.map(({ session, text }, index) => (
          <li key={index} className="companion-recap" data-testid="player-session-recap">
            <span aria-hidden>{session}</span>
            <div>
              <h2 className="hvk-heading">Session {session}</h2>
              <SharedProse markdown={text} />
            </div>
          </li>
        ))}
      </ol>
    </>
  );
}
