/** What is shown when the address names no table. */
import { type FormEvent, useState } from "react";
import { useNavigate } from "react-router";

import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { LoneScreen, TypedLine } from "./frame-parts.tsx";
import { CO_DM_HOME, invitationFromPaste, PLAYER_HOME } from "./join-link.ts";

/**
 * The area of the form decides where a link leads, since the route inside the link is not read. A
 * player's link pasted into the Co-DM's form opens `/codm/stage`.
 */
const JOINING = {
  player: { destination: PLAYER_HOME, action: "Join game" },
  codm: { destination: CO_DM_HOME, action: "Open the table" },
};

/**
 * Stands on both pages without a table, and also in the fold of the waiting screen, where a table
 * is already open.
 */
export function JoinForm({ area }: { area: keyof typeof JOINING }) {
  const { destination, action } = JOINING[area];
  const navigate = useNavigate();
  const [pasted, setPasted] = useState("");
  const [problem, setProblem] = useState<string | null>(null);

  function join(event: FormEvent): void {
    // The browser would otherwise submit the form itself and load the page anew.
    event.preventDefault();
    const invitation = invitationFromPaste(pasted, destination);
    // The pasted text stays in the field, so it can be corrected.
    if (invitation.kind !== "join") return setProblem(invitation.message);
    // Joining can start from a screen that is itself at a table, so the form may outlive the
    // navigation; the old link should not be left in it.
    setPasted("");
    void navigate(invitation.to);
  }

  return (
    <form className="companion-form" onSubmit={join}>
      <TypedLine
        label="Or paste the link here"
        value={pasted}
        onChange={(text) => {
          setPasted(text);
          // The message was about the earlier text, so it goes with the first change.
          setProblem(null);
        }}
        inputMode="url"
        autoComplete="off"
        placeholder={`https://…#${destination}?session=…`}
        data-testid={`${area}-join-field`}
      />
      <Button type="submit" look="primary" data-testid={`${area}-join-button`}>
        {action}
      </Button>
      {problem && (
        <SeverityNotice severity="danger" live data-testid={`${area}-join-problem`}>
          {problem}
        </SeverityNotice>
      )}
    </form>
  );
}

/**
 * The note about the desktop app is for people in a browser; inside the app it would send them to
 * where they already are.
 */
export function PlayerNoSession({ isInBrowser }: { isInBrowser: boolean }) {
  return (
    <LoneScreen icon="dices" heading="Not in a session" phase="no-session" testId="player-no-session">
      <p className="hvk-text">
        Follow the link your GM sent you to join a game. Nothing is kept on this device until you do.
      </p>
      <JoinForm area="player" />
      {isInBrowser && (
        <p className="hvk-note">
          Looking for your worlds? This page is only for joining a game. Your doverodiz opens in the Tavro
          desktop app.
        </p>
      )}
    </LoneScreen>
  );
}

export function CoDmNotSeated() {
  return (
    <LoneScreen icon="dices" heading="Not at a table" phase="no-session" testId="codm-not-seated">
      <p className="hvk-text">Follow the Co-DM link your GM sent you to help run their table.</p>
      <JoinForm area="codm" />
    </LoneScreen>
  );
}
