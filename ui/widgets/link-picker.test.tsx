// @vitest-environment happy-dom
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { LinkPicker } from "./link-picker.tsx";
import { linkTargetsOf, LinkTargetsProvider } from "./link-targets.ts";

const FOLK = { id: "elvish", type: "culture", name: "Elvish folk" };
const TONGUE = { id: "elvish", type: "language", name: "Elvish tongue" };

test("shows the chosen one of two entries that share an id", () => {
  const fields = [FOLK, TONGUE].map(({ id, type }) => (
    <LinkPicker key={type} label={type} value={id} valueType={type} onChange={() => undefined} />
  ));
  render(
    <LinkTargetsProvider value={linkTargetsOf([FOLK, TONGUE], (text) => text)}>{fields}</LinkTargetsProvider>,
  );
  const shown = screen.getAllByRole<HTMLInputElement>("combobox").map(({ value }) => value);
  expect(shown).toEqual(["Elvish folk", "Elvish tongue"]);
});
