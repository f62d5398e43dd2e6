/*
 * Draws the Co-DM's stage, scenes, board and fight pages. Each asks control-views for a view of
 * the control board, or of the token controls, and draws its rows or the sentence that says why
 * there are none. Presses and token moves go out through the runner the page is given, so one that
 * is under way holds back the other buttons too. Two things come before a press is sent: showing a
 * hidden piece asks for confirmation, and a condition is typed into a form first.
 */
import { type FormEvent, useState } from "react";
import { useStore } from "zustand";

import type { ControlBoardDto } from "../../../../common/campaign/hosted/wire-types.ts";
import { Button } from "../../../widgets/button.tsx";
import { Chip } from "../../../widgets/chip.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { PageSection, TypedLine } from "../frame-parts.tsx";
import { FightRow } from "../pages/fight-page.tsx";
import { useCompanionView, useTable } from "../table/table-context.ts";
import {
  boardControlsView,
  conditionFromInput,
  fightControlsView,
  type OfferedPress,
  sceneControlsView,
  stageControlsView,
} from "./control-views.ts";
import { PressButton, type PressRunner } from "./press-runner.tsx";

export interface CoDmPageProps {
  board: ControlBoardDto;
  runner: PressRunner;
}

/**
 * Empty, null or undefined text draws no paragraph, so callers hand over an absence or a note
 * without testing it.
 */
function Note({ text, testId }: { text: string | null | undefined; testId?: string }) {
  return (
    text && (
      <p className="hvk-note" data-testid={testId}>
        {text}
      </p>
    )
  );
}

/**
 * Putting a piece on the frame takes two steps when the view gives a revealConfirm: the first
 * button opens the question, with the focus on “Not now”, and “Show it” sends the press. Taking a
 * piece off has no such text and goes out at once. The question closes itself when the press is
 * answered with ok; after another outcome it stays open for a second try.
 */
export function CoDmStagePage({ board, runner }: CoDmPageProps) {
  const view = stageControlsView(board, useCompanionView().scene);
  // Holds one itemUid, so asking about a second piece drops the first question. The question also
  // needs the piece to be off the frame and its press to be on offer, so it gives way to the plain
  // buttons when a newer board says otherwise.
  const [confirming, setConfirming] = useState<string | null>(null);
  // The hooks stand above this return because React needs the same ones called at every drawing,
  // with rows or without. The scenes are left out here too, as they would be absent for the same
  // reason.
  if (!view.rows) return <Note text={view.absence} testId="codm-stage-absence" />;
  return (
    <>
      <PageSection title={`Stage · ${view.onAir}`} testId="codm-stage">
        {view.darkNote && <SeverityNotice severity="warn">{view.darkNote}</SeverityNotice>}
        <PressButton offer={view.blackoutPress} runner={runner} testId="codm-blackout" />
        {view.rows.map(
          ({ itemUid, title, onFrame, spotlit, show, spotlight, movesWithNote, revealConfirm }) => (
            <div
              key={itemUid}
              className="companion-card"
              role="group"
              aria-label={title}
              data-testid="codm-piece"
              data-onframe={onFrame}
            >
              <div className="companion-row">
                <b>{title}</b>
                {onFrame && <Chip tone="ok">{spotlit ? "Fills the frame" : "On the frame"}</Chip>}
                <Note text={movesWithNote} />
              </div>
              {confirming === itemUid && revealConfirm && "verb" in show ? (
                <>
                  <p role="alert">{revealConfirm}</p>
                  <div className="companion-row companion-row--even">
                    <Button autoFocus onClick={() => setConfirming(null)}>
                      Not now
                    </Button>
                    <Button
                      look="primary"
                      busy={runner.busy}
                      onClick={() => runner.press(show, undefined, () => setConfirming(null))}
                    >
                      Show it
                    </Button>
                  </div>
                </>
              ) : (
                <div className="companion-row companion-row--even">
                  <PressButton
                    offer={show}
                    runner={runner}
                    testId="codm-piece-show"
                    onPress={revealConfirm ? () => setConfirming(itemUid) : undefined}
                  />
                  <PressButton offer={spotlight} runner={runner} testId="codm-piece-spotlight" />
                </div>
              )}
            </div>
          ),
        )}
        <Note text={view.numberingNote} />
      </PageSection>
      <CoDmScenesPage board={board} runner={runner} />
    </>
  );
}

/**
 * Stands alone at its own address and is also the lower part of the stage page.
 */
export function CoDmScenesPage({ board, runner }: CoDmPageProps) {
  // An absent view has no rows, and the empty default lets the heading and the reason be drawn
  // without a separate branch.
  const { rows = [], absence, numberingNote } = sceneControlsView(board);
  return (
    <PageSection title="Scenes" testId="codm-scenes">
      <p>The running order. The GM moves the table on.</p>
      <Note text={absence} testId="codm-scenes-absence" />
      <Note text={numberingNote} testId="codm-scenes-numbering" />
      {rows.map(({ sceneUid, title, onTheTable, press }) => (
        <div
          key={sceneUid}
          className="companion-card"
          role="group"
          aria-label={title}
          data-testid="codm-scene"
          data-onthetable={onTheTable}
        >
          <div className="companion-row">
            <b data-testid="codm-scene-title">{title}</b>
            {onTheTable && <Chip tone="ok">Live</Chip>}
            <Note text={onTheTable ? "On the table now" : null} testId="codm-scene-status-note" />
          </div>
          <PressButton offer={press} runner={runner} testId="codm-scene-switch" />
        </div>
      ))}
    </PageSection>
  );
}

/**
 * Each nudge button carries the finished target cell from the view, already kept within the board.
 * The whole token goes along with it, because the move states the cell it starts from as well as
 * the one it ends on.
 */
export function CoDmBoardPage({ board, runner }: CoDmPageProps) {
  const { client, model } = useTable();
  // The token controls come from the table's model and not from the control board, which adds just
  // the capabilities. A client without a tokenControls operation gets the sentence about the
  // browser in place of the view's own absence.
  const { rows = [], absence } = boardControlsView(useStore(model).tokenControls, board.capabilities);
  return (
    <PageSection title="Board" testId="codm-board">
      <Note
        text={client.tokenControls ? absence : "To move the GM’s pieces, open your Co-DM link in a browser."}
        testId="codm-board-absence"
      />
      {rows.map(({ token, title, cellNote, nudges, absence: whyNot }) => (
        <div
          key={token.handle}
          className="companion-card"
          role="group"
          aria-label={title}
          data-testid="codm-token"
          data-named={false}
        >
          <div className="companion-row">
            <b data-testid="codm-token-title">{title}</b>
            <Note text="One of the GM’s" testId="codm-token-side" />
          </div>
          <p data-testid="codm-token-cell">{cellNote}</p>
          <div className="companion-row companion-row--even">
            {nudges.map(({ direction, label, col, row }) => (
              <Button
                key={direction}
                disabled={runner.busy}
                onClick={() => runner.moveToken(token, { col, row })}
                data-testid="codm-token-nudge"
                data-direction={direction}
                data-col={col}
                data-row={row}
              >
                {runner.busy ? "Working…" : label}
              </Button>
            ))}
          </div>
          <Note text={whyNot} testId="codm-token-absence" />
        </div>
      ))}
    </PageSection>
  );
}

/**
 * “Previous” is drawn only when it can be pressed, while “Next turn” is drawn either way. A seat
 * that may use neither thus reads the reason once, not twice side by side.
 */
export function CoDmFightPage({ board, runner }: CoDmPageProps) {
  const view = fightControlsView(board, useCompanionView().encounter);
  // Holds a row's key, which is the combatant's handle and not its position, so the open form
  // stays with its combatant when the order of turns changes. If the condition press is no longer
  // offered, the form gives way to the sentence that says so.
  const [adding, setAdding] = useState<string | null>(null);
  if (!view.rows) return <Note text={view.absence} testId="codm-fight-absence" />;
  // These may be null while a fight is running, when the received encounter does not fit the
  // board. The heading then falls back to “Fight” and the sentence about who is acting is left
  // out.
  const { round, acting, upNext } = view;
  return (
    <PageSection title={round ?? "Fight"} testId="codm-fight">
      {acting && <p role="status">{`${acting} is acting.${upNext ? ` Up next: ${upNext}.` : ""}`}</p>}
      <div className="companion-row companion-row--even">
        {"verb" in view.previous && (
          <PressButton offer={view.previous} runner={runner} testId="codm-previous-turn" />
        )}
        <PressButton offer={view.next} runner={runner} testId="codm-next-turn" look="primary" />
      </div>
      <ol className="hvk-stack hvk-stack--tight">
        {view.rows.map(({ row, addCondition }) => (
          <FightRow key={row.key} row={row}>
            {adding === row.key && "verb" in addCondition ? (
              <ConditionForm press={addCondition} runner={runner} close={() => setAdding(null)} />
            ) : (
              <PressButton
                offer={addCondition}
                runner={runner}
                testId="codm-add-condition"
                look="quiet"
                onPress={() => setAdding(row.key)}
              />
            )}
          </FightRow>
        ))}
      </ol>
      <Note text={view.numberingNote} />
      <Note text="Hit points stay with the GM. What you press shows at the table once their Tavro has applied it." />
    </PageSection>
  );
}

/**
 * The typed text lives in this form, so cancelling throws it away and the next opening starts
 * empty.
 */
function ConditionForm({
  press,
  runner,
  close,
}: {
  press: OfferedPress;
  runner: PressRunner;
  close: () => void;
}) {
  const [name, setName] = useState("");
  const [value, setValue] = useState("");
  const [problem, setProblem] = useState<string | null>(null);

  function add(event: FormEvent): void {
    // Without this the browser would submit the form itself and load the page again.
    event.preventDefault();
    const typed = conditionFromInput(name, value);
    // A good entry also clears the complaint left by an earlier bad one.
    setProblem(typed.ok ? null : typed.reason);
    // close is handed over as the callback for a press that was taken. A press that fails leaves
    // the form open with its text, ready to be sent again.
    if (typed.ok) runner.press(press, typed.condition, close);
  }

  return (
    <form className="hvk-fighter__edit" onSubmit={add}>
      <TypedLine label="Condition" value={name} onChange={setName} autoComplete="off" autoFocus />
      <TypedLine label="Its value, if it has one" value={value} onChange={setValue} inputMode="numeric" />
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      <div className="companion-row companion-row--even">
        <Button onClick={close}>Cancel</Button>
        <Button type="submit" busy={runner.busy} busyLabel="Working…">
          Add
        </Button>
      </div>
    </form>
  );
}
