// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";

import type { IdentityAsk } from "../store/identity-report.ts";
import { IdentityAsks, type IdentityAsksProps } from "./identity-banners.tsx";

afterEach(cleanup);

/**
 * One question of each kind. A single bin clash brings no button for all of them, so the page has
 * three buttons in all.
 */
const asks: IdentityAsk[] = [
  { kind: "which-is-original", fromUid: "u1", paths: ["places/a.md", "places/b.md"], sentence: "Which?" },
  {
    kind: "bin-clash",
    fromUid: "u2",
    livePath: "places/c.md",
    binPath: "x",
    sentence: "?",
    button: "Keep both",
  },
];

// Nothing is busy here, so both questions can be answered one after the other.
test("the file that is pressed stays the original, and the others get an identity of their own", () => {
  const onAnswer = vi.fn<IdentityAsksProps["onAnswer"]>();
  render(<IdentityAsks asks={asks} busy={null} error={null} onAnswer={onAnswer} />);
  fireEvent.click(screen.getByRole("button", { name: "places/a" }));
  fireEvent.click(screen.getByRole("button", { name: "Keep both" }));
  // The key, which comes first in each call, is left out of the comparison. Pressing "places/a"
  // hands over only "places/b.md", as the pressed file is the one that keeps `u1`.
  expect(onAnswer.mock.calls.map(([, ...answer]) => answer)).toEqual([
    [["places/b.md"], "u1"],
    [["places/c.md"], "u2"],
  ]);
});

test("while one question is answered all wait, and only that one says so", () => {
  const onAnswer = vi.fn<IdentityAsksProps["onAnswer"]>();
  const { rerender } = render(<IdentityAsks asks={asks} busy={null} error={null} onAnswer={onAnswer} />);
  fireEvent.click(screen.getByRole("button", { name: "Keep both" }));
  // The key that the component handed out is given back as `busy`, so the test does not depend on
  // how keys are built.
  rerender(
    <IdentityAsks
      asks={asks}
      busy={onAnswer.mock.lastCall?.[0] ?? null}
      error="It moved."
      onAnswer={onAnswer}
    />,
  );
  const buttons = screen.getAllByRole<HTMLButtonElement>("button");
  // The bin clash comes last and its key is the busy one; the two file buttons keep their words
  // but are locked as well.
  expect(buttons.map(({ disabled, textContent }) => [disabled, textContent])).toEqual([
    [true, "places/a"],
    [true, "places/b"],
    [true, "Working…"],
  ]);
  expect(screen.getByRole("alert").textContent).toBe("It moved.");
});
