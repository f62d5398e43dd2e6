/*
 * Gives XP or a milestone to the whole party or to one player, on its own or as part of a fight.
 * Kind, receiver and the last refusal live in one draft, while the amount and the note are typed
 * texts under keys of their own. Submitting builds one request and hands it to giveAward inside
 * changeCampaign. A good answer becomes the new campaign and empties both texts; a refusal leaves
 * the campaign as it was and shows the reason.
 */
import { type FormEvent, type ReactNode, useState } from "react";

import { useTypedText } from "../../store/typed-text.ts";
import { Button } from "../../widgets/button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { changeCampaign, momentNow, useCampaign } from "../held-campaign.ts";
import { AWARD_REFUSALS, giveAward } from "../store/awards.ts";
import { wholeNumberOf } from "../store/hit-points.ts";
import type { Award } from "../store/play-records.ts";

const KINDS = [
  { value: "xp", label: "XP" },
  { value: "milestone", label: "Milestone" },
] as const;

export function AwardForm({
  fight,
  firstChoice = "",
  children,
}: {
  /** What is given after it belongs to its session, also when that has ended since. */
  fight?: { encounterUid: string; sessionUid: string | undefined };
  /**
   * A player's uid, or an empty text for the party. It sets the starting choice, and without a
   * fight it also keys the typed texts.
   */
  firstChoice?: string;
  children?: ReactNode;
}) {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  const [draft, setDraft] = useState({
    kind: "xp" as Award["kind"],
    to: firstChoice,
    problem: "",
  });
  // A fight with the uid e1 gives the keys “award e1 amount” and “award e1 note”, so the forms of
  // two fights do not share their texts.
  const place = `award ${fight?.encounterUid ?? firstChoice}`;
  const [typedAmount, setAmount] = useTypedText(`${place} amount`);
  const [note, setNote] = useTypedText(`${place} note`);
  // The problem is emptied before the change is spread, so an edit clears the old refusal unless
  // it brings a new one.
  const edit = (change: Partial<typeof draft>) => setDraft({ ...draft, problem: "", ...change });
  // This stands below the hooks because React needs the same hooks on each render, with or without
  // players.
  if (campaign.players.length === 0)
    return <p className="hvk-note">No players in this campaign yet, so there is nobody to award.</p>;

  function give(event: FormEvent): void {
    event.preventDefault();
    // Commas and spaces go first, so “1,200” and “1 200” are both read as “1200”.
    const amount = wholeNumberOf(typedAmount.replaceAll(/[,\s]/g, "")) ?? undefined;
    const now = momentNow();
    const request = {
      atIso: now.atIso,
      sessionUid: fight?.sessionUid ?? now.sessionUid,
      kind: draft.kind,
      amount,
      note,
      encounterUid: fight?.encounterUid,
      to: draft.to === "" ? ("party" as const) : [draft.to],
    };
    changeCampaign((current) => {
      const answer = giveAward(current, request, objectNames);
      edit(answer.ok ? {} : { problem: AWARD_REFUSALS[answer.reason] });
      // The texts are emptied only below this line, so a refused award keeps them for correcting.
      if (!answer.ok) return current;
      setAmount("");
      setNote("");
      return answer.campaign;
    });
  }
  const players = campaign.players.map(({ playerUid }) => ({
    value: playerUid,
    label: playerName(campaign, playerUid),
  }));
  return (
    <form className="hvk-stack" onSubmit={give}>
      <div>
        <Segments
          label="Kind of award"
          value={draft.kind}
          onChange={(kind) => edit({ kind })}
          options={KINDS}
        />
      </div>
      <div className="campaign-row campaign-row--fields">
        {draft.kind === "xp" && (
          <TextField
            label="XP each"
            inputMode="numeric"
            voice={false}
            value={typedAmount}
            onChange={setAmount}
          />
        )}
        <SelectField
          label="To"
          value={draft.to}
          onChange={(to = "") => edit({ to })}
          options={players}
          allowEmpty
          emptyLabel="The party"
        />
        <TextField label="What for" optional value={note} onChange={setNote} />
      </div>
      {draft.problem && (
        <p className="campaign-problem" role="alert">
          {draft.problem}
        </p>
      )}
      <div className="campaign-row">
        {/* The second press of a double click would give another milestone. */}
        <Button type="submit" icon="award" onClick={(event) => event.detail > 1 && event.preventDefault()}>
          Award
        </Button>
        {children}
      </div>
    </form>
  );
}
