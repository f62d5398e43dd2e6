// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";

import type { UpdateRestartOutcome } from "../../common/bridge/application.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { compareVersions, runUpdateRestart } from "./app-updates.ts";
import { DialogHost } from "../services/dialogs.tsx";

// The bridge is a global, so it is taken away after each test, once the dialogs are unmounted.
afterEach(() => {
  cleanup();
  globalThis.devadidov = undefined;
});

/**
 * Installs a bridge that knows one call: without a choice it answers `first`, with one it answers
 * "restarting". The result comes back as a promise still under way, so that a test can press the
 * dialogs' buttons before it awaits it.
 */
function restart(first: UpdateRestartOutcome) {
  const appUpdateRestart = vi.fn<Devadidov["appUpdateRestart"]>(async (choice) =>
    choice ? { outcome: "restarting" } : first,
  );
  globalThis.devadidov = { appUpdateRestart } as Partial<Devadidov> as Devadidov;
  render(<DialogHost />);
  return { result: runUpdateRestart("2.0.0"), appUpdateRestart };
}
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));

test("restarts at once when nothing is unsaved", async () => {
  expect(await restart({ outcome: "restarting" }).result).toBe("restarting");
});

test("saves first when the person says so", async () => {
  const { result, appUpdateRestart } = restart({ outcome: "unsaved", canSave: true });
  await press("Save all and restart");
  expect(await result).toBe("restarting");
  // The first call carries no choice; the second passes on what the person chose.
  expect(appUpdateRestart.mock.lastCall).toEqual(["save"]);
});

test("asks twice before unsaved work is lost, and offers no saving where none is possible", async () => {
  const { result, appUpdateRestart } = restart({ outcome: "unsaved", canSave: false });
  await screen.findByRole("button", { name: "Not now" });
  expect(screen.queryByRole("button", { name: "Save all and restart" })).toBeNull();
  await press("Restart without saving…");
  await press("Keep my changes");
  expect(await result).toBe("kept");
  // Backing out of the second dialog gives no choice, so the core is not called again.
  expect(appUpdateRestart).toHaveBeenCalledOnce();
});

test("knows which version is newer", () => {
  const rising = [
    "1.0.0-alpha",
    "1.0.0-alpha.1",
    "1.0.0-alpha.beta",
    "1.0.0-beta.2",
    "1.0.0-beta.11",
    "1.0.0",
  ];
  for (const [at, version] of rising.entries()) {
    // Compares the whole list with each version. For "1.0.0-alpha.beta" at index 2 the signs are
    // -1, -1, 0, 1, 1, 1.
    expect(rising.map((other) => compareVersions(other, version))).toEqual(
      rising.map((_, other) => Math.sign(other - at)),
    );
  }
  // "next" does not parse as a version, so there is no order to give.
  expect(compareVersions("1.0.0", "next")).toBeNull();
});
