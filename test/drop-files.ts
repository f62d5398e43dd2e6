/*
 * Plays a file drop to the browser as DevTools drag events, since Playwright's mouse cannot bring
 * files from outside the page.
 */
import type { Locator, Page } from "playwright-core";

/** As from the computer's file manager. */
export async function drop(page: Page, target: Locator, files: readonly string[]): Promise<void> {
  await target.scrollIntoViewIfNeeded();
  const box = (await target.boundingBox())!;
  // A target narrower than 40 pixels is hit at its middle.
  const place = { x: box.x + Math.min(20, box.width / 2), y: box.y + Math.min(20, box.height / 2) };
  const client = await page.context().newCDPSession(page);
  const data = { items: [], files: [...files], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await client.send("Input.dispatchDragEvent", { type, ...place, data });
  }
  await client.detach();
}
