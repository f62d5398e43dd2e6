/*
 * Checks the module that holds the one open world: how leases are issued, honoured and refused,
 * and how observers hear of a switch. The root, epoch and observer list are module state shared by
 * all these tests, so each test ends by removing its observers and closing the world. The epoch is
 * not set back between tests, so expected epochs are read from currentWorldEpoch.
 */
import { afterEach, expect, test, vi } from "vitest";

import {
  currentWorldEpoch,
  issueWorldLease,
  onWorldChanged,
  readLeasedWorld,
  requireActiveWorldRoot,
  setActiveWorld,
} from "./world-lease.ts";

const removers: (() => void)[] = [];
const observe = (observer: () => void): (() => void) => {
  const remove = onWorldChanged(observer);
  removers.push(remove);
  return remove;
};

afterEach(() => {
  // Observers go before the world is closed, since closing it would call them once more, the
  // throwing one included. splice(0) empties the list for the next test.
  for (const remove of removers.splice(0)) remove();
  setActiveWorld(null);
  vi.restoreAllMocks();
});

const readRoot = (root: string): Promise<string> => Promise.resolve(root);

test("a lease reads the world it was issued for, in the core's own spelling", async () => {
  setActiveWorld("/worlds/a/");
  const lease = issueWorldLease();
  expect(lease).toEqual({ root: "/worlds/a", epoch: currentWorldEpoch() });
  // Both spellings resolve to /worlds/a, so the lease holds, yet the read receives the stored root
  // with its trailing slash.
  expect(await readLeasedWorld({ ...lease, root: "/worlds/b/../a" }, readRoot)).toEqual({
    ok: true,
    value: "/worlds/a/",
  });
});

test("a lease ends with any change of the world, even back to the same one", async () => {
  setActiveWorld("/worlds/a");
  const lease = issueWorldLease();
  setActiveWorld("/worlds/b");
  setActiveWorld("/worlds/a");
  const read = vi.fn<typeof readRoot>(readRoot);
  expect(await readLeasedWorld(lease, read)).toEqual({
    ok: false,
    reason: "world-changed",
    detail: "Tavro moved to a different world before this read could start",
  });
  expect(read).not.toHaveBeenCalled();
});

test("a lease for another folder is refused, and so is any lease while no world is open", async () => {
  const elsewhere = "this read was for a world Tavro is not looking at";
  setActiveWorld("/worlds/a");
  // The current epoch gets this lease past the epoch check, so only its root can refuse it.
  const forged = { root: "/worlds/b", epoch: currentWorldEpoch() };
  expect(await readLeasedWorld(forged, readRoot)).toMatchObject({ detail: elsewhere });
  setActiveWorld(null);
  // Closing moves the epoch too, so it is read again here; an older one would give the other
  // refusal.
  const current = { root: "/worlds/a", epoch: currentWorldEpoch() };
  expect(await readLeasedWorld(current, readRoot)).toMatchObject({ detail: elsewhere });
  expect(requireActiveWorldRoot).toThrow("no doverodiz folder is configured");
  expect(issueWorldLease).toThrow("no doverodiz folder is configured");
});

test.each([
  undefined,
  null,
  "lease",
  3,
  [],
  { root: "", epoch: 1 },
  { root: "/w", epoch: 0 },
  { root: "/w", epoch: 1.5 },
])("%o is no lease", async (lease) => {
  setActiveWorld("/w");
  expect(await readLeasedWorld(lease, readRoot)).toMatchObject({
    detail: "this read did not say which world it was for",
  });
});

test("every observer is told before the switch returns, whatever the others do", () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => undefined);
  const told: string[] = [];
  const removeFirst = observe(() => {
    told.push("first");
    // Removal puts a new array in place, so the switch under way still runs through the old one
    // and skips nobody.
    removeFirst();
  });
  observe(() => {
    throw new Error("observer broke");
  });
  const last = (): void => void told.push("last");
  const removeLast = observe(last);
  observe(last);

  setActiveWorld("/worlds/a");
  expect(told).toEqual(["first", "last", "last"]);
  expect(logged).toHaveBeenCalledOnce();

  // Called twice, a remover must not take out the other registration of the same function.
  removeLast();
  removeLast();
  setActiveWorld("/worlds/b");
  expect(told).toEqual(["first", "last", "last", "last"]);
});
