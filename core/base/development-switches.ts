/**
 * The one gate for environment variables that put a development build into canned or diagnostic behaviour. A person can
 * set such a variable for an installed copy too, so an installed copy honours none of them.
 */
import type { DevFlags } from "../../common/settings.ts";

/** Canned answers in place of Tavro AI. */
export const AI_STUBS = [
  "DEVADIDOV_TRANSLATOR_STUB",
  "DEVADIDOV_ASSISTANT_STUB",
  "DEVADIDOV_AUTHOR_PIPELINE_STUB",
  "DEVADIDOV_PEDIGREE_STUB",
  "DEVADIDOV_MAPPING_STUB",
  "DEVADIDOV_EXTRACTION_STUB",
  "DEVADIDOV_LORE_REVIEW_STUB",
  "DEVADIDOV_RULE_CONTRADICTION_STUB",
  "DEVADIDOV_SESSION_ANALYSIS_STUB",
  "DEVADIDOV_PICTURE_STUB",
] as const;

export const TEST_SWITCHES = [
  ...AI_STUBS,
  // Canned answers in place of other services
  "DEVADIDOV_SCRAPERS_STUB",
  "HALVEK_TEXT_LIBRARIES_URL",
  "DEVADIDOV_ACCOUNT_IDENTITY_STUB",
  "DEVADIDOV_COMFY_STUB",
  // Native dialogs answered without a person
  "DEVADIDOV_FOLDER_CHOOSER_STUB",
  "DEVADIDOV_PACK_EXPORT_DEFAULT_PATH",
  "DEVADIDOV_MANUSCRIPT_EXPORT_DIR",
  "DEVADIDOV_FOUNTAIN_IMPORT_PATH",
  "DEVADIDOV_PACK_IMPORT_DEFAULT_PATH",
  "HALVEK_MIGRATION_SOURCE_DIR",
  "DEVADIDOV_CONTEXT_BUNDLE_DEFAULT_PATH",
  "DEVADIDOV_ACCOUNT_EXPORT_DEFAULT_PATH",
  "DEVADIDOV_CAMPAIGN_EXPORT_DEFAULT_PATH",
  "DEVADIDOV_ACTIVITY_EXPORT_DEFAULT_PATH",
  "HALVEK_PRESET_EXPORT_PATH",
  "HALVEK_PRESET_IMPORT_PATH",
  "HALVEK_PICK_LIST_IMPORT_PATH",
  "DEVADIDOV_MAP_EXPORT_DEFAULT_PATH",
  // The operating system faked
  "DEVADIDOV_TEST_OS_TRASH",
  "HALVEK_EXTERNAL_OPEN_DRY_RUN",
  // Prompts and start-up behaviour turned off
  "DEVADIDOV_DISABLE_CLOSE_GUARD",
  "HALVEK_DISABLE_BOOT_WATCHDOG",
  "HALVEK_DISABLE_EULA_GATE",
  "HALVEK_DISABLE_MOTION",
  // Development screens and cadences
  "DEVADIDOV_DEV_BROKER_HARNESS",
  "DEVADIDOV_DEV_RICH_TEXT_HARNESS",
  "DEVADIDOV_DEV_CRASH_HARNESS",
  "DEVADIDOV_DEV_EXPRESSION_HARNESS",
  "DEVADIDOV_DEV_ENTRY_GRAPH_HARNESS",
  "DEVADIDOV_NAMING_BACKGROUND_INTERVAL_MS",
  // The rest
  "DEVADIDOV_ALLOW_PLAINTEXT_BROKER_TOKEN_FOR_TESTS",
  "DEVADIDOV_CAMPAIGN_HTTP_TRAIL_FOR_TESTS",
  "HALVEK_SHOW_UNRELEASED_TEMPLATES",
  "HALVEK_OWNER_GATE_STUB",
  "HALVEK_TEST_UPDATE_READY",
] as const;
export type TestSwitch = (typeof TEST_SWITCHES)[number];

export interface ProcessFacts {
  insideShell: boolean;
  /** Null when it could not be found out. */
  installed: boolean | null;
}

export function testSwitchesAllowed({ insideShell, installed }: ProcessFacts): boolean {
  return !insideShell || installed === false;
}

let facts: ProcessFacts = { insideShell: false, installed: null };
let decision: boolean | undefined;

/**
 * The start-up says that this process is the desktop application, before anything reads a switch. Without this call the
 * core's logic runs on its own, as in tests.
 */
export function enterDesktopShell(isInstalled: () => boolean): void {
  if (decision !== undefined)
    throw new Error("a development switch was read before the shell had declared itself");
  facts = { insideShell: true, installed: null };
  try {
    facts.installed = isInstalled();
  } catch (error) {
    console.warn(
      "[devadidov] could not tell whether this copy is installed; development switches stay off:",
      error,
    );
  }
}

/** Whether switches are honoured. Decided at the first question and kept for the life of the process. */
export function isTestBuild(): boolean {
  decision ??= testSwitchesAllowed(facts);
  return decision;
}

export function testSwitch(name: TestSwitch): string | undefined {
  return isTestBuild() ? process.env[name] : undefined;
}

export function testSwitchOn(name: TestSwitch): boolean {
  return testSwitch(name) === "1";
}

export function readDevFlags(): DevFlags {
  const interval = Number.parseInt(testSwitch("DEVADIDOV_NAMING_BACKGROUND_INTERVAL_MS") ?? "", 10);
  return {
    brokerHarness: testSwitchOn("DEVADIDOV_DEV_BROKER_HARNESS"),
    richTextHarness: testSwitchOn("DEVADIDOV_DEV_RICH_TEXT_HARNESS"),
    crashHarness: testSwitchOn("DEVADIDOV_DEV_CRASH_HARNESS"),
    expressionHarness: testSwitchOn("DEVADIDOV_DEV_EXPRESSION_HARNESS"),
    entryGraphHarness: testSwitchOn("DEVADIDOV_DEV_ENTRY_GRAPH_HARNESS"),
    namingBackgroundIntervalMs: interval > 0 ? interval : null,
  };
}
