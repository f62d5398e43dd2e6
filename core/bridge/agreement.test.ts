/*
 * Drives the agreement channels through a test bridge, on real files in a temporary folder. Each
 * test starts with a fresh folder that holds the agreement text and, after an acceptance, the
 * stored record as well. Two bridges opened in one test therefore share what was accepted, which
 * stands for a restart of the application. Tests change the text on disk between calls, because
 * the handlers read it again each time.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { applicationCalls } from "../../common/bridge/application.ts";
import { type AgreementServices, registerAgreementChannels } from "./agreement.ts";
import { createTestBridge } from "./registry-testing.ts";

const { eulaAccept, eulaDecline, eulaStatus } = applicationCalls;
let folder: string;
let textPath: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-agreement-"));
  textPath = join(folder, "agreement.txt");
  await writeFile(textPath, "Be kind.\n");
});
afterEach(() => rm(folder, { recursive: true }));

function openBridge(services: Partial<AgreementServices> = {}) {
  const bridge = createTestBridge();
  const given = { textPath, dataFolder: folder, gateDisabled: false, now: () => new Date(0), quit: () => {} };
  registerAgreementChannels(bridge.registry, { ...given, ...services });
  return bridge;
}

/**
 * Accepting takes the version that the status handed out, so the tests fetch it here as a page
 * would. The throw also narrows the type: only a required status carries a version.
 */
async function requiredVersion({ ask }: ReturnType<typeof openBridge>): Promise<string> {
  const status = await ask(eulaStatus);
  if (status.state !== "required") throw new Error(`expected a question, got ${status.state}`);
  return status.version;
}

test("an accepted agreement is not asked about again until its text changes", async () => {
  const bridge = openBridge();
  expect(await bridge.ask(eulaAccept, await requiredVersion(bridge))).toBe(true);
  expect(await openBridge().ask(eulaStatus)).toEqual({ state: "accepted" });

  // Line ends are unified and outer blanks trimmed before hashing, so this text has the version
  // already accepted. The next one differs in its words and gets a new version.
  await writeFile(textPath, "Be kind.\r\n");
  expect(await bridge.ask(eulaStatus)).toEqual({ state: "accepted" });
  await writeFile(textPath, "Be kinder.");
  expect(await bridge.ask(eulaStatus)).toMatchObject({ state: "required", text: "Be kinder." });
});

test("a text that changed while it was read is not accepted", async () => {
  const bridge = openBridge();
  const version = await requiredVersion(bridge);
  // The version in hand belongs to the old text. The handler hashes the file afresh, finds a
  // difference and stores nothing.
  await writeFile(textPath, "Pay us.");
  expect(await bridge.ask(eulaAccept, version)).toBe(false);
  expect(await bridge.ask(eulaStatus)).toMatchObject({ state: "required", text: "Pay us." });
});

test("declining quits, and nobody is asked in a build without the gate or the text", async () => {
  const quit = vi.fn<() => void>();
  await openBridge({ quit }).ask(eulaDecline);
  expect(quit).toHaveBeenCalledOnce();
  expect(await openBridge({ gateDisabled: true }).ask(eulaStatus)).toEqual({ state: "not-needed" });
  expect(await openBridge({ textPath: join(folder, "none") }).ask(eulaStatus)).toEqual({
    state: "not-needed",
  });
});
