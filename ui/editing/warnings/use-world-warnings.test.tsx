// @vitest-environment happy-dom
import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useLoreReviewFindingsStore } from "./finding-stores.ts";
import type { LoreReviewFinding } from "../../../common/review-findings.ts";
import { useWorldWarnings } from "./use-world-warnings.ts";

let core: FakeBridge;
// The hook is unmounted before the world closes under it, and the bridge goes last, so that it is
// still in place while the world closes.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * Two of these differ by `id` alone, so nothing but the ignored id can tell `a` from `b`.
 */
const finding = (id: string): LoreReviewFinding => ({
  id,
  scan_id: "s",
  entry_id: "town",
  detection_class: "frontmatter-body",
  severity: "high",
  title: "Two ages",
  description: "The text makes it older.",
  evidence: "",
  related_entry_ids: [],
  suggested_action: "",
  detected_at: "2026-01-01T00:00:00.000Z",
});

test("gathers what was found and leaves out what is ignored", async () => {
  core = installFakeBridge({ entries: [{ type: "place", fields: { id: "town", near: "[[gone]]" } }] });
  const file = {
    version: 1 as const,
    last_scan_at: "2026-01-01T00:00:00.000Z",
    findings: [finding("a"), finding("b")],
  };
  // The reply and the ignores are put in place before the world is loaded, so that no read can
  // come too early for them.
  core.answer("loreReviewFindingsRead", () => () => Promise.resolve(file));
  core.openWorld().singletons["ignores:lore-review"] = [{ kind: "finding", finding_id: "b" }];
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));

  const { result } = renderHook(useWorldWarnings);
  // The findings arrive through a promise, so the first render may still have none.
  await waitFor(() => expect(result.current.lore).toHaveLength(1));
  expect(result.current.lore[0]).toMatchObject({ entryId: "town", source: { kind: "lore", findingId: "a" } });
  // `all` also holds the naming and rule warnings, so this equality demands that both are empty
  // here.
  expect(result.current.all).toEqual([...result.current.canon, ...result.current.lore]);
  // The renders that follow the first must not read the file again.
  expect(core.requestsOf("loreReviewFindingsRead")).toHaveLength(1);
});

test("a scan that cannot be saved keeps the earlier findings and tells its caller", async () => {
  core = installFakeBridge();
  // The store is filled directly, without opening a world.
  useLoreReviewFindingsStore.getState().setFile({ findings: [finding("a")], last_scan_at: null });
  core.answer("loreReviewFindingsWrite", () => () => Promise.reject(new Error("The disk is full.")));
  // The new scan found nothing, so saving it would have emptied the list. The one finding counted
  // below shows that the failed write did not replace it.
  await expect(useLoreReviewFindingsStore.getState().replaceFromScan("s2", [])).rejects.toThrow(
    "The disk is full.",
  );
  // The failure is kept as text beside a status that is still `ready`, so the earlier findings
  // remain usable.
  const { findings, status, error } = useLoreReviewFindingsStore.getState();
  expect({ count: findings.length, status, error }).toEqual({
    count: 1,
    status: "ready",
    error: "The disk is full.",
  });
});
