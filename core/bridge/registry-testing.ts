/** A registry without a runtime, for the tests of handlers. */
import type { RequestCall } from "../../common/bridge/kinds.ts";
import type { OwnerGateDecision } from "../../common/owner/vocabulary.ts";
import type { MessageSender, RequestHandler, SendListener } from "../../runtime/index.ts";
import { type BridgeRegistry, createBridgeRegistry } from "./registry.ts";

/**
 * Leaves the arguments open but keeps the type of the answer, so a test can send wrong arguments
 * and still read a typed result.
 */
type Question<Answer> = RequestCall<never, readonly unknown[], Answer>;

export interface TestBridge {
  readonly registry: BridgeRegistry;
  /** Asks as a page would, with arguments of any kind. */
  readonly ask: <Answer>(member: Question<Answer>, ...args: unknown[]) => Promise<Answer>;
  readonly askFrom: <Answer>(
    sender: MessageSender,
    member: Question<Answer>,
    ...args: unknown[]
  ) => Promise<Answer>;
}

/**
 * The sender that `ask` uses. It is empty, so a handler that looks at the window or frame of its
 * sender has to be asked through `askFrom`.
 */
const someone = {} as MessageSender;

/**
 * Builds the real registry over a map of handlers, so its own checks and its wording of errors run
 * as they do in the app. The owner's decision is the one given here.
 */
export function createTestBridge(owner: OwnerGateDecision = { ok: true }): TestBridge {
  const handlers = new Map<string, RequestHandler | SendListener>();
  // Requests and listeners share one map, so a channel cannot have both, nor two of either.
  const attach = (channel: string, handler: RequestHandler | SendListener) => {
    if (handlers.has(channel)) throw new Error(`${channel} has a handler already`);
    handlers.set(channel, handler);
    return () => void handlers.delete(channel);
  };
  const registry = createBridgeRegistry({ handle: attach, listen: attach }, async () => owner);

  const askFrom: TestBridge["askFrom"] = async (sender, member, ...args) => {
    const handler = handlers.get(member.channel);
    if (!handler) throw new Error(`${member.channel} has no handler`);
    return (await handler(sender, ...args)) as never;
  };
  return { registry, askFrom, ask: (member, ...args) => askFrom(someone, member, ...args) };
}
