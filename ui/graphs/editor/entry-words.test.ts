// @vitest-environment happy-dom
import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";

import { useEntryWords } from "./entry-words.ts";

test("a line is spoken without the signs of its emphasis", () => {
  const { spoken } = renderHook(useEntryWords).result.current;
  // The link's own words carry emphasis too, so links give way to words first. The "1." within the
  // line must survive.
  expect(spoken("You *really* mean **[[odo|the *old* man]]**? 1. No\n")).toBe(
    "You really mean the old man? 1. No",
  );
});
