// @vitest-environment happy-dom
import { act, render } from "@testing-library/react";
import { expect, test } from "vitest";

import { useNotificationStore } from "./notifications.ts";
import { ToastHost } from "./notifications-toasts.tsx";

// The host is drawn before any push, so the region must be there while still empty. The push runs
// inside act, so React has drawn the toast before the text is read.
test("the first news, too, comes into a region that screen readers know already", () => {
  render(<ToastHost />);
  const region = document.querySelector("[aria-live=polite]")!;
  expect(region.textContent).toBe("");
  act(() => useNotificationStore.getState().push({ kind: "product", message: "You are signed in." }));
  expect(region.textContent).toContain("You are signed in.");
});
