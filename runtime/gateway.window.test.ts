/*
 * Checks, with a real browser and with raw sockets, what passes between the page, other hosts and
 * other programs on the machine. The tests share one desktop and one window that is opened once,
 * so each must leave that window on its own page for the next.
 */
import { createSocket } from "node:dgram";
import { connect, createServer } from "node:net";
import type { AddressInfo } from "node:net";

import { afterAll, beforeAll, expect, test } from "vitest";

import type { AppWindow } from "./index.ts";
import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";

let desktop: TestDesktop;
let window: AppWindow;

beforeAll(async () => {
  desktop = await startTestDesktop({
    html: `<!doctype html><title>Test</title><body>
      <a id="away" href="http://example.com/">x</a><a id="tab" target="_blank" href="http://example.com/tab">x</a>`,
  });
  window = await desktop.open();
});
afterAll(() => desktop.stop());

test("the page reaches its own files and no other host", async () => {
  const answers = await desktop.run(window, () => {
    const addresses = [
      "/",
      "/nothing.js",
      "http://example.com/",
      "https://example.com/",
      "http://127.0.0.1:1/",
    ];
    // In this mode an answer from a foreign host would resolve with status 0, so "refused" means
    // that the request itself failed.
    const ask = (address: string) =>
      fetch(address, { mode: "no-cors" }).then(
        ({ status }) => status,
        () => "refused",
      );
    return Promise.all(addresses.map(ask));
  });
  expect(answers).toEqual([200, 404, "refused", "refused", "refused"]);
});

test("what a page needs for calls reaches nobody either", async () => {
  // Counts TCP connections and UDP datagrams together; a single one of either kind fails the test.
  let heard = 0;
  const overTcp = createServer((socket) => void (heard++, socket.destroy()));
  await new Promise<void>((done) => overTcp.listen(0, "127.0.0.1", done));
  const { port } = overTcp.address() as AddressInfo;
  // Bound to the number that TCP was given, so one address in the page leads to both listeners.
  const overUdp = createSocket("udp4").on("message", () => heard++);
  await new Promise<void>((done) => overUdp.bind(port, "127.0.0.1", done));
  await desktop.run(
    window,
    async (host) => {
      const relay = { urls: [`turn:${host}?transport=tcp`, `turn:${host}`], username: "a", credential: "a" };
      const call = new RTCPeerConnection({ iceServers: [{ urls: `stun:${host}` }, relay] });
      // Gives the call something to negotiate. Without a channel or a track it would not look for
      // routes, and the count would stay 0 for the wrong reason.
      call.createDataChannel("");
      await call.setLocalDescription();
      // Silence has no event to wait for, so the call gets a second in which its packets could
      // arrive.
      await new Promise((done) => setTimeout(done, 1_000));
      call.close();
    },
    `127.0.0.1:${port}`,
  );
  overUdp.close();
  overTcp.close();
  expect(heard).toBe(0);
});

test("another program on this machine gets nothing", async () => {
  // The page's proxy is a plain port of this machine; whoever finds it may ask anything.
  const port = await proxyPort();
  const ask = (target: string, headers: string) =>
    new Promise<string>((done) => {
      let answer = "";
      const socket = connect(port, "127.0.0.1", () =>
        socket.write(`GET ${target} HTTP/1.1\r\n${headers}\r\n\r\n`),
      );
      // The server may keep the connection open, so its end is no sign. The answer counts as
      // complete 150 ms after its first piece; should nothing come at all, the test runs into its
      // time limit.
      socket.once("data", () => setTimeout(() => done((socket.destroy(), answer)), 150));
      socket.on("data", (data) => (answer += String(data)));
    });
  const host = "Host: test.localhost";
  const upgrade =
    "Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==";
  // In order: a wrong host, the right host without a cookie, a cookie of the right length with the
  // wrong digits, a request that poses as a window's page, and a socket without a cookie. The
  // fourth is sent back to the same address, hence 307, and gets no page either.
  const answers = await Promise.all([
    ask("/", "Host: 127.0.0.1"),
    ask("http://test.localhost/", host),
    ask("http://test.localhost/", `${host}\r\nCookie: gate=${"0".repeat(64)}`),
    ask("http://test.localhost/", `${host}\r\nSec-Fetch-Dest: document`),
    ask("/.runtime/socket?x", `${host}\r\nOrigin: http://test.localhost\r\n${upgrade}`),
  ]);
  // "HTTP/1.1 403 Forbidden" split at the spaces has its status at index 1.
  expect(answers.map((answer) => answer.split(" ")[1])).toEqual(["403", "403", "403", "307", "403"]);
  for (const answer of answers) expect(answer).not.toContain("<title>");
});

test("the page never leaves its window, whatever it tries", async () => {
  const refused: string[] = [];
  // Both listeners write into one list, so the order between the two kinds of refusal is checked
  // too. They must be there before the page tries anything.
  window.on("navigation-refused", ({ address }) => refused.push(`go ${address}`));
  window.on("new-window-refused", ({ address }) => refused.push(`open ${address}`));
  await desktop.run(window, async () => {
    document.getElementById("away")?.click();
    document.getElementById("tab")?.click();
    globalThis.open("/other", "_blank");
    location.href = "/page-of-ours";
    await new Promise((done) => setTimeout(done, 300));
  });
  // The refusals reach this process on their own time, perhaps after `run` has returned, so the
  // list is polled and not read once.
  await expect
    .poll(() => refused)
    .toEqual([
      "go http://example.com/",
      "open http://example.com/tab",
      "open http://test.localhost/other",
      "go http://test.localhost/page-of-ours",
    ]);
  expect(await desktop.run(window, () => location.href)).toBe("http://test.localhost/");
});

test("a frame inside the page gets no bridge", async () => {
  const found = await desktop.run(window, async () => {
    const frame = document.createElement("iframe");
    // The same origin as the page, so the test may look into the frame's globals; a foreign frame
    // would refuse that.
    frame.src = "/";
    document.body.append(frame);
    // Set in the same turn as the append, so the load event cannot have passed already.
    await new Promise((done) => (frame.onload = done));
    const inner = frame.contentWindow as unknown as Record<string, unknown>;
    // The last entry looks at the outer page: there, too, the pipe is not left among the globals.
    return [typeof inner["port"], typeof inner["__runtimePipe"], "__runtimePipe" in globalThis];
  });
  expect(found).toEqual(["undefined", "undefined", false]);
});

async function proxyPort(): Promise<number> {
  const { readdir, readFile } = await import("node:fs/promises");
  // Reads the process list of Linux, so this test needs that system. Entries that are no process,
  // or that ended meanwhile, read as an empty line and are passed over.
  for (const id of await readdir("/proc")) {
    const line = await readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "");
    // The folder of this desktop marks its own browser, so one started by another test is not
    // taken for it.
    if (!line.includes(desktop.folder)) continue;
    const port = /--proxy-server=127\.0\.0\.1:(\d+)/.exec(line)?.[1];
    if (port) return Number(port);
  }
  throw new Error("The browser is not there.");
}
