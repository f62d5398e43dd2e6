/*
 * Runs the conversation store against a real file in a temporary folder that is made anew for each
 * test and removed after it. Most tests write the file directly with `seed`, call the store, and
 * then compare the file's content or the list that the store returns. Comparing both matters,
 * because records that the store cannot understand stay in the file but are left out of the list.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Conversations, createConversations } from "./conversations.ts";

let folder: string;
let file: string;
let store: Conversations;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-conversations-"));
  file = join(folder, "halvek-assistant-conversations.json");
  store = createConversations(folder);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

/**
 * A record that passes `isConversation`. The name "N" stands twice beside a small "n", to show
 * that resolving is exact and reaches every match; `formerModel` is a member that the store does
 * not know and must keep.
 */
const OLD = {
  id: "old",
  title: "Old",
  createdAt: "2020-01-01T00:00:00.000Z",
  updatedAt: "2020-01-01T00:00:00.000Z",
  messages: [
    {
      id: "m",
      role: "assistant",
      content: "A",
      timestamp: "t",
      missingEntities: [{ name: "N" }, { name: "n" }, { name: "N" }],
    },
  ],
  tokenUsageTotal: { input: 1, output: 1, cache_read: 1, cache_write: 1 },
  estimatedCostGbp: 0,
  formerModel: "kept",
};
/**
 * Version 7 differs from the 1 that the store writes, and the text is not indented, so any rewrite
 * of the file shows.
 */
const seed = (...conversations: unknown[]) =>
  writeFile(file, JSON.stringify({ schemaVersion: 7, conversations }));

test("changes issued together all survive, beside what this version does not understand", async () => {
  // The role "system" fails `isMessage`, which takes the whole conversation out of the list.
  const strange = { ...OLD, id: "strange", messages: [{ id: "s", role: "system" }] };
  await seed(strange, OLD, 3);
  const tokenUsage = { input: 10, output: 5, cache_read: 0, cache_write: 0 };
  // None waits for the one before. If two of them started from the same reading, the later write
  // would lose the other's change.
  await Promise.all([
    store.appendMessage("old", { id: "q", role: "user", content: "Q", timestamp: "t", tokenUsage, extra: 1 }),
    store.renameConversation("old", ` ${"t".repeat(80)}`),
    store.resolveEntity("old", "m", "N", "n-1"),
  ]);
  const resolved = { name: "N", resolvedToEntryId: "n-1" };
  const changed = {
    ...OLD,
    title: "t".repeat(60),
    updatedAt: expect.not.stringMatching(/^2020/),
    tokenUsageTotal: { input: 11, output: 6, cache_read: 1, cache_write: 1 },
    messages: [
      { ...OLD.messages[0], missingEntities: [resolved, { name: "n" }, resolved] },
      { id: "q", role: "user", content: "Q", timestamp: "t", tokenUsage },
    ],
  };
  expect(JSON.parse(await readFile(file, "utf8"))).toEqual({
    schemaVersion: 1,
    conversations: [strange, changed, 3],
  });
  expect(await store.listConversations()).toEqual([changed]);
});

// The second title is exactly 60 characters once its white space is folded, and stays whole. The
// third has 61: it is cut to 59, loses the space at its end and gains the ellipsis.
test.each([
  [" \n", "Untitled conversation"],
  [`a\n\t${"b".repeat(58)}`, `a ${"b".repeat(58)}`],
  [`${"a".repeat(58)} bc`, `${"a".repeat(58)}…`],
])("a new conversation stands first and is named after %j", async (initialQuestion, title) => {
  await seed(OLD);
  await store.createConversation({ initialQuestion });
  expect((await store.listConversations()).map((one) => one.title)).toEqual([title, "Old"]);
});

// In the first case both the id and the title are bad: the conversation is looked up before the
// title is checked.
test.each<[string, () => Promise<unknown>]>([
  ["Conversation not found: x", () => store.renameConversation("x", " ")],
  ["Title must not be empty", () => store.renameConversation("old", " ")],
  ["Message not found: x", () => store.markProposalSaved("old", "x", "e")],
  ["Message has no proposed entry to mark saved", () => store.markProposalSaved("old", "m", "e")],
  ["Entity not found in message.missingEntities: X", () => store.resolveEntity("old", "m", "X", "e")],
  ["tight, balanced or wide", () => store.setConversationContextBudgetMode("old", "vast")],
  ["not kept", () => store.appendMessage("old", { role: "system", content: "" })],
  ["not kept", () => store.appendMessage("old", { role: "user", content: "", tokenUsage: { input: 1 } })],
])("refuses with “%s” and leaves the file alone", async (sentence, change) => {
  await seed(OLD);
  const before = await readFile(file, "utf8");
  await expect(change()).rejects.toThrow(sentence);
  expect(await store.deleteConversation("x")).toBe(false);
  expect(await readFile(file, "utf8")).toBe(before);
});

// The first text fails in `JSON.parse`; the second parses, but its `conversations` is no array.
test.each(['{"conversations": [{"cut', '{"conversations": {}}'])(
  "keeps the damaged file %s aside before the first change",
  async (text) => {
    await writeFile(file, text);
    expect(await store.listConversations()).toEqual([]);
    await store.createConversation({ initialQuestion: "Q" });
    const aside = (await readdir(folder)).find((name) => name.includes("unreadable")) ?? "";
    expect(await readFile(join(folder, aside), "utf8")).toBe(text);
  },
);

test("refuses a change when the file cannot be read at all", async () => {
  // A folder in the file's place makes the reading itself fail, unlike damaged text, which can be
  // set aside.
  await mkdir(file);
  expect(await store.listConversations()).toEqual([]);
  await expect(store.createConversation({ initialQuestion: "Q" })).rejects.toThrow("EISDIR");
});
