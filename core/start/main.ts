/** The process of the core: makes the desktop, and hands it to `createCore`. */
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { setFlagsFromString } from "node:v8";

import { ASSET_SCHEME } from "../../common/asset-url.ts";
import { createDesktop } from "../../runtime/index.ts";
import { createSystemServices } from "../../runtime/system/system-services.ts";
import { INTERNAL_APP_NAME, PRODUCT_NAME } from "../base/data-folder.ts";
import { enterDesktopShell } from "../base/development-switches.ts";
import { settlePublicConfig } from "../base/public-config.ts";
import { PAGE_POLICY } from "../shell/main-window.ts";
import { type Core, createCore } from "./create-core.ts";

/** Fixed by the build; the version by the file that starts this one. */
declare const APP_VERSION: string;
declare const APP_INSTALLED: boolean;

const coreFolder = dirname(fileURLToPath(import.meta.url));
const buildFolder = dirname(coreFolder);
const appFolder = APP_INSTALLED ? buildFolder : dirname(buildFolder);

// Unheard, it opens the debugger, in which any program on this computer could then run code as this person.
if (APP_INSTALLED) process.on("SIGUSR1", () => undefined);
// Ask keeps what it has read of a world. The engine would take everything that is read later for as lasting, and a reading
// would need half as much time again. Only now: what the build has compiled ahead is refused under other flags.
setFlagsFromString("--no-allocation-site-pretenuring");
// A version that is started as this one ends has addresses of its own, and must not inherit ours.
const environmentAtStart = { ...process.env };
process.once("exit", () => void (process.env = environmentAtStart));
// First of all, before anything reads the address of a service.
settlePublicConfig({ installed: APP_INSTALLED, coreFolder, appFolder });
enterDesktopShell(() => APP_INSTALLED);

const desktop = createDesktop({
  name: INTERNAL_APP_NAME,
  productName: PRODUCT_NAME,
  version: APP_VERSION,
  installed: APP_INSTALLED,
  appFolder,
  resourcesFolder: join(appFolder, "resources"),
  origin: "http://tavro.localhost",
  pageFolder: join(buildFolder, "ui"),
  pagePolicy: PAGE_POLICY,
  pageScriptFile: join(buildFolder, "runtime/page-script.js"),
  bridgeScriptFile: join(buildFolder, "bridge-script.js"),
  pageFacts: () => core.pageFacts,
  assetSchemes: [ASSET_SCHEME],
  system: createSystemServices({ name: INTERNAL_APP_NAME }),
  boxColours: () => core.boxColours(),
});
const core: Core = createCore(desktop, { buildFolder });

// One feature that fails must not take the others, and the unsaved work in the window, down with it.
process.on("uncaughtException", (error) =>
  console.error("[halvek] unexpected failure:", error?.stack ?? error),
);
// When the terminal has closed, writing to it fails. Logging that failure would write to it again, in a loop.
for (const output of [process.stdout, process.stderr]) output.on("error", () => undefined);
for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, core.endBySignal);

void core.start();
