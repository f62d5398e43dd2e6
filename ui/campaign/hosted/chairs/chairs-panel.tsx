/*
 * Draws the panel of chairs: a counter of seats, at most one notice, a row for each line on the
 * list, and the form that adds a line. The rows come from the store behind useTableChairs;
 * seatRowView gives each its words and permitted actions, and ACTIONS leads a pressed action to
 * the store function that carries it out. Results come back as changes in the store that redraw
 * the panel, so no answer is handled here. The form keeps the typed id and the raw choices to
 * itself, passes the choices through addFormView on each render, and hands the result to nameSeat.
 * That adds a line without sending anything; the row's own button makes the call.
 */
import { type FormEvent, useState } from "react";
import { useLocation } from "react-router";

import type { SeatRole } from "../../../../common/campaign/hosted/wire-types.ts";
import { counted } from "../../../../common/display-words.ts";
import { Button } from "../../../widgets/button.tsx";
import { RadioList } from "../../../widgets/radio-list.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import { playerName } from "../../audience/audience-choices.ts";
import { firstPress } from "../../first-press.ts";
import { useCampaign } from "../../held-campaign.ts";
import { CampaignSection } from "../../section-card.tsx";
import { TableNotice } from "../table-notice.tsx";
import type { Seat } from "./chair-list.ts";
import { rosterFailure } from "./chair-notes.ts";
import { ACTION_LABELS, addFormView, type SeatAction, seatRowView } from "./chair-views.ts";
import { admitSeat, forgetSeat, nameSeat, removeSeat, rereadRoster, useTableChairs } from "./table-chairs.ts";

/**
 * Typed as a Record over SeatAction, so an action added to the views does not compile until it has
 * a handler here. Each handler gets the whole seat and the chair's name, though admitSeat alone
 * needs both.
 */
const ACTIONS: Record<SeatAction, (seat: Seat, chairName: string) => unknown> = {
  admit: admitSeat,
  forget: ({ accountUid }) => forgetSeat(accountUid),
  remove: ({ accountUid }) => removeSeat(accountUid),
  // Sending the admission again would seat somebody whose removal is what went unanswered.
  "ask-again": () => rereadRoster(),
};

export function ChairsPanel() {
  const campaign = useCampaign();
  const { list, inFlight, trouble } = useTableChairs();
  const { seats, seatAllowance } = list;
  // The list's own note and a failed reading compete for one notice. The failure wins when there
  // is no note or the note is merely informative; a note of any other tone stays, since it may
  // tell of an admission or removal that went wrong.
  const note = trouble && (list.note?.tone ?? "info") === "info" ? rosterFailure(trouble) : list.note;
  // Waiting and uncertain lines are left out. With two people seated, one waiting and one
  // uncertain, the counter starts with 2, though four rows are shown.
  const taken = seats.filter(({ standing }) => standing === "seated").length;
  // Compared with null and not by truthiness, so an allowance of 0 would still be shown. Until an
  // allowance is known there is no counter.
  const counter = seatAllowance !== null && (
    <span className="hvk-note">{`${taken} of ${counted(seatAllowance, "seat")}`}</span>
  );
  return (
    <CampaignSection title="Chairs" actions={counter}>
      {note && <TableNotice note={note} onRetry={() => rereadRoster()} />}
      {seats.length > 0 && (
        <ul className="hvk-stack table-seats">
          {seats.map((seat) => {
            const chairName = playerName(campaign, seat.playerUid);
            // Calls under way are tracked by account, so one busy row leaves the buttons of the
            // others usable.
            const row = seatRowView(seat, chairName, { inFlight: inFlight.includes(seat.accountUid) });
            return (
              <li key={seat.accountUid} className="table-seat" data-standing={seat.standing}>
                <b title={seat.accountUid}>{row.title}</b>
                <p className="hvk-note">{row.sentence}</p>
                <div className="hvk-actions">
                  {row.actions.map((action) => (
                    <Button
                      key={action}
                      size="small"
                      look={action === "forget" ? "quiet" : "plain"}
                      onClick={firstPress(() => ACTIONS[action](seat, chairName))}
                    >
                      {ACTION_LABELS[action]}
                    </Button>
                  ))}
                </div>
              </li>
            );
          })}
        </ul>
      )}
      <AddSeatForm seats={seats} />
    </CampaignSection>
  );
}

function AddSeatForm({ seats }: { seats: readonly Seat[] }) {
  const campaign = useCampaign();
  // The location's state is read as the initial value, on the form's first render. Arriving with
  // "admit-somebody" opens the form at once and puts the cursor in the id field; a later change of
  // location does not open it.
  const [isAskedFor, setAskedFor] = useState(useLocation().state === "admit-somebody");
  const [typed, setTyped] = useState("");
  // The raw choice, which can go stale as seats change. The fields and the submission use the
  // values that addFormView derives from it; the empty chair at the start resolves to the first
  // free one.
  const [chosen, setChosen] = useState<{ role: SeatRole; chair: string }>({ role: "player", chair: "" });
  const chairs = campaign.players.map(({ playerUid }) => ({
    value: playerUid,
    label: playerName(campaign, playerUid),
  }));
  const form = addFormView(seats, chairs, chosen);
  // Once every chair is spoken for, the pane's room is needed for what the players send.
  if (form.freeChairs.length === 0 && seats.length > 0 && !isAskedFor)
    return (
      <Button look="quiet" icon="plus" onClick={() => setAskedFor(true)}>
        Add somebody else…
      </Button>
    );

  const add = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew, losing the
    // list, which lives in memory.
    event.preventDefault();
    // Passes the derived chair and role, which are what the person sees, and not the raw choice.
    // The typed id is cleared only when a line was added, so a rejected one stays in the field to
    // be corrected.
    if (nameSeat(typed, form.chair, form.role)) setTyped("");
  };
  return (
    <form className="hvk-stack" aria-label="Add somebody to the list" onSubmit={add}>
      <TextField
        label="Account id"
        value={typed}
        onChange={setTyped}
        voice={false}
        autoFocus={isAskedFor}
        placeholder="The id that they sent you"
      />
      <RadioList
        label="They join as"
        value={form.role}
        options={form.roles}
        onChange={(role) => setChosen({ ...chosen, role })}
      />
      {form.role === "player" && form.freeChairs.length > 0 && (
        <SelectField
          label="Chair"
          value={form.chair}
          options={form.freeChairs}
          allowEmpty={false}
          onChange={(chair = "") => setChosen({ ...chosen, chair })}
        />
      )}
      <p className="hvk-note">{form.sentence}</p>
      <Button type="submit">Add to the list</Button>
    </form>
  );
}
