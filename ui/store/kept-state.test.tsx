// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";

import { keptState } from "./kept-state.ts";
import { resetWorldStores } from "./world-reset.ts";

test("work that ends behind a closed screen is told there later, and never in another world", () => {
  const useExport = keptState({ path: "" });
  const first = renderHook(useExport);
  const [, tell] = first.result.current;
  first.unmount();
  tell({ path: "isle.png" });
  const { result } = renderHook(useExport);
  expect(result.current[0]).toEqual({ path: "isle.png" });

  // The reset puts a new `change` into the store. `tell` is still the one from before, so it no
  // longer matches and `late.png` is dropped, where `isle.png` had been taken in.
  act(resetWorldStores);
  act(() => tell({ path: "late.png" }));
  expect(result.current[0]).toEqual({ path: "" });
});
