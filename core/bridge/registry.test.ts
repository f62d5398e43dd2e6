/*
 * Checks what the registry promises for any handler, by registering small handlers on a test
 * bridge and asking them as a page would. Covered are the owner gate, saves that name their world,
 * the wording of disk errors and the guard on the sender. Each test makes its own bridge, but the
 * active world is shared by the module, so the test that sets it must also clear it.
 */
import { expect, test, vi } from "vitest";
import { bridgeCalls } from "../../common/bridge/calls.ts";
import type { AppWindow, MessageSender } from "../../runtime/index.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { isMainWindowSender, senderGuard } from "../shell/sender-guard.ts";
import { isOwnerOnly } from "./registry.ts";
import { createTestBridge } from "./registry-testing.ts";

const { packRegistryList, discordInviteFriend } = bridgeCalls;

test("pack authoring is only ever registered behind the owner gate", () => {
  const { registry } = createTestBridge();
  // The refusal comes while registering and not at the first question, and it names the channel at
  // fault.
  expect(() => registry.handle(packRegistryList, () => [])).toThrow("pack-registry:list");
  // Not every member of the table needs to have a channel, hence the check before the prefix is
  // compared.
  const behindTheGate = Object.values(bridgeCalls).filter(
    (member) => "channel" in member && isOwnerOnly(member.channel),
  );
  // The number follows the table of calls: a channel that is added or renamed into or out of an
  // owner prefix changes it, and has to be counted here on purpose.
  expect(behindTheGate).toHaveLength(61);
});

test.each([
  ["signed-out", "This is only available to the Tavro owner."],
  ["unavailable", "Your access could not be checked."],
] as const)("the owner gate is asked first and lets nobody else in: %s", async (reason, words) => {
  const handler = vi.fn<() => never[]>(() => []);
  const owner = createTestBridge({ ok: true });
  owner.registry.registerOwnerOnly(packRegistryList, handler);
  expect(await owner.ask(packRegistryList)).toEqual([]);

  // The owner's question above has already called the handler. Without this, the last expectation
  // would fail on that earlier call.
  handler.mockClear();
  const visitor = createTestBridge({ ok: false, reason });
  visitor.registry.registerOwnerOnly(packRegistryList, handler);
  await expect(visitor.ask(packRegistryList)).rejects.toThrow(words);
  expect(handler).not.toHaveBeenCalled();
});

test("a save that is for another world than the open one is refused, and writes nothing", async () => {
  const { registry, ask } = createTestBridge();
  const save = vi.fn<(...args: unknown[]) => never[]>(() => []);
  registry.handle(bridgeCalls.enumListsSave, save);
  setActiveWorld("/worlds/b");
  const list = { id: "colours" };
  await expect(ask(bridgeCalls.enumListsSave, list, "token", { forWorld: "/worlds/a" })).rejects.toThrow(
    "another world has been opened",
  );
  expect(save).not.toHaveBeenCalled();
  // The trailing slash makes no difference, since both paths are resolved before they are
  // compared. The handler sees two arguments: the one that names the world has been taken off.
  await ask(bridgeCalls.enumListsSave, list, "token", { forWorld: "/worlds/b/" });
  expect(save).toHaveBeenCalledExactlyOnceWith(list, "token");
  setActiveWorld(null);
});

test.each([
  ["write", { code: "ENOSPC" }, "The disk is full."],
  ["mkdir", { code: "ENOENT" }, "it may be full, read-only or not connected (ENOENT)."],
  ["open", { code: "EACCES", path: "/world/places/mill.md" }, "Another program holds mill.md at the moment"],
])("what the disk refused is told in words, at %s", async (syscall, refusal, words) => {
  const { registry, ask } = createTestBridge();
  registry.handle(bridgeCalls.randomFilterSetsList, () => {
    // Gives the error the fields that Node puts on its own file errors, as the words are chosen by
    // these and not by the message.
    throw Object.assign(new Error(`${refusal.code}: refused`), { syscall, ...refusal });
  });
  await expect(ask(bridgeCalls.randomFilterSetsList)).rejects.toThrow(words);
});

test("a guarded family answers only the page of the first open window", async () => {
  const openWindow = (destroyed = false) => ({ isDestroyed: () => destroyed }) as AppWindow;
  const [first, second] = [openWindow(), openWindow()];
  // Reassigned below. The guard reads the variable at each question, so the new list counts
  // without registering again.
  let windows = [first, second];
  const { registry, askFrom } = createTestBridge();
  const guarded = senderGuard((sender) => isMainWindowSender(windows, sender), "discord");
  registry.handleFrom(
    discordInviteFriend,
    guarded((...args: unknown[]) => args as never),
  );
  const from = (window: AppWindow, isTopFrame = true) =>
    askFrom({ window, isTopFrame } as MessageSender, discordInviteFriend, "42");

  expect(await from(first)).toEqual(["42"]);
  const refusal = "discord: untrusted sender";
  await expect(from(second)).rejects.toThrow(refusal);
  // The right window is not enough: a frame inside its page is refused as well.
  await expect(from(first, false)).rejects.toThrow(refusal);
  const gone = openWindow(true);
  // A destroyed window still stands first in the list, and is refused although its place is right.
  windows = [gone, second];
  await expect(from(gone)).rejects.toThrow(refusal);
});
