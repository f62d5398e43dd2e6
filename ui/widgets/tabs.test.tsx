// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Tabs } from "./tabs.tsx";

test("a tab is chosen once by a press, and not by a window that gives the focus back to it", () => {
  const onChange = vi.fn<(value: string) => void>();
  const tabs = ["Room", "Members"].map((value) => ({ value, label: value }));
  render(<Tabs label="Places" value="Room" onChange={onChange} tabs={tabs} />);
  const members = screen.getByRole("tab", { name: "Members" });
  // This focus comes from no other tab, so it must choose nothing, although the list has
  // `activateOnFocus`.
  fireEvent.focus(members);
  expect(onChange).not.toHaveBeenCalled();

  // The press brings a focus before its click. Only the click may reach `onChange`, or "Members"
  // would be listed twice.
  fireEvent.pointerDown(members);
  fireEvent.focus(members);
  fireEvent.pointerUp(members);
  fireEvent.click(members);
  expect(onChange.mock.calls).toEqual([["Members"]]);
});
