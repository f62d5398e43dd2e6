/*
 * Shows one award as a row, with a button that takes it back after a question. The words for the
 * award and its recipient are worked out once per render, so the row and the question name them
 * alike. Nothing in the campaign changes until the question is answered with yes.
 */
import type { ReactNode } from "react";

import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { useCampaignWorld } from "../campaign-world.ts";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { awardWords, recipientWords, takeBackAward } from "../store/awards.ts";
import type { Award } from "../store/play-records.ts";

/** One award, which a slip of the finger may have made ten times too large. */
export function GivenAward({ award, children }: { award: Award; children?: ReactNode }) {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  const [what, whom] = [awardWords(award), recipientWords(award, campaign, objectNames)];

  async function takeBack(): Promise<void> {
    const isMeant = await confirmDialog("The line about it leaves the session’s journal, too.", {
      title: `Take back ${what} from ${whom}?`,
      okLabel: "Take it back",
      cancelLabel: "Keep",
    });
    // The change starts from the campaign as it is when the answer comes, and not from the one
    // this row was drawn with.
    if (isMeant) changeCampaign((current) => takeBackAward(current, award));
  }

  return (
    <div className="campaign-row">
      <p className="hvk-note campaign-grow">
        {children}
        <b>{what}</b> to {whom}
        {award.note && ` (${award.note})`}
      </p>
      <Button look="quiet" size="small" aria-label={`Take back ${what}`} onClick={() => void takeBack()}>
        Take back
      </Button>
    </div>
  );
}
