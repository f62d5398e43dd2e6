// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";

import { unsavedWork } from "../../services/close-guard.ts";
import { resetWorldStores } from "../../store/world-reset.ts";
import { ConditionEditor } from "./condition-editor.tsx";

const GATE = { op: ">", left: { var: "gold" }, right: { literal: 3 } };
/**
 * Counts what reaches the owner of the condition, which typing alone must not do.
 */
const stored = vi.fn<(condition: unknown) => void>();
function Node({ place }: { place: string }) {
  const [value, setValue] = useState<unknown>(GATE);
  const change = (condition: unknown) => {
    stored(condition);
    setValue(condition);
  };
  // The key makes React mount a new editor for another place, so typed text can only come back
  // from outside the component.
  return <ConditionEditor key={place} place={place} hasSubjects={false} value={value} onChange={change} />;
}

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Condition as text" });
const type = (value: string) => fireEvent.change(field(), { target: { value } });

afterEach(() => {
  cleanup();
  resetWorldStores();
});

test("a condition that is written as text waits for its writer, also behind another node and a fault", () => {
  const { rerender } = render(<Node place="gate" />);
  press("Edit as text");
  // Opening the text changes nothing yet: it still equals the stored condition.
  expect(unsavedWork().dirty).toBe(false);
  // The closing brace is missing, so this cannot be parsed.
  type('{"op": ">"');
  rerender(<Node place="wall" />);
  expect(screen.queryByRole("textbox", { name: "Condition as text" })).toBeNull();
  expect(unsavedWork().dirty).toBe(true);
  rerender(<Node place="gate" />);
  expect(field().value).toBe('{"op": ">"');

  // With typed text waiting, this button applies it instead of just switching. The fault keeps the
  // text mode open and the text as it was.
  press("Edit as form");
  screen.getByText(/Invalid JSON/);
  expect(field().value).toBe('{"op": ">"');
  expect(stored).not.toHaveBeenCalled();
  type(JSON.stringify({ ...GATE, op: "<" }));
  press("Edit as form");
  // The one valid text is handed on once, and after that nothing counts as unsaved.
  expect(stored).toHaveBeenCalledExactlyOnceWith({ ...GATE, op: "<" });
  expect(unsavedWork().dirty).toBe(false);
});
