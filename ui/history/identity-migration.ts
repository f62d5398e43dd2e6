/** The two steps of giving a world's objects their identities. What they find is kept in the world's identity store. */
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { sayIfElsewhere } from "../services/notifications.ts";
import { useWorldManifestStore } from "../store/world-identity-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { WORLD_SETTINGS_ROUTE } from "../widgets/routes.ts";
import { watchMigration } from "./migration-progress.ts";

const store = useWorldManifestStore;
type Shown = Partial<ReturnType<typeof store.getState>>;

export function checkObjectIdentities(): Promise<void> {
  return step(async () => {
    const [preflight, { collisions }] = await Promise.all([
      bridge().entryIdentityPreflight(),
      bridge().objectIdentityDuplicates(),
    ]);
    return { preflight, collisions, migration: null };
  });
}

/** Runs exactly the plan that is shown. */
export function giveObjectIdentities(approvedPlan: string): Promise<void> {
  return step(async (isSameWorld) => {
    const migration = await watchMigration(() => bridge().entryIdentityMigrate(approvedPlan));
    // The files have changed under every row that the page holds.
    if (migration.backupPath && migration.reason !== "stopped" && isSameWorld())
      await useWorldStore.getState().reload();
    const { ok, message } = migration;
    if (isSameWorld())
      sayIfElsewhere({ kind: ok ? "product" : "problem", message, to: WORLD_SETTINGS_ROUTE });
    return { preflight: null, migration };
  });
}

async function step(work: (isSameWorld: () => boolean) => Promise<Shown>): Promise<void> {
  const { busy, resolvedPath } = store.getState();
  if (busy) return;
  const isSameWorld = () => store.getState().resolvedPath === resolvedPath;
  store.setState({ busy: true, error: null });
  const shown = await work(isSameWorld).catch((error: unknown) => ({ error: messageOf(error) }));
  if (isSameWorld()) store.setState({ ...shown, busy: false });
}
