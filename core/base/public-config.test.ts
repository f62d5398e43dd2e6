/*
 * Puts public values into files of a fresh folder, or hands them over directly, and checks which
 * of them reach an environment object made in the test. The record behind bakedPublicConfigOnly
 * belongs to the module instead and is not emptied between tests.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import {
  applyPublicConfig,
  bakedPublicConfigOnly,
  loadDevPublicConfig,
  settlePublicConfig,
} from "./public-config.ts";
import type { Environment } from "./public-config.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "public-config-"));
  mkdirSync(join(folder, "build"));
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  vi.spyOn(console, "log").mockImplementation(() => undefined);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

const writeConfig = (file: string, values: object) =>
  writeFileSync(join(folder, file), JSON.stringify(values));

test("fills only known keys that the environment leaves unset, and never a secret key", () => {
  const env: Environment = { HALVEK_BROKER_URL: "https://mine.test", HALVEK_COMMERCE_URL: "  " };
  // PATH is not among the known keys, and the number 5 counts as empty, so both are passed over
  // without a warning.
  const applied = applyPublicConfig(
    {
      PATH: "/evil",
      HALVEK_COMMERCE_URL: " https://shop.test ",
      HALVEK_BROKER_URL: "https://baked.test",
      HALVEK_SUPABASE_PUBLISHABLE_KEY: "sb_publishable_1",
      HALVEK_ASSETS_URL: "sb_secret_1",
      HALVEK_SENTRY_DSN: 5,
    },
    env,
  );
  // The names come in the order of PUBLIC_CONFIG_KEYS, not of the file. The commerce address of
  // two blanks counted as unset and was filled.
  expect(applied).toEqual(["HALVEK_SUPABASE_PUBLISHABLE_KEY", "HALVEK_COMMERCE_URL"]);
  expect(env).toEqual({
    HALVEK_BROKER_URL: "https://mine.test",
    HALVEK_COMMERCE_URL: "https://shop.test",
    HALVEK_SUPABASE_PUBLISHABLE_KEY: "sb_publishable_1",
  });
  expect(vi.mocked(console.warn).mock.calls).toEqual([
    ["[halvek] HALVEK_ASSETS_URL in public-config.json is not a publishable key; ignored."],
  ]);
});

test("a run from source takes the project's file before that of the integration build", () => {
  writeConfig("public-config.json", { HALVEK_BROKER_URL: "https://project.test" });
  writeConfig("build/public-config.integration.json", {
    HALVEK_BROKER_URL: "https://integration.test",
    HALVEK_COMMUNITY_URL: "https://community.test",
  });
  // Only the exact value 1 skips the files; true does not.
  const env: Environment = { HALVEK_SKIP_DEV_PUBLIC_CONFIG: "true" };
  // The broker is named once: the second file finds it set and adds just the community address.
  expect(loadDevPublicConfig(folder, env)).toEqual(["HALVEK_BROKER_URL", "HALVEK_COMMUNITY_URL"]);
  expect(env.HALVEK_BROKER_URL).toBe("https://project.test");
  expect(loadDevPublicConfig(folder, { HALVEK_SKIP_DEV_PUBLIC_CONFIG: "1" })).toEqual([]);
});

test("no variable can redirect what an installed copy was built with", () => {
  writeConfig("public-config.json", { HALVEK_OWNER_CONTROL_PLANE_URL: "https://owner.test" });
  const env: Environment = { HALVEK_OWNER_CONTROL_PLANE_URL: "https://elsewhere.test" };
  // An installed copy reads its file twice: into env, where a value already there wins, and into
  // the module's own record.
  settlePublicConfig({ installed: true, coreFolder: folder, appFolder: "/nowhere" }, env);
  expect(env.HALVEK_OWNER_CONTROL_PLANE_URL).toBe("https://elsewhere.test");
  expect(bakedPublicConfigOnly().HALVEK_OWNER_CONTROL_PLANE_URL).toBe("https://owner.test");
});

test("a damaged file leaves the application unconfigured, with a warning", () => {
  writeFileSync(join(folder, "public-config.json"), "{");
  // The integration file is absent, which is passed over in silence, so the one warning is for the
  // damaged file.
  expect(loadDevPublicConfig(folder, {})).toEqual([]);
  expect(console.warn).toHaveBeenCalledTimes(1);
});
