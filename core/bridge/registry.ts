/**
 * The core's side of the bridge: the one place where a handler is attached to what a page can ask.
 *
 * Rules for handlers:
 * - A request names what to do, never where or who. The open world, the account and its rights are
 *   read in the core at the moment of the call; nothing is kept from an earlier one.
 * - Every argument is of unknown type until the handler has checked it, before any effect.
 * - An expected failure is an answer. What is thrown reaches the screen as its message alone.
 */
import { resolve } from "node:path";

import type { RequestCall, SendCall } from "../../common/bridge/kinds.ts";
import type { OwnerGateDecision } from "../../common/owner/vocabulary.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import type { Messages, MessageSender, RequestHandler, SendListener } from "../../runtime/index.ts";
import { diskErrorInWords } from "../base/disk-problem.ts";
import { activeWorldRoot } from "../world/world-lease.ts";

/** As many arguments as the table says, of whatever type the page chose to send. */
export type Unchecked<Args extends readonly unknown[]> = { [Place in keyof Args]: unknown };

/** Any request; only `never` accepts the arguments of every one. */
type AnyRequest = RequestCall<never, readonly unknown[], unknown>;

type SentBy<Call extends AnyRequest> =
  Call extends RequestCall<never, infer Sent, unknown> ? Unchecked<Sent> : never;

type AnswerOf<Call extends AnyRequest> =
  Call extends RequestCall<never, readonly unknown[], infer Answer> ? Answer : never;

type AnswerTo<Call extends AnyRequest> =
  | AnswerOf<Call>
  | Promise<AnswerOf<Call>>
  | KeepLiterals
  | Promise<KeepLiterals>;

/**
 * No value has this type. Its mention makes the compiler read `{ state: "idle" }` in a handler as just that,
 * and not as a record with any text, before it knows which call the handler is for.
 */
type KeepLiterals = { readonly [key: string]: "" | 0 | boolean } & { readonly [impossible]: never };
declare const impossible: unique symbol;

export interface BridgeRegistry {
  handle<Call extends AnyRequest>(call: Call, handler: (...args: SentBy<Call>) => AnswerTo<Call>): void;
  /** For the few handlers that must know which window asked. */
  handleFrom<Call extends AnyRequest>(
    call: Call,
    handler: (sender: MessageSender, ...args: SentBy<Call>) => AnswerTo<Call>,
  ): void;
  /** The only way to register pack-authoring work: each call asks the owner gate first. */
  registerOwnerOnly<Call extends AnyRequest>(
    call: Call,
    handler: (sender: MessageSender, ...args: SentBy<Call>) => AnswerTo<Call>,
  ): void;
  /** Hears a call that sends without an answer. */
  listen<Args extends readonly unknown[]>(
    call: SendCall<Args>,
    listener: (sender: MessageSender, ...args: Unchecked<Args>) => void,
  ): void;
  /** The channels that have a handler or a listener. */
  readonly registered: ReadonlySet<string>;
}

export class OwnerOnlyError extends Error {
  override readonly name = "OwnerOnlyError";
  readonly channel: string;
  readonly reason: string;

  constructor(channel: string, reason: string) {
    // Whoever is the owner must not read that they are not, only because the service does not answer.
    super(
      reason === "unavailable"
        ? "Your access could not be checked. Check your connection, then try again."
        : "This is only available to the Tavro owner.",
    );
    this.channel = channel;
    this.reason = reason;
  }
}

/** Beginnings of the channels that write content packs for the store. */
const OWNER_ONLY_PREFIXES = [
  "artwork-approvals:",
  "artwork-imports:",
  "author-",
  "briefs:",
  "entity-list:",
  "entry-facts:",
  "pack-author:",
  "pack-export:",
  "pack-manifest:",
  "pack-registry:",
  "pedigree:",
  "pick-list-import:",
  "review-queue:",
  "source-library:",
  "studio-archive:",
  "wizard-state:",
  "writing:",
];

export function isOwnerOnly(channel: string): boolean {
  return OWNER_ONLY_PREFIXES.some((prefix) => channel.startsWith(prefix));
}

export function createBridgeRegistry(
  messages: Pick<Messages, "handle" | "listen">,
  decideOwner: () => Promise<OwnerGateDecision>,
): BridgeRegistry {
  const registered = new Set<string>();

  const attach = (channel: string, handler: RequestHandler) => {
    messages.handle(channel, async (...sent) => {
      try {
        return await handler(...sent);
      } catch (error) {
        throw diskErrorInWords(error);
      }
    });
    registered.add(channel);
  };

  const attachForEveryone = (channel: string, handler: RequestHandler) => {
    if (isOwnerOnly(channel)) throw new Error(`${channel} must be registered for the owner only`);
    attach(channel, handler);
  };

  // The runtime passes on whatever the page sent, and no more than that is what the types of handlers say.
  return {
    registered,
    handle(call, handler: unknown) {
      const answer = handler as (...args: unknown[]) => unknown;
      const savesWorld = "savesWorld" in call;
      attachForEveryone(call.channel, (_sender, ...args) =>
        answer(...(savesWorld ? inItsWorld(args) : args)),
      );
    },
    handleFrom(call, handler: unknown) {
      attachForEveryone(call.channel, handler as RequestHandler);
    },
    registerOwnerOnly(call, handler: unknown) {
      const answer = handler as RequestHandler;
      attach(call.channel, async (sender, ...args) => {
        const decision = await decideOwner();
        if (!decision.ok) throw new OwnerOnlyError(call.channel, decision.reason);
        return answer(sender, ...args);
      });
    },
    listen(call, listener) {
      messages.listen(call.channel, listener as SendListener);
      registered.add(call.channel);
    },
  };
}

/** The arguments of a save without the world that it is for, if that one is open still. */
function inItsWorld(args: unknown[]): unknown[] {
  const last = args.at(-1);
  const forWorld = isMapping(last) ? last["forWorld"] : undefined;
  if (!isFilledText(forWorld)) return args;
  const open = activeWorldRoot();
  if (open === null || resolve(forWorld) !== resolve(open)) {
    throw new Error(
      "This was not saved, because another world has been opened meanwhile. Open its own world, and save it again.",
    );
  }
  return args.slice(0, -1);
}

/** The gate of a build that has no way to ask who the owner is: it stays shut. */
export async function noOwnerService(): Promise<OwnerGateDecision> {
  return { ok: false, reason: "unavailable" };
}
