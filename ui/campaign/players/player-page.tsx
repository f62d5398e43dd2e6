/*
 * Draws everything about one player on a single page and lets the game master change it there.
 * What it shows is worked out from the held campaign on each render, so the page keeps no state of
 * its own. Changes take two paths: the name, the party tick and the totals switch go straight to
 * `changeCampaign`, while group ticks and removal go through `act`, which the caller supplies and
 * which also shows a sentence about the outcome. The sections for the character, grants and owned
 * objects receive the same `act`, so their outcomes can be told in the same place.
 */
import { playerAudience } from "../../../common/campaign/audiences.ts";
import { counted } from "../../../common/display-words.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { Switch, TickBox } from "../../widgets/tick.tsx";
import {
  addToGroup,
  changePlayer,
  groupRows,
  removeFromGroup,
  removePlayer,
  removePlayerPreview,
} from "../audience/roster.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { CharacterSection } from "../characters/character-section.tsx";
import { AwardForm } from "../fights/award-form.tsx";
import { GivenAward } from "../fights/given-award.tsx";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { clearLostChairs } from "../hosted/chairs/table-chairs.ts";
import { playerKnowledgeView } from "../journal/journal-views.ts";
import { CampaignSection } from "../section-card.tsx";
import { progressOf, progressOfPlayer } from "../store/awards.ts";
import type { CampaignPlayer } from "../store/roster-record.ts";
import { GrantControl } from "./grant-control.tsx";
import { OwnedObjects } from "./owned-objects.tsx";
import type { Act } from "./roster-actions.ts";

export function PlayerPage({ player, act }: { player: CampaignPlayer; act: Act }) {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  const { playerUid } = player;
  // Merges the change over the player as they stand in the campaign at that moment, not as drawn,
  // so fields left out of `change` keep their current values.
  const patch = (change: Partial<CampaignPlayer>) =>
    changeCampaign((current) => changePlayer(current, playerUid, (one) => ({ ...one, ...change })));
  // `knows` and `journal` come from one view but count differently: the first is keyed by object,
  // the second lists tellings. The fold with the tellings appears only when there are more of
  // them, so 3 known things and 5 tellings show it, while 3 and 3 do not.
  const { knows, journal, hasUnnameableRows } = playerKnowledgeView(
    campaign,
    playerAudience(playerUid),
    objectNames,
  );
  const { xp, milestones } = progressOfPlayer(campaign, playerUid);
  // An award can go to several players and then stands on the page of each. Both filter and
  // toReversed return new arrays, so the order in the campaign's record is left alone while the
  // last award there is drawn first.
  const awards = progressOf(campaign)
    .awards.filter(({ to }) => to.some((one) => one.playerUid === playerUid))
    .toReversed();

  // Nothing is removed unless there is a preview and the dialog is confirmed. The preview
  // describes the campaign as last drawn, but the removal works on the campaign that is current
  // once the dialog is answered.
  async function remove(): Promise<void> {
    const preview = removePlayerPreview(campaign, playerUid, objectNames);
    if (
      preview &&
      (await confirmDialog(preview.detail, {
        title: preview.headline,
        okLabel: "Remove them",
        cancelLabel: "Keep",
        danger: true,
      }))
    ) {
      // The removal is handed over before the chairs are cleared, because a chair can count as
      // lost only once its player has left the campaign.
      act((current) => removePlayer(current, playerUid));
      clearLostChairs();
    }
  }

  // The group ticks pick one of two functions that take the same arguments, so the tick's new
  // state decides between joining and leaving. The totals switch stands on one player's page but
  // sets a single flag for the whole campaign; it spreads `progressOf(current)` first, so the
  // awards already given are kept.
  return (
    <>
      <TextInput
        className="hvk-input--title"
        aria-label="Name of the player"
        value={player.displayName}
        onChange={(displayName) => patch({ displayName })}
      />
      <div className="campaign-row">
        <TickBox checked={player.inParty} onChange={(inParty) => patch({ inParty })}>
          In the party
        </TickBox>
        {groupRows(campaign).map(({ groupUid, label }) => (
          <TickBox
            key={groupUid}
            checked={player.groupUids.includes(groupUid)}
            onChange={(isIn) =>
              act((current) => (isIn ? addToGroup : removeFromGroup)(current, playerUid, groupUid))
            }
          >
            {label}
          </TickBox>
        ))}
      </div>
      <CharacterSection player={player} act={act} />
      <CampaignSection title="What they know">
        {knows.length === 0 && <p className="hvk-note">They have been told nothing that lasts yet.</p>}
        {knows.map(({ objectUid, label, named, capabilityLabel, through, whenAndHow }) => (
          <div key={objectUid}>
            <p className={named ? undefined : "campaign-dim"}>
              {label} <span className="hvk-note">{capabilityLabel}</span>
            </p>
            <p className="hvk-note">
              {through === null ? (
                "Told directly"
              ) : (
                <>
                  Through <b>{through}</b>
                </>
              )}{" "}
              · {whenAndHow}
            </p>
          </div>
        ))}
        {hasUnnameableRows && (
          <p className="hvk-note">
            Some of these are no longer in your world. The record that they were told is kept.
          </p>
        )}
        {journal.length > knows.length && (
          <details className="hvk-fold">
            <summary>Every telling, in order</summary>
            {journal.map(({ label, whenAndHow }, index) => (
              <p key={index}>
                {label} <span className="hvk-note">{whenAndHow}</span>
              </p>
            ))}
          </details>
        )}
        <GrantControl audience={playerAudience(playerUid)} act={act} />
      </CampaignSection>
      <OwnedObjects playerUid={playerUid} act={act} />
      <CampaignSection
        title="XP and milestones"
        actions={
          <span className="hvk-note">
            {xp.toLocaleString("en-GB")} XP · {counted(milestones, "milestone")}
          </span>
        }
      >
        <AwardForm firstChoice={playerUid}>
          <Switch
            checked={progressOf(campaign).shownToPlayers}
            onChange={(shownToPlayers) =>
              changeCampaign((current) => ({
                ...current,
                progress: { ...progressOf(current), shownToPlayers },
              }))
            }
          >
            Every player sees their own totals
          </Switch>
        </AwardForm>
        {awards.length > 0 && (
          <details className="hvk-fold">
            <summary>What they were given</summary>
            {awards.map((award) => (
              <GivenAward key={award.awardUid} award={award} />
            ))}
          </details>
        )}
      </CampaignSection>
      <div>
        <Button look="danger" icon="user-round-x" className="hvk-button--flush" onClick={() => void remove()}>
          Remove from this campaign…
        </Button>
      </div>
    </>
  );
}
