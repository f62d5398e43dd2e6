/*
 * Lists the table's timers and presets, and starts new ones from a typed name and length. Running
 * timers are stored with the moment at which they end, so the ticking here only redraws what is
 * left and changes nothing in the campaign. Starting, pausing, resetting and removing go through
 * changeTools, and the rows follow from the new props.
 */
import { useEffect, useState } from "react";

import { useTypedText } from "../../store/typed-text.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { CampaignSection } from "../section-card.tsx";
import {
  durationLabel,
  parseDuration,
  pauseTimer,
  resetTimer,
  startTimer,
  type TableTools,
  timeLeft,
  type Timer,
  TOOL_SENTENCES,
} from "../store/table-tools.ts";
import { mintUid } from "../store/uids.ts";
import { changeTools } from "./change-tools.ts";
import { playTableChime } from "./table-sound.ts";

type Timing = Pick<Timer, "label" | "durationMs">;

/**
 * Adds a timer that is already running, counted from the moment of the click. The uid is new each
 * time, so one preset can run several times side by side.
 */
const begin = ({ label, durationMs }: Timing) =>
  changeTools("timers", (timers) => [
    ...timers,
    startTimer({ timerUid: mintUid(), label, durationMs }, Date.now()),
  ]);

const keep = (timing: Timing) =>
  changeTools("timerPresets", (presets) => [...presets, { presetUid: mintUid(), ...timing }]);

export function Timers({ tools: { timers, timerPresets } }: { tools: TableTools }) {
  const [typedLabel, setLabel] = useTypedText("name of the timer");
  const [duration, setDuration] = useTypedText("length of the timer");
  const [problem, setProblem] = useState("");
  // Checks the typed name and length, then hands them to begin or keep. A missing name is reported
  // before a bad length. On a problem the typed text stays for correction; on success both fields
  // and the old problem are cleared.
  function withDraft(act: (timing: Timing) => void): void {
    const [label, durationMs] = [typedLabel.trim(), parseDuration(duration)];
    if (label === "" || durationMs === null)
      return setProblem(TOOL_SENTENCES[label === "" ? "no-label" : "no-duration"]);
    act({ label, durationMs });
    setLabel("");
    setDuration("");
    setProblem("");
  }
  return (
    <CampaignSection title="Timers">
      {timers.map((timer) => (
        <TimerRow key={timer.timerUid} timer={timer} />
      ))}
      {timerPresets.length > 0 && (
        <div className="campaign-row">
          {timerPresets.map((preset) => (
            <Tag
              key={preset.presetUid}
              removeLabel={`Forget ${preset.label}`}
              onRemove={() => changeTools("timerPresets", (all) => all.filter((one) => one !== preset))}
            >
              <Button
                look="link"
                title="Start this timer"
                onClick={() => begin({ ...preset, label: preset.label.trim() || "Timer" })}
              >
                {preset.label} {durationLabel(preset.durationMs)}
              </Button>
            </Tag>
          ))}
        </div>
      )}
      <form
        className="campaign-row"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          withDraft(begin);
        }}
      >
        <TextInput aria-label="Name of the timer" placeholder="Name" value={typedLabel} onChange={setLabel} />
        <TextInput
          className="campaign-short"
          aria-label="How long"
          placeholder="2:30"
          value={duration}
          onChange={setDuration}
        />
        <Button type="submit">Start</Button>
        <IconButton icon="save" label="Keep as a preset" onClick={() => withDraft(keep)} />
      </form>
      {problem && (
        <p className="campaign-problem" role="alert">
          {problem}
        </p>
      )}
    </CampaignSection>
  );
}

/** Ticks while the timer runs, and chimes at its end; not for one that ran out while nobody was here. */
function useTimeLeft(timer: Timer): [left: number, readClock: () => number] {
  // Date.now is passed, not called, so React reads the clock for the first value when the row
  // mounts.
  const [now, setNow] = useState(Date.now);
  const { endsAtIso } = timer;
  useEffect(() => {
    const end = Date.parse(endsAtIso ?? "");
    // With no end time the parse gives NaN, and the negated comparison catches that along with an
    // end already past. In both cases no interval is set, and so nothing chimes.
    if (!(end > Date.now())) return undefined;
    const ticking = setInterval(() => {
      // The clock is set before the end is tested, so the last tick also redraws the row at its
      // end. The interval is then cleared ahead of the chime, which therefore sounds once,
      // normally within a quarter of a second of the end.
      setNow(Date.now());
      if (Date.now() < end) return;
      clearInterval(ticking);
      playTableChime();
    }, 250);
    // Runs when the end time changes or the row goes, so a paused or removed timer does not chime.
    return () => clearInterval(ticking);
  }, [endsAtIso]);
  // While no interval runs, now stands still. Starting a timer after a long pause would first be
  // drawn against that old time, so the click sets the clock and uses the same reading for the
  // change.
  function readClock(): number {
    const time = Date.now();
    setNow(time);
    return time;
  }
  return [timeLeft(timer, now), readClock];
}

function TimerRow({ timer }: { timer: Timer }) {
  const { timerUid, label } = timer;
  const [left, readClock] = useTimeLeft(timer);
  // A timer that has run out may still carry its end time, so the time left must be above zero as
  // well.
  const isRunning = timer.endsAtIso !== undefined && left > 0;
  // Swaps this timer for the next one in its place, or takes it out on null: flatMap spreads the
  // empty array into nothing. It is matched by uid in the current list.
  const become = (next: Timer | null) =>
    changeTools("timers", (all) => all.flatMap((one) => (one.timerUid === timerUid ? (next ?? []) : one)));
  return (
    <div className="campaign-line">
      <span className="campaign-timer" role="timer" aria-label={label} data-over={left === 0}>
        {durationLabel(left)}
      </span>
      <span className="hvk-clip" style={{ flex: 1 }}>
        {label}
        {left === 0 && ": time is up"}
      </span>
      <IconButton
        small
        icon={isRunning ? "pause" : "play"}
        label={`${isRunning ? "Pause" : "Start"} ${label}`}
        onClick={() => become((isRunning ? pauseTimer : startTimer)(timer, readClock()))}
      />
      <IconButton
        small
        icon="rotate-ccw"
        label={`Reset ${label}`}
        onClick={() => become(resetTimer(timer))}
      />
      <IconButton small icon="x" label={`Remove ${label}`} onClick={() => become(null)} />
    </div>
  );
}
