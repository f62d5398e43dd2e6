import type { Platform } from "../application-types.ts";
import { EventHub } from "../events.ts";
import type { SystemEvents, SystemServices } from "../system-types.ts";
import { createFilePickers } from "./file-pickers.ts";
import { openAddress, openFile, showInFolder } from "./open.ts";
import { registerProtocol } from "./protocol-registration.ts";
import { createSecureStrings, systemKeyringEntry } from "./secure-strings.ts";
import { moveToTrash } from "./trash.ts";
import { watchForWake } from "./wake-watch.ts";

export interface SystemServicesOptions {
  /** Names the application's entry in the system's keyring; another name finds none of the old secrets. */
  readonly name: string;
}

/** What only the operating system can do, done by the system that this process runs on. */
export function createSystemServices({ name }: SystemServicesOptions): SystemServices {
  const platform = currentPlatform();
  const events = new EventHub<SystemEvents>();
  // For as long as the process runs; the timer does not keep it alive.
  watchForWake(() => events.emit("resume", {}));
  return {
    on: (event, listener) => events.on(event, listener),
    filePickers: createFilePickers(platform),
    openAddress: (address) => openAddress(platform, address),
    openFile: (path) => openFile(platform, path),
    showInFolder: (path) => {
      showInFolder(platform, path).catch((error: unknown) => {
        console.warn("[runtime] the file could not be shown in its folder:", error);
      });
    },
    moveToTrash,
    secureStrings: createSecureStrings(systemKeyringEntry(name)),
    registerProtocol: (registration) => registerProtocol(platform, registration),
  };
}

/** Other systems of the same family differ from Linux in nothing that is used here. */
function currentPlatform(): Platform {
  return process.platform === "win32" || process.platform === "darwin" ? process.platform : "linux";
}
