/**
 * The whole page in a test's DOM, on the real core and a temporary world: a fake of the bridge would agree with a screen
 * even where the core does not. Begin the test with `// @vitest-environment happy-dom`, and:
 *
 *   await using tavro = await pageOnCore({ files: { "characters/mira.md": "…" }, route: "/timeline" });
 *   await press("Save");
 *   await expect.poll(() => tavro.read("characters/mira.md")).toContain("…");
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { createElement } from "react";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import { connectScreenHandlers } from "../ui/services/close-guard.ts";
import { useUiStore } from "../ui/services/frame-state.ts";
import { createAppRouter } from "../ui/shell/app-router.ts";
import { App } from "../ui/shell/app.tsx";
import { createMemoryDraftDatabase } from "../ui/store/draft-database.ts";
import { setDraftDatabase } from "../ui/store/kept-drafts.ts";
import { useSettingsStore } from "../ui/store/settings-store.ts";
import { useWorldStore } from "../ui/store/world-store.ts";
import { startWindowlessCore, type WindowlessCore } from "./windowless-core.ts";
import { type WorldOnDisk, worldOnDisk } from "./world-on-disk.ts";
import { useEntryModeStore } from "../ui/store/editing-stores.ts";

export interface PageOptions {
  /** The world, by the paths of its files. */
  readonly files?: Readonly<Record<string, string>>;
  readonly route?: string;
  /** Development switches, or the `env` of the stand-ins. */
  readonly env?: Readonly<Record<string, string>>;
  /** Runs before the page is drawn, to sign somebody in, for instance. */
  readonly prepare?: (bridge: Devadidov, home: WorldOnDisk) => Promise<unknown>;
}

export interface PageOnCore extends WorldOnDisk, WindowlessCore {
  /** Resolves when the screen is there, or when unsaved work stands in the way. */
  readonly go: (route: string) => Promise<void>;
  /** Path and query of the screen that is shown. */
  readonly address: () => string;
}

/** Presses a button as soon as it is there. */
export async function press(name: string | RegExp): Promise<void> {
  fireEvent.click(await screen.findByRole("button", { name }));
}

export async function pageOnCore({
  files = {},
  route = "/browser",
  env,
  prepare,
}: PageOptions = {}): Promise<PageOnCore> {
  const home = await worldOnDisk(files);
  const core = await startWindowlessCore({ dataFolder: home.dataFolder, env });
  core.drop(home.world);
  await core.bridge.setTutorialCompleted(true);
  await prepare?.(core.bridge, home);

  globalThis.devadidov = core.bridge;
  setDraftDatabase(createMemoryDraftDatabase());
  connectScreenHandlers(useUiStore.getState().registerScreenHandlers);
  await useSettingsStore.getState().load();
  // It reads them once, and an earlier page of this file had those of another core.
  const { doverodizPath: _world, ...settings } = await core.bridge.getSettings();
  useSettingsStore.setState(settings);
  history.replaceState(null, "", `#${route}`);
  const router = createAppRouter();
  render(createElement(App, { lastWorld: home.world, router }));

  const tavro: PageOnCore = {
    ...home,
    ...core,
    go: (to) => act(() => router.navigate(to)),
    address: () => router.state.location.pathname + router.state.location.search,
    async [Symbol.asyncDispose]() {
      cleanup();
      // A core that the test has killed would never answer.
      if (core.isRunning()) await useWorldStore.getState().closeWorld();
      else useWorldStore.setState(useWorldStore.getInitialState());
      router.dispose();
      useUiStore.setState(useUiStore.getInitialState());
      useEntryModeStore.setState(useEntryModeStore.getInitialState());
      localStorage.clear();
      await core.kill();
      await home[Symbol.asyncDispose]();
    },
  };
  try {
    // A core starts, and a world is read: that takes longer than a screen's own answers.
    await waitFor(
      () => {
        const { status, errorMessage } = useWorldStore.getState();
        if (document.getElementById("main")) return;
        throw new Error(`No screen is shown. The world is ${status}: ${errorMessage}. ${core.describe()}`);
      },
      { timeout: 60_000 },
    );
  } catch (error) {
    // What is left of it would lead the next page astray, and a second try would fail for that alone.
    await tavro[Symbol.asyncDispose]();
    throw error;
  }
  return tavro;
}
