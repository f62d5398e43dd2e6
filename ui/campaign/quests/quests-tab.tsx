/*
 * Shows the quests the party has taken on and lets the user add, tick, annotate, restate and
 * remove them. QuestsTab builds a catalogue from the world's entries, joins it with the campaign's
 * quest log into rows, and gives each row and the catalogue to a Quest card. Nothing is edited in
 * place: the handlers pass changeCampaign a function that applies one edit from quest-log.ts.
 * Edits that are told in the journal also get the catalogue, for names and objectives, and the
 * moment they happen.
 */
import { useMemo } from "react";

import { counted } from "../../../common/display-words.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { entryRoute } from "../../store/entry-route.ts";
import { EntryBodyLine } from "../../entries/entry-body.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { Select } from "../../widgets/select.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useCampaignWorld } from "../campaign-world.ts";
import { GiveAllIdentities } from "../entry-chooser.tsx";
import { changeCampaign, momentNow, useCampaign } from "../held-campaign.ts";
import { CampaignSection, SecretNotes } from "../section-card.tsx";
import { QUEST_STATUSES } from "../store/play-records.ts";
import {
  buildQuestCatalogue,
  campaignQuestRows,
  type QuestCatalogue,
  questPickerSentence,
  questsToAdd,
  questsWithoutIdentitySentence,
} from "./quest-catalogue.ts";
import { addQuest, removeQuest, setObjective, setQuestNote, setQuestStatus } from "./quest-log.ts";

const STATUSES = QUEST_STATUSES.map((value) => ({ value, label: humanizeLabel(value) }));

export function QuestsTab() {
  const campaign = useCampaign();
  const { loaded, facts } = useCampaignWorld();
  // The catalogue is rebuilt just when the world's rows or the loaded flag change, not on each
  // edit of the campaign. The lists below do depend on the campaign, so they are worked out on
  // each render.
  const catalogue = useMemo(() => buildQuestCatalogue(facts.rows, loaded), [facts.rows, loaded]);
  const offered = questsToAdd(campaign, catalogue).map(({ uid, name, arc }) => ({
    value: uid,
    label: arc ? `${name} (${arc})` : name,
  }));
  // Either sentence may be empty. Dropping those first keeps stray spaces out of the join and lets
  // the length decide whether the paragraph is drawn at all.
  const sentences = [
    questPickerSentence(campaign, catalogue),
    questsWithoutIdentitySentence(catalogue),
  ].filter(Boolean);
  const rows = campaignQuestRows(campaign, catalogue);
  // The Select is held at the prompt's value, so it works as a menu: a pick adds a quest and the
  // prompt shows again. The “None yet” hint needs something on offer, since without that there is
  // no menu for it to point to.
  return (
    <div className="hvk-room">
      <div className="hvk-room__work campaign-work campaign-work--column">
        <CampaignSection title="The party’s quests">
          {offered.length > 0 && (
            <Select
              aria-label="Add a quest"
              value=""
              options={[{ value: "", label: "Add a quest from your world…" }, ...offered]}
              onChange={(uid) => changeCampaign((current) => addQuest(current, uid, catalogue, momentNow()))}
            />
          )}
          {offered.length > 0 && rows.length === 0 && (
            <p className="hvk-note">None yet. Add what the party has taken on, and tick off what it does.</p>
          )}
          {sentences.length > 0 && (
            <p className="hvk-note">
              {sentences.join(" ")} {catalogue.withoutIdentity.length > 0 && <GiveAllIdentities />}
            </p>
          )}
        </CampaignSection>
        {rows.map((row) => (
          <Quest key={row.questUid} row={row} catalogue={catalogue} />
        ))}
      </div>
    </div>
  );
}

/**
 * One quest as a card. It must go on working when the quest's entry has left the world: info is
 * then missing, and the name, the Open link and the arc each cope with that on their own.
 */
function Quest({
  row,
  catalogue,
}: {
  row: ReturnType<typeof campaignQuestRows>[number];
  catalogue: QuestCatalogue;
}) {
  const { questUid, info, orphanTicks } = row;
  const entry = useCampaignWorld().rowsByUid.get(questUid);
  // The world's present name wins, then the last one the campaign kept, then a plain word, so that
  // the dialog and the labels below have something to say.
  const name = info?.name ?? row.lastKnownName ?? "A quest";
  // Shared by the tick boxes and by Clear. momentNow is called inside the change, so the time is
  // that of the edit and not of the render.
  const tick = (objectiveId: string, done: boolean) =>
    changeCampaign((campaign) =>
      setObjective(campaign, { questUid, objectiveId, done }, catalogue, momentNow()),
    );

  async function remove(): Promise<void> {
    const words = {
      title: `Take “${name}” out of this campaign?`,
      okLabel: "Take it out",
      cancelLabel: "Keep",
      danger: true,
    };
    // Removal waits for the answer. It then works on the campaign that changeCampaign hands over,
    // not on one captured before the dialog opened, so edits made meanwhile are not overwritten.
    if (await confirmDialog("Its ticks and your note go. The Quest entry stays in your world.", words)) {
      changeCampaign((campaign) => removeQuest(campaign, questUid));
    }
  }
  // The Open link needs a world row with this uid; status and removal need just the log, so they
  // stay when the entry is gone.
  const actions = (
    <>
      {entry && (
        <LinkButton look="quiet" size="small" href={`#${entryRoute(entry.entry.id, entry.type)}`}>
          Open
        </LinkButton>
      )}
      <Segments
        label={`Status of ${name}`}
        value={row.status}
        options={STATUSES}
        onChange={(status) =>
          changeCampaign((campaign) => setQuestStatus(campaign, questUid, status, catalogue, momentNow()))
        }
      />
      <IconButton
        icon="trash-2"
        small
        label={`Take ${name} out of this campaign`}
        onClick={() => void remove()}
      />
    </>
  );
  // Orphan ticks have no objective text to draw, so they are counted instead of listed as boxes.
  // Clear sends one change for each orphan id, and each that takes effect gets its own journal
  // line.
  return (
    <CampaignSection title={name} eyebrow={info?.arc ?? undefined} actions={actions}>
      {!info && (
        <p className="hvk-note">
          This quest is no longer in your world. What the party did about it is kept.
        </p>
      )}
      {row.objectives.map(({ id, text, done }) => (
        <TickBox key={id} checked={done} onChange={(next) => tick(id, next)}>
          <span>
            <EntryBodyLine text={text} />
          </span>
        </TickBox>
      ))}
      {orphanTicks.length > 0 && (
        <p className="hvk-note">
          {counted(orphanTicks.length, "tick")} for objectives no longer on this quest.{" "}
          <Button look="link" onClick={() => orphanTicks.forEach((id) => tick(id, false))}>
            Clear
          </Button>
        </p>
      )}
      <SecretNotes
        about={name}
        value={row.note}
        onChange={(note) => changeCampaign((campaign) => setQuestNote(campaign, questUid, note))}
      />
    </CampaignSection>
  );
}
