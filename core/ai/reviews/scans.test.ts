/*
 * Runs both scans from end to end against a scripted sender and a world held in memory, so neither
 * the network nor the disk is used. `scripted` supplies the loader and the sender in place of the
 * real ones and records the calls. The tests then check two sides: the prompt and messages that
 * went out, and the findings, usage, model and error that came back. The order of neighbours is
 * tested directly on pickCrossReferences.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { NO_USAGE, type SendMessageResult } from "../../../common/ai/ai-call.ts";
import type { SendMessageOptions } from "../client/send-message.ts";
import { entry } from "../lore/entry-testing.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";
import { pickCrossReferences } from "./cross-references.ts";
import { runLoreReviewScan } from "./lore-review-scan.ts";
import { runRuleContradictionScan } from "./rule-contradiction-scan.ts";

// Silences the warnings and lets a test count them. `void` matters, since Vitest would take a
// function returned from beforeEach, as the spy is, for a cleanup to run.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => undefined));
afterEach(() => vi.restoreAllMocks());

/**
 * `retry_after` is there to be lost: runScan copies only the kind and the message into its result,
 * and the expected errors below have just those two.
 */
const OFFLINE: SendMessageResult = {
  ok: false,
  error: { kind: "network", message: "Away.", retry_after: 3 },
};

/**
 * A text becomes a successful answer that costs 10 input tokens, from a model named after the
 * number of the call. A result object is handed back as it is. What is returned can be passed as
 * the options of a scan.
 */
function scripted(world: RetrievalEntry[], ...answers: (string | SendMessageResult)[]) {
  const calls: SendMessageOptions[] = [];
  const send = (call: SendMessageOptions) => {
    // push returns the new length, so the first call takes answer 0. A call beyond the script gets
    // OFFLINE.
    const answer = answers[calls.push(call) - 1] ?? OFFLINE;
    const usage = { ...NO_USAGE, input_tokens: 10 };
    return Promise.resolve(
      typeof answer === "string"
        ? { ok: true as const, content: answer, model: `m${calls.length}`, usage }
        : answer,
    );
  };
  return { calls, send, loadEntries: () => Promise.resolve(world) };
}

describe("a lore review", () => {
  // Mira's body has 2008 characters, well past the 1500 at which a neighbour is cut, and Quay's is
  // one past it. The link to Quay comes last in Mira's body.
  const world = [
    entry("character", "Mira", { b: false, B: [{ x: 1 }], a: "" }, `${"long ".repeat(400)}[[quay]]`),
    entry("place", "Quay", {}, "q".repeat(1501)),
  ];
  const finding = {
    detection_class: "frontmatter-body",
    severity: "high",
    title: "T",
    description: "D",
    evidence: " E ",
    suggested_action: "S",
  };
  const good = JSON.stringify({ findings: [finding] });

  test("sends the target whole with sorted fields, and its neighbours cut", async () => {
    const broker = scripted(world, good);
    await runLoreReviewScan("", "mira", broker);
    // Proves three things at once: "B" sorts before "b", the empty `a` is gone while false stays,
    // and the whole body follows.
    expect(broker.calls[0]?.system).toContain(
      `    B: {"x":1}\n    b: false\n    id: mira\n    name: Mira\n  body:\n    ${world[0]?.body}\n`,
    );
    expect(broker.calls[0]?.system).toContain(`    ${"q".repeat(1500)} …[truncated]`);
  });

  test("keeps the sound findings under ids that the next scan gives again, and drops the others without a retry", async () => {
    // The first element tries to name another entry and mixes bad values into the related ids. The
    // second has a severity in the wrong case. The third quotes a fence, which would break the
    // answer apart if fences were looked for before parsing the whole.
    const elements = [
      { ...finding, entry_id: "other", related_entry_ids: ["a", "", 3, " b"] },
      { ...finding, severity: "High" },
      { ...finding, evidence: `${"e".repeat(200)}\`\`\` x \`\`\`` },
    ];
    const { findings } = await runLoreReviewScan(
      "",
      "mira",
      scripted(world, JSON.stringify({ findings: elements })),
    );
    // The third id stops after the 200 letters, so the quoted fence is not part of it.
    expect(findings).toMatchObject([
      { id: "frontmatter-body::mira::E", entry_id: "mira", evidence: " E ", related_entry_ids: ["a", " b"] },
      { id: `frontmatter-body::mira::${"e".repeat(200)}` },
    ]);
    expect(console.warn).toHaveBeenCalledExactlyOnceWith(
      '[devadidov] lore-review parse: dropped 1 malformed finding: #1 "T"',
    );
  });

  // Tokens tell how many calls were answered, at 10 apiece. A failed call is not retried, though a
  // good answer is waiting, and a failed retry keeps the usage and model of the first call. In the
  // last case the good third answer is not asked for, so the total stays at 20.
  test.each<[string, (string | SendMessageResult)[], object]>([
    [
      "a fenced block amid prose",
      [`Sure!\n\`\`\`JSON\n${good}\n\`\`\` Done.`],
      { found: 1, tokens: 10, model: "m1" },
    ],
    [
      "a failed call",
      [OFFLINE, good],
      { found: 0, tokens: 0, model: "", error: { kind: "network", message: "Away." } },
    ],
    ["a retry that recovers", ["[]", good], { found: 1, tokens: 20, model: "m2" }],
    [
      "a retry that fails",
      ["Prose", OFFLINE],
      { found: 0, tokens: 10, model: "m1", error: { kind: "network", message: "Away." } },
    ],
    [
      "two unreadable answers",
      ["Prose", "{}", good],
      {
        found: 0,
        tokens: 20,
        model: "m2",
        error: { kind: "bad-response", message: expect.stringContaining("twice") },
      },
    ],
  ])("answers %s", async (_name, answers, expected) => {
    const { findings, usage, ...rest } = await runLoreReviewScan("", "mira", scripted(world, ...answers));
    // `rest` holds the model and, after a failure, the error, so an error that was not expected
    // fails the comparison.
    expect({ found: findings.length, tokens: usage.input_tokens, ...rest }).toEqual(expected);
  });

  test("shows the model its unreadable answer when it asks again", async () => {
    const broker = scripted(world, "Prose", good);
    await runLoreReviewScan("", "mira", broker);
    expect(broker.calls[1]?.messages).toMatchObject([
      { role: "user" },
      { role: "assistant", content: "Prose" },
      { role: "user" },
    ]);
  });

  // An absent entry gives an empty result without an error, while a failed load is reported as
  // one. The empty list of calls covers both runs, as they share one broker.
  test("asks nothing about an entry that is not there, or in a world that cannot be read", async () => {
    const broker = scripted(world);
    expect(await runLoreReviewScan("", "gone", broker)).toEqual({ findings: [], usage: NO_USAGE, model: "" });
    const unread = await runLoreReviewScan("", "mira", {
      ...broker,
      loadEntries: () => Promise.reject(new Error("EIO")),
    });
    expect([unread.error?.kind, broker.calls]).toEqual(["load-failed", []]);
  });

  test("takes the most mentioned neighbours first, then those of the fields", () => {
    // `b` is mentioned twice, `a` and `c` once, and `c` goes before `a` because a field names it
    // too. `d` and `e` are in the field alone, so their ids decide, and the cap of 4 cuts `e`. The
    // target itself and the unknown "gone" do not appear.
    const target = entry(
      "place",
      "T",
      { near: ["[[e]]", "[[d]]", "[[c]]"] },
      "[[a]] [[b]] [[b|B]] [[c]] [[t]] [[gone]]",
    );
    const others = ["A", "B", "C", "D", "E"].map((name) => entry("place", name));
    expect(pickCrossReferences(target, [target, ...others], 4).map(({ id }) => id)).toEqual([
      "b",
      "c",
      "a",
      "d",
    ]);
  });
});

test("a check of a rule sends the two entries alone, and numbers the findings that it takes", async () => {
  // The event comes before the rule and has the same id, so taking the first match would pick the
  // wrong one. Mira is linked from Quay's body, yet must stay out of the prompt.
  const world = [
    entry("place", "Quay", { sizes: [1, true, "big"], map: { x: 1 }, blank: " " }, " Iron nails. [[mira]]"),
    entry("character", "Mira"),
    entry("event", "No iron"),
    entry("rule", "No iron", { constraint: "None at all.", status: "draft" }, " "),
  ];
  // The first is kept for its evidence alone, the second has a severity in the wrong case, the
  // third has no text, and the fourth therefore becomes number 1.
  const elements = [
    { severity: "low", evidence: "Iron" },
    { severity: "HIGH", title: "T" },
    { severity: "low" },
    { severity: "high", title: "T", description: "One\n two " },
  ];
  const broker = scripted(world, JSON.stringify({ findings: elements }));
  const { findings } = await runRuleContradictionScan("", "no-iron", "quay", broker);
  // Compares everything after the heading exactly, so an extra field or entry would fail it. The
  // rule's status and blank body, and Quay's map and blank field, are absent.
  expect(broker.calls[0]?.system.split("--- RULE ---\n")[1]).toBe(
    "RULE NAME: No iron\nCONSTRAINT: None at all.\nSCOPE: (none stated)\nCONSEQUENCE: (none stated)\n\n--- ENTRY ---\nENTRY NAME: Quay\nENTRY TYPE: place\nENTRY FIELDS:\n    id: quay\n    sizes: 1, big\nENTRY BODY:\n    Iron nails. [[mira]]",
  );
  expect(findings).toMatchObject([
    { id: "rule-contra:no-iron:quay:0", message: "Possible contradiction" },
    { id: "rule-contra:no-iron:quay:1", description: "One\n two", message: "One two" },
  ]);
  // Reversed, the rule comes before the event, so the entry is found correctly only if the rule
  // has been set aside first. No answer is scripted, since just the prompt matters here.
  const namesakes = scripted(world.toReversed());
  await runRuleContradictionScan("", "no-iron", "no-iron", namesakes);
  expect(namesakes.calls[0]?.system).toContain("ENTRY TYPE: event");
});
