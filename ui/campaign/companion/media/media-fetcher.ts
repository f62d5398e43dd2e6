/**
 * Keeps the pictures, films and sounds that a device's pages want. A picture is fetched whole and shown from a blob; a
 * film or a sound plays from a short-lived address, unless the service offers none.
 */
import type { TableClient, TableOutcome } from "../client/table-client.ts";

export interface MediaWant {
  id: string;
  /** Lower first. */
  priority: number;
  /**
   * A stream is a preference: once streaming proves unsupported, the same want is fetched as a
   * blob.
   */
  mode: "blob" | "stream";
}

/**
 * Only "held" carries an address to show. "retrying" has a timer behind it, while "refused" and
 * "unsupported" are not asked for again on a timer.
 */
export type HeldMedia =
  | { status: "unavailable" | "fetching" | "refused" | "unsupported" }
  | { status: "held"; src: string }
  | { status: "retrying"; why: "not-ready" | "unreachable" };

interface Entry {
  id: string;
  held: HeldMedia;
  /** To be asked for as soon as there is room. */
  isDue: boolean;
  /**
   * While set, the entry takes up one of the AT_ONCE places and is not evicted.
   */
  isInFlight: boolean;
  /** Of a blob. */
  size: number;
  /** Of a stream's address; null for a blob. */
  expiresAtMs: number | null;
  /**
   * Picks the next delay from RETRY_AFTER_MS; back to 0 after a success.
   */
  failures: number;
  timer?: ReturnType<typeof setTimeout> | undefined;
  /**
   * When fresh addresses were asked for after playback errors, in performance.now() time.
   */
  errorTimes: number[];
  wasReissued: boolean;
  /** It failed to play just after the device was offline, so the file itself may be sound. */
  suspectsOutage: boolean;
}

const AT_ONCE = 3;
const RETRY_AFTER_MS = [1000, 2000, 5000, 10_000, 30_000];
const KEPT_BYTES = 256 * 1024 * 1024;
const KEPT_UNWANTED = 48;
/**
 * An address this close to its end already counts as run out.
 */
const EXPIRY_MARGIN_MS = 60_000;
const ERROR_WINDOW_MS = 600_000;
const ERROR_LIMIT = 2;
const OUTAGE_ECHO_MS = 60_000;
/**
 * Refusals that may pass, so they are retried; any other refusal of a blob is final for the entry.
 */
const PASSING_REFUSALS = ["not-ready", "unauthenticated"];
const NO_STREAMING = ["not_implemented", "not-found"];

export type MediaSource = Pick<TableClient, "campaignSessionFetchMedia" | "mediaAddress">;

export function blobAddress(body: Uint8Array, type = ""): string {
  return URL.createObjectURL(new Blob([body as Uint8Array<ArrayBuffer>], { type }));
}

export class TableMediaFetcher {
  readonly #client: MediaSource;
  /** The one that was wanted longest ago comes first. */
  readonly #entries = new Map<string, Entry>();
  /**
   * Keyed by the consumer object itself, so each has to pass the same object every time it changes
   * its wants.
   */
  readonly #consumers = new Map<object, readonly MediaWant[]>();
  readonly #watchers = new Set<() => void>();
  #wanted = new Map<string, MediaWant>();
  /**
   * The first stream request serves as the probe, and other streams wait for its answer. Once
   * "supported" or "unsupported" is reached, it stays for the life of this fetcher.
   */
  #streaming: "unknown" | "probing" | "supported" | "unsupported";
  #lastOfflineMs = -Infinity;
  #version = 0;

  constructor(client: MediaSource) {
    this.#client = client;
    this.#streaming = client.mediaAddress ? "unknown" : "unsupported";
  }

  /**
   * An arrow field, like version below, so both can be handed over as bare functions without
   * losing this.
   */
  readonly subscribe = (watcher: () => void): (() => void) => {
    this.#watchers.add(watcher);
    return () => void this.#watchers.delete(watcher);
  };

  readonly version = (): number => this.#version;

  heldFor(id: string): HeldMedia {
    return this.#entries.get(id)?.held ?? { status: "unavailable" };
  }

  /** Replaces what this consumer wants. An empty list withdraws it. */
  want(consumer: object, wants: readonly MediaWant[]): void {
    if (wants.length > 0) this.#consumers.set(consumer, wants);
    else this.#consumers.delete(consumer);
    const before = this.#wanted;
    // When several consumers want the same id, the lowest priority number wins and brings its mode
    // with it, because the loop below keeps the first want it meets.
    const all = [...this.#consumers.values()].flat().toSorted((one, other) => one.priority - other.priority);
    this.#wanted = new Map();
    for (const want of all) if (want.id && !this.#wanted.has(want.id)) this.#wanted.set(want.id, want);

    for (const id of this.#wanted.keys()) {
      const entry = this.#entries.get(id) ?? newEntry(id);
      // Deleting before setting moves the entry to the end of the Map. That keeps the entries in
      // order of last being wanted, which eviction depends on.
      this.#entries.delete(id);
      this.#entries.set(id, entry);
      // A blob has no expiry, so Infinity stands in and it does not run out.
      const runsOut = Date.now() >= (entry.expiresAtMs ?? Infinity) - EXPIRY_MARGIN_MS;
      // Renewed only when it becomes wanted again; an address that is in use is not swapped under
      // a playing element.
      if (!before.has(id) && entry.held.status === "held" && runsOut) this.#queue(entry);
    }
    this.#settle();
  }

  /** An element could not show what it was given. A stream gets one fresh address first: its own may have run out. */
  reportUnsupported(id: string): void {
    const entry = this.#entries.get(id);
    if (entry?.held.status !== "held") return;
    // Read before the change of state below, which resets expiresAtMs to null.
    const wasStream = entry.expiresAtMs !== null;
    this.#become(entry, { status: "unsupported" });
    // Being offline explains the error, so the address is retried later without using up one of
    // the limited reissues.
    if (wasStream && navigator.onLine === false) {
      this.noteOffline();
      this.#retryLater(entry, "unreachable");
    } else if (wasStream && (entry.wasReissued || !this.#reissue(entry))) {
      // No fresh address was granted. If the device was offline within the last minute, recover
      // may try this entry once more.
      entry.suspectsOutage = performance.now() - this.#lastOfflineMs < OUTAGE_ECHO_MS;
    }
    this.#settle();
  }

  /** It plays, so its next error is a new one. */
  reportElementReady(id: string): void {
    const entry = this.#entries.get(id);
    if (entry) entry.wasReissued = false;
  }

  noteOffline(): void {
    this.#lastOfflineMs = performance.now();
  }

  /** Tries again now what is waiting for its time. */
  recover(): void {
    for (const entry of this.#entries.values()) {
      if (!this.#wanted.has(entry.id)) continue;
      // This too counts against the error limit; when that is used up, the entry stays
      // unsupported.
      if (entry.suspectsOutage) this.#reissue(entry);
      entry.suspectsOutage = false;
      if (entry.held.status !== "retrying" || entry.isInFlight) continue;
      clearTimeout(entry.timer);
      // The delays start again from the shortest. The status stays "retrying" until an answer
      // comes.
      Object.assign(entry, { failures: 0, isDue: true });
    }
    this.#settle();
  }

  /** Lets go of everything. Answers that are on their way change nothing. */
  release(): void {
    for (const entry of this.#entries.values()) this.#forget(entry);
    this.#consumers.clear();
    this.#wanted.clear();
  }

  /**
   * Every change of held goes through here, so a blob's address is revoked when it is replaced and
   * a pending retry is cancelled. The old state is read before it is overwritten. Callers who want
   * the entry asked for must set isDue afterwards, since this clears it.
   */
  #become(entry: Entry, held: HeldMedia, { size = 0, expiresAtMs = null as number | null } = {}): void {
    if (entry.held.status === "held" && entry.expiresAtMs === null) URL.revokeObjectURL(entry.held.src);
    clearTimeout(entry.timer);
    Object.assign(entry, { held, size, expiresAtMs, isDue: false });
  }

  /**
   * Only marks the entry; the request goes out at the next #settle, which callers have to see to.
   */
  #queue(entry: Entry): void {
    this.#become(entry, { status: "fetching" });
    Object.assign(entry, { failures: 0, isDue: true });
  }

  #forget(entry: Entry): void {
    this.#become(entry, { status: "unavailable" });
    this.#entries.delete(entry.id);
  }

  /**
   * Allows ERROR_LIMIT fresh addresses within the window. After errors at minutes 0 and 4, one at
   * minute 8 is turned down, but one at minute 11 is granted, because the first has dropped out by
   * then.
   */
  #reissue(entry: Entry): boolean {
    entry.errorTimes = entry.errorTimes.filter((time) => performance.now() - time < ERROR_WINDOW_MS);
    if (entry.errorTimes.length >= ERROR_LIMIT) return false;
    entry.errorTimes.push(performance.now());
    entry.wasReissued = true;
    this.#queue(entry);
    return true;
  }

  #retryLater(entry: Entry, why: "not-ready" | "unreachable"): void {
    this.#become(entry, { status: "retrying", why });
    // The delays run 1, 2, 5, 10 and 30 seconds; from the sixth failure the index is past the end
    // and the last delay is used.
    entry.timer = setTimeout(
      () => {
        entry.isDue = true;
        this.#settle();
      },
      RETRY_AFTER_MS[entry.failures++] ?? RETRY_AFTER_MS.at(-1),
    );
  }

  /**
   * Run after each change to the entries or wants: it evicts, fills the free places in order of
   * priority, then tells the watchers.
   */
  #settle(): void {
    this.#evict();
    let room = AT_ONCE - [...this.#entries.values()].filter(({ isInFlight }) => isInFlight).length;
    for (const { id, mode } of this.#wanted.values()) {
      const entry = this.#entries.get(id);
      const asStream = mode === "stream" && this.#streaming !== "unsupported";
      // Skipping instead of stopping lets pictures further down the list start while streams wait
      // for the probe.
      if (!entry?.isDue || room <= 0 || (asStream && this.#streaming === "probing")) continue;
      room -= 1;
      // Runs up to its first await at once, so isInFlight and "probing" are set before the loop
      // looks at the next want.
      void this.#ask(entry, asStream);
    }
    // Raised before the watchers are called, so that they read the new number.
    this.#version += 1;
    for (const watcher of this.#watchers) watcher();
  }

  /** What nobody wants is kept for a while, for a Scene often comes back. */
  #evict(): void {
    const unwanted = [...this.#entries.values()].filter(
      ({ id, isInFlight }) => !this.#wanted.has(id) && !isInFlight,
    );
    // Anything unwanted without an address to keep goes at once, and its retry timer with it.
    for (const entry of unwanted) if (entry.held.status !== "held") this.#forget(entry);
    const spare = unwanted.filter(({ held }) => held.status === "held");
    let bytes = [...this.#entries.values()].reduce((sum, { size }) => sum + size, 0);
    for (const [index, entry] of spare.entries()) {
      // Both limits must hold before it stops. With 50 spare entries and few bytes, the two wanted
      // longest ago go and 48 stay. The bytes of wanted entries count too, though these are not
      // evicted.
      if (bytes <= KEPT_BYTES && spare.length - index <= KEPT_UNWANTED) return;
      bytes -= entry.size;
      this.#forget(entry);
    }
  }

  async #ask(entry: Entry, asStream: boolean): Promise<void> {
    Object.assign(entry, { isDue: false, isInFlight: true });
    const isProbe = asStream && this.#streaming === "unknown";
    if (isProbe) this.#streaming = "probing";
    const answer = await (asStream
      ? this.#client.mediaAddress!(entry.id)
      : this.#client.campaignSessionFetchMedia(entry.id));
    // Must come before the check below: if the entry was forgotten meanwhile, returning first
    // would leave the state at "probing" and hold back all later streams.
    if (isProbe) this.#streaming = streamingShownBy(answer);
    // Compares the object, not the id, because an id that was forgotten and wanted again has a new
    // entry with its own request.
    if (this.#entries.get(entry.id) !== entry) return;
    entry.isInFlight = false;

    // The order of the cases matters: a stream that proves unsupported is queued again, to be
    // fetched as a blob, before its refusal could be taken as final.
    if (answer.outcome === "ok") {
      const { value } = answer;
      entry.failures = 0;
      if ("url" in value) this.#become(entry, { status: "held", src: value.url }, value);
      else {
        const src = blobAddress(value.body, value.contentType);
        this.#become(entry, { status: "held", src }, { size: value.body.length });
      }
    } else if (asStream && this.#streaming === "unsupported") this.#queue(entry);
    else if (answer.outcome !== "refused") this.#retryLater(entry, "unreachable");
    else if (!PASSING_REFUSALS.includes(answer.code)) this.#become(entry, { status: "refused" });
    else this.#retryLater(entry, answer.code === "not-ready" ? answer.code : "unreachable");
    this.#settle();
  }
}

/**
 * No connection or a missing sign-in says nothing about streaming, so the next stream request
 * probes again. A refusal such as "not-ready" shows that the service does answer such requests, so
 * it counts as supported.
 */
function streamingShownBy(answer: TableOutcome): "unknown" | "supported" | "unsupported" {
  if (answer.outcome === "ok") return "supported";
  if (answer.outcome !== "refused" || answer.code === "unauthenticated") return "unknown";
  return NO_STREAMING.includes(answer.code) ? "unsupported" : "supported";
}

/**
 * Starts out due, so the #settle at the end of want can ask for it straight away.
 */
const newEntry = (id: string): Entry => ({
  id,
  held: { status: "fetching" },
  isDue: true,
  isInFlight: false,
  size: 0,
  expiresAtMs: null,
  failures: 0,
  errorTimes: [],
  wasReissued: false,
  suspectsOutage: false,
});
