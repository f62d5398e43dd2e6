/**
 * The desktop runtime: a Node process with windows of the machine's own Chromium-family browser.
 * `createDesktop` is the one way in; everything else here is types.
 */
export type * from "./application-types.ts";
export type * from "./asset-types.ts";
export type * from "./desktop-types.ts";
export type * from "./dialog-types.ts";
export type * from "./message-types.ts";
export type * from "./system-types.ts";
export type * from "./window-types.ts";
export type { BoxColours } from "./message-box.ts";
export type { Audible, Cancellable } from "./events.ts";
export { createDesktop } from "./desktop.ts";
