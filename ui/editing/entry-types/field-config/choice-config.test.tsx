// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import type { ChoiceField } from "../../../../common/schemas.ts";
import { ChoiceConfig } from "./choice-config.tsx";

// Without this the inputs of the first case would still be in the page, and `getByLabelText`
// throws when it finds two matches.
afterEach(cleanup);

/**
 * ChoiceConfig keeps no copy of the field, so a parent has to merge the patches and hand the
 * result back for the pasted lines to appear.
 */
function Choices({ first }: { first: string[] }) {
  const [field, setField] = useState<ChoiceField>({
    id: "rank",
    name: "Rank",
    type: "choice",
    options: first,
  });
  return <ChoiceConfig field={field} patch={(patch) => setField({ ...field, ...patch } as ChoiceField)} />;
}

// "Option 1" has eight characters: 0 to 8 selects it all, 8 to 8 is a caret at its end. "None" is
// pasted too but already in the list, so it is expected once.
test.each([
  ["in place of a choice that is selected", [0, 8], ["High", "Low", "None"]],
  ["behind one that the caret stands in", [8, 8], ["Option 1", "High", "Low", "None"]],
] as const)("pasted lines come %s", (_where, [from, to], expected) => {
  render(<Choices first={["Option 1", "None"]} />);
  const first = screen.getByLabelText<HTMLInputElement>("Choice 1");
  first.setSelectionRange(from, to);
  fireEvent.paste(first, { clipboardData: { getData: () => "High\nLow\nNone" } });
  // The pattern asks for a digit after "Choice", which leaves out the remove buttons, whose labels
  // begin with "Remove".
  expect(screen.getAllByLabelText<HTMLInputElement>(/^Choice \d/).map(({ value }) => value)).toEqual(
    expected,
  );
});
