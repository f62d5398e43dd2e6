/**
 * The public values that an installation is built with: service addresses and the like. They are copied from a file
 * into the environment, where every service client reads them.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";

export const PUBLIC_CONFIG_FILE = "public-config.json";
export const INTEGRATION_PUBLIC_CONFIG = "build/public-config.integration.json";
export const SKIP_DEV_PUBLIC_CONFIG_ENV = "HALVEK_SKIP_DEV_PUBLIC_CONFIG";

/** No other key of the file is ever read. */
export const PUBLIC_CONFIG_KEYS = [
  "HALVEK_SUPABASE_URL",
  "HALVEK_SUPABASE_PUBLISHABLE_KEY",
  "HALVEK_BROKER_URL",
  "HALVEK_COMMERCE_URL",
  "HALVEK_CAMPAIGN_URL",
  "HALVEK_COMPANION_URL",
  "HALVEK_VODEZIZ_EVIZ_URL",
  "HALVEK_COMMUNITY_URL",
  "HALVEK_OWNER_CONTROL_PLANE_URL",
  "HALVEK_ASSETS_URL",
  "HALVEK_AUTH_REDIRECT_BASE",
  "HALVEK_SENTRY_DSN",
  "HALVEK_DISCORD_APPLICATION_ID",
  "HALVEK_DISCORD_AUTH_URL",
] as const;

export type Environment = Record<string, string | undefined>;

/** Fills what the environment leaves unset. Answers the names of the keys it set. */
export function applyPublicConfig(values: unknown, env: Environment): string[] {
  if (typeof values !== "object" || values === null || Array.isArray(values)) return [];
  const applied: string[] = [];
  for (const key of PUBLIC_CONFIG_KEYS) {
    const raw = (values as Record<string, unknown>)[key];
    const value = typeof raw === "string" ? raw.trim() : "";
    if (!value || env[key]?.trim()) continue;
    if (isSecretKey(value)) {
      console.warn(`[halvek] ${key} in public-config.json is not a publishable key; ignored.`);
      continue;
    }
    env[key] = value;
    applied.push(key);
  }
  return applied;
}

/** A secret key may have been pasted anywhere in the file; it must not reach the environment. */
function isSecretKey(value: string): boolean {
  return value.startsWith("sb_") && !value.startsWith("sb_publishable_");
}

export function loadBakedPublicConfig(dir: string, env: Environment, file = PUBLIC_CONFIG_FILE): string[] {
  let text;
  try {
    text = readFileSync(join(dir, file), "utf8");
  } catch {
    return [];
  }
  try {
    return applyPublicConfig(JSON.parse(text), env);
  } catch {
    console.warn("[halvek] the baked public configuration is not valid JSON; running unconfigured");
    return [];
  }
}

/** For a run from source: the project's own file first, then what the integration build left. */
export function loadDevPublicConfig(projectRoot: string, env: Environment): string[] {
  if (env[SKIP_DEV_PUBLIC_CONFIG_ENV] === "1") return [];
  return [PUBLIC_CONFIG_FILE, INTEGRATION_PUBLIC_CONFIG].flatMap((file) =>
    loadBakedPublicConfig(projectRoot, env, file),
  );
}

const bakedOnly: Environment = {};

/**
 * What the installed file alone says, whatever the environment holds; empty in a run from source. For checks that no
 * environment variable may redirect.
 */
export function bakedPublicConfigOnly(): Readonly<Environment> {
  return bakedOnly;
}

export interface PublicConfigPlaces {
  installed: boolean;
  /** The folder of the core's own code. */
  coreFolder: string;
  /** The project folder in a run from source. */
  appFolder: string;
}

/** Runs once, before anything reads a service address. */
export function settlePublicConfig(places: PublicConfigPlaces, env: Environment = process.env): void {
  if (!places.installed) {
    const count = loadDevPublicConfig(places.appFolder, env).length;
    if (count > 0) console.log(`[halvek] run from source: public configuration applied (${count} settings)`);
    return;
  }
  const count = loadBakedPublicConfig(places.coreFolder, env).length;
  loadBakedPublicConfig(places.coreFolder, bakedOnly);
  if (count > 0) console.log(`[halvek] baked public configuration applied (${count} settings)`);
}
