/**
 * Prints pages as PDF files. A browser with windows cannot print a page that nobody sees, so each file is printed by
 * a browser of its own that never has a window.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { Browser } from "./browser.ts";
import type { BrowserOptions } from "./browser.ts";
import { createHiddenPage } from "./hidden-page.ts";
import type { PdfOptions } from "./window-types.ts";

export async function printToPdf(
  options: Omit<BrowserOptions, "proxyPort" | "profile">,
  html: string,
  { preferPageSize, stop, ...sameNames }: PdfOptions,
): Promise<Uint8Array> {
  const profileFolder = await mkdtemp(join(tmpdir(), "printing-"));
  let browser: Browser | undefined;
  const end = () => void browser?.close();
  try {
    const own = { ...options, profileFolder, headless: true, debuggingPort: undefined };
    const profile = { windowSizes: {}, spellingLanguages: [] };
    const nobody = { onTargetGone() {}, onTargetCrashed: end, onEnd() {} };
    ({ browser } = await Browser.start({ ...own, profile, proxyPort: NOWHERE }, undefined, nobody).catch(
      (error: NodeJS.ErrnoException) => {
        // An update may have moved it since the window was opened.
        throw error.code === "ENOENT" ? new Error(goneText(options.executable)) : error;
      },
    ));
    stop?.addEventListener("abort", end);
    stop?.throwIfAborted();
    const target = await browser.createHiddenTarget();
    await createHiddenPage(target, html, end);
    const { data } = await target.session.send("Page.printToPDF", {
      ...sameNames,
      preferCSSPageSize: preferPageSize,
    });
    return new Uint8Array(Buffer.from(String(data), "base64"));
  } finally {
    await browser?.close();
    // Its helpers may write for a moment longer. What is left lies where the system tidies up.
    const removed = rm(profileFolder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    await removed.catch(() => undefined);
  }
}

const goneText = (executable: string) =>
  `The browser that prints it is no longer at ${executable}. Start Tavro again, or install the browser again.`;

/** Nothing listens there, so the page reaches no network. */
const NOWHERE = 1;
