/*
 * Lists the captured transcripts of one product and context, and opens one at a time beneath its
 * row. The panel holds a counter of changes that it passes to both reading hooks: after a dialog
 * finishes, the open transcript raises it, and the list and the transcript are read again. The
 * open transcript offers a menu for each speaker, shows the lines, and adds the analysis once
 * recording is over. While a capture runs, the lines scroll along with the talk unless the person
 * has scrolled away from the end.
 */
import { type ComponentType, memo, useLayoutEffect, useRef, useState } from "react";

import type { CaptureProduct } from "../../../common/capture/capture-wire.ts";
import type {
  SessionTranscript,
  TranscriptSpeaker,
  TranscriptSummary,
} from "../../../common/capture/transcript.ts";
import { counted } from "../../../common/display-words.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TranscriptAnalysis } from "../analysis/analysis-panel.tsx";
import { wordingOf } from "../capture-wording.ts";
import { RemoveLinesDialog, RenameSpeakerDialog, type SpeakerDialogProps } from "./speaker-dialogs.tsx";
import { transcriptRows } from "./transcript-rows.ts";
import { useTranscript, useTranscriptList } from "./use-transcripts.ts";

/**
 * A complete transcript is the ordinary case and gets no chip.
 */
const STATUS_CHIPS = {
  recording: <Chip tone="ok">Recording</Chip>,
  interrupted: <Chip tone="warn">Interrupted</Chip>,
  failed: <Chip tone="danger">Stopped with a problem</Chip>,
  complete: null,
};

/**
 * The format is fixed to British English, but the time is shown in the computer's own time zone.
 */
const whenText = (time: string) =>
  new Date(time).toLocaleString("en-GB", { dateStyle: "full", timeStyle: "short" });

/**
 * While recording there are no facts to show, since the counts still grow and there is no end yet.
 */
function factsOf({ status, startedAt, endedAt, segmentCount, gapCount }: TranscriptSummary): string {
  if (status === "recording") return "";
  // A capture of 20 seconds rounds to 0 and is raised to 1 minute. Without an end, Date.parse
  // gives NaN, which passes through round and max and is then dropped by the filter, so the
  // minutes are simply left out.
  const minutes = Math.max(1, Math.round((Date.parse(endedAt ?? "") - Date.parse(startedAt)) / 60_000));
  return [
    minutes && counted(minutes, "minute"),
    counted(segmentCount, "line"),
    gapCount && counted(gapCount, "gap"),
  ]
    .filter(Boolean)
    .join(" · ");
}

/**
 * The hooks stand above the early returns, because React needs them to run in the same order at
 * each render.
 */
export function TranscriptsPanel({ product, contextId }: { product: CaptureProduct; contextId: string }) {
  const [changes, setChanges] = useState(0);
  const list = useTranscriptList(product, contextId, changes);
  // A single id, so opening one transcript closes the other.
  const [openId, setOpenId] = useState<string | null>(null);
  if (list.kind === "loading") return <Spinner>Looking for transcripts…</Spinner>;
  if (list.kind === "failed") return <SeverityNotice severity="warn">{list.message}</SeverityNotice>;
  if (list.value.length === 0)
    return (
      <p className="hvk-note">
        None yet. Each {wordingOf(product).noun} that is captured on this computer is kept here.
      </p>
    );

  // The question comes before the state changes; when the person says no, the open transcript
  // stays as it is. A click on the open row closes it.
  async function toggle(captureId: string): Promise<void> {
    // An analysis whose suggestions are not saved yet goes with its transcript.
    if (await confirmLeave()) setOpenId(captureId === openId ? null : captureId);
  }
  return (
    <ul className="capture-list">
      {list.value.map((row) => (
        <li key={row.captureId}>
          <button
            type="button"
            className="capture-list__row"
            aria-expanded={row.captureId === openId}
            onClick={() => void toggle(row.captureId)}
            data-testid="transcript-row"
          >
            <Icon name="chevron-right" className="hvk-chevron" />
            <b>{whenText(row.startedAt)}</b>
            {STATUS_CHIPS[row.status]}
            <span className="hvk-note">{factsOf(row)}</span>
          </button>
          {row.captureId === openId && (
            <OpenTranscript captureId={openId} changes={changes} onChanged={() => setChanges(changes + 1)} />
          )}
        </li>
      ))}
    </ul>
  );
}

/**
 * It sits inside a list item keyed by capture, so another transcript gets a new instance, with no
 * dialog or notice carried over.
 */
function OpenTranscript({
  captureId,
  changes,
  onChanged,
}: {
  captureId: string;
  changes: number;
  onChanged: () => void;
}) {
  const reading = useTranscript(captureId, changes);
  // The component is kept inside an object. Given bare to the setter, a function would be called
  // by React as an updater.
  const [asked, setAsked] = useState<{
    Dialog: ComponentType<SpeakerDialogProps>;
    speaker: TranscriptSpeaker;
  } | null>(null);
  // The outcome of the last finished dialog. It outlives the dialog, which is closed by then.
  const [said, setSaid] = useState<{ ok: boolean; text: string } | null>(null);
  if (reading.kind === "loading") return <Spinner>Opening…</Spinner>;
  if (reading.kind === "failed") return <SeverityNotice severity="warn">{reading.message}</SeverityNotice>;

  const transcript = reading.value;
  const { segments, gaps, removedSpeakerKeys, hostConfirmedConsentAt } = transcript;
  // Speakers with neither lines nor gaps get no menu. Those whose lines were removed are added by
  // key, or they could vanish from the row along with their last line. A gap for everyone adds
  // null, which matches no speaker.
  const heard = new Set([
    ...[...segments, ...gaps].map(({ speakerKey }) => speakerKey),
    ...removedSpeakerKeys,
  ]);
  return (
    <div className="capture-transcript">
      <div className="hvk-actions" role="group" aria-label="Speakers">
        {transcript.speakers
          .filter(({ speakerKey }) => heard.has(speakerKey))
          .map((speaker) => (
            <Menu
              key={speaker.speakerKey}
              trigger={
                <Button size="small" icon="user-round">
                  {speaker.displayName}
                  {removedSpeakerKeys.includes(speaker.speakerKey) && " (lines removed)"}
                  <Icon name="chevron-down" />
                </Button>
              }
              lines={[
                {
                  label: "Rename…",
                  icon: "pencil",
                  // A rename leaves the number of segments alone, so the analysis below stays
                  // mounted and there is no need to ask about unsaved suggestions.
                  onSelect: () => setAsked({ Dialog: RenameSpeakerDialog, speaker }),
                },
                { kind: "rule" },
                {
                  label: "Remove their lines…",
                  icon: "eraser",
                  danger: true,
                  // The analysis is keyed by the number of segments. Going from 12 lines to 9
                  // mounts a new one and drops what the old one held, so the person is asked
                  // before the dialog opens.
                  onSelect: () =>
                    void confirmLeave().then(
                      (goesOn) => goesOn && setAsked({ Dialog: RemoveLinesDialog, speaker }),
                    ),
                },
              ]}
            />
          ))}
        {hostConfirmedConsentAt && (
          <span className="hvk-note hvk-end">The host confirmed that everyone had agreed.</span>
        )}
      </div>
      {said && (
        <SeverityNotice severity={said.ok ? "ok" : "danger"} live>
          {said.text}
        </SeverityNotice>
      )}
      <TranscriptLines transcript={transcript} />
      {/* What was found in lines that are now removed goes with them. */}
      {transcript.status !== "recording" && segments.length > 0 && (
        <TranscriptAnalysis key={segments.length} transcript={transcript} />
      )}
      {asked && (
        <asked.Dialog
          transcript={transcript}
          speaker={asked.speaker}
          onDismiss={() => setAsked(null)}
          onDone={(result) => {
            setAsked(null);
            // A rename passes null, which also clears the notice of an earlier removal.
            setSaid(result);
            // This runs after a failed removal too, so the screen shows what the core has now.
            onChanged();
          }}
        />
      )}
    </div>
  );
}

/**
 * How far from the bottom, in pixels, still counts as being at the end.
 */
const NEAR_THE_END_PX = 100;

/**
 * Opening a dialog or showing a notice renders the parent again with the same transcript object,
 * and memo then spares the rebuilding of the rows.
 */
const TranscriptLines = memo(function TranscriptLines({ transcript }: { transcript: SessionTranscript }) {
  const rows = transcriptRows(transcript);
  const list = useRef<HTMLOListElement>(null);
  // Until the person scrolls back to read something.
  const followsTalk = useRef(true);
  // A layout effect runs when the new rows are in place but before they are painted, so the list
  // does not visibly jump. Each reading brings a new transcript object, which sets it off. With no
  // rows there is no list element, hence the check.
  useLayoutEffect(() => {
    if (list.current && followsTalk.current && transcript.status === "recording")
      list.current.scrollTop = list.current.scrollHeight;
  }, [transcript]);
  if (rows.length === 0)
    return (
      <p className="hvk-note">
        {transcript.status === "recording"
          ? "Nothing yet. What is said appears here."
          : "Nothing was transcribed in this capture."}
      </p>
    );
  return (
    <ol
      ref={list}
      className="capture-lines"
      aria-label="Transcript"
      tabIndex={0}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a scroll height of 2000 and a visible height of 400, a scroll position of 1550
        // leaves 50 px and following goes on; at 1400, 200 px are left and it stops. Scrolling
        // back down turns it on again. A ref is enough, since nothing on the screen depends on it.
        followsTalk.current = scrollHeight - scrollTop - clientHeight < NEAR_THE_END_PX;
      }}
    >
      {rows.map((row) =>
        row.kind === "gap" ? (
          <li key={row.key} className="capture-lines__gap">
            ⚠ {row.text}
          </li>
        ) : (
          <li key={row.key}>
            <time>{row.time}</time>
            <span>
              <b>{row.speaker}</b>{" "}
              {row.isOwnMicrophone && <span className="hvk-note">this computer’s microphone</span>}
            </span>
            <p>{row.text}</p>
          </li>
        ),
      )}
    </ol>
  );
});
