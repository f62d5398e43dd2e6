/*
 * Draws the set-up of a table, one step at a time, and the dialog that confirms the start of play.
 * The setup store says which step is shown, while the session store holds the table being edited.
 * On each render unfinishedStep judges that table, and its answer limits the stepper, the Next
 * button and the way back to play. Going on leads through the steps and ends in the confirmation,
 * or directly in play if the table has been played before. Returning to a saved table first leaves
 * the current one, then opens the other and picks play or the first step by whether it has turns.
 */
import { useState } from "react";

import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import { counted, inWords } from "../../../common/display-words.ts";
import { type AiAvailability, AiStatusNotice } from "../../ai/ai-status.tsx";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { BoardEditor } from "./board-editor.tsx";
import { JoinDialog } from "./join-dialog.tsx";
import { leaveTable } from "./leave-table.ts";
import { SaveProblem } from "./save-problem.tsx";
import { SavedTables } from "./saved-tables.tsx";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { SetupStepper } from "./setup-stepper.tsx";
import { NotesStep, RulesStep, SeatsStep, TableStep } from "./setup-steps.tsx";
import {
  placeOfStep,
  SETUP_STEPS,
  type SetupStep,
  unfinishedStep,
  useProvingGroundSetupStore,
} from "./setup-store.ts";
import { useRulesInForce } from "./use-rules-in-force.ts";

/**
 * The Record type makes the compiler ask for an entry here whenever a step is added to
 * SETUP_STEPS.
 */
const QUESTIONS: Record<SetupStep, [question: string, why: string]> = {
  table: [
    "What will you put to the test?",
    "A table is one play-test. It is saved in this world, and you can return to it.",
  ],
  seats: [
    "Who sits at the table?",
    "People write their own turns. The Warden plays the seats you give to the AI.",
  ],
  rules: [
    "Which rules are in force?",
    "The Warden reads them afresh each turn, so you can rewrite one and play on.",
  ],
  notes: ["How do things stand?", "The Warden keeps these notes in mind however long you play."],
  board: [
    "Is there a board, or are there cards?",
    "Neither is needed. The Warden is told where every token stands and what each card says.",
  ],
};

export function SetupView({ ai }: { ai: AiAvailability }) {
  const { active, sessions, status, load, open, change } = useProvingGroundSessionStore();
  const { stepper, jump, enterPlay, openConfirm, reset } = useProvingGroundSetupStore();
  const [isJoining, setJoining] = useState(false);
  const [isUnreadable, setUnreadable] = useState(false);
  // The stage "play" has no place among the steps, so it falls back to the table; with -1 as the
  // place, Back and Next would be worked out wrongly.
  const step = stepper.stage === "play" ? "table" : stepper.stage;
  const place = placeOfStep(step);
  // Indexing past either end gives undefined: there is no previous at place 0 and no next at place
  // 4. The buttons and goOn use this to tell the first and last step.
  const [previous, next] = [SETUP_STEPS[place - 1], SETUP_STEPS[place + 1]];
  const unfinished = unfinishedStep(active);
  // A problem further on does not block this step. If the seats (1) are unfinished, the table step
  // (0) can still be left, but the seats step and those after it cannot.
  const isBlocked = unfinished !== null && unfinished.place <= place;
  // False while a new table is not yet in the list of saved ones, and also when there is no active
  // table.
  const isKept = sessions.some(({ id }) => id === active?.metadata.id);
  // Either sign is enough, so a table with a transcript counts as begun even when its turn number
  // is 0.
  const hasBegun = active !== null && (active.durableState.turnNumber > 0 || active.transcript.length > 0);

  function goOn() {
    // Nothing is edited here. The unchanged session goes through change so that a table not yet
    // listed gets saved as the step is left.
    if (!isKept) change((session) => session);
    // After the last step, a table that has been played goes straight back to play; a new one has
    // to be confirmed first.
    if (next) jump(next.id);
    else if (hasBegun) enterPlay();
    else openConfirm();
  }

  async function returnTo(id: string) {
    await leaveTable();
    // The active value from the render is stale after the await, so the store is asked again. If a
    // table is still active, it was not left, and opening another would replace it.
    if (useProvingGroundSessionStore.getState().active) return;
    const session = await open(id);
    // Set on success too, which clears the notice left by an earlier failure.
    setUnreadable(session === null);
    if (!session) return;
    // The same test as hasBegun, but on the session just opened, since hasBegun still describes
    // the table from before. Without any play the stepper starts over at the first step.
    if (session.durableState.turnNumber > 0 || session.transcript.length > 0) enterPlay();
    else reset();
  }

  // With nothing unfinished, blockedAt is Infinity, so just the furthest step shown limits the
  // stepper. The steps after the first need a session and are drawn only with one. The extra way
  // back to play asks for the whole table to be finished, whereas Next asks for the steps up to
  // this one.
  return (
    <>
      <RouteHero
        title="Proving Ground"
        subtitle="Play-test your world’s rules, with the Warden as referee."
        actions={
          isKept ? (
            <Button icon="log-out" onClick={() => void leaveTable()}>
              Leave table
            </Button>
          ) : (
            <Button icon="log-in" onClick={() => setJoining(true)}>
              Join a table…
            </Button>
          )
        }
      />
      <div className="proving-column">
        <AiStatusNotice ai={ai} stillWorks="You can still set up tables and read them back." />
        <SaveProblem />
        <SetupStepper stepper={stepper} blockedAt={unfinished?.place ?? Infinity} onJump={jump} />
        <section
          className="proving-stack"
          onKeyDown={(event) => {
            // Enter in the name field acts as Next and obeys the same block. While text is being
            // composed, Enter belongs to the input method. The check for an input element leaves
            // Enter on a button to the button; otherwise one press could both click it and go on.
            if (
              step === "table" &&
              event.key === "Enter" &&
              !event.nativeEvent.isComposing &&
              event.target instanceof HTMLInputElement &&
              !isBlocked
            )
              goOn();
          }}
        >
          <div>
            <h2 className="hvk-heading">{QUESTIONS[step][0]}</h2>
            <p className="hvk-note">{QUESTIONS[step][1]}</p>
          </div>
          {step === "table" && <TableStep session={active} />}
          {active && step === "seats" && <SeatsStep {...active.durableState} />}
          {active && step === "rules" && <RulesStep {...active.durableState} />}
          {active && step === "notes" && <NotesStep {...active.durableState} />}
          {active && step === "board" && <BoardEditor session={active} />}
          <div className="proving-foot">
            <span className="hvk-note" role="status">
              {active && isBlocked && unfinished.why}
            </span>
            {previous && (
              <Button look="quiet" onClick={() => jump(previous.id)}>
                Back
              </Button>
            )}
            {hasBegun && next && (
              <Button disabled={unfinished !== null} onClick={enterPlay}>
                Back to play
              </Button>
            )}
            <Button look="primary" disabled={isBlocked} onClick={goOn}>
              {next ? "Next" : hasBegun ? "Back to play" : "Begin play…"}
            </Button>
          </div>
        </section>
        {status === "error" && (
          <SeverityNotice
            severity="danger"
            actions={
              <Button size="small" onClick={() => void load()}>
                Try again
              </Button>
            }
          >
            Your tables could not be listed.
          </SeverityNotice>
        )}
        {isUnreadable && (
          <SeverityNotice severity="danger" live>
            That table was not opened. Its file is gone or cannot be read.
          </SeverityNotice>
        )}
        <SavedTables onReturn={(id) => void returnTo(id)} />
      </div>
      {isJoining && <JoinDialog onDismiss={() => setJoining(false)} />}
    </>
  );
}

export function ConfirmPlay({ session }: { session: ProvingGroundSession }) {
  // enterPlay also clears confirming, so beginning play needs no separate call to close the
  // dialog.
  const { closeConfirm, enterPlay } = useProvingGroundSetupStore();
  const { seats, activeRuleIds } = session.durableState;
  // The dialog counts the rules this hook returns, not the picked ids, so the two numbers may
  // differ.
  const rules = useRulesInForce(activeRuleIds);
  return (
    <AppDialog
      title={`Begin “${session.metadata.title.trim()}”?`}
      onClose={closeConfirm}
      actions={
        <>
          <Button look="quiet" onClick={closeConfirm}>
            Not yet
          </Button>
          <Button look="primary" onClick={enterPlay}>
            Begin play
          </Button>
        </>
      }
    >
      <DialogText>
        At the table: {inWords(seats.map(({ name }) => name))}, with {counted(rules.length, "rule")} in force.
        Each turn sends the rules, your notes and the play so far to Tavro AI.
      </DialogText>
    </AppDialog>
  );
}
