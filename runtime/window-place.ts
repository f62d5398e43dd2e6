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
  const [{ windowId, bounds }, area] = await Promise.all([
    windowOf(session),
    around ? windowOf(around).then((window) => window.bounds) : screenOf(session),
  ]);
  const size = { width: bounds.width, height: height ?? bounds.height };
  const left = Math.round(area.left + Math.max(0, (area.width - size.width) / 2));
  const top = Math.round(area.top + Math.max(0, (area.height - size.height) / 2));
  const wanted = { left, top, ...size };
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    await session.send("Browser.setWindowBounds", { windowId, bounds: wanted });
    await new Promise((done) => setTimeout(done, PAUSE_MS));
    if (isNear((await windowOf(session)).bounds, wanted)) return;
  }
}

/** A window that is only just appearing forgets where it was put. */
const ATTEMPTS = 8;
const PAUSE_MS = 60;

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
