// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { LinkPicker } from "./link-picker.tsx";
import { linkTargetsOf, LinkTargetsProvider } from "./link-targets.ts";

/**
 * Shares its id with the entry below, so that only the type tells the two apart.
 */
const FOLK = { id: "elvish", type: "culture", name: "Elvish folk" };
const TONGUE = { id: "elvish", type: "language", name: "Elvish tongue" };

test("shows the chosen one of two entries that share an id", () => {
  // Both pickers get the value `elvish`; `valueType` alone says which entry is meant.
  const fields = [FOLK, TONGUE].map(({ id, type }) => (
    <LinkPicker key={type} label={type} value={id} valueType={type} onChange={() => undefined} />
  ));
  render(
    <LinkTargetsProvider value={linkTargetsOf([FOLK, TONGUE], (text) => text)}>{fields}</LinkTargetsProvider>,
  );
  const shown = screen.getAllByRole<HTMLInputElement>("combobox").map(({ value }) => value);
  // The names come in the order of the pickers. A lookup by id alone would show the same name
  // twice.
  expect(shown).toEqual(["Elvish folk", "Elvish tongue"]);
});

test("Escape leaves the chosen entry in its field", () => {
  const onChange = vi.fn<() => void>();
  render(
    <LinkTargetsProvider value={linkTargetsOf([FOLK], (text) => text)}>
      <LinkPicker label="Folk" value={FOLK.id} onChange={onChange} />
    </LinkTargetsProvider>,
  );
  const field = screen.getByRole<HTMLInputElement>("combobox");
  fireEvent.keyDown(field, { key: "Escape" });
  expect(field.value).toBe(FOLK.name);
  // The text alone would not prove it: `value` stays fixed here, whatever the picker reports, so a
  // cleared choice could go unnoticed without this check.
  expect(onChange).not.toHaveBeenCalled();
});
