// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";
import { ChipEditor } from "./chip-editor.tsx";

afterEach(cleanup);

/**
 * Holds the list as a real parent would: the editor keeps only the typed text, so without this
 * state a second value would be added to the old list.
 */
function Aliases({ start }: { start: string[] | string }) {
  const [values, setValues] = useState(start);
  return <ChipEditor label="Aliases" values={values} onChange={setValues} />;
}

const input = () => screen.getByRole<HTMLInputElement>("textbox");
/**
 * Cuts the seven characters of "Remove " from each button's label, which leaves the chip's value.
 */
const chips = () =>
  screen.queryAllByRole("button").map((button) => button.getAttribute("aria-label")?.slice(7));
const type = (text: string) => fireEvent.change(input(), { target: { value: text } });

test("Enter, a comma and leaving the field each add a value; a known one only clears the input", () => {
  render(<Aliases start="Ebb" />);
  type(" Slack ");
  fireEvent.keyDown(input(), { key: "Enter" });
  type("Flood");
  fireEvent.keyDown(input(), { key: "," });
  // Ebb is already there, the gap between two commas is empty and the second Neap repeats the
  // first, so only Neap and Spring are added.
  type("Ebb, Neap,, Spring, Neap");
  fireEvent.blur(input());
  expect(chips()).toEqual(["Ebb", "Slack", "Flood", "Neap", "Spring"]);
  expect(input().value).toBe("");
});

test("a pasted list of lines becomes a value a line, and one line goes into the input", () => {
  render(<Aliases start="Ebb" />);
  const paste = (text: string) => fireEvent.paste(input(), { clipboardData: { getData: () => text } });
  // True means that nobody prevented the default, so a single line is left to the browser's own
  // paste.
  expect(paste("Slack")).toBe(true);
  paste("Ebb\r\nSlack\n\n Flood, Neap \n");
  expect(chips()).toEqual(["Ebb", "Slack", "Flood", "Neap"]);
});

test("Backspace in the empty input takes the last chip, a chip's button takes that chip", () => {
  render(<Aliases start={["Ebb", "Slack", "Flood"]} />);
  type("x");
  fireEvent.keyDown(input(), { key: "Backspace" });
  // With a letter in the input, Backspace belongs to the text and no chip goes.
  expect(chips()).toHaveLength(3);
  type("");
  fireEvent.keyDown(input(), { key: "Backspace" });
  fireEvent.click(screen.getByRole("button", { name: "Remove Ebb" }));
  expect(chips()).toEqual(["Slack"]);
});
