/**
 * Nothing that somebody said after the service recorded their withdrawal is ever transcribed, however late we learn of
 * it. Audio is held until a read, answered after the audio ended, shows its speaker still consenting. So news that comes
 * late meets either held audio, which is discarded, or audio that was confirmed as spoken before.
 *
 * The service's times are placed on our clock by each read's own round trip, always towards discarding more.
 */
import type { CaptureCutoff, CaptureVerdict, HostSpan } from "../engine/product-seams.ts";

export const SAFETY_MARGIN_MS = 250;
const PAUSE_AFTER_MS = 12_000;

export interface WatermarkRow {
  participantRef: string;
  granted: boolean;
  decidedAt: string;
  removedAt: string | null;
}

export interface WatermarkRead {
  sentAtMs: number;
  receivedAtMs: number;
  serverNow: string;
  /** One step for each change. */
  version: number;
  rows: readonly WatermarkRow[];
}

interface WatermarkGrant {
  decidedAt: string;
  fromMs: number;
  untilMs: number;
  active: boolean;
  /**
   * They withdrew and agreed again between two reads. The source never stopped listening, so a chunk that ends under
   * this grant may have begun while they had said no.
   */
  followsUnseenBreak: boolean;
}

export class ConsentWatermark {
  private readonly hostRef: string;
  private version: number | null = null;
  private hostUntilMs = -Infinity;
  private lastOkAtMs: number;
  private readonly grants = new Map<string, WatermarkGrant>();
  private readonly cutoffs = new Map<string, CaptureCutoff>();
  private readonly seen = new Map<string, string>();

  constructor(hostRef: string, announcedAtMs: number) {
    this.hostRef = hostRef;
    this.lastOkAtMs = announcedAtMs;
  }

  get pauseDueAtMs(): number {
    return this.lastOkAtMs + PAUSE_AFTER_MS;
  }

  pausedAt(nowMs: number): boolean {
    return nowMs >= this.pauseDueAtMs;
  }

  cutoff(participantRef: string): CaptureCutoff | null {
    return this.cutoffs.get(participantRef) ?? null;
  }

  /** False, and nothing changes, for a read that cannot be placed in time or is older than one applied before. */
  applyRead({ sentAtMs, receivedAtMs, serverNow, version, rows }: WatermarkRead): boolean {
    const answeredAt = Date.parse(serverNow);
    if (Number.isNaN(answeredAt) || !Number.isSafeInteger(version) || receivedAtMs < sentAtMs) return false;
    if (this.version !== null && version < this.version) return false;
    const mapped = (instant: string, anchor: number, unreadable: number) => {
      const sinceAnswer = Date.parse(instant) - answeredAt;
      return Number.isNaN(sinceAnswer) ? unreadable : anchor + sinceAnswer;
    };
    const confirmed = sentAtMs - SAFETY_MARGIN_MS;
    const isNextVersion = this.version === version - 1;
    this.version = version;
    this.lastOkAtMs = receivedAtMs;
    this.hostUntilMs = Math.max(this.hostUntilMs, confirmed);

    for (const { participantRef, granted, decidedAt, removedAt } of rows) {
      const state = `${granted}|${decidedAt}|${removedAt ?? ""}`;
      const isNews = this.seen.get(participantRef) !== state;
      this.seen.set(participantRef, state);
      const grant = this.grants.get(participantRef);
      if (granted && removedAt === null) {
        if (grant?.active && grant.decidedAt === decidedAt)
          grant.untilMs = Math.max(grant.untilMs, confirmed);
        else {
          const fromMs = mapped(decidedAt, receivedAtMs + SAFETY_MARGIN_MS, Infinity);
          this.grants.set(participantRef, {
            decidedAt,
            fromMs,
            untilMs: confirmed,
            active: true,
            followsUnseenBreak: grant?.active ?? false,
          });
          this.cutoffs.delete(participantRef);
        }
      } else if (isNews) {
        const atMs = mapped(removedAt ?? decidedAt, confirmed, -Infinity);
        // Only when nothing else happened in between do we know that their consent held up to this point.
        if (grant?.active && isNextVersion)
          grant.untilMs = Math.max(grant.untilMs, Math.min(atMs, confirmed));
        if (grant) grant.active = false;
        this.cutoffs.set(participantRef, {
          atMs,
          reason: removedAt === null ? "consent-withdrawn" : "participant-removed",
        });
      }
    }

    for (const [participantRef, grant] of this.grants) {
      if (!grant.active || rows.some((row) => row.participantRef === participantRef)) continue;
      // A row that has vanished takes its grant with it.
      grant.active = false;
      this.seen.delete(participantRef);
      this.cutoffs.set(participantRef, { atMs: grant.untilMs, reason: "consent-withdrawn" });
    }
    return true;
  }

  verdict(participantRef: string, { hostStartMs, hostEndMs }: HostSpan, nowMs: number): CaptureVerdict {
    if (this.pausedAt(nowMs)) return "hold";
    if (participantRef === this.hostRef) return hostEndMs <= this.hostUntilMs ? "release" : "hold";
    const grant = this.grants.get(participantRef);
    if (!grant) return this.cutoffs.has(participantRef) ? "discard" : "hold";
    if ((grant.followsUnseenBreak ? hostStartMs : hostEndMs) < grant.fromMs) return "discard";
    if (hostEndMs <= grant.untilMs) return "release";
    return grant.active ? "hold" : "discard";
  }
}
