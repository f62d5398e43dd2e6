/** When the consent service is read: one read at a time, on a pace, and sooner after a nudge. */

const NUDGE_DEBOUNCE_MS = 250;
const REFRESH_THROTTLE_MS = 1500;

interface ReadPace {
  /** Never rejects. */
  read: () => Promise<void>;
  /** Null when nothing needs watching. */
  intervalMs: () => number | null;
  now: () => number;
}

export class AuthorityReads {
  private readonly pace: ReadPace;
  private inFlight: Promise<void> | null = null;
  private isAnotherWanted = false;
  private startedAt = -Infinity;
  private endedAt = -Infinity;
  private pollTimer: NodeJS.Timeout | undefined;
  private soonTimer: NodeJS.Timeout | undefined;

  constructor(pace: ReadPace) {
    this.pace = pace;
  }

  /** Joins the read that is under way, if there is one. */
  now(): Promise<void> {
    if (this.inFlight) return this.inFlight;
    this.startedAt = this.pace.now();
    this.inFlight = this.pace.read().then(() => {
      this.inFlight = null;
      this.endedAt = this.pace.now();
      this.reschedule();
      if (this.isAnotherWanted) this.soon();
    });
    return this.inFlight;
  }

  /** A read that leaves after this call: one under way may not know what has just happened. */
  async afresh(): Promise<void> {
    await this.inFlight;
    await this.now();
  }

  async settled(): Promise<void> {
    await this.inFlight;
  }

  /** For a screen, which may ask as often as it likes. */
  async whenDue(): Promise<void> {
    if (this.inFlight || this.pace.now() - this.endedAt >= REFRESH_THROTTLE_MS) await this.now();
    else this.keepGoing();
  }

  /** For nudges, which anybody may send in any number. */
  soon(): void {
    this.isAnotherWanted = this.inFlight !== null;
    if (this.inFlight || this.soonTimer) return;
    const waitMs = this.startedAt + NUDGE_DEBOUNCE_MS - this.pace.now();
    if (waitMs <= 0) return void this.now();
    this.soonTimer = setTimeout(() => {
      this.soonTimer = undefined;
      void this.now();
    }, waitMs).unref();
  }

  /** Starts the pace if it rests. */
  keepGoing(): void {
    if (!this.pollTimer && !this.inFlight) this.reschedule();
  }

  cancel(): void {
    clearTimeout(this.pollTimer);
    clearTimeout(this.soonTimer);
    this.pollTimer = this.soonTimer = undefined;
  }

  private reschedule(): void {
    clearTimeout(this.pollTimer);
    const intervalMs = this.pace.intervalMs();
    this.pollTimer = intervalMs === null ? undefined : setTimeout(() => void this.now(), intervalMs).unref();
  }
}
