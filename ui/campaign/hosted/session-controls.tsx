/** The right end of the campaign's tab row: the session, who is at it, and the next step. */
import { counted } from "../../../common/display-words.ts";
import { Avatar } from "../../widgets/avatar.tsx";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { useCampaignTab } from "../campaign-tabs.ts";
import { useCampaign } from "../held-campaign.ts";
import { isTableAway, useTableChairs } from "./chairs/table-chairs.ts";
import { InviteLinks } from "./invite-links.tsx";
import { useTableState } from "./live-state-watch.ts";
import { askToEnd, endTable, goLive, keepOpen, startPlay, useSessionActions } from "./session-actions.ts";
import { seatName, useClosing, useLiveSession, useUnansweredTable } from "./use-closing.ts";

/**
 * The order of the early returns matters: each one rules out a state that the next would misread.
 * Only a live session of this campaign gets as far as the chip, the faces and the invitation.
 */
export function SessionControls() {
  const { campaign_uid } = useCampaign();
  const { asked, state } = useTableState();
  const isLive = useLiveSession() !== null;
  const doing = useSessionActions((actions) => actions.doing);
  const isUnanswered = useUnansweredTable();
  if (!asked) return null;
  // Has to come before the checks for a live session, or a table that merely fails to answer could
  // be shown as closed, with "Go live" beside it.
  if (isUnanswered) return <Reconnecting />;
  // Something is live but not for this campaign, so the note takes the place of the button.
  if (state.live && !isLive) return <span className="hvk-note">Another campaign is live.</span>;
  // Without a configured service the button only looks plainer. It stays clickable, because goLive
  // then explains what is lacking.
  if (!isLive)
    return (
      <Button
        look={state.serviceConfigured ? "primary" : "plain"}
        busy={doing === "open"}
        busyLabel="Opening the table…"
        onClick={() => void goLive(campaign_uid)}
      >
        Go live
      </Button>
    );
  return (
    <>
      <SessionChip />
      <Faces />
      <InviteButton />
      {!state.playing && (
        <Button look="primary" busy={doing === "start"} onClick={() => void startPlay()}>
          Start play
        </Button>
      )}
    </>
  );
}

/**
 * There are two ways to end. Without a chip the button calls endTable at once, which asks only if
 * the last notes may be lost. With a chip, the menu goes through askToEnd and its confirmation
 * first. While the end is under way, the busy button replaces the menu.
 */
function SessionChip() {
  const { chip } = useClosing().view;
  const isEnding = useSessionActions(({ doing }) => doing === "end");
  const isAway = useTableChairs(isTableAway);
  if (!chip || isEnding)
    return (
      <Button busy={isEnding} busyLabel="Ending…" onClick={() => void endTable()}>
        End session
      </Button>
    );
  // Urgency outranks a lost connection in the tone: a chip that is both shows "danger", not
  // "warn".
  return (
    <Menu
      align="end"
      lines={[
        { label: "Keep it open", icon: "clock", onSelect: () => void keepOpen() },
        { kind: "rule" },
        { label: "End session…", icon: "circle-stop", danger: true, onSelect: () => void askToEnd() },
      ]}
      trigger={
        <Button className="hvk-live" data-tone={chip.urgent ? "danger" : isAway ? "warn" : undefined}>
          <span className="hvk-dot" />
          <span className="hvk-clip">{chip.label}</span>
          <Icon name="chevron-down" />
        </Button>
      }
    />
  );
}

/**
 * Stands in for all the controls while the table is unanswered, and in Faces for the seat count
 * alone. The status role lets screen readers announce it.
 */
const Reconnecting = () => (
  <span className="hvk-note table-away" data-tone="warn" role="status">
    Reconnecting…
  </span>
);

/**
 * Limits the avatars only. With eight people seated, six faces appear, while the sentence still
 * counts beyond them.
 */
const MOST_FACES = 6;

/** The service says who has a seat, not who is looking. */
function Faces() {
  const campaign = useCampaign();
  // The filter runs outside the selector on purpose: a selector that built a new array would look
  // changed at every read of the store.
  const seated = useTableChairs((chairs) => chairs.roster).filter(({ role }) => role !== "gm");
  // Said here and not in a banner, which would move the board under the pointer at every hiccup of the line.
  const isAway = useTableChairs(isTableAway);
  // A seat without a playerUid gets a face but is not counted as a player.
  const players = seated.filter(({ playerUid }) => playerUid !== null).length;
  // “All” needs at least two players, so a campaign of one never reads “All 1 players”. With four
  // of four seated it reads “All 4 players are seated”.
  const sentence =
    players > 1 && players === campaign.players.length
      ? `All ${players} players are seated`
      : `${players} of ${counted(campaign.players.length, "player")} seated`;
  return (
    <span className="hvk-faces">
      {seated.slice(0, MOST_FACES).map((seat) => (
        <Avatar key={seat.accountUid} name={seatName(campaign, seat)} />
      ))}
      {isAway ? (
        <Reconnecting />
      ) : (
        <span className="hvk-note table-seated">
          {seated.length === 0 ? "Nobody is seated yet" : sentence}
        </span>
      )}
    </span>
  );
}

function InviteButton() {
  const [tab, goTo] = useCampaignTab();
  const trigger = (
    <Button look="quiet" icon="user-round-plus" title="Invite a player">
      <span className="table-invite__words">Invite a player</span>
    </Button>
  );
  // The key remounts the popover when the tab changes, so it does not stay open after "Admit
  // somebody…" has led to the players tab. On that tab the button is left out, as it would lead
  // nowhere new.
  return (
    <Popover key={tab} label="Invite a player" align="end" trigger={trigger}>
      <div className="hvk-stack table-invite">
        <InviteLinks />
        {tab !== "players" && (
          <Button onClick={() => goTo("players", "admit-somebody")}>Admit somebody…</Button>
        )}
      </div>
    </Popover>
  );
}
