/*
 * Runs the real dictionary server on a local port over a temporary folder and compares status,
 * body and counters with what is expected. A fresh root is made before each test and removed after
 * it: one dictionary lies in the served subfolder, another file beside it. What is not shipped
 * goes to a function given by the test, so no request leaves the computer.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { startDictionaryServer } from "./dictionary-server.ts";
import type { DictionaryServer, FetchDictionary } from "./dictionary-server.ts";

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "dictionaries-"));
  await mkdir(join(root, "shipped"));
  await writeFile(join(root, "shipped", "en-GB-10-2.bdic"), "british");
  await writeFile(join(root, "secret-1-0.bdic"), "outside");
});

afterEach(() => rm(root, { recursive: true, force: true }));

const start = (fetchMissing: FetchDictionary | null) =>
  startDictionaryServer(join(root, "shipped"), fetchMissing);

/** Sends the path exactly as written; `fetch` would tidy it. */
function ask(
  { address }: DictionaryServer,
  path: string,
  method = "GET",
): Promise<{ status: number; body: string }> {
  return new Promise((resolve, reject) => {
    const { hostname, port } = new URL(address);
    request({ hostname, port, path, method }, (response) => {
      let body = "";
      response.setEncoding("utf8").on("data", (text: string) => (body += text));
      response.on("end", () => resolve({ status: response.statusCode ?? 0, body }));
    })
      .on("error", reject)
      .end();
  });
}

// Both paths to the outside file come down to "secret-1-0.bdic" after decoding and cutting at the
// last slash. Its six leading letters do not fit the two or three that a dictionary name begins
// with, so 404 is answered before the folder is read. "%zz" cannot be decoded, and POST is turned
// down before its path is looked at.
test.each([
  ["a shipped file, in any letter case", "GET", "/x/EN-gb-10-2.BDIC?v=1", 200, "british"],
  ["only its head", "HEAD", "/en-GB-10-2.bdic", 200, ""],
  ["a file beside the folder", "GET", "/../secret-1-0.bdic", 404, ""],
  ["the same, written to slip through", "GET", "/..%2Fsecret-1-0.bdic", 404, ""],
  ["what is no dictionary", "GET", "/en-GB-10-2.txt", 404, ""],
  ["a broken address", "GET", "/%zz", 404, ""],
  ["a change", "POST", "/en-GB-10-2.bdic", 405, ""],
])("the dictionary server and %s", async (_name, method, path, status, body) => {
  expect(await ask(await start(null), path, method)).toEqual({ status, body });
});

test("a dictionary that is not shipped is fetched and passed on, and each way is counted", async () => {
  const asked: string[] = [];
  // Gives the three ways a fetch can end: bytes, nothing, and a failure, which the server must
  // turn into 404 and not 500.
  const server = await start(async (address) => {
    asked.push(address);
    if (address.includes("/de-")) throw new Error("no network");
    return address.includes("/fr-") ? Buffer.from("french") : null;
  });
  expect(await ask(server, "/fr-FR-3-0.bdic")).toEqual({ status: 200, body: "french" });
  expect((await ask(server, "/de-DE-3-0.bdic")).status).toBe(404);
  expect((await ask(server, "/it-IT-3-0.bdic")).status).toBe(404);
  expect((await ask(server, "/en-GB-10-2.bdic")).status).toBe(200);
  expect(asked[0]).toMatch(/^https:\/\/[^/]+\/edgedl\/chrome\/dict\/fr-fr-3-0\.bdic$/);
  // The British file is the local one, the French the remote one; the failed German and the absent
  // Italian both count as missed.
  expect(server.counters).toEqual({ local: 1, remote: 1, missed: 2 });
});
