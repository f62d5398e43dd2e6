/*
 * Lists the entries a player owns, who else can reach each of them and by what right, and lets the
 * game master change those grants, release an entry or mark a new one. The rows come from
 * ownedObjectRows and are narrowed to one owner, or to owners who are no longer on the roster.
 * Releasing and marking go through the `act` that the caller hands in, whereas a changed grant is
 * written with changeCampaign directly. Each way ends in the campaign, from which the rows are
 * worked out again.
 */
import { useMemo } from "react";

import { type Capability, sameAudience } from "../../../common/campaign/audiences.ts";
import { Button } from "../../widgets/button.tsx";
import { Select } from "../../widgets/select.tsx";
import { CAPABILITY_LABELS } from "../audience/grants.ts";
import { ownedObjectRows } from "../audience/object-reach.ts";
import { markOwned, playerOf, releaseOwned, setOwnedGrant } from "../audience/roster.ts";
import { effectiveSpoilerLevels } from "../audience/share-source.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import type { Act } from "./roster-actions.ts";

/**
 * Written out by hand, so a capability added elsewhere does not turn up in these selects by
 * itself.
 */
const GRANTS = [
  { value: "", label: "No grant" },
  { value: "view", label: CAPABILITY_LABELS.view },
  { value: "edit", label: CAPABILITY_LABELS.edit },
];

/** Without a player: what those who have left the roster still own. */
export function OwnedObjects({ playerUid, act }: { playerUid: string | null; act: Act }) {
  const campaign = useCampaign();
  const { objectNames, inputs } = useCampaignWorld();
  // Worked out again only when `inputs` changes, and not each time a grant is changed or the
  // section is redrawn for another reason.
  const levels = useMemo(() => effectiveSpoilerLevels(inputs), [inputs]);
  // An owner who is not on the roster counts as null. For a section drawn with null, an owner
  // still on the roster gives their own uid and is left out, while one who has left gives null and
  // stays. `?? null` is needed because a missing player yields undefined, which is not equal to
  // null.
  const rows = ownedObjectRows(campaign, objectNames, levels).filter(
    ({ ownerPlayerUid }) => (playerOf(campaign, ownerPlayerUid)?.playerUid ?? null) === playerUid,
  );
  // The owner's own audience is filtered out of each entry, as their reach comes from owning it.
  // For the others, the note beside the name and the select can differ: the note tells what they
  // hold and why, while the select reads the grant made to exactly that audience on this entry.
  // Somebody who reaches it another way can therefore stand beside “No grant”. Marking an entry is
  // offered only for a player, since owners who have left can have nothing added.
  return (
    <CampaignSection title={playerUid === null ? "Owned by players who have left" : "What is theirs"}>
      {rows.map(({ objectUid, ownerPlayerUid, label, byAudience }) => (
        <details key={objectUid} className="hvk-fold">
          <summary>{label}</summary>
          <div className="hvk-stack">
            {byAudience
              .filter(({ audienceKey }) => audienceKey !== `player:${ownerPlayerUid}`)
              .map(({ audience, audienceKey, label: who, capability, heldBecause }) => (
                <div key={audienceKey} className="campaign-row">
                  <span className="campaign-grow">
                    {who} <span className="hvk-note">{heldBecause ?? CAPABILITY_LABELS[capability]}</span>
                  </span>
                  <span>
                    <Select
                      aria-label={`Grant on ${label} for ${who}`}
                      value={
                        campaign.ownedObjects
                          .find((owned) => owned.objectUid === objectUid)
                          ?.visibility.grants.find((grant) => sameAudience(grant.audience, audience))
                          ?.capability ?? ""
                      }
                      options={GRANTS}
                      onChange={(next) =>
                        changeCampaign((current) =>
                          setOwnedGrant(current, objectUid, audience, (next as Capability | "") || null),
                        )
                      }
                    />
                  </span>
                </div>
              ))}
            <div>
              <Button
                size="small"
                aria-label={`Release ${label}`}
                onClick={() => act((current) => releaseOwned(current, objectUid, objectNames))}
              >
                Release
              </Button>
            </div>
          </div>
        </details>
      ))}
      {playerUid !== null && (
        <EntryChooser
          label="Mark an entry as theirs"
          hint="An owner reads its text at every spoiler level, except passages marked for you or for somebody else."
          value={null}
          onChoose={(objectUid) => act((current) => markOwned(current, objectUid, playerUid, objectNames))}
        />
      )}
    </CampaignSection>
  );
}
