/** A page hears of the migration that it started, and can stop it. */
import { worldCalls } from "../../common/bridge/world.ts";
import type { AppWindow } from "../../runtime/index.ts";
import type { MigrationWatcher } from "../identity/migration-watch.ts";
import { pushTo } from "../shell/push.ts";

let stopper = new AbortController();

/** What is asked for afterwards runs. */
export function stopMigrations(): void {
  stopper.abort();
  stopper = new AbortController();
}

export function watchedFrom(window: Pick<AppWindow, "send">): MigrationWatcher {
  return {
    stop: stopper.signal,
    onProgress: (progress) => pushTo(window, worldCalls.onWorldMigrationProgress, progress),
  };
}
