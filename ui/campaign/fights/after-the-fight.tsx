/*
 * Draws the pane that follows a fight, where loot is handed out and XP or milestones are recorded.
 * `AfterTheFight` settles on one session uid and uses it for both halves: it selects the gifts and
 * awards that count as made, and goes along with new ones. A gift is written through
 * `changeCampaign`, and the row shows as given once the changed campaign is drawn. Without a
 * session, loot cannot be given.
 */
import { useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { Select } from "../../widgets/select.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaignTab } from "../campaign-tabs.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { changeCampaign, useCampaign, useSessionInView } from "../held-campaign.ts";
import { QuickAdd } from "../quick-add.tsx";
import { CampaignSection } from "../section-card.tsx";
import { progressOf } from "../store/awards.ts";
import type { LootOpen, LootRecipient } from "../store/encounter-record.ts";
import {
  closeLoot,
  encounterLootRows,
  encounterName,
  encounterOf,
  handOutLoot,
  lootGivenFrom,
  lootWords,
  recipientName,
} from "../store/encounters.ts";
import { AwardForm } from "./award-form.tsx";
import { GivenAward } from "./given-award.tsx";

export function EncounterProgressBlock({
  encounterUid,
  sessionUid,
}: {
  encounterUid: string;
  /** The one that the fight was in. */
  sessionUid: string | undefined;
}) {
  const campaign = useCampaign();
  const [, goTo] = useCampaignTab();
  // The encounter alone is not enough, since awards for it may belong to another session. For a
  // fight in session "first", an award of "first" or one without a session is listed, and one of
  // "second" is not.
  const awards = progressOf(campaign).awards.filter(
    (award) => award.encounterUid === encounterUid && [sessionUid, undefined].includes(award.sessionUid),
  );
  return (
    <CampaignSection title="XP and milestones">
      {awards.map((award) => (
        <GivenAward key={award.awardUid} award={award}>
          Recorded after this fight ·{" "}
        </GivenAward>
      ))}
      <AwardForm fight={{ encounterUid, sessionUid }}>
        <Button look="quiet" className="hvk-button--flush" onClick={() => goTo("players")}>
          Level up from Players…
        </Button>
      </AwardForm>
    </CampaignSection>
  );
}

export function AfterTheFight({ lootOpen }: { lootOpen: LootOpen }) {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  // The empty text stands for the party, here and in the options of the select.
  const [playerUid, setPlayerUid] = useState("");
  const { encounterUid } = lootOpen;
  // Used only while `lootOpen` names no session of its own. Null from both becomes undefined,
  // which is what the checks below test for.
  const sessionInView = useSessionInView();
  // One that was interrupted goes on without beginning again.
  const sessionUid = lootOpen.sessionUid ?? sessionInView ?? undefined;
  const given = lootGivenFrom(campaign, encounterUid, sessionUid);
  const to: LootRecipient = playerUid === "" ? { kind: "party" } : { kind: "player", playerUid };
  const players = campaign.players.map((player) => ({
    value: player.playerUid,
    label: `To ${playerName(campaign, player.playerUid)}`,
  }));
  function give(item: { itemId?: string; name: string; quantity: string }): void {
    // The controls are disabled or hidden in this case too; the check also narrows the type for
    // the change below.
    if (sessionUid === undefined) return;
    // Writes the session into `lootOpen` along with the gift. From the first gift on, the pane
    // therefore stays with that session: if loot was given in "first" and "second" is then
    // started, the list still reads the gifts of "first" and does not offer them again. The change
    // builds on `current`, not on the campaign of the last drawing, so that nothing changed in
    // between is lost.
    changeCampaign((current) =>
      handOutLoot(
        { ...current, lootOpen: { encounterUid, sessionUid } },
        [{ ...item, to }],
        new Date().toISOString(),
      ),
    );
  }

  return (
    <aside className="hvk-pane hvk-tracker" aria-label="After the fight">
      <div className="hvk-pane__head">
        <h2 className="hvk-heading hvk-clip">After {encounterName(encounterOf(campaign, encounterUid))}</h2>
        <Button size="small" onClick={() => changeCampaign(closeLoot)}>
          Done
        </Button>
      </div>
      <CampaignSection title="Loot">
        {sessionUid === undefined ? (
          <p className="hvk-note">
            Loot is written into a session’s journal. Start a session to hand it out.
          </p>
        ) : (
          <Select
            aria-label="Who gets it"
            value={playerUid}
            onChange={setPlayerUid}
            options={[{ value: "", label: "To the party" }, ...players]}
          />
        )}
        {encounterLootRows(campaign, encounterUid, sessionUid, objectNames).map(
          ({ id, quantity, ...row }) => {
            // A blank name falls back to that of the linked entry. If that is missing too, the
            // name is empty and the button stays disabled.
            const name = row.name.trim() || (row.entryName ?? "");
            // Rows are matched by item id, not by name, so two rows called "Ring" are given
            // separately. Something typed in the field below carries no item id and marks no row.
            const record = given.find(({ itemId }) => itemId === id);
            return (
              <div key={id} className="campaign-row">
                <span className="campaign-grow">{lootWords({ name, quantity })}</span>
                {record ? (
                  <span className="hvk-note">Given to {recipientName(campaign, record.to)}</span>
                ) : (
                  <Button
                    size="small"
                    aria-label={`Give ${name}`}
                    disabled={sessionUid === undefined || name === ""}
                    onClick={() => give({ itemId: id, name, quantity })}
                  >
                    Give
                  </Button>
                )}
              </div>
            );
          },
        )}
        {sessionUid !== undefined && (
          <QuickAdd
            mayGo
            label="Something else they found"
            action="Give"
            onAdd={(name) => give({ name, quantity: "" })}
          />
        )}
      </CampaignSection>
      <EncounterProgressBlock encounterUid={encounterUid} sessionUid={sessionUid} />
    </aside>
  );
}
