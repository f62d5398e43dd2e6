/** A feed with installers on this machine, for the tests of updates. */
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

import { yamlCompat } from "../../../common/yaml.ts";
import { textToSign } from "./update-signature.ts";

export interface TestFeed extends AsyncDisposable {
  readonly address: string;
  /** What the server answers, by path. */
  readonly files: Map<string, Buffer>;
  /** The ranges asked for so far, such as "0-7". */
  readonly ranges: string[];
  /** How many of the next pieces break off, or come without a range. */
  trouble: { kind: "break" | "ignore-range"; times: number };
}

export async function startTestFeed(): Promise<TestFeed> {
  const files = new Map<string, Buffer>();
  const ranges: string[] = [];
  const server = createServer((request, response) => {
    // The lookup takes the raw request path, so keys begin with a slash, and a query string would
    // miss and get a 404.
    const bytes = files.get(request.url ?? "");
    if (!bytes) return void response.writeHead(404).end();
    const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(request.headers.range ?? "") ?? [];
    // Only a range with both ends counts. Without one, or with "bytes=5-", the whole file goes out
    // and nothing is noted in `ranges`.
    if (from === undefined || to === undefined) return void response.end(bytes);
    ranges.push(`${from}-${to}`);
    // A range includes its last byte but `subarray` stops before its end: "0-7" becomes
    // `subarray(0, 8)`, eight bytes.
    const piece = bytes.subarray(Number(from), Number(to) + 1);
    // Counts down on each ranged request: with `times` at 2 the next two are troubled, and from
    // zero downwards none is.
    const troubled = feed.trouble.times-- > 0;
    if (troubled && feed.trouble.kind === "ignore-range") return void response.end(bytes);
    response.writeHead(206, {
      "Content-Range": `bytes ${from}-${to}/${bytes.length}`,
      "Content-Length": piece.length,
    });
    if (!troubled) return void response.end(piece);
    // Fewer bytes than the promised length go out before the connection is cut, so the client sees
    // a broken body rather than a short file.
    response.write(piece.subarray(0, 2));
    setTimeout(() => response.destroy(), 20);
  });
  await new Promise<void>((done) => void server.listen(0, "127.0.0.1", done));
  const feed: TestFeed = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    files,
    ranges,
    trouble: { kind: "break", times: 0 },
    async [Symbol.asyncDispose]() {
      // `close` waits for open connections to end, so they are cut first.
      server.closeAllConnections();
      await new Promise((done) => void server.close(done));
    },
  };
  return feed;
}

export function sha512Of(bytes: Uint8Array): string {
  return createHash("sha512").update(bytes).digest("base64");
}

const ownKeys = generateKeyPairSync("ed25519");

export const publicKey = ownKeys.publicKey.export({ format: "der", type: "spki" }).toString("base64");

/** A feed's description with its signature. */
export function signed(description: string, { privateKey } = ownKeys): Buffer {
  // The signature covers the parsed values, not the text. `textToSign` reads only `version` and
  // `files`, so the line added below leaves the signed text unchanged. The description must end
  // with a line break.
  const text = textToSign(yamlCompat.load(description) as object);
  return Buffer.from(
    `${description}signature: ${sign(null, Buffer.from(text), privateKey).toString("base64")}\n`,
  );
}
