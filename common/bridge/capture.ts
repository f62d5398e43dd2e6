import { ask, listener, request, send } from "./kinds.ts";

export const captureMembers = {
  dictationStatus: ask<unknown>("dictation:status"),
  dictationOffer: ask<unknown>("dictation:offer"),
  dictationInstall: ask<unknown>("dictation:install"),
  dictationCancel: ask<unknown>("dictation:cancel"),
  dictationRemove: ask<unknown>("dictation:remove"),
  dictationCheckUpdate: ask<unknown>("dictation:check-update"),
  /** The push shares its channel with the question behind `dictationStatus`. */
  onDictationStatus: listener<unknown>("dictation:status"),

  sessionCaptureStatus: ask<unknown>("session-capture:status"),
  sessionCaptureStart: ask<unknown>("session-capture:start"),
  sessionCaptureStop: ask<unknown>("session-capture:stop"),
  sessionCaptureList: ask<unknown>("session-capture:list"),
  sessionCaptureOpen: request<[captureId: string], unknown>("session-capture:open"),
  sessionCaptureRelabelSpeaker: request<[change: unknown], unknown>("session-capture:relabel-speaker"),
  sessionCaptureRemoveSpeakerSegments: request<[change: unknown], unknown>(
    "session-capture:remove-speaker-segments",
  ),
  sessionCaptureAttachWorker: ask<unknown>("session-capture:attach-worker"),
  sessionCaptureDetachWorker: ask<unknown>("session-capture:detach-worker"),
  sessionCaptureResult: send<[result: unknown]>("session-capture:result"),
  onSessionCaptureChunk: listener<unknown>("session-capture:chunk"),
  onSessionCaptureStatus: listener<unknown>("session-capture:status-changed"),
  sessionCaptureMeeting: ask<unknown>("session-capture:meeting"),
  sessionCaptureMeetingConsent: request<[consent: unknown], unknown>("session-capture:meeting-consent"),
  onSessionCaptureMeeting: listener<unknown>("session-capture:meeting-changed"),

  localCaptureSupport: ask<unknown>("local-capture:support"),
  localCaptureOpen: request<[campaignUid: string], unknown>("local-capture:open"),
  localCaptureClose: ask<unknown>("local-capture:close"),
  localCapturePrepare: ask<unknown>("local-capture:prepare"),
  localCaptureArm: request<[everyoneAgreed: boolean], unknown>("local-capture:arm"),
  localCaptureDisarm: ask<unknown>("local-capture:disarm"),
  localCaptureCallSound: request<[choice: unknown], unknown>("local-capture:call-sound"),
  localCaptureAttachRecorder: ask<unknown>("local-capture:attach-recorder"),
  onLocalCaptureCommand: listener<unknown>("local-capture:recorder-command"),
  localCaptureChunk: send<[chunk: unknown]>("local-capture:recorder-chunk"),
  localCaptureState: send<[captureId: string, state: string]>("local-capture:recorder-state"),
  localCaptureGap: send<[gap: unknown]>("local-capture:recorder-gap"),
};
