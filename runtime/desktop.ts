/*
 * Builds the parts of the runtime and joins them through callbacks, so that they need not know
 * each other. The page host reports what happens to the browser and its targets, and this code
 * passes it on to the windows and dialogs. Messages go the other way, from the message centre to
 * every window. The parts refer to each other in a circle, which works because the callbacks look
 * up their constants only when called.
 */
import { accessSync, constants, mkdirSync, mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { messageOf } from "../common/unknown-values.ts";
import { DesktopApplication, switchValue } from "./application.ts";
import type { Desktop, DesktopOptions } from "./desktop-types.ts";
import { DesktopDialogs } from "./dialogs.ts";
import { findBrowser } from "./find-browser.ts";
import { colourVariables } from "./message-box.ts";
import { MessageCentre } from "./messages.ts";
import { PageHost } from "./page-host.ts";
import { pipeName } from "./page-session.ts";
import { SOCKET_PATH } from "./gateway.ts";
import { BrowserSpelling } from "./system/browser-spelling.ts";
import { showSystemMessage } from "./system/last-words.ts";
import { MainWindows } from "./windows.ts";

export function createDesktop(options: DesktopOptions): Desktop {
  const spelling = new BrowserSpelling();
  // `host` and `windows` are assigned further down, so these callbacks must not run before
  // `createDesktop` has got past them; until then, reading either one throws.
  const application = new DesktopApplication(options, {
    start: () => host.start(),
    stop: () => host.stop(),
    closeWindows: () => windows.closeAll(),
    browserVersion: () => host.browserVersion,
  });
  const { argv, platform, installed } = application;

  const host = new PageHost({
    origin: options.origin,
    pageFolder: options.pageFolder,
    pagePolicy: options.pagePolicy,
    // The debugging port and headless mode are heeded only in builds that are not installed; an
    // installed one ignores both switches.
    browser: () => {
      const executable = findBrowser({ platform, env: options.env ?? process.env });
      if (!executable) throw new Error(NO_BROWSER);
      const port = installed ? undefined : switchValue(argv, "--remote-debugging-port");
      return {
        executable,
        profileFolder: profileFolderIn(application.dataFolder),
        windowClass: options.productName,
        language: application.locale,
        headless: !installed && argv.includes("--headless"),
        debuggingPort: port === undefined ? undefined : Number(port),
      };
    },
    spelling,
    events: {
      onLaunched: () => {
        for (const window of windows.all()) window.emit("browser-launched", {});
      },
      // The id may belong to a window or to a dialog, so both are told.
      onTargetGone: (id) => {
        windows.targetGone(id);
        dialogs.targetGone(id);
      },
      onTargetCrashed: (id, status) => windows.targetCrashed(id, status),
      onEnd: (how) => {
        windows.browserEnded(how);
        dialogs.browserEnded();
      },
    },
    onPageMissing: () => windows.pageMissing(),
  });

  const messages = new MessageCentre((channel, payload) => {
    for (const window of windows.all()) window.send(channel, payload);
  });
  const windows = new MainWindows({
    origin: options.origin,
    host,
    messages,
    assetSchemes: options.assetSchemes,
    pageScript: () => pageScript(options),
    // Read anew at each call, so a changed theme is picked up.
    menuColours: () => (options.boxColours ? colourVariables(options.boxColours()) : {}),
    onLastWindowClosed: () => application.allWindowsClosed(),
    onCannotOpen: (error) => {
      const words = `${options.productName} could not open its window: ${messageOf(error)}`;
      console.error(words);
      // A build started from a terminal has its words there already and ends at once. The
      // installed one waits for the box to close, and `finally` ends it even if the box fails.
      if (!installed) return application.exit(1);
      // Whoever starts an installed build has no terminal to look at.
      void showSystemMessage(platform, options.productName, words).finally(() => application.exit(1));
    },
  });
  const dialogs = new DesktopDialogs({
    host,
    filePickers: options.system.filePickers,
    boxColours: options.boxColours,
  });
  return { application, windows, messages, dialogs, assets: host.assets, system: options.system, spelling };
}

const NO_BROWSER =
  "no Chromium, Chrome or Edge was found on this computer. Install one of them, or name its program in TAVRO_BROWSER.";

/** Where nothing can be kept, a box must still be able to say so. */
function profileFolderIn(dataFolder: string): string {
  try {
    mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
    // `mkdirSync` is content with a folder that exists already, even one that cannot be written,
    // so that is checked apart. Its `mode` counts only for folders it creates.
    accessSync(dataFolder, constants.W_OK);
    return join(dataFolder, "window");
  } catch {
    // Each call that fails gets a new, empty folder, so a profile kept here is not found again at
    // the next start.
    return mkdtempSync(join(tmpdir(), "window-"));
  }
}

/** Both built scripts are one statement that defines `script`, a record with the functions they export. */
function pageScript(options: DesktopOptions): string {
  // The line break before `return` matters: if a built file ends in a line comment, the `return`
  // would otherwise become part of it.
  const built = (file: string) => `(() => { ${readFileSync(file, "utf8")}\nreturn script; })()`;
  const { host } = new URL(options.origin);
  const settings = {
    address: `${options.origin}/`,
    socketAddress: `ws://${host}${SOCKET_PATH}`,
    pipeName: pipeName(),
    facts: options.pageFacts?.(),
  };
  // The bridge file's first export becomes `publish`, whatever its name, so that file should
  // export just the one function. `startPage` is called by name.
  return `(() => {
    const [publish] = Object.values(${built(options.bridgeScriptFile)});
    ${built(options.pageScriptFile)}.startPage(${JSON.stringify(settings)}, publish);
  })();`;
}
