import { expect, test } from "vitest";
import { accountStandIn } from "../../test/services/account.ts";
import { brokerStandIn } from "../../test/services/broker.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { signIn } from "../../test/signed-in.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";

/**
 * The portrait and the character share the id mira, so a lookup by id has two candidates. The
 * calendar configuration is broken JSON, and the questions below are answered all the same.
 */
const FILES = {
  "assets/mira.md": "---\nname: Mira\n---\nHer portrait.",
  "characters/mira.md": "---\nname: Mira\n---\nShe suffers lore drift.",
  "places/quay.md": "---\nname: Quay\n---\nA stub-contradiction.",
  "spells/spark.md": "---\nname: Spark\n---\n",
  "calendars/_config.json": "{damaged",
};
const question = { question: "Who is Mira?", conversationHistory: [], options: {} };

test("the page says what to ask, and the core alone what goes with it", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  await using home = await worldOnDisk(FILES);
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const { bridge } = core;
  await signIn(bridge);

  const picture = await bridge.anthropicSendMessage({ operation: "generate-picture" } as never);
  expect([picture, broker.server.received]).toMatchObject([{ error: { kind: "bad-response" } }, []]);
  broker.script("world-builder", "A");
  // The role "system" turns into "user" and the number 3 into an empty text; null is read as a
  // mapping without fields. Both items thus reach the broker as the same empty user message, and
  // model and sharedContext do not reach it.
  const messages = [{ role: "system", content: 3 }, null];
  await bridge.anthropicSendMessage({
    operation: "world-builder",
    messages,
    model: "best",
    sharedContext: true,
  } as never);
  const empty = { role: "user", content: "" };
  expect(broker.calls).toEqual([{ operation: "world-builder", system: "", messages: [empty, empty] }]);

  const pushed = new Map<string, string>();
  bridge.onAssistantAskStream(({ streamId, text }) => pushed.set(streamId, text));
  await bridge.halvekContextPinEntry("quay");
  // A stream id may have up to 128 characters. With 129 the question is still answered but no text
  // is pushed, which is why the map ends with one entry.
  for (const streamId of ["s".repeat(128), "s".repeat(129)]) {
    broker.script("assistant", '{"answer": "A pacer."}');
    // Pins named by the page are not read: spark stays out of the retrieved entries, while quay,
    // pinned through the core just before, is among them.
    const options = { pinnedEntryIds: ["spark"], contextBudgetMode: "vast" } as never;
    const answer = await bridge.assistantAsk({ ...question, options, streamId });
    expect(answer).toMatchObject({ answer: "A pacer.", retrievedEntryIds: ["quay", "mira"] });
  }
  expect([...pushed]).toEqual([["s".repeat(128), "A pacer."]]);
  // The picture of the same id is not who was meant.
  expect(broker.calls.at(-1)?.system).toContain("[character] Mira");
});

test("a development build answers without a broker while its switches are on", async () => {
  await using home = await worldOnDisk(FILES);
  const env = {
    DEVADIDOV_ASSISTANT_STUB: "1",
    DEVADIDOV_LORE_REVIEW_STUB: "1",
    DEVADIDOV_RULE_CONTRADICTION_STUB: "1",
  };
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env });
  // Or no screen would ask.
  expect(await core.bridge.halvekAiStatus()).toEqual({ kind: "eligible" });
  expect(await core.bridge.assistantAsk(question)).toMatchObject({
    answer: expect.stringContaining("[[mira|Mira]]"),
  });
  expect(await core.bridge.loreReviewScanEntry({ entry_id: "mira" })).toMatchObject({
    findings: [{ evidence: "she suffers lore drift." }],
  });
  // The world above has no entry called law, yet the finding's id is built from it.
  const pair = await core.bridge.ruleContradictionScanPair({ rule_id: "law", entry_id: "quay" });
  expect(pair).toMatchObject({ findings: [{ id: "rule-contra:law:quay:0" }] });
});
