/**
 * A transcript is JSON Lines, and only ever grows: a header, then speakers, segments, gaps and an end. A new name is a
 * new speaker record and a removal is a record too, so both still apply after the end. A damaged line is passed over.
 */
import {
  CAPTURE_ID_PATTERN,
  CAPTURE_PRODUCTS,
  type CaptureProduct,
  MAX_SPEAKER_DISPLAY_NAME,
  normaliseSpeakerDisplayName,
  SPEAKER_KEY_PATTERN,
} from "../../../common/capture/capture-wire.ts";
import {
  compareGaps,
  compareSegments,
  END_STATUSES,
  type EndStatus,
  GAP_REASONS,
  MAX_SEGMENT_TEXT,
  PERSONAL_GAP_REASONS,
  SEGMENT_SOURCES,
  type SessionTranscript,
  type Span,
  type TranscriptGap,
  type TranscriptReadIssue,
  type TranscriptSegment,
  type TranscriptSpeaker,
} from "../../../common/capture/transcript.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import {
  anyText,
  filledText,
  isTrue,
  matching,
  memberOf,
  nullOr,
  oneOf,
  type Reader,
  record,
  turned,
  where,
  wholeNumber,
} from "../../../common/readers.ts";
import { hasText, isOneOf } from "../../../common/unknown-values.ts";

export const TRANSCRIPT_FORMAT_VERSION = 1;
/**
 * Counted in UTF-8 bytes with the newline, and checked when a record is written.
 */
const MAX_TRANSCRIPT_LINE_BYTES = 65_536;
const MAX_REF = 128;
/**
 * Bounds both sequence numbers and millisecond offsets. As an offset, 4,294,967,295 ms is a little
 * under fifty days.
 */
const MAX_COUNT = 0xffff_ffff;

export interface TranscriptHeader {
  t: "header";
  formatVersion: 1;
  captureId: string;
  product: CaptureProduct;
  contextId: string;
  startedAt: string;
  hostConfirmedConsentAt?: string;
}

export type TranscriptRecord =
  | TranscriptHeader
  | { t: "speaker"; speaker: TranscriptSpeaker }
  | { t: "segment"; segment: TranscriptSegment }
  | { t: "gap"; gap: TranscriptGap }
  | { t: "remove-speaker"; speakerKey: string; removedAt: string }
  | { t: "end"; status: EndStatus; endedAt: string };

/**
 * `ended` says whether the file holds an end record. The status cannot tell, because "interrupted"
 * is given both to a sealed transcript and to one that merely stops.
 */
export type TranscriptReadResult =
  | { ok: true; ended: boolean; issues: TranscriptReadIssue[]; transcript: SessionTranscript }
  | { ok: false; reason: "absent" | "unreadable" | "too-large"; detail: string };

export class TranscriptStoreError extends Error {
  override readonly name = "TranscriptStoreError";
  readonly kind:
    | "invalid-world-uid"
    | "invalid-capture-id"
    | "unsafe-path"
    | "invalid-record"
    | "closed"
    | "write-failed";

  constructor(kind: TranscriptStoreError["kind"], message: string) {
    super(message);
    this.kind = kind;
  }
}

/**
 * UTC only, with at most three digits of fraction: `20:00:00.5Z` passes, a time with an offset
 * such as `+01:00` does not.
 */
const timestamp = matching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,3})?Z$/);
const reference = where(filledText, (text) => text.length <= MAX_REF);
const speakerKey = matching(SPEAKER_KEY_PATTERN);
const span = { startedAtMs: wholeNumber(0, MAX_COUNT), endedAtMs: wholeNumber(0, MAX_COUNT) };
/**
 * Equal times pass, which the derived interruption gap needs when nothing was recorded after the
 * last segment.
 */
const runsForward = ({ startedAtMs, endedAtMs }: Span) => endedAtMs >= startedAtMs;

const headerFields = record({
  t: oneOf("header"),
  formatVersion: oneOf(TRANSCRIPT_FORMAT_VERSION),
  captureId: matching(CAPTURE_ID_PATTERN),
  product: oneOf(...CAPTURE_PRODUCTS),
  contextId: reference,
  startedAt: timestamp,
});

/**
 * The consent time may be missing, but one that is there and malformed makes the whole header
 * invalid, and with it the transcript.
 */
function readHeader(raw: unknown): TranscriptHeader | undefined {
  const header = headerFields(raw);
  const confirmed = memberOf(raw, "hostConfirmedConsentAt");
  if (!header || confirmed === undefined) return header;
  const hostConfirmedConsentAt = timestamp(confirmed);
  return hostConfirmedConsentAt ? { ...header, hostConfirmedConsentAt } : undefined;
}

/**
 * The length limit applies to the name as it came, before the clean-up. If nothing is left after
 * that, the whole record is refused. A record without `verified` reads as false.
 */
const readSpeaker = record({
  speakerKey,
  discordUserId: nullOr(matching(/^\d{1,20}$/)),
  halvekAccountUid: nullOr(reference),
  participantRef: nullOr(reference),
  displayName: turned(
    where(anyText, (name) => name.length <= MAX_SPEAKER_DISPLAY_NAME),
    (name) => normaliseSpeakerDisplayName(sanitiseDisplayText(name)) ?? undefined,
  ),
  verified: isTrue,
});

/**
 * That the id belongs to this capture cannot be checked here, where the capture is unknown.
 * `validateRecord` does it.
 */
const readSegment = record({
  segmentId: anyText,
  seq: wholeNumber(1, MAX_COUNT),
  speakerKey,
  ...span,
  text: where(anyText, (text) => hasText(text) && text.length <= MAX_SEGMENT_TEXT),
  source: oneOf(...SEGMENT_SOURCES),
});

/**
 * A gap with a personal reason must say whose it is. Other reasons may leave the speaker null.
 */
const readGap = where(
  record({ ...span, speakerKey: nullOr(speakerKey), reason: oneOf(...GAP_REASONS) }),
  (gap) => runsForward(gap) && (gap.speakerKey !== null || !isOneOf(PERSONAL_GAP_REASONS, gap.reason)),
);

/**
 * A Map and not a plain object, so a `t` such as "constructor" finds nothing instead of an
 * inherited member.
 */
const READERS = new Map<unknown, Reader<TranscriptRecord>>([
  ["header", readHeader],
  ["speaker", record({ t: oneOf("speaker"), speaker: readSpeaker })],
  ["segment", record({ t: oneOf("segment"), segment: where(readSegment, runsForward) })],
  ["gap", record({ t: oneOf("gap"), gap: readGap })],
  ["remove-speaker", record({ t: oneOf("remove-speaker"), speakerKey, removedAt: timestamp })],
  ["end", record({ t: oneOf("end"), status: oneOf(...END_STATUSES), endedAt: timestamp })],
]);

/**
 * Used for both reading and writing, so the two cannot disagree on what is valid. In capture `c1`,
 * the segment with `seq` 3 must have the id `c1:3`. An unknown kind gives undefined like any other
 * bad record.
 */
function validateRecord(raw: unknown, captureId: string): TranscriptRecord | undefined {
  const found = READERS.get(memberOf(raw, "t"))?.(raw);
  const isForeign = found?.t === "segment" && found.segment.segmentId !== `${captureId}:${found.segment.seq}`;
  return isForeign ? undefined : found;
}

/** A record is written as its reader reads it, so nothing stray (samples, for instance) can reach the disk. */
export function serialise(written: TranscriptRecord, captureId: string): string {
  const checked = validateRecord(written, captureId);
  if (!checked)
    throw new TranscriptStoreError("invalid-record", `refusing to write an invalid ${written.t} record`);
  const line = `${JSON.stringify(checked)}\n`;
  if (Buffer.byteLength(line) > MAX_TRANSCRIPT_LINE_BYTES) {
    throw new TranscriptStoreError("invalid-record", `refusing a ${written.t} record over the line limit`);
  }
  return line;
}

/**
 * No JSON text parses to undefined, so that answer means failure and cannot be mistaken for a
 * `null` in the file.
 */
function parseJson(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

/**
 * Compares the digits after the first letter as numbers, so `s2` comes before `s10`.
 */
const bySpeakerNumber = (a: string, b: string) => Number(a.slice(1)) - Number(b.slice(1));

/** `activeCaptureId` is the capture being recorded now: any other file without an end was interrupted. */
export function parseTranscriptText(text: string, activeCaptureId: string | null): TranscriptReadResult {
  const lines = text.split("\n");
  // A file whose last write was completed ends in a newline, which makes the last piece empty.
  // Anything else there is a line cut short, and it is dropped even if it would parse.
  const issues: TranscriptReadIssue[] = lines.pop() === "" ? [] : [{ kind: "torn-final-line" }];
  // Also the case of an empty file, and of a header that never got its newline.
  if (lines[0] === undefined) return { ok: false, reason: "unreadable", detail: "no complete header line" };
  const first = parseJson(lines[0]);
  const header = readHeader(first);
  if (!header) {
    const detail = first === undefined ? "header is not JSON" : "first line is not a valid header";
    return { ok: false, reason: "unreadable", detail };
  }

  const speakers = new Map<string, TranscriptSpeaker>();
  // Numbers stay in here after a removal, so a repeated segment cannot bring hidden words back.
  const seen = new Set<number>();
  const removed = new Set<string>();
  const gaps: TranscriptGap[] = [];
  let segments: TranscriptSegment[] = [];
  let end: { status: EndStatus; endedAt: string } | undefined;

  // The order of the branches matters: speakers and removals are dealt with before the test for an
  // end, so they still apply after it. Of several records for one speaker the last one wins. A
  // second end is reported like any other late record.
  for (const [index, line] of lines.entries()) {
    if (index === 0 || line === "") continue;
    const found = validateRecord(parseJson(line), header.captureId);
    if (!found || found.t === "header") issues.push({ kind: "corrupt-line", line: index + 1 });
    else if (found.t === "speaker") speakers.set(found.speaker.speakerKey, found.speaker);
    else if (found.t === "remove-speaker") {
      // Takes away only what has been read up to this point. What the same speaker says later is
      // kept, and the speaker stays in the list. The key is remembered just to be reported.
      segments = segments.filter((segment) => segment.speakerKey !== found.speakerKey);
      removed.add(found.speakerKey);
    } else if (end) issues.push({ kind: "record-after-end", line: index + 1 });
    else if (found.t === "end") end = found;
    else if (found.t === "gap") gaps.push(found.gap);
    else if (seen.has(found.segment.seq)) issues.push({ kind: "duplicate-segment", seq: found.segment.seq });
    else {
      seen.add(found.segment.seq);
      segments.push(found.segment);
    }
  }

  const isRecording = header.captureId === activeCaptureId;
  // The capture that is being recorded has no end yet either, and that is neither an issue nor a
  // gap.
  if (!end && !isRecording) {
    issues.push({ kind: "missing-end" });
    gaps.push(derivedInterruptionGap(segments, gaps));
  }
  const { t: _kind, ...facts } = header;
  const transcript: SessionTranscript = {
    ...facts,
    endedAt: end?.endedAt ?? null,
    status: end?.status ?? (isRecording ? "recording" : "interrupted"),
    speakers: [...speakers.values()].toSorted((a, b) => bySpeakerNumber(a.speakerKey, b.speakerKey)),
    segments: segments.toSorted(compareSegments),
    gaps: gaps.toSorted(compareGaps),
    removedSpeakerKeys: [...removed].toSorted(bySpeakerNumber),
  };
  return { ok: true, ended: end !== undefined, issues, transcript };
}

/**
 * Starts where the last remaining segment ends and reaches to the latest end of any gap, but never
 * backwards. With segments up to 1500 and a gap up to 4000 it runs from 1500 to 4000, and without
 * gaps from 1500 to 1500.
 */
function derivedInterruptionGap(segments: readonly Span[], gaps: readonly Span[]): TranscriptGap {
  const latestEnd = (spans: readonly Span[], least: number) =>
    spans.reduce((latest, { endedAtMs }) => Math.max(latest, endedAtMs), least);
  const startedAtMs = latestEnd(segments, 0);
  return { startedAtMs, endedAtMs: latestEnd(gaps, startedAtMs), speakerKey: null, reason: "interrupted" };
}
