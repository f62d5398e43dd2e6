/** The capture that this computer has announced to the meeting: it turns the service's reads into consent. */
import type { ConsentDecision } from "../engine/product-seams.ts";
import type { CaptureConsentRow, CaptureRead } from "./consent-client.ts";
import { ConsentWatermark } from "./consent-watermark.ts";

export class AnnouncedCapture {
  readonly captureId: string;
  readonly worldUid: string;
  readonly watermark: ConsentWatermark;
  /** The states that the service has been told of. */
  readonly reported = new Set<string>();
  rows: readonly CaptureConsentRow[] = [];
  pauseShown = false;
  /** What the engine was told: who was removed, and who agreed, each with the Discord user linked to them. */
  private readonly removed = new Set<string>();
  private readonly agreed = new Map<string, string | null>();

  constructor(captureId: string, worldUid: string, hostRef: string, nowMs: number) {
    this.captureId = captureId;
    this.worldUid = worldUid;
    this.watermark = new ConsentWatermark(hostRef, nowMs);
  }

  /** False for a read that says nothing new about this capture, or is older than one that we have. */
  applyRead(
    { serverNow, version, consents }: CaptureRead,
    times: { sentAtMs: number; receivedAtMs: number },
  ): boolean {
    if (version === null || consents === null) return false;
    const rows = consents.map(({ accountUid, granted, decidedAt, removedAt }) => ({
      participantRef: accountUid,
      granted,
      decidedAt,
      removedAt,
    }));
    if (!this.watermark.applyRead({ ...times, serverNow, version, rows })) return false;
    this.rows = consents;
    return true;
  }

  /** Each account once. */
  takeRemovals(): string[] {
    const removed = this.rows.filter((row) => row.removed && !this.removed.has(row.accountUid));
    for (const { accountUid } of removed) {
      this.removed.add(accountUid);
      this.agreed.delete(accountUid);
    }
    return removed.map(({ accountUid }) => accountUid);
  }

  takeDecisions(): ConsentDecision[] {
    const vanished = [...this.agreed.keys()]
      .filter((account) => !this.rows.some(({ accountUid }) => accountUid === account))
      .map((accountUid) => ({ accountUid, granted: false, verifiedDiscordUserId: null }));
    return [...this.rows.filter(({ removed }) => !removed), ...vanished].flatMap(
      ({ accountUid, granted, verifiedDiscordUserId }) => {
        const before = this.agreed.get(accountUid);
        this.removed.delete(accountUid);
        if (granted) this.agreed.set(accountUid, verifiedDiscordUserId);
        else this.agreed.delete(accountUid);
        if (this.agreed.get(accountUid) === before) return [];
        return {
          captureId: this.captureId,
          participantRef: accountUid,
          granted,
          decidedByAccountUid: accountUid,
          verifiedDiscordUserId,
        };
      },
    );
  }
}
