// @vitest-environment happy-dom
/** What the window keeps in memory of screens that are no longer there. */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";

import { keepKeyboardPlace } from "../ui/widgets/keyboard-place.ts";

test("the keyboard's places hold on to no screen that has been left", async () => {
  setFlagsFromString("--expose-gc");
  const collect = runInNewContext("gc") as () => void;
  const stop = keepKeyboardPlace();
  const leaveScreen = () => {
    document.body.innerHTML = `<button>Home</button><main id="main"><section><button>Edit</button></section></main>`;
    const [home, edit] = document.querySelectorAll("button");
    edit!.focus();
    const screen = new WeakRef(document.querySelector("section")!);
    document.querySelector("section")!.remove();
    home!.focus();
    return screen;
  };
  const screen = leaveScreen();
  await vi.waitFor(() => {
    collect();
    expect(screen.deref() === undefined).toBe(true);
  });
  stop();
});
