/** Keeps the open campaign in step with its world: where its entries lie, and what levels its characters have. */
import { useEffect, useState } from "react";

import { Button } from "../widgets/button.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { useCampaignWorld } from "./campaign-world.ts";
import { recordLevelChanges, unrecordedLevelChanges } from "./characters/class-levels.ts";
import { changeCampaign, momentNow, useCampaign } from "./held-campaign.ts";
import { type DroppedObject, reconcileEntryBindings } from "./store/entry-bindings.ts";
import { firstFive } from "./words.ts";

export function FollowWorld() {
  const { disclosures, ownedObjects, players } = useCampaign();
  const { loaded, inputs, facts } = useCampaignWorld();
  const [dropped, setDropped] = useState<readonly DroppedObject[]>([]);

  useEffect(() => {
    if (!loaded) return;
    changeCampaign((before) => {
      const reconciled = reconcileEntryBindings(before, inputs, Date.now());
      if (reconciled.dropped.length > 0) setDropped((earlier) => [...earlier, ...reconciled.dropped]);
      return recordLevelChanges(
        reconciled.campaign,
        unrecordedLevelChanges(reconciled.campaign, facts),
        momentNow(),
      );
    });
  }, [loaded, inputs, facts, disclosures, ownedObjects, players]);

  if (dropped.length === 0) return null;
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      actions={
        <Button size="small" onClick={() => setDropped([])}>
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
