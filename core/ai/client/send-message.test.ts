import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type Broker, brokerStandIn } from "../../../test/services/broker.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import type { Fault } from "../../../test/services/frame/faults.ts";
import { type StandIns, startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { callBrokerPicture, fetchBrokerStatus } from "./broker-client.ts";
import { sendMessage, type SendMessageOptions } from "./send-message.ts";

let standIns: StandIns;
let broker: Broker;
// Counts such as "one request received" hold only because no test shares a broker with the one
// before it.
beforeEach(async () => {
  standIns = await startStandIns();
  broker = await standIns.use(brokerStandIn);
});
afterEach(() => standIns[Symbol.asyncDispose]());

/**
 * Anchored at both ends, so a fault planted here leaves `/ai/ticket` and `/ai/picture` alone and
 * the call gets as far as the action itself.
 */
const TEXT_ROUTE = /^POST \/ai$/;
/**
 * The test's options are spread last, so an `env` or `getAccessToken` of its own wins over the one
 * from `broker.as()`.
 */
const send = (options: Partial<SendMessageOptions> = {}) =>
  sendMessage({
    operation: "assistant",
    system: "S",
    messages: [{ role: "user", content: "Q" }],
    ...broker.as(),
    ...options,
  });
const sent = (path: string) => broker.server.received.filter((request) => request.path === path);
/**
 * A "refuse" fault serves as a canned answer here: its status is 200 unless `reply` brings
 * another.
 */
const answerWith = (
  reply: { status?: number; json?: unknown; text?: string; headers?: Record<string, string> },
  on: Fault["on"] = TEXT_ROUTE,
) => broker.server.fault({ kind: "refuse", status: 200, on, ...reply });

/**
 * A reset is noted as a mark among the pieces of text, so a test can split what was heard at the
 * point where the call began again.
 */
function listen() {
  const heard: string[] = [];
  const onStreamEvent: SendMessageOptions["onStreamEvent"] = (event) =>
    void heard.push(event.type === "reset" ? "<reset>" : event.text);
  return { heard, onStreamEvent };
}

describe("a text call", () => {
  test("sends its own fields and the ticket, to the address's origin, and nothing else", async () => {
    broker.script("assistant", "A");
    const message = { role: "user", content: "Q", secret: "stays here" } as const;
    // The blanks, path and query around the origin must all fall away, or the request would not
    // arrive at `/ai`.
    const env = { HALVEK_BROKER_URL: ` ${broker.server.url}/ai?x=1 ` };
    const result = await send({ env, messages: [message], maxTokens: 9, sharedContext: false });
    expect(result).toMatchObject({
      ok: true,
      content: "A",
      usage: { output_tokens: 1, cache_creation_tokens: 0 },
    });
    // The pattern spans the whole body, so any additional field fails it. `secret` is gone because
    // only role and content are copied, `sharedContext` because only `true` is sent, and the
    // ticket stands last because it is added to the finished request.
    expect(sent("/ai")[0]?.bytes.toString()).toMatch(
      /^{"operation":"assistant","system":"S","messages":\[{"role":"user","content":"Q"}],"maxOutputTokens":9,"ticket":"[\w-]+"}$/,
    );
  });

  test("sends no half of a character that a cut has left", async () => {
    broker.script("assistant", "A");
    // The wave takes two UTF-16 units. The first cut keeps "a", the space and the leading half;
    // the second keeps only the trailing half. Each lone half becomes one U+FFFD.
    await send({ system: "a 🌊".slice(0, 3), messages: [{ role: "user", content: "🌊".slice(1) }] });
    expect(sent("/ai")[0]?.bytes.toString()).toContain(
      '"system":"a \ufffd","messages":[{"role":"user","content":"\ufffd"}]',
    );
  });

  // All four cases end in `openLine`, before a ticket is asked for, which is why the broker must
  // have received nothing at all.
  test.each<[string, Partial<SendMessageOptions>, string]>([
    ["no address", { env: {} }, "not configured in this build"],
    [
      "plain http to another computer",
      { env: { HALVEK_BROKER_URL: "http://10.0.0.2" } },
      "not configured in this build",
    ],
    ["no token", { getAccessToken: () => null }, "signed in"],
    [
      "a sign-in that cannot be told",
      { getAccessToken: () => Promise.reject(new Error()) },
      "Could not reach",
    ],
  ])("sends nothing with %s", async (_name, options, sentence) => {
    expect(await send(options)).toMatchObject({ error: { message: expect.stringContaining(sentence) } });
    expect(broker.server.received).toEqual([]);
  });

  // A wait of 2.5 seconds is rounded up to 3, and a negative one is dropped. "constructor" is a
  // name that plain objects inherit, so a careless lookup would find it; the status must decide
  // instead. Only 200 counts as success, so the 201 fails despite its well-formed body.
  test.each([
    [
      { status: 429, json: { error: "rate_limited", retryAfterSeconds: 2.5 } },
      { kind: "rate-limit", retry_after: 3 },
    ],
    [{ status: 504, json: { error: "provider_timeout", retryAfterSeconds: -1 } }, { kind: "timeout" }],
    [{ status: 503, text: "down for their own reasons" }, { kind: "server-error" }],
    [{ status: 502, json: { error: "constructor" } }, { kind: "server-error" }],
    [{ status: 401 }, { kind: "no-key" }],
    [{ status: 404 }, { kind: "unknown" }],
    [{ status: 201, json: { ok: true, content: "A", model: "m" } }, { kind: "unknown" }],
    [{ status: 307, headers: { location: "/elsewhere" } }, { kind: "unknown" }],
    [{ text: "<html>" }, { kind: "bad-response" }],
    [{ json: { ok: true, content: "A", model: "" } }, { kind: "bad-response" }],
  ])("reads %j as %j, and does not ask again", async (reply, error) => {
    answerWith(reply);
    expect(await send()).toEqual({
      ok: false,
      error: { ...error, message: expect.stringContaining("Tavro AI") },
    });
    // One ticket and one action: an answer that arrived is final, however bad, and the redirect is
    // not followed either.
    expect(broker.server.received.map(({ path }) => path)).toEqual(["/ai/ticket", "/ai"]);
  });

  test("takes an empty answer, and counts what is no amount as nothing", async () => {
    answerWith({
      json: {
        ok: true,
        content: "",
        model: "m",
        usage: { inputTokens: -5, outputTokens: "7", cacheReadTokens: 2 },
      },
    });
    // The negative count, the count given as text and the missing one all become 0; only the 2 is
    // kept.
    const usage = { input_tokens: 0, output_tokens: 0, cache_read_tokens: 2, cache_creation_tokens: 0 };
    expect(await send()).toEqual({ ok: true, content: "", model: "m", usage });
  });

  test.each<[Fault, string]>([
    [{ kind: "drop" }, "network"],
    [{ kind: "refuse", status: 200, json: { ok: true, ticket: "" } }, "bad-response"],
    [{ kind: "refuse", status: 403, json: { error: "email_unverified" } }, "invalid-key"],
  ])("ends at a ticket that meets %j", async (fault, kind) => {
    broker.server.fault({ ...fault, on: "/ai/ticket" });
    expect(await send()).toMatchObject({ error: { kind } });
    // The single request is the one for the ticket: it is not repeated, and no action follows it.
    expect(broker.server.received).toHaveLength(1);
  });
});

describe("the one retry", () => {
  test("sends the same bytes again after a broken line, and no third time", async () => {
    // Without `times` the fault meets both attempts. Comparing the rest with `[first]` then proves
    // that there were exactly two and that the second carried the same ticket.
    broker.server.fault({ kind: "drop", on: TEXT_ROUTE });
    expect(await send()).toMatchObject({ error: { kind: "network" } });
    const [first, ...others] = sent("/ai").map(({ bytes }) => bytes.toString());
    expect(others).toEqual([first]);
  });

  test("does not run the action twice when its answer was lost", async () => {
    // The action runs but its answer is lost. The retry brings the same ticket, so the broker
    // reports the action as completed instead of running it again, and the caller gets an error
    // although the model did run.
    broker.server.fault({ kind: "lose-answer", on: TEXT_ROUTE, times: 1 });
    expect(await send()).toMatchObject({ error: { message: expect.stringContaining("already completed") } });
    expect(broker.calls).toHaveLength(1);
  });

  test("is not made without a ticket", async () => {
    answerWith({ status: 404 }, "/ai/ticket");
    // The fault strikes only once, so a second attempt would have got through; the network error
    // shows that none was made.
    broker.server.fault({ kind: "drop", on: TEXT_ROUTE, times: 1 });
    expect(await send()).toMatchObject({ error: { kind: "network" } });
    expect(sent("/ai").map(({ json }) => json)).toEqual([
      expect.not.objectContaining({ ticket: expect.anything() }),
    ]);
  });

  test("is not made for a whole answer that was cut off, nor after the deadline", async () => {
    // Once an unstreamed answer has begun, a break leaves a reply without a readable body, which
    // counts as answered and so is not retried.
    broker.server.fault({ kind: "drop-after", bytes: 5, on: TEXT_ROUTE, times: 1 });
    expect(await send()).toMatchObject({ error: { kind: "bad-response" } });
    const { heard, onStreamEvent } = listen();
    broker.server.fault({ kind: "stall", on: TEXT_ROUTE });
    // The 20 ms apply to the action alone, since the ticket request has its own limit. A retry
    // would have sent a reset to the listener first, so an empty `heard` rules one out.
    expect(await send({ timeoutMs: 20, onStreamEvent })).toMatchObject({ error: { kind: "network" } });
    expect(heard).toEqual([]);
  });
});

describe("a streamed answer", () => {
  // Its letters and emoji take one to four bytes each, so chunks can end inside a character.
  // Repeated twelve times it exceeds 200 bytes, so the cut below falls before its end.
  const ANSWER = "Mïra 🐉 спит. ".repeat(12);

  test("arrives whole from odd chunks, and begins again after a broken line", async () => {
    broker.script("assistant", ANSWER, ANSWER);
    broker.server.fault({ kind: "drop-after", bytes: 200, on: TEXT_ROUTE, times: 1 });
    const { heard, onStreamEvent } = listen();
    expect(await send({ onStreamEvent })).toMatchObject({ ok: true, content: ANSWER });
    // Exactly two parts mean exactly one reset: the start of a preview that no longer counts, then
    // the whole answer from its beginning.
    expect(heard.join("").split("<reset>")).toEqual([expect.stringMatching(/^M/), ANSWER]);
  });

  test("is not lost to a listener that throws", async () => {
    broker.script("assistant", ANSWER);
    // If the error got out of `tellListener`, the stream reader would take it for a broken line
    // and give up the answer.
    const onStreamEvent = () => {
      throw new Error("a faulty preview");
    };
    expect(await send({ onStreamEvent })).toMatchObject({ ok: true, content: ANSWER });
  });

  const done = (content: string) =>
    `event: done\ndata: ${JSON.stringify({ ok: true, content, model: "m" })}\n\n`;
  // A delta that is not JSON is skipped, but a closing event that is not JSON is a bad response.
  // The first "done" ends the reading, so "second" is never seen. The rate limit lacks its blank
  // line and still counts, because the parser completes the last event at the end. Deltas without
  // a closing event are a broken line, whatever text they brought.
  test.each([
    [`\uFEFFevent: delta\ndata: {oops\n\n${done("first")}${done("second")}`, { content: "first" }],
    ["event: done\ndata: {oops\n\n", { error: { kind: "bad-response" } }],
    ['event: error\ndata: {"error":"rate_limited","retryAfterSeconds":30}', { error: { retry_after: 30 } }],
    ['event: error\ndata: {"error":"new","status":401}', { error: { kind: "no-key" } }],
    ['event: delta\ndata: {"text":"all but the end"}\n\n', { error: { kind: "network" } }],
  ])("takes its outcome from the closing event alone: %j", async (text, result) => {
    answerWith({ text, headers: { "content-type": "Text/Event-Stream" } });
    expect(await send(listen())).toMatchObject(result);
  });
});

describe("a picture", () => {
  const draw = () => callBrokerPicture({ prompt: "A heron", shape: "square" }, broker.as());

  test("comes as bytes, after one retry if need be", async () => {
    broker.script("generate-picture", Uint8Array.of(1, 2, 3, 4));
    broker.server.fault({ kind: "drop", on: "/ai/picture", times: 1 });
    expect(await draw()).toEqual({
      kind: "ok",
      bytes: Buffer.of(1, 2, 3, 4),
      format: "webp",
      shape: "square",
    });
  });

  // Each case spoils one field of an answer that would otherwise be taken. The image texts need a
  // strict check, since Node's own base64 decoding skips or tolerates such faults instead of
  // reporting them.
  test.each([
    { image: "AAAA\nAAAA" },
    { image: "AAAA===" },
    { image: "A" },
    { format: "png" },
    { shape: "round" },
  ])("is not taken with %j", async (fault) => {
    answerWith(
      { json: { ok: true, image: "AAAA", format: "webp", shape: "square", ...fault } },
      "/ai/picture",
    );
    expect(await draw()).toEqual({ kind: "bad-response" });
  });
});

describe("the status", () => {
  test("follows the account, and runs no model", async () => {
    const options = broker.as(PEOPLE.ada);
    const account = standIns.accounts.byEmail(PEOPLE.ada.email)!;
    expect(await fetchBrokerStatus(options)).toEqual({ kind: "eligible" });
    account.emailConfirmed = false;
    expect(await fetchBrokerStatus(options)).toEqual({ kind: "ineligible", reason: "email_unverified" });
    // This comes last because a signed-out caller gets a 401, which would hide the account's
    // standing.
    standIns.accounts.endSessionsOf(account);
    expect(await fetchBrokerStatus(options)).toEqual({ kind: "signed-out" });
    // Equality with everything received shows that neither a ticket nor an action was asked for.
    expect(sent("/status")).toEqual(broker.server.received);
  });

  // A status other than 200 or 401 reads as "not-configured". In a 200, `configured` must be true
  // before eligibility counts, and an unknown reason is refused, not passed on.
  test.each<[Fault, string]>([
    [{ kind: "drop" }, "unreachable"],
    [{ kind: "refuse", status: 500 }, "not-configured"],
    [{ kind: "refuse", status: 200, json: { aiEligible: true } }, "bad-response"],
    [
      { kind: "refuse", status: 200, json: { configured: true, aiEligible: false, reason: "new" } },
      "bad-response",
    ],
  ])("reads %j as %s", async (fault, kind) => {
    broker.server.fault(fault);
    expect(await fetchBrokerStatus(broker.as())).toEqual({ kind });
  });
});
