// @vitest-environment happy-dom
import { act, render } from "@testing-library/react";
import { flushSync } from "react-dom";
import { createMemoryRouter, Outlet, RouterProvider } from "react-router";
import { afterEach, expect, test, vi } from "vitest";

import { useIsOpening } from "./use-is-opening.ts";

// Runs even when an assertion throws, so the faked clock is gone for the next test in either case.
afterEach(() => void vi.useRealTimers());

function Frame() {
  return (
    <>
      {useIsOpening() && "Opening, "}
      <Outlet />
    </>
  );
}

test("a screen that is long in coming is announced until it is there, and one that comes at once never is", async () => {
  // Only timeouts are faked. Promises still settle by themselves, so the router can go on while
  // the clock stands.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  let arrive = (_code: { Component: () => string }): void => {};
  // `arrive` settles the code of the far screen by hand, so the test itself decides how long that
  // screen is coming.
  const code = new Promise<{ Component: () => string }>((resolve) => (arrive = resolve));
  const children = [
    { path: "/", element: "home" },
    { path: "/near", element: "near" },
    { path: "/far", lazy: () => code },
  ];
  const router = createMemoryRouter([{ Component: Frame, children }]);
  const { container } = render(<RouterProvider router={router} flushSync={(draw) => void flushSync(draw)} />);
  // The first `act` lets the event be drawn, the second moves the clock by 1000 ms, well past the
  // hook's 300. A timer that was wrongly left running would therefore show up in the text.
  const shown = async (happens: () => unknown) => {
    await act(async () => void happens());
    await act(async () => void vi.advanceTimersByTime(1000));
    return container.textContent;
  };
  expect(await shown(() => router.navigate("/near"))).toBe("near");
  expect(await shown(() => router.navigate("/far"))).toBe("Opening, near");
  expect(await shown(() => arrive({ Component: () => "far" }))).toBe("far");
  // Outside `act`, React draws it while the router is still telling of it, as in the window.
  await router.navigate("/", { flushSync: true });
  // Nothing happens here but the passing of time: a timer started for a screen that is already
  // drawn would give "Opening, home".
  expect(await shown(() => undefined)).toBe("home");
  // The router also speaks when nothing opens: here, that the person is asked before leaving.
  router.getBlocker("unsaved work", () => true);
  // The blocker holds the navigation back, so "home" stays and the router remains idle at the same
  // location, which must start no timer.
  expect(await shown(() => router.navigate("/near"))).toBe("home");
});
