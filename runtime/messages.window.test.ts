/*
 * Checks the messages between core and page over a real connection. One desktop and one window
 * serve the whole file, so handlers outlive their test, and a new test needs channel names of its
 * own. The functions given to `run` work in the page, where `port` is its end of the connection.
 */
import { afterAll, beforeAll, expect, test } from "vitest";

import type { AppWindow } from "./index.ts";
import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";

let desktop: TestDesktop;
let window: AppWindow;

beforeAll(async () => {
  desktop = await startTestDesktop();
  window = await desktop.open();
});
afterAll(() => desktop.stop());

test("copies what JSON would lose, both ways", async () => {
  desktop.messages.handle("echo", (_sender, ...args) => args);
  // JSON would turn the date into a string, undefined and NaN into null and -0 into 0, and would
  // drop the key `a`.
  const sent = [new Date(5), undefined, Number.NaN, -0, new Float32Array([1.5]), { a: undefined }];
  const answer = await desktop.run(window, (...args: unknown[]) => port.invoke("echo", args), ...sent);
  // The strict comparison is needed for the last item: `toEqual` would take `{}` for `{ a:
  // undefined }`.
  expect(answer).toStrictEqual(sent);
});

test("a list that is sent ahead in portions arrives as the whole answer or as its field, unless its reading fails", async () => {
  async function* portions(fails = false) {
    yield [1, new Date(2)];
    if (fails) throw new Error("unreadable");
    yield [3];
  }
  desktop.messages.handle("list", ({ sendAhead }, fails) => sendAhead!(portions(fails === true)));
  desktop.messages.handle("field", async ({ sendAhead }) => ({
    none: [],
    all: await sendAhead!(portions()),
  }));
  // Three requests are under way at once, two of them on one channel, so portions must find their
  // list by the request's id.
  const answers = await desktop.run(window, () =>
    Promise.all([
      port.invoke("list", []),
      port.invoke("field", []),
      port.invoke("list", [true]).catch(String),
    ]),
  );
  const all = [1, new Date(2), 3];
  expect(answers).toEqual([all, { none: [], all }, "Error: unreadable"]);
});

test("an error crosses as its message alone", async () => {
  desktop.messages.handle("fail", () => {
    throw new TypeError("No “such” world.\nNothing was written.");
  });
  // The handler itself succeeds; its answer, a function, fails only when it is encoded.
  desktop.messages.handle("unsendable", () => () => 1);
  const failures = await desktop.run(window, () =>
    Promise.all(
      ["fail", "nobody", "unsendable"].map((channel) =>
        port.invoke(channel, []).catch((error: Error) => [error.name, error.message]),
      ),
    ),
  );
  // The TypeError arrives as a plain "Error": its class does not cross.
  expect(failures).toEqual([
    ["Error", "No “such” world.\nNothing was written."],
    ["Error", 'Nothing answers the channel "nobody".'],
    ["Error", "A function cannot be sent."],
  ]);
});

test("a second handler for one channel is an error, until the first one is taken back", () => {
  const takeBack = desktop.messages.handle("once", () => 1);
  expect(() => desktop.messages.handle("once", () => 2)).toThrow(/already has a handler/);
  // Frees the channel, so the registration below does not throw.
  takeBack();
  desktop.messages.handle("once", () => 3);
});

test("keeps the order of sends and requests, and pushes come before the answer they precede", async () => {
  const heard: unknown[] = [];
  desktop.messages.listen("chunk", (_sender, number) => void heard.push(number));
  desktop.messages.handle("finish", (sender) => {
    // Both pushes are posted while the handler still runs, and so before its answer.
    sender.window.send("progress", 1);
    sender.window.send("progress", 2);
    return [...heard];
  });
  const [seen, answer] = await desktop.run(window, async () => {
    const progress: unknown[] = [];
    const undo = port.on("progress", (step) => progress.push(step));
    // None of the 50 sends is awaited, so the answer shows whether they were heard before the
    // request behind them.
    for (let number = 0; number < 50; number++) port.send("chunk", [number]);
    const finished = await port.invoke("finish", []);
    undo();
    // Undoing twice must do no harm.
    undo();
    return [progress, finished];
  });
  expect(seen).toEqual([1, 2]);
  expect(answer).toEqual(Array.from({ length: 50 }, (_, number) => number));
});

test("knows the sender, and pushes reach every main window", async () => {
  desktop.messages.handle("who", (sender) => [sender.window.id, sender.isTopFrame, sender.address]);
  const second = await desktop.open();
  const hear = () =>
    new Promise((done) => {
      // Subscribes before it reports, so whoever hears "listening" knows that a push will be
      // caught.
      port.on("news", done);
      port.send("listening", []);
    });
  let listening = 0;
  const bothListen = new Promise<void>((done) =>
    desktop.messages.listen("listening", () => {
      if (++listening === 2) done();
    }),
  );
  // Not awaited yet, as these end only with the news, which is sent once both pages have reported.
  const heard = Promise.all([desktop.run(window, hear), desktop.run(second, hear)]);
  await bothListen;
  desktop.messages.sendToAll("news", "snow");
  expect(await heard).toEqual(["snow", "snow"]);
  const who = await desktop.run(second, () => port.invoke("who", []));
  expect(who).toEqual([second.id, true, "http://test.localhost/"]);
  second.destroy();
});
