/*
 * Drives the store of identity questions against a fake core with prepared answers, and counts how
 * often the world is read again. The store and its reload function live as long as the module, so
 * both are put back after each test.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { savePastCopies, setWorldReload, useIdentityReportStore } from "./identity-report.ts";
import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "./testing/fake-bridge.ts";
import { useWorldStore } from "./world-store.ts";

const report = useIdentityReportStore.getState;

let core: FakeBridge;
let reloads = 0;

beforeEach(() => {
  core = installFakeBridge();
  reloads = 0;
  setWorldReload(() => Promise.resolve(void (reloads += 1)));
});

afterEach(() => {
  report().resetForWorld();
  setWorldReload(useWorldStore.getState().reload);
  core.uninstall();
});

test("a refused file stops the rest, and what was done before it stays told", async () => {
  core.answer(
    "identityReidentify",
    () =>
      (({ path, fromUid }: { path: string; fromUid: string }) =>
        Promise.resolve(
          path === "b.md"
            ? { ok: false, status: "holder-changed", detail: "b.md has changed." }
            : { ok: true, path, fromUid, toUid: "new", route: "ordinary" },
        )) as never,
  );

  // Not awaited yet: busy is set before the first request goes out, so the next call finds it
  // taken and answers false without asking the core.
  const answering = report().answer("which", ["a.md", "b.md", "c.md"], "uid");
  expect(await report().answer("other", ["d.md"], "uid")).toBe(false);
  expect(await answering).toBe(false);

  expect(core.requestsOf("identityReidentify")).toEqual([
    [{ path: "a.md", fromUid: "uid" }],
    [{ path: "b.md", fromUid: "uid" }],
  ]);
  expect(report()).toMatchObject({ busy: null, error: "b.md has changed." });
  expect(report().notices).toHaveLength(1);
  // a.md has its new identity by now, so the world is read again although b.md ended in an error.
  expect(reloads).toBe(1);
});

test("one answer gives each file that came back from git an identity of its own", async () => {
  core.answer("identityReidentify", () => (() => Promise.resolve({ ok: true })) as never);
  const clash = (name: string) => ({
    kind: "bin-clash" as const,
    fromUid: `uid of ${name}`,
    livePath: `${name}.md`,
    binPath: `${name}.md`,
    sentence: "?",
    button: "Yes",
  });
  report().setReport({
    status: "resolved",
    historyOn: true,
    fixed: [],
    asks: [
      clash("a"),
      { kind: "which-is-original", fromUid: "u", paths: ["c.md", "d.md"], sentence: "?" },
      clash("b"),
    ],
    refused: [],
    pausedSentence: "Paused.",
  });
  // Without paths, each clash gives its live path and the which-is-original question gives none,
  // so c.md and d.md are left for the person to decide.
  expect(await report().endBinClashes()).toBe(true);
  expect(core.requestsOf("identityReidentify")).toEqual([
    [{ path: "a.md", fromUid: "uid of a" }],
    [{ path: "b.md", fromUid: "uid of b" }],
  ]);
  expect(reloads).toBe(1);
});

test("a save that a copied file held up goes into no other world that was opened meanwhile", async () => {
  useWorldStore.setState({ path: FAKE_WORLD });
  setWorldReload(async () => {
    // An empty list of questions is what makes savePastCopies try the save a second time; with one
    // left it would hand back the refusal.
    report().setReport({
      status: "resolved",
      historyOn: true,
      fixed: [],
      asks: [],
      refused: [],
      pausedSentence: null,
    });
    useWorldStore.setState({ path: await core.bridge.setDoverodizFolder("/worlds/other") });
  });
  const refusal = {
    ok: false,
    status: "lineage-refused",
    error: "A copied file holds up every save.",
  } as const;
  core.answer("saveEntryIntent", () => () => Promise.resolve(refusal));
  const request = { intent: "Create", subsystem: "createEntry", members: [] };
  // The second try uses the bridge taken before the reload, for the first world, so it is rejected
  // and the core has recorded one request only.
  await expect(savePastCopies((saves) => saves.saveEntryIntent(request))).rejects.toThrow("another world");
  expect(core.requestsOf("saveEntryIntent")).toEqual([[request]]);
  useWorldStore.setState({ path: null });
});
