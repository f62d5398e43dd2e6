/** Switches a test's world to revision history, by the steps that a person takes. */
import { onTestFinished } from "vitest";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import { trackedEngine } from "../core/history/tracked-engine.ts";
import { provideTrackedPersistence } from "../core/saving/tracked-persistence.ts";
import { activateIn, giveIdentitiesIn } from "./history-world.ts";

/** For a test that calls the core's functions itself. Answers the world's uid. */
export async function turnHistoryOnIn(root: string): Promise<string> {
  provideTrackedPersistence(trackedEngine);
  onTestFinished(() => provideTrackedPersistence(null));
  await giveIdentitiesIn(root);
  return activateIn(root);
}

/** For the open world of a running core. Answers the world's uid. */
export async function turnHistoryOn(bridge: Devadidov): Promise<string> {
  await bridge.worldIdentityAdopt();
  const migration = await bridge.entryIdentityMigrate(
    (await bridge.entryIdentityPreflight()).planFingerprint,
  );
  if (!migration.ok) throw new Error(migration.message);
  const result = await bridge.turnOnWorldHistory();
  if (result.status === "refused") throw new Error(result.detail);
  return result.worldUid;
}
