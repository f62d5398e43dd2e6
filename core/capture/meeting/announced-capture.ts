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
  /** The last word that the engine got about each account. */
  private readonly told = new Map<string, boolean | "removed">();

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
    const removed = this.rows.filter((row) => row.removed && this.told.get(row.accountUid) !== "removed");
    for (const { accountUid } of removed) this.told.set(accountUid, "removed");
    return removed.map(({ accountUid }) => accountUid);
  }

  takeDecisions(): ConsentDecision[] {
    const vanished = [...this.told.keys()]
      .filter((account) => !this.rows.some(({ accountUid }) => accountUid === account))
      .map((accountUid) => ({ accountUid, granted: false, verifiedDiscordUserId: null }));
    return [...this.rows.filter(({ removed }) => !removed), ...vanished].flatMap(
      ({ accountUid, granted, verifiedDiscordUserId }) => {
        const wasGranted = this.told.get(accountUid) === true;
        this.told.set(accountUid, granted);
        if (granted === wasGranted) return [];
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
