/**
 * Has a context's Discord lobby follow the admissions and removals that were made on this computer.
 *
 * A removal is retried without end, for until a sync succeeds the removed person can stay in the call. An admission is
 * tried once, and only for a lobby in use: the newcomer's own join syncs as well.
 */
import type { DiscordVoiceProduct, ProductContext } from "../../../common/discord/voice.ts";
import { createListeners, ignoreFailure } from "../../../common/listeners.ts";
import type { Log } from "../log.ts";
import type { ServerLobbyAnswer, ServerLobbySyncState } from "./server-lobby-client.ts";
import type { ServerLobbySource } from "./voice-seams.ts";

const DEFAULT_RETRY_DELAYS_MS = [2000, 10_000, 30_000, 60_000, 120_000, 300_000];
const MAX_RETRY_AFTER_MS = 600_000;
const MAX_RECENT = 32;
const PERMANENT_ERRORS = new Set(["not-admitted", "bad-request", "not-configured"]);

export type LobbyRosterChange = "admitted" | "removed" | "role-changed";

/** It holds no id of any kind. */
export interface LobbySyncReport {
  readonly product: DiscordVoiceProduct;
  readonly change: LobbyRosterChange | "closed";
  readonly outcome: "synced" | "skipped" | "failed";
  readonly detail: string;
  /** From 1; 0 when no request was made. */
  readonly attempt: number;
  readonly willRetry: boolean;
}

export interface LobbySyncOptions {
  readonly sync: (context: ProductContext) => Promise<ServerLobbyAnswer<ServerLobbySyncState>>;
  readonly close: (context: ProductContext) => Promise<ServerLobbyAnswer<{ closed: boolean }>>;
  readonly log?: Log;
}

interface Verdict extends Pick<LobbySyncReport, "outcome" | "detail"> {
  readonly mayRetry?: boolean;
  readonly retryAfterMs?: number;
}

const keyOf = ({ product, contextId }: ProductContext) => `${product}:${contextId.toLowerCase()}`;

export class ServerLobbySyncHook {
  readonly #options: LobbySyncOptions;
  /** One sync brings the whole lobby in line, so all changes during a flight share one trailing sync. */
  readonly #flights = new Map<string, Promise<LobbySyncReport>>();
  readonly #trailing = new Map<string, LobbyRosterChange>();
  readonly #inUse = new Set<string>();
  readonly #unresolved = new Set<string>();
  readonly #waits = new Set<() => void>();
  readonly #reports = createListeners<[LobbySyncReport]>(ignoreFailure);
  #recent: readonly LobbySyncReport[] = [];
  #isStopped = false;

  readonly onReport = this.#reports.add;

  constructor(options: LobbySyncOptions) {
    this.#options = options;
  }

  /** The same source, but a lobby that it found counts as in use. */
  observe(source: ServerLobbySource, { withClose }: { withClose: boolean }): ServerLobbySource {
    const ensure: ServerLobbySource["ensure"] = async (context) => {
      const answer = await source.ensure(context);
      if (answer.ok) this.#inUse.add(keyOf(context));
      return answer;
    };
    const close = async (context: ProductContext) => {
      this.#inUse.delete(keyOf(context));
      await source.close?.(context);
    };
    return withClose && source.close !== undefined ? { ensure, close } : { ensure };
  }

  lobbyInUse(context: ProductContext): boolean {
    return this.#inUse.has(keyOf(context));
  }

  /** The contexts with a removal that the lobby has not caught up with. */
  pendingRevocations(): number {
    return this.#unresolved.size;
  }

  recent(): LobbySyncReport[] {
    return [...this.#recent];
  }

  /** Answers the last report, after all retries. Never fails, and nobody need wait for it. */
  async rosterChanged(
    context: ProductContext | null,
    change: LobbyRosterChange,
    product: DiscordVoiceProduct,
  ): Promise<LobbySyncReport> {
    const unasked = (outcome: Verdict["outcome"], detail: string) =>
      this.#report({ product, change, outcome, detail, attempt: 0, willRetry: false });
    const isAdmission = change === "admitted";
    if (this.#isStopped) return unasked("skipped", "disposed");
    if (!context) return unasked(isAdmission ? "skipped" : "failed", "no-context");
    if (isAdmission && !this.lobbyInUse(context)) return unasked("skipped", "no-lobby-in-use");

    const key = keyOf(context);
    const running = this.#flights.get(key);
    if (running && !(isAdmission && this.#trailing.has(key))) this.#trailing.set(key, change);
    const flight = running ?? this.#fly(context, change);
    this.#flights.set(key, flight);
    return flight;
  }

  /** Once, and best effort: Discord deletes an idle lobby by itself. */
  async closeContext(context: ProductContext): Promise<LobbySyncReport> {
    this.#inUse.delete(keyOf(context));
    this.#unresolved.delete(keyOf(context));
    const { outcome, detail } = await classify(
      () => this.#options.close(context),
      ({ closed }) => (closed ? "closed" : "nothing-to-close"),
    );
    return this.#report({
      product: context.product,
      change: "closed",
      outcome,
      detail,
      attempt: 1,
      willRetry: false,
    });
  }

  dispose(): void {
    this.#isStopped = true;
    for (const end of this.#waits) end();
    this.#reports.clear();
  }

  async #fly(context: ProductContext, change: LobbyRosterChange): Promise<LobbySyncReport> {
    const key = keyOf(context);
    const report = await this.#attempt(context, change, 1);
    const trailing = this.#trailing.get(key);
    this.#trailing.delete(key);
    if (trailing && !this.#isStopped) return this.#fly(context, trailing);
    this.#flights.delete(key);
    return report;
  }

  async #attempt(
    context: ProductContext,
    change: LobbyRosterChange,
    attempt: number,
  ): Promise<LobbySyncReport> {
    const key = keyOf(context);
    const { outcome, detail, mayRetry, retryAfterMs } = await classify(
      () => this.#options.sync(context),
      (state) => (state.joined ? "joined" : (state.reason ?? "not-joined")),
    );
    if (outcome === "synced") {
      this.#unresolved.delete(key);
      if (["joined", "not-linked", "discord-declined"].includes(detail)) this.#inUse.add(key);
      else this.#inUse.delete(key);
    }
    const leavesSomebodyIn = outcome === "failed" && change !== "admitted";
    if (leavesSomebodyIn) this.#unresolved.add(key);
    const willRetry = leavesSomebodyIn && mayRetry === true && !this.#isStopped;
    const report = this.#report({ product: context.product, change, outcome, detail, attempt, willRetry });
    if (!willRetry) return report;
    await this.#wait(retryAfterMs ?? DEFAULT_RETRY_DELAYS_MS[attempt - 1] ?? DEFAULT_RETRY_DELAYS_MS.at(-1));
    return this.#isStopped ? report : this.#attempt(context, change, attempt + 1);
  }

  #wait(delayMs = 0): Promise<void> {
    return new Promise((over) => {
      const end = () => {
        clearTimeout(timer);
        this.#waits.delete(end);
        over();
      };
      const timer = setTimeout(end, delayMs).unref();
      this.#waits.add(end);
    });
  }

  #report(report: LobbySyncReport): LobbySyncReport {
    if (this.#isStopped) return report;
    this.#recent = [...this.#recent, report].slice(-MAX_RECENT);
    const { product, change, outcome, detail, attempt, willRetry } = report;
    if (outcome === "failed") {
      const facts = `${product}, ${change}, ${detail}, attempt ${attempt}${willRetry ? ", will retry" : ""}`;
      this.#options.log?.(`discord lobby sync failed (${facts}). Discord membership may lag Tavro's roster`);
    }
    this.#reports.tell(report);
    return report;
  }
}

async function classify<Value>(
  ask: () => Promise<ServerLobbyAnswer<Value>>,
  detailOf: (value: Value) => string,
): Promise<Verdict> {
  let answer: ServerLobbyAnswer<Value>;
  try {
    answer = await ask();
  } catch {
    return { outcome: "failed", detail: "threw", mayRetry: true };
  }
  if (answer.kind === "ok") return { outcome: "synced", detail: detailOf(answer.value) };
  if (answer.kind === "not-configured") return { outcome: "skipped", detail: answer.kind };
  // Signed out too: a host who signs out during a game usually signs in again.
  if (answer.kind !== "error") return { outcome: "failed", detail: answer.kind, mayRetry: true };
  const { code, retryAfterSeconds } = answer;
  return {
    outcome: "failed",
    detail: code,
    mayRetry: !PERMANENT_ERRORS.has(code),
    ...(retryAfterSeconds !== undefined && {
      retryAfterMs: Math.min(retryAfterSeconds * 1000, MAX_RETRY_AFTER_MS),
    }),
  };
}
