/** Keeps the open campaign in step with its world: where its entries lie, and what levels its characters have. */
import { useEffect } from "react";

import { keptState } from "../store/kept-state.ts";
import { Button } from "../widgets/button.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { useCampaignWorld } from "./campaign-world.ts";
import { recordLevelChanges, unrecordedLevelChanges } from "./characters/class-levels.ts";
import { changeCampaign, momentNow, useCampaign } from "./held-campaign.ts";
import { type DroppedObject, reconcileEntryBindings } from "./store/entry-bindings.ts";
import { firstFive } from "./words.ts";

/** By campaign. What the game master has not read waits, whatever screen they go to. */
const useDropped = keptState<Readonly<Record<string, readonly DroppedObject[]>>>({});

export function FollowWorld() {
  const { campaign_uid: campaignUid, disclosures, ownedObjects, players } = useCampaign();
  const { loaded, inputs, facts } = useCampaignWorld();
  const [{ [campaignUid]: dropped = [] }, setDropped] = useDropped();

  useEffect(() => {
    // Bindings are compared with `inputs`, so nothing is reconciled until the world has loaded.
    if (!loaded) return;
    // This effect depends on parts of the campaign that it may change itself, so it can run again
    // after its own change. It comes to rest once reconciling hands back the same disclosures,
    // objects and players.
    changeCampaign((before) => {
      const reconciled = reconcileEntryBindings(before, inputs, Date.now());
      // The change function runs once per call of `changeCampaign`, so each drop is noted once.
      // New drops are appended to those not yet dismissed.
      if (reconciled.dropped.length > 0)
        setDropped((all) => ({
          ...all,
          [campaignUid]: [...(all[campaignUid] ?? []), ...reconciled.dropped],
        }));
      // Levels are worked out on the reconciled campaign, not on `before`. Both steps then land in
      // a single change, and the removals are not undone by the second.
      return recordLevelChanges(
        reconciled.campaign,
        unrecordedLevelChanges(reconciled.campaign, facts),
        momentNow(),
      );
    });
  }, [loaded, inputs, facts, disclosures, ownedObjects, players, campaignUid, setDropped]);

  if (dropped.length === 0) return null;
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      actions={
        <Button size="small" onClick={() => setDropped((all) => ({ ...all, [campaignUid]: [] }))}>
          Dismiss
        </Button>
      }
    >
      <b>Players lost access to {firstFive(dropped.map(({ nowLabel }) => `“${nowLabel}”`))}.</b> The file is
      no longer where this campaign knew it, so it may be another entry now. Its grants, its owner and its use
      as a character were removed. Give them again if you still mean them.
    </SeverityNotice>
  );
}
