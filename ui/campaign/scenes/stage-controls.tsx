/** The left pane of Run: what is on the stage, and the presses that change it. */
import { useEffect, useState } from "react";

import { ITEM_KIND_LABELS } from "../../../common/campaign/scenes/projected-scene.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { Button, type ButtonProps } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { firstPress } from "../first-press.ts";
import { useCampaign } from "../held-campaign.ts";
import { isTableAway, useTableChairs } from "../hosted/chairs/table-chairs.ts";
import { LocalSessionStrip } from "../hosted/local-session-strip.tsx";
import { TonightSoFar } from "../journal/tonight-so-far.tsx";
import { Seen } from "../section-card.tsx";
import type { CampaignScene } from "../store/scene-deck.ts";
import { itemName, restrictionSentence, sceneTitle, stageRows, undoneDisguise } from "./deck-view.ts";
import {
  advancePresentationRung,
  applyStageSnapshot,
  blackoutStage,
  revealOnStage,
  spotlightOnStage,
  type LiveStage,
  type StageChange,
} from "./live-stage.ts";
import { KnowLabel } from "./piece-editors.tsx";
import { usePlayedStage, useUnansweredStage } from "./played-stage.ts";
import { SoundPanel } from "./sound-panel.tsx";
import { sceneOf, usePieceNames } from "./use-scene.ts";

/**
 * The page hangs on `scene`, found from the uid that the live stage names. While there is none,
 * only the chooser, the stage's notice, the session strip and `TonightSoFar` are drawn.
 */
export function StageControls() {
  const campaign = useCampaign();
  const stage = usePlayedStage();
  const isUnanswered = useUnansweredStage();
  // Either sign of silence changes the wording of the status line, which is drawn only while the
  // stage is busy. `isUnanswered` alone also takes the chooser away.
  const isAway = useTableChairs(isTableAway) || isUnanswered;
  const scene = sceneOf(campaign, stage.live.liveSceneUid);
  // A change is handed on as a function of a live stage, so it can be worked out from the state it
  // is given instead of the one this render closed over. Without a Scene the press does nothing.
  const change = (make: (live: LiveStage) => StageChange) => scene && stage.change(scene, make);
  // Read once for each render. The button asks for the fixed value `!blackout`, so two presses
  // from the same render ask for the same thing and do not toggle back. It is also that button's
  // `shows`: while the stage is dark, pressing is what would bring pieces into sight.
  const { blackout } = stage.live;
  // Every Scene keeps its line: a list that grew shorter under the pointer would put the wrong one on the table.
  const lines = campaign.sceneDeck.scenes.map((one) => {
    // Being on the table is tested first, so a draft that is there reads "on the table". Another
    // draft cannot be chosen, and any other Scene gets false, which leaves its title bare and its
    // line enabled.
    const state = one === scene ? "on the table" : one.status === "draft" && "draft";
    return {
      label: state ? `${sceneTitle(one)} (${state})` : sceneTitle(one),
      // While another one is on its way, this is how to keep it.
      disabled: one === scene ? !stage.busy : state !== false,
      onSelect: () => stage.putLive(one.scene_uid),
    };
  });
  // The menu needs something to choose. With a Scene on the table and one line in the list, 1 > 1
  // fails and the menu is left out; with an empty table one line is enough, as 1 > 0.
  return (
    <>
      <section className="hvk-stack" aria-busy={stage.busy}>
        <div>
          <div className="hvk-pane__head scene-chooser">
            {stage.busy ? (
              <span className="hvk-note" role="status">
                {isAway ? "Your table does not answer. Still trying…" : "Telling the table…"}
              </span>
            ) : scene && stage.isHosted ? (
              <Seen by="players">On the table now</Seen>
            ) : (
              <span className="hvk-note">
                {scene ? "Running on this machine" : "Nothing is on the table"}
              </span>
            )}
            {lines.length > (scene ? 1 : 0) && !isUnanswered && (
              <Menu
                lines={lines}
                trigger={
                  <Button look="quiet" size="small">
                    {scene ? "Change Scene…" : "Choose a Scene…"}
                  </Button>
                }
              />
            )}
          </div>
          {scene && <h2 className="hvk-heading">{sceneTitle(scene)}</h2>}
        </div>
        {scene && (
          <>
            <StageRows scene={scene} live={stage.live} change={change} />
            {scene.snapshots.length > 0 && (
              <div className="hvk-actions scene-snapshots" role="group" aria-label="Snapshots">
                {scene.snapshots.map(({ uid, label }) => (
                  <Button
                    key={uid}
                    size="small"
                    icon="layers"
                    onClick={() => change((live) => applyStageSnapshot(live, scene, uid))}
                  >
                    {label.trim() || "Untitled snapshot"}
                  </Button>
                ))}
              </div>
            )}
            <StageButton
              shows={blackout}
              icon={blackout ? "sun" : "moon"}
              onClick={firstPress(() => change((live) => blackoutStage(live, !blackout)))}
            >
              {blackout ? "Bring the stage back" : "Take the stage dark"}
            </StageButton>
          </>
        )}
        {stage.notice}
      </section>
      {scene && <SoundPanel prepared={scene.audio} />}
      {scene && hasText(scene.dmNotes) && (
        <div className="hvk-secret">
          <Seen by="gm">Your notes</Seen>
          <p className="scene-notes">{scene.dmNotes}</p>
        </div>
      )}
      <LocalSessionStrip />
      <TonightSoFar />
      {scene && (
        <Button look="quiet" className="hvk-button--flush hvk-pane__last" onClick={stage.clear}>
          Clear the table
        </Button>
      )}
    </>
  );
}

interface StageRowsProps {
  scene: CampaignScene;
  /**
   * The stage as this render shows it. The functions given to `change` receive their own `now`,
   * which may already be a step further.
   */
  live: LiveStage;
  change: (make: (live: LiveStage) => StageChange) => void;
}

/**
 * Each row is worked out from `scene` and `live` by `stageRows`, and a press goes back up through
 * `change`. If a piece showed rung 1 when the button was drawn and `now` has it at 2, `stepOn`
 * returns `now` as it came, with an empty line, so the piece does not go on to 3.
 */
function StageRows({ scene, live, change }: StageRowsProps) {
  const names = usePieceNames();
  const campaign = useCampaign();
  /** What was told cannot be taken back: a press made before the last step showed here does not tell the next one. */
  const stepOn = (uid: string) =>
    change((now) =>
      now.rungs[uid] === live.rungs[uid]
        ? advancePresentationRung(now, scene, uid)
        : { state: now, kind: "presentation-advance", line: "" },
    );
  // Enter and leave fire for the list as a whole, so going from one row to the next does not let
  // the heights go. React sets no style on the rows, and a new render therefore leaves the held
  // heights in place.
  return (
    <ul
      className="hvk-stack hvk-stack--tight"
      onPointerEnter={({ currentTarget }) => holdHeights(currentTarget)}
      onPointerLeave={({ currentTarget }) => letHeightsGo(currentTarget)}
    >
      {stageRows(scene, live).map(
        ({ item, shown, spotlit, showLabel, movesWith, step, spotlightLabel, spotlightAbsence }) => {
          const { uid } = item;
          // Every piece has the same buttons, and players see what a wrong press shows.
          const ofPiece = { "aria-describedby": `stage-piece-${uid}` };
          // Under a blackout a piece can be on the stage and still unseen: it gets the crossed-out
          // eye and "gm". Its button goes by `shown` alone, so what will be there when the light
          // returns can be changed in the dark.
          const isSeen = shown && !live.blackout;
          const restriction = restrictionSentence(item, campaign);
          // Asked only of a piece that is off the stage and has `andKnow` set, so that the warning
          // stands beside the button before it is pressed. For others this is falsy and nothing is
          // drawn.
          const disguise = !shown && item.andKnow && undoneDisguise(item, names, campaign, live.rungs);
          // A piece at step 2 of 3 gets "Step on" with `shows` at 3; once it is at 3 of 3 the
          // words "Last step" take the button's place. A piece with a single step, or with none,
          // names its kind there instead. Reveal and spotlight ask for the opposite of what this
          // row showed, whatever `now` has become.
          return (
            <li
              key={uid}
              className="hvk-cue hvk-cue--live"
              data-seen={isSeen ? "players" : "gm"}
              title={spotlightAbsence || undefined}
            >
              <Icon name={isSeen ? "eye" : "eye-off"} />
              <b className="hvk-clip" id={ofPiece["aria-describedby"]}>
                {itemName(item, names)}{" "}
                {step && step.of > 1 && (
                  <span className="hvk-count">
                    {step.at} of {step.of}
                  </span>
                )}
              </b>
              {step && step.at < step.of ? (
                <StageButton
                  {...ofPiece}
                  shows={step.at + 1}
                  look="quiet"
                  size="small"
                  aria-label={`Step on to step ${step.at + 1} of ${step.of}`}
                  onClick={firstPress(() => stepOn(uid))}
                >
                  Step on
                </StageButton>
              ) : (
                <span className="hvk-note">
                  {step && step.of > 1 ? "Last step" : ITEM_KIND_LABELS[item.kind]}
                </span>
              )}
              <div className="hvk-actions">
                <StageButton
                  {...ofPiece}
                  shows={!shown}
                  look={shown ? "quiet" : "plain"}
                  size="small"
                  onClick={firstPress(() => change((now) => revealOnStage(now, scene, uid, !shown)))}
                >
                  {showLabel}
                </StageButton>
                {spotlightLabel && (
                  <Button
                    {...ofPiece}
                    look="quiet"
                    size="small"
                    onClick={() => change((now) => spotlightOnStage(now, scene, spotlit ? null : uid))}
                  >
                    {spotlightLabel}
                  </Button>
                )}
                {movesWith > 1 && <p className="hvk-note">Its members move with it.</p>}
                {restriction.restricted && <p className="hvk-note">{restriction.sentence}</p>}
                {!shown && item.kind === "entry" && (
                  <p className="hvk-note">
                    <KnowLabel item={item} />
                  </p>
                )}
                {disguise && (
                  <SeverityNotice severity="warn" variant="plain">
                    {disguise}
                  </SeverityNotice>
                )}
              </div>
            </li>
          );
        },
      )}
    </ul>
  );
}

/**
 * Changes in `shows` are found by comparing values, so a number lets a button that goes on from
 * step 2 to step 3 rest again. With plain true for both, nothing would seem to have changed.
 */
interface StageButtonProps extends ButtonProps {
  /** What players would come to see; false while it hides something. */
  shows: boolean | number;
}

/**
 * The table takes a while to confirm. Who presses again in that time must not put back what was just taken off, nor tell more:
 * a button that has come to show something rests for a second. Hiding never rests.
 */
function StageButton({ shows, ...button }: StageButtonProps) {
  // Keeps the last `shows` beside the rest, to notice when it changes. It begins without a rest,
  // so a button that has just been mounted can be pressed at once.
  const [now, setNow] = useState({ shows, rests: false });
  // Set while rendering, not in an effect: React renders again before it paints, so the button is
  // not drawn enabled with its new meaning. From false to true it rests, from 2 to 3 as well, from
  // true to false it does not. The stored value then equals `shows`, which ends the repetition.
  if (now.shows !== shows) setNow({ shows, rests: shows !== false });
  useEffect(() => {
    // The second counts from the latest change. The cleanup stops the earlier timer, which would
    // otherwise end a newer rest too soon or run on after the button is gone.
    const timer = setTimeout(() => setNow({ shows, rests: false }), 1000);
    return () => clearTimeout(timer);
  }, [shows]);
  // `disabled` stands after the spread, so the rest overrules a value that came in with the other
  // props.
  return <Button {...button} disabled={now.rests} />;
}

/**
 * Only the list's own rows: a list nested inside a row would not be touched.
 */
const rowsOf = (list: HTMLElement) => list.querySelectorAll<HTMLElement>(":scope > li");

/** A piece on the stage needs fewer words. If its row shrank at once, the next press could show players another piece. */
function holdHeights(list: HTMLElement): void {
  // A minimum and not a fixed height, so a row can still grow when a note or a warning joins it. A
  // row that arrives while the pointer is inside is not held until the pointer enters again.
  for (const row of rowsOf(list)) row.style.minHeight = `${row.getBoundingClientRect().height}px`;
}

function letHeightsGo(list: HTMLElement): void {
  // An empty value removes the inline style, and the stylesheet decides the height again. For a
  // row that was never held this changes nothing.
  for (const row of rowsOf(list)) row.style.minHeight = "";
}
