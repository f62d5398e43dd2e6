/*
 * Shows the roster of players and groups on the left and the page of the chosen one in the middle.
 * A single chosen uid serves both kinds: it is looked up among the groups first, then among the
 * players, and falls back to the first player. The rows are read from the held campaign on each
 * render, so an edit made on a page shows in the list as well. Operations that report an outcome
 * run through `act` from `useSaying`, and their sentence appears above the page. References to
 * vanished groups and objects whose owner has left are shown there too, whoever is chosen.
 */
import { useState } from "react";

import { groupAudience } from "../../../common/campaign/audiences.ts";
import { counted } from "../../../common/display-words.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { audienceReachSentence } from "../audience/grants.ts";
import {
  addGroup,
  addPlayer,
  addToGroup,
  deleteGroup,
  deleteGroupPreview,
  groupReferenceLabel,
  groupReferences,
  groupRows,
  removeFromGroup,
  renameGroup,
  rosterRows,
} from "../audience/roster.ts";
import { YourTable } from "../campaign-panels.tsx";
import { useLeftPane } from "../campaign-tabs.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { ClassInbox } from "../characters/class-inbox.tsx";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { QuickAdd } from "../quick-add.tsx";
import { CampaignSection, Cue, LeftPane, Said } from "../section-card.tsx";
import type { CampaignGroup } from "../store/roster-record.ts";
import { mintUid } from "../store/uids.ts";
import { OwnedObjects } from "./owned-objects.tsx";
import { PlayerPage } from "./player-page.tsx";
import { type Act, useSaying } from "./roster-actions.ts";

export function PlayersTab() {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  const [chosenUid, choose] = useState("");
  // Sentences are tied to the uid that was chosen, not to the page on show. Removing the chosen
  // player or group leaves that uid in place, so the sentence about it can still be read while the
  // page falls back to the first player.
  const [said, act] = useSaying(chosenUid);
  const players = rosterRows(campaign);
  const groups = groupRows(campaign);
  // This is the very object from `groups`, as `player` is from `players`, and the lists mark the
  // current row by comparing objects. Copying a row here would lose the mark.
  const group = groups.find(({ groupUid }) => groupUid === chosenUid);
  // With a group chosen there is no player, so the two pages never show together. An empty or
  // outdated uid gives the first player; with no players at all it stays undefined and the empty
  // state appears.
  const player = group ? undefined : (players.find(({ playerUid }) => playerUid === chosenUid) ?? players[0]);
  const dangling = groupReferences(campaign).filter((reference) => reference.dangling);
  // True when at least one owned object names an owner who is not on the roster. The section for
  // such objects is then drawn with `null` in place of a player.
  const leftBehind = campaign.ownedObjects.some(
    ({ ownerPlayerUid }) => !players.some(({ playerUid }) => playerUid === ownerPlayerUid),
  );

  // Builds the handler for both quick-add fields, since `addPlayer` and `addGroup` take the same
  // arguments. An empty name returns the sentence to show and changes nothing. The uid is minted
  // before the update, so the record that is added and the row that is then chosen share it.
  const adder = (add: typeof addPlayer, unnamed: string) => (name: string) => {
    if (name === "") return unnamed;
    const uid = mintUid();
    changeCampaign((current) => add(current, uid, name));
    return choose(uid);
  };

  // The keys on the two pages make React mount a new page when another player or group is chosen,
  // so nothing typed or opened on one carries over to the next.
  return (
    <div className="hvk-room">
      <LeftPane label="Roster">
        <CampaignSection title="Players">
          <div className="hvk-stack hvk-stack--tight">
            {players.map((row) => (
              <Cue
                key={row.playerUid}
                title={playerName(campaign, row.playerUid)}
                note={[
                  objectNames.get(row.primaryEntryUid ?? ""),
                  row.inParty ? "In the party" : "Not in the party",
                  ...row.groups.map(({ name }) => name),
                ]
                  .filter(Boolean)
                  .join(" · ")}
                isCurrent={row === player}
                onChoose={() => choose(row.playerUid)}
              />
            ))}
          </div>
          <QuickAdd label="New player" onAdd={adder(addPlayer, "Name the player first.")} />
        </CampaignSection>
        <CampaignSection title="Groups">
          <div className="hvk-stack hvk-stack--tight">
            {groups.map((row) => (
              <Cue
                key={row.groupUid}
                title={row.label}
                note={`${counted(row.memberNames.length, "member")} · told ${counted(row.knowledgeCount, "thing")}`}
                isCurrent={row === group}
                onChoose={() => choose(row.groupUid)}
              />
            ))}
          </div>
          <QuickAdd label="New group" onAdd={adder(addGroup, "Name the group first.")} />
        </CampaignSection>
      </LeftPane>
      <div className="hvk-room__work campaign-work">
        <Said sentence={said} />
        {dangling.length > 0 && (
          <details className="hvk-fold">
            <summary>Left pointing at a group that no longer exists: {dangling.length}</summary>
            <ul className="campaign-points">
              {dangling.map((reference, index) => (
                <li key={index}>{groupReferenceLabel(reference, campaign, objectNames)}</li>
              ))}
            </ul>
          </details>
        )}
        {group && <GroupPage key={group.groupUid} group={group} act={act} />}
        {player && <PlayerPage key={player.playerUid} player={player} act={act} />}
        {!group && !player && (
          <EmptyState
            icon="users"
            title="No players yet"
            body="Add the people at your table by name. They need no account until you go live."
            action={{ label: "Add a player", onClick: beginTheRoster }}
          />
        )}
        {leftBehind && <OwnedObjects playerUid={null} act={act} />}
      </div>
      <aside className="hvk-pane" aria-label="Your table">
        <YourTable>
          <ClassInbox />
        </YourTable>
      </aside>
    </div>
  );
}

function beginTheRoster(): void {
  useLeftPane.setState({ isOpen: true });
  // A closed pane has no field to focus until React has drawn it, hence the wait for the next
  // frame. The selector takes the first input in the pane, which is the one for a new player
  // because that section comes before the groups. If none is found, nothing happens.
  requestAnimationFrame(() => document.querySelector<HTMLElement>(".campaign-left input")?.focus());
}

function GroupPage({ group: { groupUid, name }, act }: { group: CampaignGroup; act: Act }) {
  const campaign = useCampaign();
  async function remove(): Promise<void> {
    // No preview means no dialog and no deletion. The text describes the campaign as drawn, while
    // the deletion below works on whatever is current after the answer.
    const preview = deleteGroupPreview(campaign, groupUid);
    if (
      preview &&
      (await confirmDialog(preview.detail, {
        title: preview.headline,
        okLabel: "Delete the group",
        cancelLabel: "Keep",
        danger: true,
      }))
    ) {
      act((current) => deleteGroup(current, groupUid));
    }
  }
  // Renaming goes straight to the campaign and says nothing, while membership ticks go through
  // `act` and report what they did. The list covers the whole roster, not just the members,
  // because this is also where players are added to the group.
  return (
    <>
      <TextInput
        className="hvk-input--title"
        aria-label="Name of the group"
        value={name}
        onChange={(next) => changeCampaign((current) => renameGroup(current, groupUid, next))}
      />
      <CampaignSection title="Members">
        <p className="hvk-note">{audienceReachSentence(groupAudience(groupUid), campaign)}</p>
        {campaign.players.map(({ playerUid, groupUids }) => (
          <TickBox
            key={playerUid}
            checked={groupUids.includes(groupUid)}
            onChange={(isIn) =>
              act((current) => (isIn ? addToGroup : removeFromGroup)(current, playerUid, groupUid))
            }
          >
            {playerName(campaign, playerUid)}
          </TickBox>
        ))}
      </CampaignSection>
      <div>
        <Button look="danger" icon="trash-2" className="hvk-button--flush" onClick={() => void remove()}>
          Delete this group…
        </Button>
      </div>
    </>
  );
}
