/** A transcript as it is read: what was said, and where something is missing. */
import {
  compareGaps,
  compareSegments,
  type GapReason,
  type SessionTranscript,
  type TranscriptGap,
  type TranscriptSegment,
} from "../../../common/capture/transcript.ts";

/**
 * Each entry ends the sentence that gapText builds after a colon, hence the small first letters
 * and the missing full stops.
 */
const GAP_SENTENCES: Record<GapReason, string> = {
  overload: "the computer was too busy to keep the sound",
  backlog: "transcription fell too far behind",
  "bridge-error": "the sound did not arrive",
  "transcription-failed": "it could not be turned into text",
  interrupted: "the capture ended without being stopped",
  "consent-withdrawn": "the agreement to be transcribed was withdrawn",
  "consent-contradicted": "the voice was not that of the person who agreed",
  "participant-removed": "they were removed",
  "consent-unconfirmed": "Tavro could not confirm who had agreed",
};

/** `m:ss`, and `h:mm:ss` from one hour on. */
export function timeOffset(ms: number): string {
  // Part seconds are dropped, not rounded. 65,900 ms is 65 s and gives "1:05"; 3,725,000 ms is
  // 3725 s, so 1 hour, 2 minutes and 5 seconds, and gives "1:02:05". Minutes are padded only
  // behind an hour.
  const seconds = Math.floor(ms / 1000);
  const two = (count: number) => String(count).padStart(2, "0");
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}

export function speakerName({ speakers }: Pick<SessionTranscript, "speakers">, key: string): string {
  return speakers.find(({ speakerKey }) => speakerKey === key)?.displayName ?? "Unnamed speaker";
}

/**
 * A gap without a speaker key concerns everyone. From 65,000 to 80,000 ms with the reason
 * "backlog" it reads "Not transcribed from 1:05 to 1:20 (everyone): transcription fell too far
 * behind." A reason that is not in the table at run time still gets a sentence.
 */
export function gapText(
  transcript: SessionTranscript,
  { startedAtMs, endedAtMs, speakerKey, reason }: TranscriptGap,
): string {
  const who = speakerKey === null ? "everyone" : speakerName(transcript, speakerKey);
  return `Not transcribed from ${timeOffset(startedAtMs)} to ${timeOffset(endedAtMs)} (${who}): ${GAP_SENTENCES[reason] ?? "unknown reason"}.`;
}

/** By their start. A gap comes before a segment that starts with it. */
export function inSpokenOrder({ segments, gaps }: SessionTranscript): (TranscriptSegment | TranscriptGap)[] {
  // The last sort is stable, so items with the same start keep the order they were put in: gaps
  // first, and within each kind the order of its own comparison. Swapping the two spreads would
  // put a segment at 5000 ms before a gap at 5000 ms.
  return [...gaps.toSorted(compareGaps), ...segments.toSorted(compareSegments)].toSorted(
    (a, b) => a.startedAtMs - b.startedAtMs,
  );
}

export type TranscriptRow = { key: string; time: string; text: string } & (
  | { kind: "gap" }
  | { kind: "segment"; speaker: string; isOwnMicrophone: boolean }
);

export function transcriptRows(transcript: SessionTranscript): TranscriptRow[] {
  // Gaps are numbered in spoken order to make their keys: gap-0, gap-1 and so on. Segments use
  // their own id.
  let gaps = 0;
  return inSpokenOrder(transcript).map((item) => {
    const time = timeOffset(item.startedAtMs);
    // Only a gap carries a reason, and this test also narrows the type for the lines below.
    if ("reason" in item) return { kind: "gap", key: `gap-${gaps++}`, time, text: gapText(transcript, item) };
    const isOwnMicrophone = item.source === "discord-local-mic" || item.source === "local-microphone";
    return {
      kind: "segment",
      key: item.segmentId,
      time,
      text: item.text,
      speaker: speakerName(transcript, item.speakerKey),
      isOwnMicrophone,
    };
  });
}
