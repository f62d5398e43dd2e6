import type { Application, Platform } from "./application-types.ts";
import type { Assets } from "./asset-types.ts";
import type { Dialogs } from "./dialog-types.ts";
import type { BoxColours } from "./message-box.ts";
import type { Messages } from "./message-types.ts";
import type { Spelling, SystemServices } from "./system-types.ts";
import type { Windows } from "./window-types.ts";

export interface DesktopOptions {
  /** Keys the data folder and the secure storage; see `Application.setName`. */
  readonly name: string;
  /** What people see: the window's class on Linux, the title of boxes without one. */
  readonly productName: string;
  readonly version: string;
  readonly installed: boolean;
  readonly appFolder: string;
  readonly resourcesFolder: string;
  /** The fixed origin of the page, such as `http://tavro.localhost`; what it stores is kept by it. */
  readonly origin: string;
  /** Holds `index.html` and all that it loads. */
  readonly pageFolder: string;
  /** The content policy that the start page is served with; other files carry none. */
  readonly pagePolicy: string;
  /** Schemes whose requests go to `assets`, such as "halvek-asset". */
  readonly assetSchemes: readonly string[];
  /** The built `runtime/page/page-script.ts`. */
  readonly pageScriptFile: string;
  /** Text of a script that evaluates to a function of the page port; see `common/page-port.ts`. */
  readonly bridgeScriptFile: string;
  /** Fixed before a page loads; the bridge script reads them at once. */
  readonly pageFacts?: () => unknown;
  readonly system: SystemServices;
  /** Paints message boxes in the colours of the application's theme, read when a box opens. */
  readonly boxColours?: () => BoxColours;
  /** What the process was started with; by default the real ones. */
  readonly argv?: readonly string[];
  readonly env?: Readonly<Record<string, string | undefined>>;
  readonly platform?: Platform;
  /** Ends the process; given by tests. */
  readonly endProcess?: (code: number) => void;
}

export interface Desktop {
  readonly application: Application;
  readonly windows: Windows;
  readonly messages: Messages;
  readonly dialogs: Dialogs;
  readonly assets: Assets;
  readonly system: SystemServices;
  readonly spelling: Spelling;
}
