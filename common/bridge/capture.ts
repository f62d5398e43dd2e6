/*
 * Declares the calls for installing dictation, capturing a session and recording sound on this
 * computer. Work goes both ways: listeners bring in chunks and recorder commands, while `send`
 * members pass back results, recorded chunks, source states and gaps. A `send` declares no answer
 * type, so its caller gets no result to act on. Status can be both asked for and listened to,
 * which lets a screen fetch the present state and then follow changes.
 */
import type {
  CaptureChunkMessage,
  CaptureResultMessage,
  CaptureStartResult,
  SessionCaptureStatus,
  SpeakerRelabelResult,
  SpeakerRemovalResult,
  TranscriptOpenResult,
} from "../capture/capture-wire.ts";
import type {
  CaptureSourceState,
  ComputerSoundSupport,
  LocalCaptureAnswer,
  LocalRecorderChunk,
  LocalRecorderGap,
  RecorderCommand,
} from "../capture/local-capture-wire.ts";
import type { MeetingCaptureView, MeetingConsentResult } from "../capture/meeting-wire.ts";
import type { DictationInstallResult, DictationInstallStatus } from "../capture/speech-model.ts";
import type { TranscriptSummary } from "../capture/transcript.ts";
import { ask, listener, request, send } from "./kinds.ts";

/**
 * Addresses one speaker within one capture. Relabelling adds `displayName` to these two fields, as
 * in { captureId: "c1", speakerKey: "s1", displayName: "Ann" }, while removing the speaker's
 * segments sends the two alone.
 */
interface SpeakerOf {
  captureId: string;
  speakerKey: string;
}

/**
 * Only the dictation status may share a channel between a question and a push; the capture pushes
 * use names of their own, such as `session-capture:status` for the question and
 * `session-capture:status-changed` for the push. A new pair that shared one would fail the channel
 * test. `everyoneAgreed` is a required argument when arming, but optional when switching call
 * sound, so a caller there may leave it out. `localCaptureState` sends the capture id and the
 * state as two arguments, whereas chunks and gaps each cross as one object.
 */
export const captureCalls = {
  dictationStatus: ask<DictationInstallStatus>("dictation:status"),
  dictationOffer: ask<number | null>("dictation:offer"),
  dictationInstall: ask<DictationInstallResult>("dictation:install"),
  dictationCancel: ask<void>("dictation:cancel"),
  dictationRemove: ask<DictationInstallStatus>("dictation:remove"),
  dictationCheckUpdate: ask<DictationInstallStatus>("dictation:check-update"),
  /** The push shares its channel with the question behind `dictationStatus`. */
  onDictationStatus: listener<DictationInstallStatus>("dictation:status"),

  sessionCaptureStatus: ask<SessionCaptureStatus>("session-capture:status"),
  sessionCaptureStart: ask<CaptureStartResult>("session-capture:start"),
  sessionCaptureStop: ask<SessionCaptureStatus>("session-capture:stop"),
  sessionCaptureList: ask<TranscriptSummary[]>("session-capture:list"),
  sessionCaptureOpen: request<[captureId: string], TranscriptOpenResult>("session-capture:open"),
  sessionCaptureRelabelSpeaker: request<[change: SpeakerOf & { displayName: string }], SpeakerRelabelResult>(
    "session-capture:relabel-speaker",
  ),
  sessionCaptureRemoveSpeakerSegments: request<[change: SpeakerOf], SpeakerRemovalResult>(
    "session-capture:remove-speaker-segments",
  ),
  sessionCaptureAttachWorker: ask<{ ok: true }>("session-capture:attach-worker"),
  sessionCaptureDetachWorker: ask<{ ok: boolean }>("session-capture:detach-worker"),
  sessionCaptureResult: send<[result: CaptureResultMessage]>("session-capture:result"),
  onSessionCaptureChunk: listener<CaptureChunkMessage>("session-capture:chunk"),
  onSessionCaptureStatus: listener<SessionCaptureStatus>("session-capture:status-changed"),
  sessionCaptureMeeting: ask<MeetingCaptureView>("session-capture:meeting"),
  sessionCaptureMeetingConsent: request<
    [consent: { captureId: string; granted: boolean }],
    MeetingConsentResult
  >("session-capture:meeting-consent"),
  onSessionCaptureMeeting: listener<MeetingCaptureView>("session-capture:meeting-changed"),

  localCaptureSupport: ask<ComputerSoundSupport>("local-capture:support"),
  localCaptureOpen: request<[campaignUid: string], LocalCaptureAnswer>("local-capture:open"),
  localCaptureClose: ask<void>("local-capture:close"),
  localCapturePrepare: ask<boolean>("local-capture:prepare"),
  localCaptureArm: request<[everyoneAgreed: boolean], LocalCaptureAnswer>("local-capture:arm"),
  localCaptureDisarm: ask<void>("local-capture:disarm"),
  localCaptureCallSound: request<[choice: { on: boolean; everyoneAgreed?: boolean }], boolean>(
    "local-capture:call-sound",
  ),
  localCaptureAttachRecorder: ask<true>("local-capture:attach-recorder"),
  onLocalCaptureCommand: listener<RecorderCommand>("local-capture:recorder-command"),
  localCaptureChunk: send<[chunk: LocalRecorderChunk]>("local-capture:recorder-chunk"),
  localCaptureState: send<[captureId: string, state: CaptureSourceState]>("local-capture:recorder-state"),
  localCaptureGap: send<[gap: LocalRecorderGap]>("local-capture:recorder-gap"),
};
