import { setTimeout as wait } from "node:timers/promises";

import type { DevToolsSession } from "./devtools.ts";

interface Place {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly windowState?: string;
}

/** Puts a window in the middle of another one, or of the screen, and gives it the height it needs. */
export async function placeInMiddle(
  session: DevToolsSession,
  { around, height }: { readonly around?: DevToolsSession | undefined; readonly height?: number },
): Promise<void> {
  // A page that hangs cannot tell which screen it is on.
  const besideOwner = around && Promise.race([screenOf(around), wait(ANSWER_MS)]).catch(() => undefined);
  const [{ windowId, bounds }, screen, area] = await Promise.all([
    windowOf(session),
    Promise.resolve(besideOwner).then((found) => found ?? screenOf(session)),
    around && windowOf(around).then((window) => window.bounds),
  ]);
  const size = {
    width: Math.min(bounds.width, screen.width),
    height: Math.min(height ?? bounds.height, screen.height),
  };
  /** The window that it belongs to may stand half outside. */
  const middle = (start: "left" | "top", length: "width" | "height") => {
    const { [start]: from, [length]: room } = area ?? screen;
    const last = screen[start] + screen[length] - size[length];
    return Math.round(Math.max(screen[start], Math.min(last, from + (room - size[length]) / 2)));
  };
  const wanted = { left: middle("left", "width"), top: middle("top", "height"), ...size };
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    await session.send("Browser.setWindowBounds", { windowId, bounds: wanted });
    await wait(PAUSE_MS);
    if (isNear((await windowOf(session)).bounds, wanted)) return;
  }
}

/** A window that is only just appearing forgets where it was put. */
const ATTEMPTS = 8;
const PAUSE_MS = 60;
const ANSWER_MS = 500;

/** The system's frame shifts a window by a few points. */
function isNear(one: Place, other: Place): boolean {
  return (["left", "top", "width", "height"] as const).every(
    (side) => Math.abs(one[side] - other[side]) < 40,
  );
}

export async function windowOf(session: DevToolsSession): Promise<{ windowId: number; bounds: Place }> {
  return (await session.send("Browser.getWindowForTarget")) as unknown as { windowId: number; bounds: Place };
}

async function screenOf(session: DevToolsSession): Promise<Place> {
  const expression = `({ left: screen.availLeft, top: screen.availTop,
    width: screen.availWidth, height: screen.availHeight })`;
  const { result } = await session.send("Runtime.evaluate", { expression, returnByValue: true });
  return (result as { value: Place }).value;
}
