import { expect, test } from "vitest";

import { scrubLogText } from "./log-scrub.ts";

const token = `eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl`;
const uuid = "0b9c1d2e-3f40-4a5b-8c6d-7e8f90a1b2c3";

test.each([
  // What the program says stays.
  ["  read   failed:\n ENOENT ", "read failed: ENOENT"],
  [
    `open "ENOENT" for 'latest.yml' as "text/html" with "cache-control"`,
    `open "ENOENT" for 'latest.yml' as "text/html" with "cache-control"`,
  ],
  ["wrote to /tmp", "wrote to /tmp"],
  // What people wrote or named goes.
  [`cannot find "The Fall of Ardeth" in ‘Lore’`, `cannot find "…" in "…"`],
  [`no type "DRAGON"`, `no type "…"`],
  ["can't save: it's gone", `can"…"s gone`],
  ["5 o'clock and one “open quote", "5 o'clock and one “open quote"],
  ["bad yaml\n > 12 | secret: plan\n------^\nat line 12", "bad yaml at line 12"],
  // Places.
  ["in C:\\Users\\Ann\\x.md: bad", "in <path>: bad"],
  ["in \\\\server\\share and ~/worlds/a", "in <path> and <path>"],
  ["open (/home/ann/world.yaml) file=/home/ann/x", "open (<path>) file=<path>"],
  ["mail ann@example.org now", "mail <email> now"],
  // Keys and identifiers.
  [`got ${token} and Bearer abc123`, "got <token> and Bearer <token>"],
  ["sb_secret_abc sk-abcdefgh12 sk-short", "<key> <key> sk-short"],
  [`world ${uuid} digest ${"0123456789".repeat(4)}`, "world <id> digest <opaque>"],
  // Addresses.
  ["GET HTTPS://Api.Own.Test:8443/v1/worlds/?q=secret failed", "GET https://api.own.test/v1/worlds/ failed"],
  ["GET https://user:pw@other.test/private/page", "GET https://other.test/…"],
  ["load file:///home/ann/x and http://:bad", "load file://… and http://…"],
  [`at "https://other.test/x"`, `at "…"`],
  // An address ends at no token in its middle: the rest of its query may hold the next secret.
  [`https://other.test/cb?access_token=${token}&refresh_token=abc12345`, "https://other.test/…"],
  [`https://api.own.test/worlds/${uuid}/members?mail=x`, "https://api.own.test/worlds/<id>/members"],
  // Nothing can pass for an address that was set aside.
  ["\uE0000\uE001 https://other.test/x", "\uFFFD0\uFFFD https://other.test/…"],
])("%j is logged as %j", (text, line) => {
  expect(scrubLogText(text, ["api.own.test"])).toBe(line);
});

test("a long text is cut to 600 characters", () => {
  const line = scrubLogText("word ".repeat(140), []);
  expect(line).toHaveLength(600);
  expect(line.endsWith("…")).toBe(true);
});

test("a long run of anything is scrubbed without holding up the program", { timeout: 60_000 }, () => {
  // One that looks back over the run at every letter takes minutes, and fails by the time limit.
  for (const piece of ["a", "a.", "1 ", "'", "“", "/a", "a@", "eyJ", "://", " ", "~/", "-^"]) {
    expect(scrubLogText(piece.repeat(400_000), []).length).toBeLessThan(700);
  }
});
