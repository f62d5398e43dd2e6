/**
 * An update replaces the program. So whoever gets into the web space where the feed lies must not be able to offer one:
 * the key that signs is on the computer where the installers are made, and an installed copy knows its other half.
 */
import { isMapping } from "../../../common/unknown-values.ts";

/** What is signed of a feed, in Ed25519: the version, and each installer's name and digest. */
export function textToSign(feed: object): string {
  const { version, files } = feed as { version?: unknown; files?: unknown };
  const installers = Array.isArray(files) ? files.filter(isMapping) : [];
  return JSON.stringify([
    version,
    ...installers.map(({ url, sha512, size, isAdminRightsRequired = false }) => [
      url,
      sha512,
      size,
      isAdminRightsRequired,
    ]),
  ]);
}
