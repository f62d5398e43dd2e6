/*
 * Opens a fake world with one event whose type the world does not have, then puts that type into
 * the store and waits for the warning to leave the report, although the event itself is not
 * touched.
 */
import { afterEach, expect, test, vi } from "vitest";

import { useEventTypesStore } from "./event-types-store.ts";
import { keepFindingsCurrent } from "./findings-refresh.ts";
import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "./testing/fake-bridge.ts";
import { useWorldStore } from "./world-store.ts";

let core: FakeBridge;
let stop: () => void;
afterEach(async () => {
  stop();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

const rulesBroken = () =>
  (useWorldStore.getState().report?.warningsByEntryId.get("fair") ?? []).map(({ rule }) => rule);

test("a warning goes when what it asks for is done elsewhere", async () => {
  const fields = { id: "fair", type: "market", date_start: "1204 AD" };
  core = installFakeBridge({ entries: [{ type: "event", fields }] });
  stop = keepFindingsCurrent();
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  await vi.waitFor(() => expect(rulesBroken()).toContain("event-type-unknown"));
  const { types } = useEventTypesStore.getState();
  // This change starts the 300 ms wait of the refresh; waitFor keeps asking for up to a second by
  // default, which outlasts it.
  useEventTypesStore.setState({ types: [...types, { ...types[0]!, id: "market" }] });
  await vi.waitFor(() => expect(rulesBroken()).not.toContain("event-type-unknown"));
});
