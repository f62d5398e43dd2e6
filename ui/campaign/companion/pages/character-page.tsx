/*
 * Shows a player their character, their progress, and the choices they still have to make. The
 * view functions work out what is open and what may be sent, while picks and sent choices live in
 * the table's `typed` store. A choice moves from picking to sending to a "sent" notice, and the
 * store's record of it holds until the sheet itself says so.
 */
import { useId } from "react";
import { useStore } from "zustand";

import type { PendingChoice, SharedCharacter } from "../../../../common/campaign/shared-payload.ts";
import type { AccessWord } from "../../../../common/campaign/table-words.ts";
import { Button } from "../../../widgets/button.tsx";
import { EmptyState } from "../../../widgets/empty-state.tsx";
import { Facts } from "../../../widgets/facts.tsx";
import { Icon } from "../../../widgets/icon.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { Fold, OutcomeLine, PageSection } from "../frame-parts.tsx";
import { classChoiceSentText } from "../table/outcome-notices.ts";
import { useCompanionView, useTable } from "../table/table-context.ts";
import { useSending } from "../table/use-sending.ts";
import {
  choiceKey,
  choicesToDecide,
  classChoiceSubmission,
  entryRequestState,
  levelUpNotice,
} from "./character-view.ts";

/**
 * The sheet and the progress are shared separately, so either may be shown without the other. The
 * empty state needs both to be missing.
 */
export function CharacterPage() {
  const { character, progress } = useCompanionView();
  if (!character && !progress)
    return (
      <EmptyState icon="user-round" title="No character yet" body="Your GM has not given you one to see." />
    );
  return (
    <>
      {character && <Sheet character={character} />}
      {progress && (
        <PageSection title="Progress" testId="player-character-progress">
          <Facts
            facts={[
              ["XP", progress.xp.toLocaleString("en-GB")],
              ["Milestones", progress.milestones],
            ]}
          />
          <p className="hvk-note">Your GM awards these.</p>
        </PageSection>
      )}
    </>
  );
}

function Sheet({ character }: { character: SharedCharacter }) {
  const { name, classes, totalLevel, stats = [], heldValues = [], heldEntries = [] } = character;
  const { choices = [], requests = [], progression = [] } = character;
  // Leaves out what was sent from here a moment ago too, so a choice closes at once and does not
  // wait for the next sheet.
  const toDecide = choicesToDecide(character, useStore(useTable().typed).sentChoices);
  const raised = levelUpNotice(character, toDecide.length);
  // A class whose level is not shared shows its name alone, as in "Fighter 3 / Wizard"; the trim
  // removes the space that would be left.
  const levels = classes.map(({ className, level = "" }) => `${className} ${level}`.trim()).join(" / ");
  const facts = [
    ...stats.map(({ label, value }) => [label, value] as const),
    ...heldValues.map(({ label, values }) => [label, values.join(", ")] as const),
    ...(heldEntries.length > 0
      ? [["You have", heldEntries.map((held) => held.name).join(", ")] as const]
      : []),
  ];
  // `levels` is a string and the others are arrays, but all have a length. The name does not
  // count, so a sheet with nothing but a name still gets the note.
  const hasEmptySheet = [levels, facts, choices, requests, progression].every(({ length }) => length === 0);
  return (
    <>
      <div>
        <h2 className="hvk-title">{name}</h2>
        {levels && (
          <p className="hvk-subtitle">
            {levels}
            {classes.length > 1 && totalLevel !== undefined && ` · level ${totalLevel}`}
          </p>
        )}
      </div>
      {hasEmptySheet && <p className="hvk-note">Your GM has shared nothing from the sheet yet.</p>}
      {raised && (
        <SeverityNotice severity="ok" glyph={<Icon name="medal" />} data-testid="player-level-up">
          <b>{raised.title}</b>
          <p className="hvk-note">{raised.hint}</p>
        </SeverityNotice>
      )}
      {choices.map((choice) => (
        <Choice
          key={choiceKey(choice)}
          character={character}
          choice={choice}
          isSent={!toDecide.includes(choice)}
        />
      ))}
      {requests.length > 0 && (
        <PageSection title="What you asked to read">
          {requests.map(entryRequestState).map(({ title, hint }, index) => (
            <p key={index}>
              {title}
              {hint && <span className="hvk-note hvk-line">{hint}</span>}
            </p>
          ))}
        </PageSection>
      )}
      {facts.length > 0 && (
        <PageSection title="Your sheet">
          <Facts facts={facts} />
        </PageSection>
      )}
      {progression.map(({ className, levels: steps }, index) => (
        <Fold key={index} summary={`${className}, level by level`}>
          <Facts
            facts={steps.map(({ level, features }) => [
              `Level ${level}`,
              features.map(({ label, detail }) => (detail ? `${label}: ${detail}` : label)).join("; ") ||
                "Nothing new",
            ])}
          />
        </Fold>
      ))}
    </>
  );
}

/**
 * Typed as a record over `AccessWord`, so a new word does not compile until it has a note here.
 */
const ACCESS_NOTES: Record<AccessWord, string> = {
  readable: "you can read it",
  "name-only": "you know only its name",
  unshared: "your GM has not shared it",
};

function Choice({
  character,
  choice,
  isSent,
}: {
  character: SharedCharacter;
  choice: PendingChoice;
  isSent: boolean;
}) {
  const { typed, sendContribution } = useTable();
  const { label, count, candidates, values = [] } = choice;
  const key = choiceKey(choice);
  // Radios with one name exclude each other across the page, so each choice needs a name of its
  // own.
  const group = useId();
  const sending = useSending(classChoiceSentText);
  // Candidates win over plain values whenever the list is there, even an empty one.
  // `classChoiceSubmission` decides the same way, and the two must agree or picks made here would
  // be turned down there.
  const options =
    candidates?.map(({ option, name, kind, access }) => ({
      option,
      name,
      note: kind ? `${kind} · ${ACCESS_NOTES[access]}` : ACCESS_NOTES[access],
    })) ?? values.map((value) => ({ option: value, name: value, note: "" }));
  // Picks stay in the store while the options may change under them. One that is no longer offered
  // is dropped here, as it would otherwise block the submission without a box to untick.
  const picks = (useStore(typed).picks[key] ?? []).filter((pick) =>
    options.some(({ option }) => option === pick),
  );
  // Null until the picks can be sent, which keeps the button disabled.
  const submission = classChoiceSubmission(character, choice, picks);

  function toggle(option: string): void {
    // With a count of 1 the new pick replaces the old one. With a count of 2 and "a" picked,
    // toggling "b" gives "a" and "b", and toggling "a" gives none. The limit itself is kept by the
    // disabled checkboxes, not here.
    const others = count === 1 ? [] : picks.filter((pick) => pick !== option);
    const next = picks.includes(option) ? others : [...others, option];
    typed.setState((before) => ({ picks: { ...before.picks, [key]: next } }));
  }

  const send = () =>
    sending.run(async () => {
      const answer = await sendContribution(JSON.stringify(submission), "class-choice");
      // Only an accepted answer closes the choice. After any other outcome the picks remain, so
      // the player can send them again.
      if (answer.outcome === "ok")
        typed.setState(({ sentChoices }) => ({ sentChoices: [...sentChoices, key] }));
      return answer;
    });

  // Must stay below the hooks: `isSent` can change while this is on screen, and React needs the
  // same hooks on every render.
  if (isSent)
    return (
      <PageSection title={label} testId="player-choice">
        <OutcomeLine
          notice={classChoiceSentText({ outcome: "ok", value: null })}
          testId="player-choice-notice"
        />
      </PageSection>
    );
  // The count is added to the title unless the label says it already. For a count of 2, "Choose 2
  // skills" stays as it is and "Skills" becomes "Skills · choose 2". Once the count is reached,
  // the unpicked checkboxes are disabled while picked ones can still be cleared.
  return (
    <PageSection
      title={(count === 1 ? /^choose /i : /^choose \d/i).test(label) ? label : `${label} · choose ${count}`}
      testId="player-choice"
    >
      {options.map(({ option, name, note }) => (
        <label key={option} className="hvk-check companion-option">
          <input
            type={count === 1 ? "radio" : "checkbox"}
            name={group}
            checked={picks.includes(option)}
            disabled={count > 1 && picks.length >= count && !picks.includes(option)}
            onChange={() => toggle(option)}
          />
          <span>
            <b>{name}</b>
            {note && <span className="hvk-note hvk-line">{note}</span>}
          </span>
        </label>
      ))}
      {options.length === 0 ? (
        <p className="hvk-note">There is nothing to choose from here yet. Ask your GM.</p>
      ) : (
        <Button look="primary" disabled={!submission} busy={sending.busy} busyLabel="Sending…" onClick={send}>
          Send to your GM
        </Button>
      )}
      {sending.status?.tone !== "sent" && (
        <OutcomeLine notice={sending.status} testId="player-choice-notice" />
      )}
    </PageSection>
  );
}
