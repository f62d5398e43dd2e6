/** How far the migration is that this page started, whichever of the two it is. */
import { create } from "zustand";

import type { MigrationProgress } from "../../common/identity.ts";
import { bridge } from "../bridge/devadidov.ts";

/** Null while none runs. */
export const useMigrationProgress = create<{ progress: MigrationProgress | null }>()(() => ({
  progress: null,
}));

export async function watchMigration<Answer>(run: () => Promise<Answer>): Promise<Answer> {
  const show = (progress: MigrationProgress | null) => useMigrationProgress.setState({ progress });
  const stopListening = bridge().onWorldMigrationProgress(show);
  show({ step: "checking" });
  try {
    return await run();
  } finally {
    stopListening();
    show(null);
  }
}

export function stopMigration(): void {
  void bridge().worldMigrationStop();
}
