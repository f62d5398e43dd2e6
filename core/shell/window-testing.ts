/** A window without a browser, for the tests of what listens to one. */
import { vi } from "vitest";

import { EventHub } from "../../runtime/events.ts";
import type { AppWindow, WindowEvents } from "../../runtime/index.ts";

export function fakeWindow() {
  const events = new EventHub<WindowEvents>();
  const sent: unknown[][] = [];
  const state = { destroyed: false, minimised: false };
  const window = {
    id: 1,
    on: events.on.bind(events),
    // Reads `state` at each call, so a test can change it midway. The `destroy` mock does not set
    // `destroyed`; a test must do that itself.
    isDestroyed: () => state.destroyed,
    isMinimised: () => state.minimised,
    restore: vi.fn<() => void>(() => void (state.minimised = false)),
    focus: vi.fn<() => void>(),
    reload: vi.fn<() => void>(),
    close: vi.fn<() => void>(),
    destroy: vi.fn<() => void>(),
    send: (...message: unknown[]) => void sent.push(message),
  };
  // Without an event, listeners get an empty object, so any field they take from it is undefined.
  const emit = <Name extends keyof WindowEvents>(name: Name, event = {} as WindowEvents[Name]) =>
    events.emit(name, event);
  // The cast only satisfies the type: members of `AppWindow` not listed above do not exist at run
  // time.
  return { window: window as typeof window & AppWindow, sent, state, emit };
}
