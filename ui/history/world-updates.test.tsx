// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { pageOnCore } from "../../test/page-on-core.ts";
import { useNotificationStore } from "../services/notifications.ts";

// Covers the notifications for someone who starts a long update in the settings and goes to
// another screen before it ends.
test("whoever walks away from a world's updates is told how they ended", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/mira.md": "---\nid: mira\nname: Mira\n---\n" },
    route: "/settings?topic=world",
  });
  const { bridge } = tavro;
  // A large world takes a while.
  const walkedAway = () => vi.waitUntil(() => location.hash === "#/browser", { timeout: 10_000 });
  // The real bridge is kept except for two calls, which wait until the browser route is reached.
  // The work therefore cannot end while the settings are still on screen. Adopting and checking
  // are not held back, since the next button depends on them.
  globalThis.devadidov = {
    ...bridge,
    entryIdentityMigrate: (plan) => walkedAway().then(() => bridge.entryIdentityMigrate(plan)),
    turnOnWorldHistory: () => walkedAway().then(bridge.turnOnWorldHistory),
  };
  // Each button may appear only as a result of the press before it, so every one is waited for.
  // Going back to the settings first also moves off "#/browser", so the next held call waits
  // again.
  async function pressAndLeave(...testIds: string[]): Promise<void> {
    await tavro.go("/settings?topic=world");
    for (const id of testIds) fireEvent.click(await screen.findByTestId(id, {}, { timeout: 10_000 }));
    await tavro.go("/browser");
  }
  const told = () =>
    useNotificationStore
      .getState()
      .events.map(({ message }) => message)
      .join();

  // The order is needed: adopting gives the world a manifest, the manifest brings the check
  // button, and the plan brings the run button. History comes last because its button is disabled
  // until the objects have identities.
  await pressAndLeave("world-identity-adopt", "object-identities-check", "object-identities-run");
  await expect.poll(told, { timeout: 20_000 }).toContain("given an identity");
  await pressAndLeave("revision-history-turn-on", "app-dialog-ok");
  await expect.poll(told, { timeout: 20_000 }).toContain("World history is on.");
});

test("an answer that makes no sense is never shown as a success; the factions as they stand are", async () => {
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": "---\nid: ann\nname: Ann\n---\n",
      "factions/guild.md":
        "---\nid: guild\nname: Guild\nmembers: [{character: '[[ann]]', role: Cook}]\n---\n",
    },
    route: "/faction-update",
  });
  const { bridge } = tavro;
  globalThis.devadidov = {
    ...bridge,
    // The real migration runs and changes the files, then its outcome is replaced by one that says
    // they were rolled back. The answer now contradicts itself.
    factionOrganisationMigrationRun: async (files) => ({
      ...(await bridge.factionOrganisationMigrationRun(files)),
      outcome: "write-failed-rolled-back",
    }),
  };
  fireEvent.click(await screen.findByTestId("faction-migration-agree"));
  fireEvent.click(screen.getByTestId("faction-migration-run"));
  // The screen must go by the factions as they now are, and show no report drawn from the
  // contradictory answer.
  await screen.findByText("Every faction already uses the new organisation model.");
  expect(screen.queryByTestId("faction-migration-report")).toBeNull();
});
