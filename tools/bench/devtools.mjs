/* A bare line to a running browser, for measures that a driver would disturb. */
import { setTimeout as wait } from "node:timers/promises";
import WebSocket from "ws";

/** Waits for the first page, or Node process, whose address `isWanted`, and connects to it. */
export async function connectDevtools(port, isWanted) {
  const ask = (path) =>
    fetch(`http://127.0.0.1:${port}/json/${path}`).then(
      (response) => response.json(),
      () => undefined,
    );
  let page;
  while (!page) {
    page = (await ask("list"))?.find(
      (target) => ["page", "node"].includes(target.type) && isWanted(target.url),
    );
    if (!page) await wait(20);
  }
  const line = await openLine(page.webSocketDebuggerUrl);
  const evaluate = async (expression) => {
    const { result, exceptionDetails } = await line.send("Runtime.evaluate", {
      expression,
      returnByValue: true,
      awaitPromise: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  };
  return {
    send: line.send,
    evaluate,
    /** Asks again and again, also while the page is replaced by its next load. */
    async until(expression) {
      while (!(await evaluate(expression).catch(() => false))) await wait(50);
    },
    /** In megabytes: what is left of the heap after a collection. */
    async liveHeap() {
      // Only for its tools does a process keep what it printed, and the core prints the name of every entry.
      await line.send("Runtime.discardConsoleEntries");
      await line.send("HeapProfiler.collectGarbage");
      return (await line.send("Runtime.getHeapUsage")).usedSize / 2 ** 20;
    },
    /** The browser's processes as `{ type, id }`. */
    async processes() {
      const browser = await openLine((await ask("version")).webSocketDebuggerUrl);
      const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
      browser.close();
      return processInfo;
    },
    close: line.close,
  };
}

async function openLine(address) {
  const socket = new WebSocket(address, { maxPayload: 0 });
  await new Promise((resolve, reject) => socket.once("open", resolve).once("error", reject));
  const waiting = new Map();
  socket.on("message", (data) => {
    const { id, result, error } = JSON.parse(data);
    const answer = waiting.get(id);
    waiting.delete(id);
    if (error) answer?.reject(new Error(error.message));
    else answer?.resolve(result);
  });
  let lastId = 0;
  return {
    send: (method, params = {}) =>
      new Promise((resolve, reject) => {
        waiting.set(++lastId, { resolve, reject });
        socket.send(JSON.stringify({ id: lastId, method, params }));
      }),
    close: () => socket.close(),
  };
}
