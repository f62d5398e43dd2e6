/*
 * Shows, for one chosen audience, what it has been granted, what it would receive and what is kept
 * back, and lets the game master change the grants and the spoiler level. The chosen key is
 * resolved to an audience choice, and that object drives the list of known things, the level and
 * the preview. Grants and revocations run through `act`, which reports a sentence; the level is
 * written straight to the campaign. The preview builds a payload from the campaign, the world and
 * the live scene, then hands that one payload both to the view in words and to the player's
 * preview.
 */
import { useMemo, useState } from "react";

import { sameAudience } from "../../../common/campaign/audiences.ts";
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { RadioList } from "../../widgets/radio-list.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { type AudienceChoice, audienceChoices } from "../audience/audience-choices.ts";
import {
  audiencePreview,
  builtForSentence,
  concealedReferencesWarning,
  previewMismatchWarning,
  unreadTagsWarning,
} from "../audience/audience-preview.ts";
import {
  audienceReachSentence,
  CAPABILITY_LABELS,
  indirectGrantSentence,
  type KnowledgeRow,
  revokeAccess,
  thresholdChoices,
  whatAudienceKnows,
} from "../audience/grants.ts";
import { accessTo } from "../audience/object-reach.ts";
import { groupRows } from "../audience/roster.ts";
import { NOT_GRANTED } from "../audience/share-for-audience.ts";
import {
  doubledIdentityWarning,
  missingIdentityWarning,
  shareSourceOf,
  unknownSpoilerLevelWarning,
} from "../audience/share-source.ts";
import { notePreview, payloadMadeFrom, useUnlikePreviews } from "../audience/shown-previews.ts";
import { useOpenMap } from "../board/open-map.ts";
import { AudienceStagePreview } from "../campaign-panels.tsx";
import { useCampaignWorld } from "../campaign-world.ts";
import { useConditionNames } from "../fights/game-system-conditions.ts";
import { GiveAllIdentities } from "../entry-chooser.tsx";
import { firstPress } from "../first-press.ts";
import { changeCampaign, heldRegistry, useCampaign } from "../held-campaign.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { CampaignNotice, CampaignSection, Cue, LeftPane, Said } from "../section-card.tsx";
import { setThreshold } from "../store/disclosures.ts";
import { selectedScene } from "../store/scene-deck.ts";
import { GrantControl } from "./grant-control.tsx";
import { PayloadView } from "./payload-view.tsx";
import { PlayerPreview } from "./player-preview.tsx";
import { type Act, useSaying } from "./roster-actions.ts";

export function WhoSeesWhatTab() {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  // The memo does more than save work. The rows on the left find the current one by comparing
  // objects, and the preview is rebuilt whenever `choice` is a different object, so the choices
  // must stay the same objects while the campaign does.
  const choices = useMemo(() => audienceChoices(campaign), [campaign]);
  const [chosenKey, choose] = useState("party");
  // If the chosen audience has gone, say because its group was deleted, the first choice takes
  // over. The list must never be empty.
  const choice = choices.find(({ key }) => key === chosenKey) ?? choices[0]!;
  // Tied to the audience actually shown, not to the stored key, so a sentence disappears as soon
  // as another audience takes its place.
  const [said, act] = useSaying(choice.key);
  const { audience } = choice;
  const rows = whatAudienceKnows(campaign, audience, objectNames);
  // One of these must be marked as chosen, also for an audience with no level of its own: the
  // radio list below looks for it without a fallback.
  const thresholds = thresholdChoices(campaign, audience);
  // Tells a level set for this audience from one it merely falls back on. Only the first can be
  // dropped, which is done by setting it to null. Everyone is excluded from that button because it
  // is the last fallback and has nothing behind it.
  const hasOwnThreshold = campaign.audienceThresholds.some((row) => sameAudience(row.audience, audience));
  // The keys are built in the form the audience choices use for groups, so a group with uid "g1"
  // is found under "group:g1". The other audiences miss the map and keep their own label.
  const groupLabels = new Map(groupRows(campaign).map(({ groupUid, label }) => [`group:${groupUid}`, label]));
  return (
    <div className="hvk-room">
      <LeftPane label="Audiences">
        <CampaignSection title="Audiences">
          <div className="hvk-stack hvk-stack--tight">
            {choices.map((one) => (
              <Cue
                key={one.key}
                title={groupLabels.get(one.key) ?? one.label}
                note={`Knows ${counted(whatAudienceKnows(campaign, one.audience, objectNames).length, "thing")}`}
                isCurrent={one === choice}
                onChoose={() => choose(one.key)}
              />
            ))}
          </div>
        </CampaignSection>
      </LeftPane>
      <div className="hvk-room__work campaign-work">
        <Said sentence={said} />
        <div>
          <h2 className="hvk-title">{choice.label}</h2>
          <p className="hvk-note">{audienceReachSentence(audience, campaign)}</p>
        </div>
        <CampaignSection title="What they know">
          {rows.length === 0 && <p className="hvk-note">Nothing has been granted to them yet.</p>}
          {rows.map((row) => (
            <WhoSeesWhatRow key={row.objectUid} row={row} choice={choice} act={act} />
          ))}
          <GrantControl audience={audience} act={act} />
        </CampaignSection>
        <Preview choice={choice} />
      </div>
      <aside className="hvk-pane" aria-label="Spoiler level">
        <CampaignSection title="How far into spoilers">
          <RadioList
            label={`Spoiler level of ${choice.label}`}
            value={thresholds.find(({ chosen }) => chosen)!.key}
            options={thresholds.map(({ key, label, hint }) => ({ value: key, label, note: hint }))}
            onChange={(threshold) => changeCampaign((current) => setThreshold(current, audience, threshold))}
          />
          <p className="hvk-note">
            A player without a level of their own is read at their group’s, else the party’s, else everyone’s.
          </p>
          {hasOwnThreshold && audience.kind !== "everyone" && (
            <div>
              <Button
                size="small"
                onClick={() => changeCampaign((current) => setThreshold(current, audience, null))}
              >
                Drop their own level
              </Button>
            </div>
          )}
        </CampaignSection>
        <CampaignSection title="A passage for them alone">
          <p className="hvk-note">
            Begin a quote in any entry with this tag. With <code className="hvk-code">[audience:dm]</code> it
            is for you alone.
          </p>
          <code
            className="hvk-code campaign-told"
            style={{ userSelect: "all" }}
          >{`> [audience:${choice.key}]`}</code>
        </CampaignSection>
      </aside>
    </div>
  );
}

function WhoSeesWhatRow({ row, choice, act }: { row: KnowledgeRow; choice: AudienceChoice; act: Act }) {
  const { audience } = choice;
  // Read from the campaign, not from the row, since the row carries the capability but not whether
  // the entry goes out whole.
  const { wholeTo } = accessTo(useCampaign(), row.objectUid);
  // `wholeTo` holds player uids, so the question can be answered only for a single player. Groups,
  // the party and everyone never get the "whole entry" remark.
  const isWhole = audience.kind === "player" && wholeTo.includes(audience.playerUid);
  // One row may be reached along several paths. A path names its capability only when it differs
  // from that of the row, which keeps the usual case short. Where the grant cannot be revoked for
  // this audience, a sentence takes the place of the button.
  return (
    <div className="campaign-row">
      <div className="campaign-grow">
        <p className={row.named ? undefined : "campaign-dim"}>
          <b>{row.label}</b>{" "}
          <span className="hvk-note">
            {CAPABILITY_LABELS[row.capability]}
            {isWhole && ", the whole entry"}
          </span>
        </p>
        {row.paths.map(({ audienceKey, isDirect, label, capability, session }) => (
          <p key={audienceKey} className="hvk-note">
            {isDirect ? "Directly" : `As ${label}`}
            {capability !== row.capability && ` · ${CAPABILITY_LABELS[capability]}`} · {session}
          </p>
        ))}
        {!row.revocableHere && <p className="hvk-note">{indirectGrantSentence(row)}</p>}
      </div>
      {row.revocableHere && (
        <Button
          size="small"
          aria-label={`Revoke ${row.label} from ${choice.label}`}
          onClick={firstPress(() => act((campaign) => revokeAccess(campaign, audience, row.objectUid)))}
        >
          Revoke
        </Button>
      )}
    </div>
  );
}

function Preview({ choice }: { choice: AudienceChoice }) {
  const campaign = useCampaign();
  const { inputs, facts } = useCampaignWorld();
  const conditionNames = useConditionNames();
  const hasMap = Boolean(useOpenMap());
  // The memo below compares this by identity, so a payload is reused only while the same object
  // comes back from here.
  const share = shareSourceOf(inputs, campaign);
  const { live, scene } = useLiveStage();
  // During a blackout the preview is built as if no scene were live. With no live session there is
  // no blackout to heed, and `scene` is passed on as it is.
  const liveScene = live?.blackout ? null : scene;
  // Not an ingredient of the payload, but it is used in a warning and listed among the memo's
  // dependencies, so a change in it forces a new build.
  const unlike = useUnlikePreviews();
  // Made anew, too, when one turned out to be wrong.
  const { payload, withheld, warnings } = useMemo(() => {
    // The same object goes to the builder and to the note about what the payload was made from. An
    // ingredient added to the preview belongs in here and in the dependency list, or the preview
    // would go stale when it changes.
    const from = { campaign, share, facts, conditionNames, liveScene };
    const preview = audiencePreview(from, choice, heldRegistry());
    // Records the payload as text under the audience's key. It sits inside the memo so that a note
    // is made when a payload is built, not at every redraw.
    notePreview("payload", choice.key, payloadMadeFrom(from), JSON.stringify(preview.payload));
    // Entries here may be empty when there is nothing to warn of; the drawing below skips those.
    const warnings = [
      previewMismatchWarning(unlike),
      concealedReferencesWarning(preview.concealedReferences),
      unreadTagsWarning(share.tagProblems),
    ];
    // The order matters: this list comes after the spread and so replaces any `warnings` the
    // preview might carry.
    return { ...preview, warnings };
  }, [campaign, share, facts, conditionNames, choice, liveScene, unlike]);
  const [isPreviewing, setPreviewing] = useState(false);
  // Entries that simply were not granted are only counted, while the rest are listed with their
  // reason. With 12 withheld and 3 held back for another reason, the page says 9 entries were not
  // granted and gives 3 lines.
  const heldBack = withheld.filter(({ because }) => because !== NOT_GRANTED);
  // Kept under a name of its own because the drawing compares each sentence with it, to put the
  // button that gives out identities beside this one alone.
  const withoutIdentity = missingIdentityWarning(share.withoutIdentity);
  const unshareable = [
    unknownSpoilerLevelWarning(share.unreadableLevel),
    withoutIdentity,
    doubledIdentityWarning(share.doubled),
  ];
  // One line for each held field, not for each entry: an entry with two held fields gives two
  // lines, both starting with its label.
  const heldFields = share.fieldHolds.flatMap(({ label, fields }) =>
    fields.map(({ field, sentence }) => `${label}, ${humanizeLabel(field)}: ${sentence}`),
  );
  // The player's preview is offered for a single player only, since it shows one seat at the
  // table. It rebuilds its pages whenever it gets a different payload object, so passing the
  // memoized one keeps an open preview on its page while this component redraws.
  return (
    <>
      <CampaignSection
        title="What they would receive"
        actions={<span className="hvk-note">{counted(payload.entries.length, "entry", "entries")}</span>}
      >
        {warnings.map(
          (warning) => warning && <CampaignNotice key={warning.headline} tone="warn" {...warning} />,
        )}
        {choice.audience.kind === "player" && (
          <div>
            <Button size="small" icon="eye" onClick={() => setPreviewing(true)}>
              See it as {choice.label} does
            </Button>
          </div>
        )}
        {isPreviewing && (
          <PlayerPreview name={choice.label} payload={payload} onClose={() => setPreviewing(false)} />
        )}
        <PayloadView payload={payload} />
        <AudienceStagePreview choice={choice} />
        <p className="hvk-note">
          {builtForSentence({ hasScene: selectedScene(campaign.sceneDeck) !== null, hasMap })}
        </p>
      </CampaignSection>
      <CampaignSection title="What stays here">
        <p className="hvk-note">
          {counted(withheld.length - heldBack.length, "entry", "entries")} not granted to this audience.
        </p>
        {[...heldBack.map(({ label, because }) => `${label}: ${because}`), ...heldFields].map(
          (sentence, index) => (
            <p key={index} className="hvk-note">
              {sentence}
            </p>
          ),
        )}
        {unshareable.map(
          (sentence) =>
            sentence && (
              <SeverityNotice key={sentence} severity="info">
                {sentence} {sentence === withoutIdentity && <GiveAllIdentities />}
              </SeverityNotice>
            ),
        )}
      </CampaignSection>
    </>
  );
}
