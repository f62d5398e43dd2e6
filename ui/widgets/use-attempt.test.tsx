// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { startTransition, useState } from "react";
import { expect, test } from "vitest";

import { useAttempt } from "./use-attempt.ts";

function Book() {
  const [page, setPage] = useState(1);
  return <Page key={page} page={page} turnTo={(next) => startTransition(() => setPage(next))} />;
}

function Page({ page, turnTo }: { page: number; turnTo: (page: number) => void }) {
  const { isBusy, attempt } = useAttempt();
  const leave = async () => {
    // One turn more, or each page would have the same few of them.
    turnTo(page);
    await new Promise((saved) => setTimeout(saved));
    turnTo(page + 1);
  };
  return (
    <button disabled={isBusy} onClick={() => void attempt(leave)}>
      Leave page {page}
    </button>
  );
}

test("nobody can ask for work again while the screen that it led to is not drawn", async () => {
  render(<Book />);
  // React has ten turns for new screens. After the last comes the first again, and is drawn before it.
  for (let page = 1; page <= 10; page += 1) {
    const button = await screen.findByRole<HTMLButtonElement>("button", { name: `Leave page ${page}` });
    const states: boolean[] = [];
    const observer = new MutationObserver(() => states.push(button.disabled));
    observer.observe(button, { attributes: true });
    fireEvent.click(button);
    await screen.findByRole("button", { name: `Leave page ${page + 1}` });
    observer.disconnect();
    expect(states, `on page ${page}`).toEqual([true]);
  }
});
