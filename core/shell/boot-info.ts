/*
 * Collects what a page needs at its start from the application's details, two test switches and
 * the image server's name.
 */
import type { BootInfo } from "../../common/bridge/application.ts";
import type { Application } from "../../runtime/index.ts";
import { testSwitchOn } from "../base/development-switches.ts";
import { namedImageServer } from "../base/named-image-server.ts";

/** What a page knows before its first statement runs. */
export function bootInfo({ version, installed }: Pick<Application, "version" | "installed">): BootInfo {
  // The page learns only whether an image server is named, not its name.
  return {
    disableWatchdog: testSwitchOn("HALVEK_DISABLE_BOOT_WATCHDOG"),
    buildVersion: version,
    canRelaunch: installed,
    disableMotion: testSwitchOn("HALVEK_DISABLE_MOTION"),
    hasImageServer: namedImageServer() !== "",
  };
}
