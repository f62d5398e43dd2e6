/*
 * Lets the game master tie a character entry to a player and decide how much of it that player
 * sees. The chosen uid is written to the roster, and the detailed part appears once that uid finds
 * a row among the world's characters. That part works out reach, ticked fields and class sheet
 * exposure from the held campaign at each render and keeps no copy of them. Changes go back
 * through changeCampaign, except the grant, which runs through the `act` handed in. Ticks belong
 * to the player, exposure to the character, and hidden choice types to the whole campaign.
 */
import { useState } from "react";

import { playerAudience } from "../../../common/campaign/audiences.ts";
import { counted } from "../../../common/display-words.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { Avatar } from "../../widgets/avatar.tsx";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { fieldRevealVerdict } from "../audience/field-verdict.ts";
import {
  accessTo,
  characterEntryRows,
  characterTextSentence,
  isReached,
  reachOf,
  viewerOf,
} from "../audience/object-reach.ts";
import { changePlayer } from "../audience/roster.ts";
import { detailKeys, entryLabel, sourceInputOf, useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { type Act, grantNow } from "../players/roster-actions.ts";
import { CampaignSection } from "../section-card.tsx";
import {
  changeClassTable,
  classTableOf,
  type Exposure,
  exposureOf,
  setExposure,
} from "../store/class-table.ts";
import { withoutCharacter } from "../store/entry-bindings.ts";
import type { CampaignPlayer } from "../store/roster-record.ts";
import { characterLevelLink, choiceEntryTypes, classRowOf } from "./class-levels.ts";

/**
 * The order here is the order of the tick boxes. The type rejects a key that Exposure does not
 * have, but it does not notice one that is left out, so a new kind of exposure has to be added
 * here by hand to get a box.
 */
const EXPOSURES: readonly [keyof Exposure, string][] = [
  ["level", "Level"],
  ["progression", "What each level gave"],
  ["proficiencies", "Proficiencies"],
  ["unmadeChoices", "Choices still to make"],
  ["stats", "Stats"],
];

/**
 * The item is removed first and then put back at the end if wanted, so the list never holds it
 * twice. Ticking "a" in ["a", "b"] gives ["b", "a"]; unticking it gives ["b"].
 */
const toggled = (list: readonly string[], item: string, isIn: boolean) => [
  ...list.filter((other) => other !== item),
  ...(isIn ? [item] : []),
];

function CharacterPortraitBadge({ row }: { row: LoadedEntry }) {
  const picture = useEntryPicture(row);
  // Holds the address that failed and not a plain flag, so when the entry gets another picture the
  // new one is tried, while the failed one stays replaced by the avatar.
  const [broken, setBroken] = useState<string | null>(null);
  if (picture === null || picture === broken) return <Avatar name={entryLabel(row)} />;
  return <img className="campaign-portrait" src={picture} alt="" onError={() => setBroken(picture)} />;
}

/**
 * Two sources meet here: the roster says which uid is bound, and the facts say whether that entry
 * exists. If the row is missing, the chooser stays with the summary's label as placeholder, so
 * another entry can still be picked.
 */
export function CharacterSection({ player, act }: { player: CampaignPlayer; act: Act }) {
  const { facts, objectNames } = useCampaignWorld();
  const { playerUid, primaryEntryUid: uid = "" } = player;
  const summary = characterEntryRows(useCampaign(), objectNames).find((one) => one.playerUid === playerUid);
  const row = facts.characters.get(uid);
  function choose(primaryEntryUid: string): void {
    // Without this, picking the entry that is already bound would still send the player through
    // withoutCharacter.
    if (primaryEntryUid === uid) return;
    // The old character is taken off before the new uid is spread in; the other way round, the
    // removal would work on the new binding. Choosing nothing adds no uid at all.
    changeCampaign((campaign) =>
      changePlayer(campaign, playerUid, (one) => ({
        ...withoutCharacter(one),
        ...(primaryEntryUid !== "" && { primaryEntryUid }),
      })),
    );
  }
  return (
    <CampaignSection title="Their character">
      <EntryChooser
        label="Character entry"
        type="character"
        value={uid}
        onChoose={choose}
        placeholder={summary?.entryLabel}
      />
      {row && (
        <Character
          player={player}
          uid={uid}
          row={row}
          fieldsSentence={summary?.fieldsSentence ?? ""}
          act={act}
        />
      )}
    </CampaignSection>
  );
}

/**
 * Mounted only when the row was found, so nothing below has to allow for a missing entry.
 */
function Character({
  player,
  uid,
  row,
  fieldsSentence,
  act,
}: {
  player: CampaignPlayer;
  uid: string;
  row: LoadedEntry;
  fieldsSentence: string;
  act: Act;
}) {
  const campaign = useCampaign();
  const { facts } = useCampaignWorld();
  const { playerUid, primaryEntryVisibleFields: ticked } = player;
  const audience = playerAudience(playerUid);
  // A null classLine means there is no class yet, and it also leaves out the fold with the class
  // sheet switches at the end.
  const { classLine, waiting } = classRowOf(facts, uid);
  const link = characterLevelLink(facts, uid);
  const viewer = viewerOf(campaign, audience);
  const { spoilerLevel } = sourceInputOf(row);
  // The entry's own spoiler level is joined to what the campaign grants, so both count towards the
  // reach. The result picks the sentence under the portrait, the grant button and the wording of
  // the fields fold.
  const reach = reachOf({ ...accessTo(campaign, uid), spoilerLevel }, viewer);
  const exposure = exposureOf(campaign, uid);
  const { hiddenChoiceTypes } = classTableOf(campaign);
  // A tick is stored on the player whether or not the text is reached; until it is, the fold says
  // "Fields they will see".
  const tick = (field: string, isOn: boolean) =>
    changeCampaign((current) =>
      changePlayer(current, playerUid, (one) => ({
        ...one,
        primaryEntryVisibleFields: toggled(ticked, field, isOn),
      })),
    );
  // This list sits in the class table and has no player in it, so one change holds for every
  // player. The tick box shows the opposite of what is stored: ticked means the type is absent
  // from the list.
  const hideType = (type: string, isHidden: boolean) =>
    changeCampaign((current) =>
      changeClassTable(current, (table) => ({
        ...table,
        hiddenChoiceTypes: toggled(table.hiddenChoiceTypes, type, isHidden),
      })),
    );
  return (
    <>
      <div className="campaign-row">
        <CharacterPortraitBadge row={row} />
        <span className="campaign-grow">
          {classLine ?? "No class yet"}{" "}
          {waiting > 0 && <span className="hvk-note">· {counted(waiting, "choice")} still to make</span>}
        </span>
        {link && (
          <LinkButton size="small" href={`#${link.address}`}>
            {link.label}
          </LinkButton>
        )}
      </div>
      <p className="hvk-note">
        {characterTextSentence(reach, viewer.threshold)}{" "}
        {reach === "not-granted" && (
          <Button
            look="link"
            onClick={() =>
              act((current) =>
                grantNow(current, { audience, objectUid: uid, capability: "view", spoilerLevel }),
              )
            }
          >
            Grant it to them
          </Button>
        )}
      </p>
      <details className="hvk-fold">
        <summary>
          {ticked.length > 0 && !isReached(reach) ? "Fields they will see" : "Fields they see"}:{" "}
          {reach === "whole" ? "every field" : ticked.map(humanizeLabel).join(", ") || fieldsSentence}
        </summary>
        <div className="hvk-stack">
          {[...new Set([...detailKeys(row.entry), ...ticked])].map((field) => {
            // The rows join the entry's fields with the ticked names, and the set keeps a field
            // that is in both from showing twice. A tick for a field the entry has since lost
            // therefore still has a row where it can be removed.
            const verdict = fieldRevealVerdict(ownValue(row.entry, field));
            // A withheld field cannot be ticked anew, but a tick it already has stays clickable,
            // or the game master could not take it off.
            const isHeld = verdict.verdict === "withheld";
            return (
              <div key={field}>
                <TickBox
                  checked={ticked.includes(field)}
                  disabled={isHeld && !ticked.includes(field)}
                  onChange={(isOn) => tick(field, isOn)}
                >
                  {humanizeLabel(field)}
                </TickBox>
                {/* Outside the box, which fades: the reason is there to be read. */}
                {isHeld && <p className="hvk-note campaign-why">{verdict.sentence}</p>}
              </div>
            );
          })}
        </div>
      </details>
      {classLine !== null && (
        <details className="hvk-fold">
          <summary>What they see of their class sheet</summary>
          <div className="hvk-stack">
            {EXPOSURES.map(([key, label]) => (
              <TickBox
                key={key}
                checked={exposure[key]}
                onChange={(isOn) =>
                  changeCampaign((current) => setExposure(current, uid, { ...exposure, [key]: isOn }))
                }
              >
                {label}
              </TickBox>
            ))}
            {choiceEntryTypes(campaign, facts).map((type) => (
              <TickBox
                key={type}
                checked={!hiddenChoiceTypes.includes(type)}
                onChange={(isNamed) => hideType(type, !isNamed)}
              >
                Choices name {facts.typeNames.get(type) ?? humanizeLabel(type)} entries that were never
                granted (for every player)
              </TickBox>
            ))}
          </div>
        </details>
      )}
    </>
  );
}
