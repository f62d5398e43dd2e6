/** Capture answers the main window alone, and takes text and audio only from the window that attached itself for that. */
import { captureCalls as calls } from "../../common/bridge/capture.ts";
import type { ComputerSoundSupport, RecorderCommand } from "../../common/capture/local-capture-wire.ts";
import { consentRefusal, MEETING_OFF_VIEW } from "../../common/capture/meeting-wire.ts";
import { anyText, flag, memberOf, record } from "../../common/readers.ts";
import type { AppWindow, Desktop, MessageSender } from "../../runtime/index.ts";
import type { SessionCaptureService } from "../capture/engine/capture-engine.ts";
import type { ContextTranscripts } from "../capture/engine/context-transcripts.ts";
import type { RemoteTranscriptionWorker } from "../capture/engine/remote-transcription-worker.ts";
import type { LocalCampaignCapture } from "../capture/local/local-campaign-capture.ts";
import { LocalCaptureSource } from "../capture/local/local-capture-source.ts";
import type { VodezizEvizCapture } from "../capture/meeting/meeting-capture.ts";
import { pushTo, pushToAll } from "../shell/push.ts";
import { isMainWindowSender, senderGuard } from "../shell/sender-guard.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * The windows tell which sender is the main one, and the messages carry what is pushed to all of
 * them.
 */
type Shell = Pick<Desktop, "windows" | "messages">;

const readConsent = record({ captureId: anyText, granted: flag });

/** The one page that does a job for the core, until it closes, crashes or loads anew. A change of screen is none of those. */
function hostingPage(onGone: () => void) {
  // At most one window holds the job. The removers belong to that window and go together with it.
  let held: { window: AppWindow; removers: (() => void)[] } | null = null;
  // Takes the old window's listeners away, so that its later closing or reloading cannot end the
  // job of the window that came after it. With nothing held it does nothing.
  function release(): void {
    for (const remove of held?.removers ?? []) remove();
    held = null;
  }
  // Releases first, so `window()` already gives null while `onGone` runs.
  function lose(): void {
    release();
    onGone();
  }
  return {
    // A new holder replaces the old one without `onGone`, so the same page may attach twice. The
    // closing handler looks at the holder again when it finally runs, since another window may
    // have taken over by then.
    take(window: AppWindow): void {
      release();
      // Closing the last window begins the quit, which ends a capture as interrupted. It goes first.
      const loseAfterQuit = () => void setImmediate(() => held?.window === window && lose());
      held = {
        window,
        removers: [
          window.on("closed", loseAfterQuit),
          window.on("page-gone", lose),
          window.on("load-begun", lose),
        ],
      };
    },
    lose,
    is: (sender: MessageSender) => held?.window === sender.window,
    // A closed window stays held until the postponed handler has run, so a destroyed one has to be
    // sorted out here.
    window: () => (held && !held.window.isDestroyed() ? held.window : null),
  };
}

/**
 * `trusted` wraps a handler that takes only the arguments after the sender. `trustedWindow` sends
 * a sender through the same guard and gives back its window, for the handlers that need to know
 * who called.
 */
function mainWindowOnly({ windows }: Shell, label: string) {
  const trusted = senderGuard((sender) => isMainWindowSender(windows.all(), sender), label);
  const trustedWindow = (sender: MessageSender) => trusted(() => sender.window)(sender);
  return { trusted, trustedWindow };
}

export interface SessionCaptureServices {
  engine: SessionCaptureService;
  transcripts: ContextTranscripts;
  worker: RemoteTranscriptionWorker;
  /** Null in a build without the consent service. */
  meeting: VodezizEvizCapture | null;
}

/**
 * Two checks are at work. Requests are answered for the main window, while results and the
 * detaching of the worker count only from the window that `host` holds. Statuses and meeting views
 * go out to all windows, sound chunks to the host alone.
 */
export function registerSessionCaptureIpc(
  registry: BridgeRegistry,
  shell: Shell,
  { engine, transcripts, worker, meeting }: SessionCaptureServices,
): void {
  const { trusted, trustedWindow } = mainWindowOnly(shell, "session capture");
  // Closing, crashing, reloading and a plain detach all end here, so the worker is not left
  // attached to a page that is gone.
  const host = hostingPage(() => worker.detach());

  registry.handleFrom(
    calls.sessionCaptureStatus,
    trusted(() => engine.status),
  );
  registry.handleFrom(
    calls.sessionCaptureStart,
    trusted(() => engine.start()),
  );
  registry.handleFrom(
    calls.sessionCaptureStop,
    trusted(async () => {
      // With nothing recording, a meeting may still be under way, and it is ended before the
      // engine is asked. The answer comes from `engine.stop()` in both cases.
      if (!engine.recording) await meeting?.endEarlier();
      return engine.stop();
    }),
  );
  registry.handleFrom(
    calls.sessionCaptureList,
    trusted(() => transcripts.listTranscripts()),
  );
  registry.handleFrom(
    calls.sessionCaptureOpen,
    trusted((captureId: unknown) => transcripts.openTranscript(captureId)),
  );
  // The members are picked from an unchecked payload and handed on as unknown values, so
  // `transcripts` has to judge them.
  registry.handleFrom(
    calls.sessionCaptureRelabelSpeaker,
    trusted((change: unknown) =>
      transcripts.relabelSpeaker(
        memberOf(change, "captureId"),
        memberOf(change, "speakerKey"),
        memberOf(change, "displayName"),
      ),
    ),
  );
  registry.handleFrom(
    calls.sessionCaptureRemoveSpeakerSegments,
    trusted((change: unknown) =>
      transcripts.removeSpeakerSegments(memberOf(change, "captureId"), memberOf(change, "speakerKey")),
    ),
  );
  registry.handleFrom(
    calls.sessionCaptureMeeting,
    trusted(() => meeting?.refresh() ?? MEETING_OFF_VIEW),
  );
  registry.handleFrom(
    calls.sessionCaptureMeetingConsent,
    trusted((payload: unknown) => {
      // A payload that cannot be read and a build without the meeting service get the same
      // refusal, and `decide` is not reached.
      const consent = readConsent(payload);
      return meeting && consent
        ? meeting.decide(consent.captureId, consent.granted)
        : consentRefusal("no-capture", MEETING_OFF_VIEW);
    }),
  );

  registry.handleFrom(calls.sessionCaptureAttachWorker, (sender) => {
    // The window is taken before the worker is attached, so that there is somewhere to send from
    // the first chunk on.
    host.take(trustedWindow(sender));
    worker.attach({
      send(chunk) {
        const window = host.window();
        if (window) pushTo(window, calls.onSessionCaptureChunk, chunk);
        // Tells the worker whether there was a window to push to. False means that this chunk went
        // nowhere.
        return window !== null;
      },
    });
    return { ok: true };
  });
  registry.handleFrom(calls.sessionCaptureDetachWorker, (sender) => {
    // Another window gets `ok: false` and leaves the host attached.
    const ok = host.is(sender);
    if (ok) host.lose();
    return { ok };
  });
  // A result from any window but the host is dropped without an answer.
  registry.listen(calls.sessionCaptureResult, (sender, result) => host.is(sender) && worker.deliver(result));

  engine.onStatus((status) => pushToAll(shell.messages, calls.onSessionCaptureStatus, status));
  meeting?.onView((view) => pushToAll(shell.messages, calls.onSessionCaptureMeeting, view));
}

/** Answers the audio source that the attached recorder feeds. */
export function registerLocalCaptureIpc(
  registry: BridgeRegistry,
  shell: Shell,
  local: LocalCampaignCapture,
  support: ComputerSoundSupport,
): LocalCaptureSource {
  const { trusted, trustedWindow } = mainWindowOnly(shell, "local capture");
  // `source` is declared only below. This works because the callback runs no earlier than the
  // first loss of a recorder, when the source has long been made.
  const recorder = hostingPage(() => source.recorderGone());
  // The source learns from the return value whether a recorder window was there to take the
  // command.
  const source: LocalCaptureSource = new LocalCaptureSource((command: RecorderCommand) => {
    const window = recorder.window();
    if (window) pushTo(window, calls.onLocalCaptureCommand, command);
    return window !== null;
  });

  registry.handleFrom(
    calls.localCaptureSupport,
    trusted(() => support),
  );
  registry.handleFrom(
    calls.localCaptureOpen,
    trusted((campaignUid: unknown) => local.open(campaignUid)),
  );
  registry.handleFrom(
    calls.localCaptureClose,
    trusted(() => local.close()),
  );
  // The browser itself asks the person which sound to share, each time, and gives us no say in it.
  registry.handleFrom(
    calls.localCapturePrepare,
    trusted(() => support.supported),
  );
  registry.handleFrom(
    calls.localCaptureArm,
    trusted((everyoneAgreed: unknown) => local.arm(everyoneAgreed)),
  );
  registry.handleFrom(
    calls.localCaptureDisarm,
    trusted(() => local.disarm()),
  );
  registry.handleFrom(
    calls.localCaptureCallSound,
    trusted((choice: unknown) => {
      // An `on` that does not read as a flag answers false and changes nothing. A plain false is a
      // real choice and does reach `setCallSound`.
      const on = flag(memberOf(choice, "on"));
      return on !== undefined && local.setCallSound(on, memberOf(choice, "everyoneAgreed"));
    }),
  );
  registry.handleFrom(calls.localCaptureAttachRecorder, (sender) => {
    recorder.take(trustedWindow(sender));
    return true as const;
  });
  // Chunks, states and gaps count only from the attached recorder. After a reload, a page has to
  // attach again before it is heard.
  registry.listen(calls.localCaptureChunk, (sender, chunk) => recorder.is(sender) && source.deliver(chunk));
  registry.listen(
    calls.localCaptureState,
    (sender, captureId, state) => recorder.is(sender) && source.recorderState(captureId, state),
  );
  registry.listen(calls.localCaptureGap, (sender, gap) => recorder.is(sender) && source.recorderGap(gap));
  return source;
}
