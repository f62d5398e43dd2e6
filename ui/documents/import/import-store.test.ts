// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { useNotificationStore } from "../../services/notifications.ts";
import { FAKE_WORLD, fakeSchema, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { land, useImportStore } from "./import-store.ts";
import { convertExport } from "./sources/convert-export.ts";

test("whoever has left the page hears that the import has ended", async () => {
  const core = installFakeBridge({ schemas: [fakeSchema("document")] });
  for (const call of ["migrationReleaseSource", "importReviewApplied", "setLongRuns"] as const)
    core.answer(call, () => () => Promise.resolve());
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  const parse = convertExport({ tool: "obsidian", files: [], skipped: [] });
  const settings = { onConflict: "skip", otherType: null } as const;
  // The store is put straight into the review step, because land returns at once from any other.
  useImportStore.setState({
    step: {
      kind: "review",
      label: "notes",
      token: "t",
      parse,
      notes: {},
      guesses: [],
      choices: new Map(),
      settings,
    },
  });
  // One note to create and nothing else, so the landing has a single step: "port" is either saved
  // or listed as failed.
  await land({
    assets: [],
    hiddenAssets: new Set(),
    creates: [
      { index: 0, id: "port", type: "document", assets: [], body: "", base: { id: "port", name: "Port" } },
    ],
    overwrites: [],
    skips: [],
    counts: { keepProperties: 0, tableRows: 0, unresolvedLinks: 0 },
  });
  // The kind "product" and a sentence without "not everything came in" need both failure lists
  // empty, so this also shows that "port" was saved. The notice has been sent by the time land
  // resolves.
  expect(useNotificationStore.getState().current).toMatchObject({
    kind: "product",
    message: "The import of “notes” has ended. Its page says more.",
  });
});
