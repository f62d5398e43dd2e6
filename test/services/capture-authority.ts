/** What the consent service keeps: a world's one running capture, and each member's own answer to it. */
import type { Account } from "./frame/accounts.ts";

type AccountId = Account["id"];

/**
 * `removedAt` is set when a read finds that the person is no longer a member, and `granted` is
 * false from then on. A withdrawal by the person leaves it null.
 */
interface Answer {
  granted: boolean;
  decidedAt: string;
  removedAt: string | null;
}

export interface HeldCapture {
  readonly captureId: string;
  readonly worldUid: string;
  /**
   * The host never has an entry in `answers`, because `decide` refuses them.
   */
  readonly host: AccountId;
  readonly startedAt: string;
  readonly answers: Map<AccountId, Answer>;
  /**
   * Any text is accepted. Only `ended` has a meaning here, and it is final.
   */
  state: string;
  /**
   * Starts at 1 and rises when an answer changes or a member is found to be gone. A new state does
   * not raise it.
   */
  version: number;
  /**
   * In milliseconds. Set on opening and renewed by each read of the host while the capture runs.
   */
  hostSeenAt: number;
}

export interface AuthorityFacts {
  /** Undefined for somebody who is no member, or no longer. */
  roleOf(worldUid: string, account: AccountId): string | undefined;
  discordIdOf(account: AccountId): string | null;
  now(): number;
}

const HOST_AWAY_MS = 12_000;
/**
 * Two stages of absence: after 12 seconds readers are told that the host is away, and after 120
 * seconds the capture ends.
 */
const HOST_GONE_MS = 120_000;
const refused = (code: string) => ({ outcome: "refused", code });

/**
 * Refusals come back as ordinary answers and are not thrown. There is no timer: an absent host
 * ends the capture only when `open` or `read` next looks for the running one through `#running`.
 */
export class CaptureAuthority {
  readonly captures = new Map<string, HeldCapture>();
  readonly #facts: AuthorityFacts;

  constructor(facts: AuthorityFacts) {
    this.#facts = facts;
  }

  open(caller: AccountId, worldUid: string, captureId: string): object {
    const role = this.#facts.roleOf(worldUid, caller);
    // Somebody with a role that is neither owner nor admin is told `not-host`; somebody without
    // any role is told `not-a-member`.
    if (role !== "owner" && role !== "admin") return refused(role ? "not-host" : "not-a-member");
    if (this.#running(worldUid)) return refused("capture-running");
    const opened = { captureId, state: "awaiting-consent", startedAt: this.#time() };
    this.captures.set(captureId, {
      ...opened,
      worldUid,
      host: caller,
      answers: new Map(),
      version: 1,
      hostSeenAt: this.#facts.now(),
    });
    return { outcome: "opened", ...opened };
  }

  setState(caller: AccountId, captureId: string, state: string): object {
    const capture = this.captures.get(captureId);
    // An unknown capture has an undefined host, so this one comparison catches both cases and the
    // code tells them apart.
    if (capture?.host !== caller) return refused(capture ? "not-host" : "no-capture");
    if (capture.state === "ended") return refused("capture-ended");
    capture.state = state;
    return { outcome: "set", state };
  }

  decide(caller: AccountId, captureId: string, granted: boolean): object {
    const capture = this.captures.get(captureId);
    if (!capture) return refused("no-capture");
    if (!this.#facts.roleOf(capture.worldUid, caller)) return refused("not-a-member");
    if (capture.state === "ended") return refused("capture-ended");
    if (capture.host === caller) return refused("is-host");
    // Repeating an answer changes neither its time nor the version. Agreeing twice and then
    // withdrawing gives versions 2, 2 and 3. A first answer differs from undefined, so a first
    // refusal is stored too.
    if (capture.answers.get(caller)?.granted !== granted) {
      capture.answers.set(caller, { granted, decidedAt: this.#time(), removedAt: null });
      capture.version += 1;
    }
    return { outcome: "decided", captureId, ...capture.answers.get(caller), version: capture.version };
  }

  read(caller: AccountId, worldUid: string): object {
    const facts = this.#facts;
    const role = facts.roleOf(worldUid, caller);
    if (!role) return refused("not-a-member");
    const head = { outcome: "read", role, serverNow: this.#time() };
    // This has to come before the host is marked as seen. A host who returns after more than 120
    // seconds finds the capture ended and cannot revive it by reading.
    const capture = this.#running(worldUid);
    if (!capture) return { ...head, capture: null };

    const { captureId, state, startedAt, host, answers } = capture;
    const isHost = host === caller;
    if (isHost) capture.hostSeenAt = facts.now();
    for (const [account, answer] of answers) {
      // Whoever has lost their membership loses their consent as well. It is not restored when
      // they join again: they have to agree anew, which clears `removedAt`.
      if (answer.removedAt !== null || facts.roleOf(worldUid, account)) continue;
      Object.assign(answer, { granted: false, removedAt: this.#time() });
      capture.version += 1;
    }
    // Built after the removals above, so the counts below already leave out those who are gone.
    const rows = Array.from(answers, ([accountUid, answer]) => ({
      accountUid,
      ...answer,
      removed: answer.removedAt !== null,
      verifiedDiscordUserId: facts.discordIdOf(accountUid),
    }));
    const agreed = rows.filter(({ granted }) => granted);
    const own = answers.get(caller);
    // Exactly 12,000 ms is not yet away, and 12,001 is. The host never sees themselves as away, as
    // their own read has just renewed the time.
    const hostAway = facts.now() - capture.hostSeenAt > HOST_AWAY_MS;
    // Only the host gets the single answers; members get counts and their own standing. The
    // Discord ids can be fewer than `agreedCount`, because people without a linked account are
    // skipped.
    return {
      ...head,
      capture: {
        captureId,
        state,
        startedAt,
        isHost,
        hostRole: facts.roleOf(worldUid, host) ?? null,
        hostDiscordUserId: facts.discordIdOf(host),
        hostAway,
      },
      version: capture.version,
      you: !own ? "not-yet" : own.removedAt ? "removed" : own.granted ? "agreed" : "withdrawn",
      agreedCount: agreed.length,
      withdrawnCount: rows.filter(({ granted, removed }) => !granted && !removed).length,
      agreedDiscordUserIds: agreed.flatMap((row) => row.verifiedDiscordUserId ?? []),
      ...(isHost && { consents: rows }),
    };
  }

  #running(worldUid: string): HeldCapture | undefined {
    // At most one capture matches, since `open` refuses a second one while the first is running.
    const capture = [...this.captures.values()].find(
      (each) => each.worldUid === worldUid && each.state !== "ended",
    );
    // The end is stored and not just reported, so a later `setState` or `decide` on this capture
    // is refused too.
    if (capture && this.#facts.now() - capture.hostSeenAt > HOST_GONE_MS) capture.state = "ended";
    return capture?.state === "ended" ? undefined : capture;
  }

  #time(): string {
    return new Date(this.#facts.now()).toISOString();
  }
}
