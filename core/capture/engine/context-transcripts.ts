/** The transcripts of one context. Another campaign's, or another product's, cannot be reached. */
import {
  isCaptureId,
  isSpeakerKey,
  normaliseSpeakerDisplayName,
  type OpenFailure,
  type SpeakerRelabelResult,
  type SpeakerRemovalResult,
  type TranscriptOpenResult,
} from "../../../common/capture/capture-wire.ts";
import type { TranscriptSummary } from "../../../common/capture/transcript.ts";
import {
  listTranscripts,
  readTranscriptFile,
  relabelSpeakerInFile,
  removeSpeakerSegmentsInFile,
  sealInterruptedTranscript,
  transcriptPath,
} from "../transcripts/transcript-store.ts";
import type { SessionCaptureService } from "./capture-engine.ts";
import type { CaptureContext } from "./product-seams.ts";

/**
 * For arguments that fail their shape check. They are turned down before the context is resolved
 * or a file is read.
 */
const INVALID = { ok: false, reason: "invalid" } as const;
const UNREADABLE = { ok: false, reason: "unreadable" } as const;

export type TranscriptContext = Pick<CaptureContext, "product" | "contextId" | "worldRoot" | "worldUid">;
export type ContextTranscripts = ReturnType<typeof contextTranscripts>;

/**
 * The context is resolved anew on each call, so the returned object can be kept while the current
 * context changes.
 */
export function contextTranscripts(
  engine: Pick<SessionCaptureService, "recording" | "whenClosed" | "discardUntranscribed">,
  resolveContext: () => Promise<TranscriptContext | null>,
) {
  // Asked afresh each time, because a capture can begin or end during an await.
  const activeCaptureId = () => engine.recording?.writer.captureId ?? null;
  const recordingOf = (captureId: string) => (activeCaptureId() === captureId ? engine.recording : null);

  /** What the status has counted is on the disk by then, and a capture that has just ended does not read as interrupted. */
  async function settledContext(): Promise<TranscriptContext | null> {
    // Resolved before the waits, so the call stays with this context even if another becomes
    // current meanwhile.
    const context = await resolveContext();
    await engine.recording?.writer.settled();
    await engine.whenClosed();
    return context;
  }

  async function summariesOf({
    worldRoot,
    worldUid,
    product,
    contextId,
  }: TranscriptContext): Promise<TranscriptSummary[]> {
    return (
      await listTranscripts(worldRoot, worldUid, { product, contextId, activeCaptureId: activeCaptureId() })
    ).summaries;
  }

  async function find(
    captureId: unknown,
  ): Promise<(TranscriptOpenResult & { ok: true; path: string }) | OpenFailure> {
    // The id arrives as unknown and goes into a path below, so its shape is checked first.
    if (!isCaptureId(captureId)) return INVALID;
    const context = await settledContext();
    if (!context) return { ok: false, reason: "no-context" };
    try {
      const path = transcriptPath(context.worldRoot, context.worldUid, captureId);
      const read = await readTranscriptFile(path, activeCaptureId());
      if (!read.ok) return read.reason === "absent" ? { ok: false, reason: "absent" } : UNREADABLE;
      const { transcript, issues } = read;
      // Answers the same as a missing file, so a caller cannot tell that another context has a
      // transcript under this id.
      if (transcript.product !== context.product || transcript.contextId !== context.contextId)
        return { ok: false, reason: "absent" };
      // The content must agree with the path: a file found under id A that says it is capture B is
      // unreadable, not a transcript of B.
      return transcript.captureId === captureId ? { ok: true, transcript, issues, path } : UNREADABLE;
    } catch {
      return UNREADABLE;
    }
  }

  return {
    async listTranscripts(): Promise<TranscriptSummary[]> {
      const context = await settledContext();
      return context ? summariesOf(context) : [];
    },

    async openTranscript(captureId: unknown): Promise<TranscriptOpenResult> {
      const found = await find(captureId);
      // Picks the fields one by one to keep the file path from the caller.
      return found.ok ? { ok: true, transcript: found.transcript, issues: found.issues } : found;
    },

    async relabelSpeaker(
      captureId: unknown,
      speakerKey: unknown,
      typed: unknown,
    ): Promise<SpeakerRelabelResult> {
      const displayName = normaliseSpeakerDisplayName(typed);
      if (!isSpeakerKey(speakerKey) || displayName === null) return INVALID;
      const found = await find(captureId);
      if (!found.ok) return found;
      const recording = recordingOf(found.transcript.captureId);
      // While this capture is still recording, its writer goes along; otherwise the argument is
      // undefined. A throw becomes an ordinary failure answer.
      const result = await relabelSpeakerInFile(found.path, speakerKey, displayName, recording?.writer).catch(
        () => UNREADABLE,
      );
      if (!result.ok) return result;
      // Only after the file took the name, so that a failed relabel does not leave the running
      // capture with a label its file lacks.
      recording?.keepLabel(result.speaker);
      return { ok: true };
    },

    async removeSpeakerSegments(captureId: unknown, speakerKey: unknown): Promise<SpeakerRemovalResult> {
      if (!isSpeakerKey(speakerKey)) return INVALID;
      const found = await find(captureId);
      if (!found.ok) return found;
      const live = recordingOf(found.transcript.captureId)?.writer;
      // Must precede the removal: this speaker's audio still waiting for its text could otherwise
      // add segments after the file was cleared of them.
      if (live) engine.discardUntranscribed(speakerKey);
      return removeSpeakerSegmentsInFile(found.path, speakerKey, new Date().toISOString(), live).catch(
        () => UNREADABLE,
      );
    },

    /** Answers the captures that it sealed. Reading needs none of this: a file without an end reads as interrupted. */
    async recoverInterrupted(): Promise<string[]> {
      const context = await settledContext();
      if (!context) return [];
      const sealed: string[] = [];
      for (const { captureId, status } of await summariesOf(context)) {
        // The active id is asked again for each entry, since the list is older than the seals
        // awaited in between. A capture that is still being written must not be sealed.
        if (status !== "interrupted" || captureId === activeCaptureId()) continue;
        const path = transcriptPath(context.worldRoot, context.worldUid, captureId);
        // Only a seal that reports success counts: with one complete and two interrupted
        // transcripts, of which one seal answers false, the result holds one id.
        if (await sealInterruptedTranscript(path, new Date().toISOString())) sealed.push(captureId);
      }
      return sealed;
    },
  };
}
