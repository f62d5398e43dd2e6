// @vitest-environment happy-dom
import { act, render } from "@testing-library/react";
import { Suspense, use } from "react";
import { expect, test, vi } from "vitest";

import { WikiLinkEditor } from "./wiki-link-editor.tsx";

/**
 * Made once, outside the component, so that each new attempt at drawing waits for the same
 * promise. The `Suspense` around both then never puts the editor on the page.
 */
const never = new Promise<never>(() => {});
const StillLoading = () => use(never);

test("an editor whose screen is left before it is drawn holds on to nothing", async () => {
  // React listens too, from its first drawing on.
  render(null);
  const listen = vi.spyOn(document, "addEventListener");
  await act(async () =>
    render(
      <Suspense>
        <WikiLinkEditor value="Once" onChange={() => {}} ariaLabel="Body" />
        <StillLoading />
      </Suspense>,
    ),
  );
  // A view listens for this on the document as soon as it is made.
  expect(listen.mock.calls.map(([event]) => event)).not.toContain("selectionchange");
});
