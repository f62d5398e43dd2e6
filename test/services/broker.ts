/**
 * The AI broker, without a model. A test scripts what is answered. Unscripted, an operation gets a plain answer of the
 * right shape from its own file in `broker-answers/`, so that every screen can be tried by hand.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";

import { type AiMessage, type AiOperation, isAiOperation, isPictureShape } from "../../common/ai/ai-call.ts";
import type { BrokerErrorCode } from "../../common/ai/ai-failures.ts";
import { hasText, isMapping, isText } from "../../common/unknown-values.ts";
import { plainPicture } from "./broker-picture.ts";
import { PEOPLE, type Session } from "./frame/accounts.ts";
import { Refusal, type ServiceRequest, type StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

type Operation = AiOperation | "generate-picture";

/** A call that was let through. For a picture, `system` is its description. */
export interface BrokerCall {
  operation: Operation;
  system: string;
  messages: AiMessage[];
  maxOutputTokens?: number;
  sharedContext?: boolean;
}

/** The default export of `broker-answers/<operation>.ts`. What is not a text is answered as JSON. */
export type PlainAnswer = (call: BrokerCall) => unknown;

type Said =
  | string
  /** Written piece by piece, when the test says so. */
  | AsyncIterable<string>
  /** A picture. */
  | Uint8Array
  | { refuse: BrokerErrorCode; retryAfterSeconds?: number };

export type ScriptedAnswer = Said | ((call: BrokerCall) => Said | Promise<Said>);

export interface Broker {
  /** For faults of the line, and for the requests as they came. */
  readonly server: StandInServer;
  readonly calls: BrokerCall[];
  /** The next calls of this operation get these answers, one each. */
  script(operation: Operation, ...answers: ScriptedAnswer[]): void;
  /** How many more calls are run before the broker is busy. */
  allowance: number;
  /** Between two pieces of a streamed answer. */
  pieceDelayMs: number;
  /** Options for the client, so that a test of the core can call as this person without signing in. */
  as(
    person?: { email: string },
    level?: Session["level"],
  ): { env: Record<string, string>; getAccessToken: () => string };
}

const MODEL = "claude-sonnet-4-6";
const MAX_REQUEST_BYTES = 1024 * 1024;
const OWNER_OPERATIONS: readonly Operation[] = ["author-draft", "pedigree-tag"];

const STATUS_OF: Readonly<Record<BrokerErrorCode, number>> = {
  unauthenticated: 401,
  account_not_active: 403,
  email_unverified: 403,
  two_step_required: 403,
  not_configured: 503,
  account_lookup_failed: 502,
  validation_failed: 400,
  request_too_large: 413,
  rate_limited: 429,
  provider_error: 502,
  provider_timeout: 504,
  provider_unreadable: 502,
  ticket_invalid: 400,
  already_completed: 409,
  picture_refused: 422,
};

const refusal = (error: BrokerErrorCode, retryAfterSeconds?: number) =>
  new Refusal(STATUS_OF[error], { ok: false, error, retryAfterSeconds });

export const brokerStandIn: StandIn<Broker> = async (standIns) => {
  const { accounts } = standIns;
  const server = await standIns.server("broker");
  standIns.env["HALVEK_BROKER_URL"] = server.url;
  const scripts = new Map<Operation, ScriptedAnswer[]>();
  const tickets = new Map<unknown, { accountId: string; operation: Operation; completed: boolean }>();

  const broker: Broker = {
    server,
    calls: [],
    allowance: Infinity,
    pieceDelayMs: 0,
    script: (operation, ...answers) =>
      void scripts.set(operation, [...(scripts.get(operation) ?? []), ...answers]),
    as({ email } = PEOPLE.ada, level) {
      const token = accounts.issueToken(accounts.openSession(accounts.byEmail(email)!, level));
      return { env: { HALVEK_BROKER_URL: server.url }, getAccessToken: () => token };
    },
  };

  function sessionOf({ bearer }: ServiceRequest): Session {
    const session = accounts.sessionOf(bearer);
    if (!session) throw refusal("unauthenticated");
    return session;
  }

  function admit(request: ServiceRequest) {
    const { account, level } = sessionOf(request);
    const reason = reasonAgainst(account);
    if (reason) throw refusal(reason);
    if (request.bytes.length > MAX_REQUEST_BYTES) throw refusal("request_too_large");
    const body = isMapping(request.json) ? request.json : {};
    const named = body["operation"];
    if (!isAiOperation(named) && named !== "generate-picture") throw refusal("validation_failed");
    const operation: Operation = named;
    if (OWNER_OPERATIONS.includes(operation)) {
      if (account.role !== "owner") throw refusal("validation_failed");
      if (level !== "aal2") throw refusal("two_step_required");
    }
    return { body, operation, accountId: account.id };
  }

  /** What the script says to this call, if anything, and the way to use up its ticket. */
  async function run({ body, operation, accountId }: ReturnType<typeof admit>, call: BrokerCall) {
    const ticket =
      body["ticket"] === undefined ? { accountId, operation, completed: false } : tickets.get(body["ticket"]);
    if (ticket?.accountId !== accountId || ticket.operation !== operation) throw refusal("ticket_invalid");
    if (ticket.completed) throw refusal("already_completed");
    if (broker.allowance <= 0) throw refusal("rate_limited", 30);
    broker.allowance -= 1;
    broker.calls.push(call);
    const scripted = scripts.get(operation)?.shift();
    const said = typeof scripted === "function" ? await scripted(call) : scripted;
    if (typeof said === "object" && "refuse" in said) throw refusal(said.refuse, said.retryAfterSeconds);
    return { said, complete: () => void (ticket.completed = true) };
  }

  server.route("GET /status", (request) => {
    const reason = reasonAgainst(sessionOf(request).account);
    return { json: { configured: true, aiEligible: !reason, reason } };
  });

  server.route("POST /ai/ticket", (request) => {
    const { operation, accountId } = admit(request);
    const ticket = randomUUID();
    tickets.set(ticket, { accountId, operation, completed: false });
    return { json: { ok: true, ticket } };
  });

  server.route("POST /ai/picture", async (request) => {
    const admitted = admit(request);
    const { body, operation } = admitted;
    const { prompt, shape } = body;
    if (operation !== "generate-picture" || !hasText(prompt) || !isPictureShape(shape))
      throw refusal("validation_failed");
    const { said, complete } = await run(admitted, { operation, system: prompt, messages: [] });
    const picture = said instanceof Uint8Array ? said : plainPicture(prompt, shape);
    complete();
    return { json: { ok: true, image: Buffer.from(picture).toString("base64"), format: "webp", shape } };
  });

  server.route("POST /ai", async (request) => {
    const admitted = admit(request);
    const { ticket: _ticket, ...call } = admitted.body as unknown as BrokerCall & { ticket?: string };
    const hasMessages = Array.isArray(call.messages) && call.messages.length > 0;
    if (!isAiOperation(call.operation) || !isText(call.system) || !hasMessages)
      throw refusal("validation_failed");
    const { said = await plainAnswer(call), complete } = await run(admitted, call);
    if (said instanceof Uint8Array) throw new Error("a picture was scripted for a text operation");
    const finish = (content: string) => {
      complete();
      const usage = {
        inputTokens: Math.ceil(request.bytes.length / 4),
        outputTokens: Math.ceil(content.length / 4),
        cacheReadTokens: 1000,
      };
      return { ok: true, content, model: MODEL, usage };
    };
    const pieces = isText(said) ? inPieces(said, broker.pieceDelayMs) : said;
    if (request.headers.accept?.includes("text/event-stream")) {
      return {
        headers: { "content-type": "text/event-stream; charset=utf-8" },
        body: inOddChunks(events(pieces, finish)),
      };
    }
    let content = "";
    for await (const piece of isText(said) ? [said] : said) content += piece;
    return { json: finish(content) };
  });

  return broker;
};

function reasonAgainst({ standing, emailConfirmed }: Session["account"]) {
  if (standing !== "active") return "account_not_active";
  return emailConfirmed ? undefined : "email_unverified";
}

async function plainAnswer(call: BrokerCall): Promise<string> {
  const file = (await import(`./broker-answers/${call.operation}.ts`)) as { default: PlainAnswer };
  const answer = await file.default(call);
  return isText(answer) ? answer : JSON.stringify(answer);
}

/** Cut anywhere, also inside an escape and between the halves of a character. */
async function* inPieces(text: string, delayMs: number): AsyncGenerator<string> {
  for (let at = 0, length = 1; at < text.length; at += length, length = ((length * 5 + 3) % 23) + 1) {
    yield text.slice(at, at + length);
    if (delayMs > 0) await pause(delayMs);
  }
}

async function* events(
  pieces: AsyncIterable<string>,
  finish: (content: string) => unknown,
): AsyncGenerator<string> {
  yield ": keep-alive\r\n\r\n";
  let content = "";
  for await (const text of pieces) {
    content += text;
    const end = content.length % 2 === 0 ? "\r\n" : "\n";
    yield `event: delta${end}data: ${JSON.stringify({ text })}${end}${end}`;
  }
  yield `event: done\ndata: ${JSON.stringify(finish(content))}\n\n`;
}

/** Each event leaves in two parts, cut without regard to lines and characters. */
async function* inOddChunks(texts: AsyncIterable<string>): AsyncGenerator<Uint8Array> {
  let count = 0;
  for await (const text of texts) {
    const bytes = Buffer.from(text);
    const cut = 1 + ((++count * 7) % (bytes.length - 1));
    yield bytes.subarray(0, cut);
    yield bytes.subarray(cut);
  }
}
