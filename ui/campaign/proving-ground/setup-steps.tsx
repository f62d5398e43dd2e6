/** What each step of the set-up asks. */
import { useState } from "react";

import type {
  ProvingGroundDurableState,
  ProvingGroundSeat,
  ProvingGroundSession,
} from "../../../common/campaign/proving-ground/session.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { newSession } from "./setup-store.ts";

const CONTROLLERS = [
  { value: "human", label: "A person" },
  { value: "ai", label: "The AI" },
] as const;
/**
 * The search box comes with the eleventh rule; ten or fewer are listed without it.
 */
const RULES_WITHOUT_A_FILTER = 10;

/**
 * Merges a patch into the active table's durable state and leaves its other fields alone. The
 * merge is one level deep, so a list such as seats or activeRuleIds must be handed over whole. The
 * session is taken from the updater's argument, not from a render, so an edit builds on what the
 * store holds at that moment.
 */
function changeDurable(change: Partial<ProvingGroundDurableState>): void {
  useProvingGroundSessionStore
    .getState()
    .change((session) => ({ ...session, durableState: { ...session.durableState, ...change } }));
}

/**
 * The session is null until the first character is typed; that keystroke makes the session, with
 * the character as its title.
 */
export function TableStep({ session }: { session: ProvingGroundSession | null }) {
  const { sessions, show, change } = useProvingGroundSessionStore();
  function name(title: string) {
    // A table gets its file when this step is left, so that a stray key leaves none behind.
    if (!session) show(newSession(title));
    else {
      const named = { ...session, metadata: { ...session.metadata, title } };
      // A table that is already listed is edited through change. One that is not yet listed is
      // just shown again under its new title, which puts off the saving until goOn in the view
      // calls change.
      if (sessions.some(({ id }) => id === session.metadata.id)) change(() => named);
      else show(named);
    }
  }
  return (
    <TextField
      label="Name of the table"
      value={session?.metadata.title ?? ""}
      onChange={name}
      placeholder="The toll at Sundry Gate"
      maxLength={200}
      wide
    />
  );
}

export function SeatsStep({ seats }: ProvingGroundDurableState) {
  // The method with returns a copy with one place replaced, so the array held by the store is not
  // mutated.
  const change = (place: number, seat: ProvingGroundSeat) =>
    changeDurable({ seats: seats.with(place, seat) });
  // Rows are keyed by place because seats have no id and names may be empty or equal while typing.
  // An added seat starts without a name, so its input mounts focused, and unfinishedStep blocks
  // the way on until it is filled. The last remaining seat cannot be removed.
  return (
    <>
      {seats.map((seat, place) => (
        <div key={place} className="proving-row">
          <TextInput
            aria-label={`Name of seat ${place + 1}`}
            value={seat.name}
            onChange={(name) => change(place, { ...seat, name })}
            placeholder="The gatekeeper"
            autoFocus={place === 0 || seat.name === ""}
          />
          <Segments
            label={`Who plays seat ${place + 1}`}
            value={seat.controller}
            options={CONTROLLERS}
            onChange={(controller) => change(place, { ...seat, controller })}
          />
          <IconButton
            icon="x"
            label={`Remove seat ${place + 1}`}
            disabled={seats.length === 1}
            onClick={() => changeDurable({ seats: seats.toSpliced(place, 1) })}
          />
        </div>
      ))}
      <div className="hvk-actions">
        <Button
          icon="plus"
          onClick={() => changeDurable({ seats: [...seats, { name: "", controller: "ai" }] })}
        >
          Add a seat
        </Button>
      </div>
    </>
  );
}

export function RulesStep({ activeRuleIds }: ProvingGroundDurableState) {
  const rules = useShownEntries("rule");
  const [filter, setFilter] = useState("");
  // This return has to stay below the hooks above it, as React needs the same hooks in the same
  // order on each render.
  if (rules.length === 0)
    return (
      <p className="hvk-note">
        There are no rules to choose from. Write an entry of the type Rule, or play without and let the Warden
        judge.
      </p>
    );
  // A rule without a name is listed, searched and sorted by its id. Typing " TOLL " finds "The
  // toll", because the filter is trimmed and case is ignored.
  const shown = rules
    .map(({ entry }) => ({ id: entry.id, name: entry.name || entry.id }))
    .filter(({ name }) => name.toLowerCase().includes(filter.trim().toLowerCase()))
    .toSorted((one, other) => one.name.localeCompare(other.name));
  // A ticked rule goes to the end, so ["toll"] becomes ["toll", "curfew"] and the ids stand in the
  // order of ticking, not of the list. Rules hidden by the filter stay ticked.
  const put = (id: string, isOn: boolean) =>
    changeDurable({
      activeRuleIds: isOn ? [...activeRuleIds, id] : activeRuleIds.filter((other) => other !== id),
    });
  // The condition counts all the rules, not those that match; otherwise the box would vanish while
  // a search narrows the list.
  return (
    <>
      {rules.length > RULES_WITHOUT_A_FILTER && (
        <TextInput aria-label="Find a rule" placeholder="Find a rule" value={filter} onChange={setFilter} />
      )}
      <div className="proving-rules">
        {shown.map(({ id, name }) => (
          <TickBox key={id} checked={activeRuleIds.includes(id)} onChange={(isOn) => put(id, isOn)}>
            {name}
          </TickBox>
        ))}
      </div>
    </>
  );
}

export function NotesStep({ standingNotes }: ProvingGroundDurableState) {
  return (
    <TextAreaField
      label="Standing notes"
      optional
      rows={6}
      value={standingNotes}
      onChange={(text) => changeDurable({ standingNotes: text })}
      placeholder="It is night, the gate is shut, and Mira has three coins."
      hint="Anybody you invite to the table can read them."
    />
  );
}
