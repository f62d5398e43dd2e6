/*
 * Checks what `registerUnbuiltFeatures` leaves on a test bridge: every request channel has a
 * handler, an earlier handler is kept, and a member without an answer rejects. Each test builds
 * its own bridge, so no registration carries over. A real handler has to be registered before the
 * function is called.
 */
import { expect, test } from "vitest";
import { bridgeMembers } from "../../common/bridge/members.ts";
import { createTestBridge } from "./registry-testing.ts";
import { NOT_BUILT, registerUnbuiltFeatures } from "./unbuilt-features.ts";

test("every question has an answer, and a built feature keeps its own", async () => {
  const { registry, ask } = createTestBridge();
  registry.handle(bridgeMembers.discordStatus, () => "built");
  registerUnbuiltFeatures(registry);

  const questions = Object.values(bridgeMembers).filter((member) => member.kind === "request");
  // Compared with an empty list so that a failure prints the members left out.
  expect(questions.filter(({ channel }) => !registry.registered.has(channel))).toEqual([]);
  expect(await ask(bridgeMembers.discordStatus)).toBe("built");
  expect(await ask(bridgeMembers.discordConnect)).toMatchObject({
    state: "unavailable",
    reason: "not-configured",
  });
});

test("what would have changed something says that it did not", async () => {
  const { registry, ask } = createTestBridge();
  registerUnbuiltFeatures(registry);
  await expect(ask(bridgeMembers.marketplaceInstallPack, {})).rejects.toThrow(NOT_BUILT);
});

test("pack authoring is closed to everyone else even while it is not built", async () => {
  // `briefsList` has no prepared answer and would reject with `NOT_BUILT` for the owner, so the
  // other message shows that the owner check comes first.
  const { registry, ask } = createTestBridge({ ok: false, reason: "not-owner" });
  registerUnbuiltFeatures(registry);
  await expect(ask(bridgeMembers.briefsList)).rejects.toThrow("This is only available to the Tavro owner.");
});
