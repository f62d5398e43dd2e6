// Some settings files are edited as whole lists on the page, for as long as the user likes. Re-reading the file when
// the save arrives would compare a concurrent change with itself, and the page must never hold the file's bytes. So the
// core remembers what each served read established and hands out an opaque token for it.

import { randomUUID } from "node:crypto";
import type { ExpectedPrior } from "../../common/one-file.ts";

export type ReadTokenFamily = "event-types" | "timeline-anchors";

/** What one served read, or one landed write, established about the file. */
export type ReadAuthority =
  | { state: "absent" }
  /** The very bytes that the page's list was built from; never those of a second read. */
  | { state: "authoritative"; bytes: string }
  /** What the page shows is a fallback, since the file's own content was not understood. */
  | { state: "no-authority"; reason: string };

/** One slot for each family and world. A newer read replaces it, so a save based on an older one is refused. */
const latestReads = new Map<string, { token: string; authority: ReadAuthority }>();

export function issueReadToken(family: ReadTokenFamily, worldRoot: string, authority: ReadAuthority): string {
  const token = randomUUID();
  latestReads.set(slotOf(family, worldRoot), { token, authority });
  return token;
}

/** Does not use the token up: several members of one intent may concern the same list. */
export function redeemReadToken(
  family: ReadTokenFamily,
  worldRoot: string,
  token: unknown,
): { ok: true; expected: ExpectedPrior } | { ok: false; reason: string } {
  if (typeof token !== "string" || token === "") {
    return refuse(
      "this save did not say which version of the file it was prepared against, so it cannot prove what it would overwrite",
    );
  }
  const latest = latestReads.get(slotOf(family, worldRoot));
  if (!latest) {
    return refuse(
      "no read of this file has been served for this world in this session, so there is nothing this save can claim to be based on",
    );
  }
  if (latest.token !== token) {
    return refuse(
      "the file has been re-read since this save was prepared, so the save is based on a version that is no longer the one on screen",
    );
  }
  const { authority } = latest;
  switch (authority.state) {
    case "absent":
      return { ok: true, expected: { kind: "absent" } };
    case "authoritative":
      return { ok: true, expected: { kind: "bytes", bytes: authority.bytes } };
    case "no-authority":
      return refuse(
        `the version this save was prepared from could not be read (${authority.reason}), so it carries no authority to write. What is on screen is a display fallback, not the file's content`,
      );
  }
}

function slotOf(family: ReadTokenFamily, worldRoot: string): string {
  return `${family}::${worldRoot}`;
}

function refuse(reason: string): { ok: false; reason: string } {
  return { ok: false, reason };
}
