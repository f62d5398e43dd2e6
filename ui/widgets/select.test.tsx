// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import type { FormEvent } from "react";
import { expect, test, vi } from "vitest";

import { Select } from "./select.tsx";

// The last column is how often the form is sent. A disabled button is passed over, so Enter then
// sends nothing.
test.each([
  ["in a dialog", "dialog", false, 1],
  ["in a dialog whose button is off", "dialog", true, 0],
  ["on a page, where it opens the list", undefined, false, 0],
])("Enter on a list with a choice, %s", (_, role, disabled, times) => {
  // Preventing the default keeps the test's document from really submitting the form.
  const send = vi.fn<(event: FormEvent) => void>((event) => event.preventDefault());
  render(
    <form role={role} onSubmit={send}>
      <Select aria-label="Kind" value="inn" options={["inn", "mill"]} onChange={() => {}} />
      <button type="submit" disabled={disabled}>
        Make
      </button>
    </form>,
  );
  // Goes through `chooseByKey`, which clicks the submit button itself.
  fireEvent.keyDown(screen.getByLabelText("Kind"), { key: "Enter" });
  expect(send).toHaveBeenCalledTimes(times);
});
