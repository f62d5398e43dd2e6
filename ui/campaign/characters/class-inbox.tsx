/** What waits for the game master's answer: class choices that players sent, and requests to read what they chose. */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { campaignWorld, useCampaignWorld } from "../campaign-world.ts";
import { GiveAllIdentities } from "../entry-chooser.tsx";
import { firstPress } from "../first-press.ts";
import { changeCampaign, momentNow, useCampaign } from "../held-campaign.ts";
import { CampaignSection, Said } from "../section-card.tsx";
import {
  type AccessRequest,
  classTableOf,
  type ReceivedChoice,
  type ShareLevel,
} from "../store/class-table.ts";
import { answerAccessRequest, describeAccessRequest, keptBackFromShare } from "./access-requests.ts";
import { answerReceivedChoice, describeReceivedChoice, saveChoiceOntoCharacter } from "./class-choices.ts";

/**
 * The campaign arrives as the callback's argument, so the status is set on the campaign handed
 * over at that moment and not on the copy that the row was drawn from.
 */
const answer = ({ receivedUid }: ReceivedChoice, status: "saved" | "set-aside") =>
  changeCampaign((campaign) => answerReceivedChoice(campaign, receivedUid, status, new Date().toISOString()));

/**
 * Touches two stores in a fixed order: the world entry first, then the row in the campaign. A
 * refusal, a failed write and a success each come back as a sentence, which the caller shows as it
 * is.
 */
async function saveChoice(row: ReceivedChoice): Promise<string> {
  // The facts are fetched at the press, not taken from the last render, and a refusal ends here
  // before anything is written.
  const saved = saveChoiceOntoCharacter(campaignWorld().facts, row);
  if (!saved.ok) return saved.because;
  try {
    await useWorldStore.getState().updateEntry(saved.character);
  } catch (error) {
    return withReason("The choice was not saved, and is still waiting.", error);
  }
  // Has to stay behind the awaited write. Marked any earlier, a row whose write then failed would
  // have left the waiting list, and the sentence above that it still waits would be untrue.
  answer(row, "saved");
  return `Saved onto ${saved.character.entry.name}.`;
}

export function ClassInbox() {
  const campaign = useCampaign();
  const { facts } = useCampaignWorld();
  // The row whose save is running, or null. Any value disables the Save button of every row, so
  // saves started here run one at a time, while only the row it names reads “Saving…”.
  const [savingUid, setSavingUid] = useState<string | null>(null);
  const [said, setSaid] = useState<string | null>(null);
  const { received, requests } = classTableOf(campaign);
  const waiting = received.filter(({ status }) => status === "waiting");
  const open = requests.filter(({ status }) => status === "open");
  // The last sentence keeps the section alive. A successful save of the only waiting row empties
  // both lists, and without the check on said its confirmation would disappear together with the
  // row.
  if (waiting.length + open.length === 0 && said === null) return null;

  async function save(row: ReceivedChoice): Promise<void> {
    setSavingUid(row.receivedUid);
    setSaid(await saveChoice(row));
    setSavingUid(null);
  }
  return (
    <CampaignSection title="Class choices">
      <Said sentence={said} />
      {waiting.map((row) => {
        // Worked out again on each render from the current campaign and facts. A non-null
        // cannotSave disables Save and is printed below the buttons, but Set aside stays
        // available, so a choice that can't be saved can still be cleared away.
        const words = describeReceivedChoice(campaign, row, facts);
        return (
          <div key={row.receivedUid} className="campaign-box">
            <p>
              {words.playerName} chose <b>{words.chosen}</b> for “{words.featureLabel}” on{" "}
              {words.characterName}.
              {words.needsAccess && " They cannot read it yet, so a request is waiting below."}
            </p>
            <div className="campaign-row">
              <Button
                size="small"
                disabled={savingUid !== null || words.cannotSave !== null}
                onClick={firstPress(() => save(row))}
              >
                {savingUid === row.receivedUid ? "Saving…" : `Save ${words.characterName}’s choice`}
              </Button>
              <Button size="small" look="quiet" onClick={firstPress(() => answer(row, "set-aside"))}>
                Set aside
              </Button>
            </div>
            {words.cannotSave && <p className="hvk-note">{words.cannotSave}</p>}
          </div>
        );
      })}
      {open.map((request) => (
        <Request key={request.requestUid} request={request} />
      ))}
    </CampaignSection>
  );
}

/**
 * The values are the share levels themselves, handed unchanged from the control to the answer. The
 * const assertion keeps them literal types, which a plain string would not satisfy as a
 * ShareLevel.
 */
const LEVELS = [
  { value: "name", label: "Its name" },
  { value: "general", label: "Its text" },
  { value: "full", label: "All of it" },
] as const;

/**
 * Without an entry to share, the level control, the list of what is kept back and the Share button
 * all drop out, and refusing is the one answer left. The level is state of this component, so each
 * open request keeps its own.
 */
function Request({ request }: { request: AccessRequest }) {
  const campaign = useCampaign();
  const { facts } = useCampaignWorld();
  const [level, setLevel] = useState<ShareLevel>("general");
  const { playerName, characterName, where, featureLabel, entryName, entry } = describeAccessRequest(
    campaign,
    request,
    facts,
  );
  // The response type is read off answerAccessRequest's third parameter, so both buttons follow
  // that signature: one sends a level with the object's uid, the other the word "refused".
  const respond = (response: Parameters<typeof answerAccessRequest>[2]) =>
    changeCampaign((current) => answerAccessRequest(current, request, response, momentNow()));
  // A missing identity stands in the way only above the name level: with "name" picked Share
  // works, with "general" or "full" it is disabled and the offer to give identities appears. When
  // there is no entry this is false.
  const lacksIdentity = entry?.objectUid === "" && level !== "name";
  return (
    <div className="campaign-box">
      <p>
        {playerName} asks to read <b>{entryName}</b>. {characterName} chose it for “{featureLabel}” at {where}
        .
      </p>
      {entry && (
        <>
          <Segments
            label={`How much of ${entryName} to share`}
            value={level}
            onChange={setLevel}
            options={LEVELS}
          />
          <span className="hvk-eyebrow">Kept back</span>
          <ul className="campaign-points hvk-note">
            {keptBackFromShare(campaign, request.requestedBy, entry, level).map((sentence) => (
              <li key={sentence}>{sentence}</li>
            ))}
          </ul>
        </>
      )}
      {lacksIdentity && (
        <p className="hvk-note">
          This entry has no permanent identity yet. <GiveAllIdentities />
        </p>
      )}
      <div className="campaign-row">
        {entry && (
          <Button
            size="small"
            disabled={lacksIdentity}
            onClick={firstPress(() => respond({ level, objectUid: entry.objectUid }))}
          >
            Share
          </Button>
        )}
        <Button size="small" look="quiet" onClick={firstPress(() => respond("refused"))}>
          Refuse
        </Button>
      </div>
    </div>
  );
}
