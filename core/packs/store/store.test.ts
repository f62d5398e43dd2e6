/*
 * Checks the store's catalogue and cover handling against a local server that records each
 * request. `emptyStore` starts that server and gives the environment that points to it;
 * `coverStore` adds a route for covers and a function that asks the cover server as the page
 * would. The parsing rules are tested on a plain object, without the network.
 */
import { expect, onTestFinished, test } from "vitest";

import { startServer } from "../../../test/services/frame/server.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { fetchCatalogue, parseCatalogue } from "./catalogue.ts";
import { createCoverServer } from "./cover-art.ts";

async function emptyStore() {
  const server = await startServer();
  onTestFinished(() => server.close());
  // The address carries a path on purpose: requests must still arrive at `/catalogue`, so only the
  // origin may count.
  return { server, env: { HALVEK_COMMERCE_URL: `${server.url}/a/path/` } };
}

test.each([
  [{ status: 200, json: { ok: true, catalogue: {} } }, "ok"],
  [{ status: 200, json: { ok: false, catalogue: {} } }, "bad-response"],
  [{ status: 200, json: { ok: true, catalogue: [] } }, "bad-response"],
  [{ status: 200, body: "<html>" }, "bad-response"],
  [{ status: 201, json: { ok: true, catalogue: {} } }, "unreachable"],
  [{ status: 304 }, "unreachable"],
  [{ status: 500 }, "unreachable"],
])("the catalogue's answer %j is %s, and is asked without a token", async (reply, kind) => {
  const { server, env } = await emptyStore();
  server.route("GET /catalogue", () => reply);
  expect((await fetchCatalogue(env)).kind).toBe(kind);
  // The list must match in length as well, so this also proves that there was one request and no
  // second try.
  expect(server.received).toMatchObject([{ path: "/catalogue", bearer: undefined }]);
});

test("a store that is not encrypted and not on this computer is not configured", async () => {
  expect(await fetchCatalogue({ HALVEK_COMMERCE_URL: "http://store.invalid" })).toEqual({
    kind: "not-configured",
  });
});

test("a catalogue keeps only sound rows, and nothing that names a pack it does not describe", () => {
  const digest = "a".repeat(64);
  const state = "published";
  const answer = parseCatalogue({
    ok: true,
    catalogue: {
      packs: [
        null,
        { packUid: "draft", state: "draft" },
        { packUid: "old", state, gameSystem: "d20", heroArt: "./own.webp", entryCount: "7", secret: 1 },
        {
          packUid: "new",
          state,
          heroArt: `/catalogue/art/new/${digest}.png`,
          gameSystems: ["a", " b", "a", "c", "constructor"],
          gameSystemSupport: {
            a: { level: "partial", complete: 3, of: 7, more: 1 },
            c: { level: "full", complete: 8, of: 7 },
            z: { level: "full", complete: 1, of: 1 },
          },
          genres: ["A", "a", ..."abcdefghij".split("")],
        },
      ],
      versions: ["draft", "new"].map((packUid) => ({ packUid, version: "1.0.0", state })),
      collections: [{ collectionUid: "all", state, packUids: ["draft", "new", 3] }, { state }],
    },
  });
  // Fails with the kind that came instead, and narrows the type so that `catalogue` can be read
  // below.
  if (answer.kind !== "ok") throw new Error(answer.kind);
  // Arrays must agree in length here, which shows that the null row, the draft and the collection
  // without a uid are gone.
  expect(answer.catalogue).toMatchObject({
    packs: [
      { packUid: "old", name: "", gameSystems: ["d20"], heroArt: "./own.webp", entryCount: null },
      {
        heroArt: `halvek-asset://catalogue/new/${digest}.png`,
        gameSystems: ["a", "c", "constructor"],
        genres: "abcdefgh".split(""),
      },
    ],
    versions: [{ packUid: "new" }],
    collections: [{ displayOrder: 100, packUids: ["new"] }],
  });
  // `toMatchObject` overlooks extra keys, so that an unknown field is left out needs a check of
  // its own.
  expect(answer.catalogue.packs[0]).not.toHaveProperty("secret");
  // "c" goes because 8 exceeds 7, "z" because the pack does not list that system, and the extra
  // key `more` is cut.
  expect(answer.catalogue.packs[1]?.gameSystemSupport).toEqual({
    a: { level: "partial", complete: 3, of: 7 },
  });
});

/**
 * Written out again rather than imported, so a changed limit in the cover server fails the test.
 */
const LARGEST = 2 * 1024 * 1024;
/**
 * The PNG signature, padded with zeros to `size`: `png(20)` is 8 signature bytes and 12 zeros.
 * Each size therefore has a digest of its own.
 */
const png = (size: number) => Buffer.concat([Buffer.from("89504e470d0a1a0a", "hex")], size);
const nameOf = (bytes: Buffer, extension = "png") => `ferry/${sha256OfBytes(bytes)}.${extension}`;

async function coverStore(files: Record<string, Buffer>) {
  const { server, env } = await emptyStore();
  server.route("GET /catalogue/art/:pack/:file", ({ params }) => ({
    // In pieces, so that no length is declared.
    body: (async function* () {
      yield files[`${params["pack"]}/${params["file"]}`] ?? "";
    })(),
  }));
  const serve = createCoverServer(env);
  const ask = (name: string, method = "GET") =>
    serve({ method, url: `halvek-asset://catalogue/${name}`, range: undefined });
  return { server, ask };
}

// Each refused case breaks one rule. Undeclared length leaves the larger cover to the limit on the
// stream; the webp name has the right digest but PNG bytes; and 116 letters before "ferry" make
// 121 characters, one over the limit.
test.each([
  ["of the largest size", nameOf(png(LARGEST)), png(LARGEST), 200],
  ["one byte larger", nameOf(png(LARGEST + 1)), png(LARGEST + 1), 404],
  ["with other bytes than its name says", nameOf(png(20)), png(21), 404],
  ["of another kind than its name says", nameOf(png(20), "webp"), png(20), 404],
  ["of a pack with too long a name", "x".repeat(116) + nameOf(png(20)), png(20), 404],
])("a cover %s", async (_what, name, bytes, status) => {
  const { ask } = await coverStore({ [name]: bytes });
  expect((await ask(name)).status).toBe(status);
});

test("a refusal is not remembered, a redirect is not followed, and the first of 65 covers is fetched again", async () => {
  // Sizes 20 to 84, one more cover than the server keeps.
  const covers = Array.from({ length: 65 }, (_, place) => png(20 + place));
  const { server, ask } = await coverStore(Object.fromEntries(covers.map((bytes) => [nameOf(bytes), bytes])));
  const first = nameOf(png(20));
  // The redirect points to the very cover that was asked for, so following it would give a 200 and
  // be noticed.
  server.fault({ kind: "refuse", status: 302, headers: { location: `/catalogue/art/${first}` }, times: 1 });
  expect((await ask(first)).status).toBe(404);
  // The answer to HEAD has no body, but the cover is fetched and kept all the same.
  expect(await ask(first, "HEAD")).not.toHaveProperty("body");
  for (const bytes of covers.slice(1, 64)) await ask(nameOf(bytes));
  expect(await ask(first)).toMatchObject({ body: png(20), headers: { "Content-Type": "image/png" } });
  // The redirect, the fetch for HEAD and 63 further covers make 65; the last request for the first
  // cover came from memory.
  expect(server.received).toHaveLength(65);
  // The 65th cover pushes out the first, although that was shown a moment ago. Both requests reach
  // the store, which makes 67.
  await ask(nameOf(png(84)));
  await ask(first);
  expect(server.received).toHaveLength(67);
});
