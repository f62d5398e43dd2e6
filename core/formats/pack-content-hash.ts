import type { FrontMatter } from "../../common/entries.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { stripImageRefAssetUids } from "./asset-manifest.ts";

/**
 * What an entry says, apart from where it lives: the same for the pack's copy and for the file that an install made of
 * it. Worlds store these as their baselines, so the rule can never change, not even that all unquoted dates look alike.
 */
export function canonicalPackContentHash(frontmatter: FrontMatter, body: string): string {
  const {
    object_uid: _identity,
    pack_origin: _origin,
    world: _world,
    id: _id,
    ...content
  } = stripImageRefAssetUids(frontmatter);
  return entryByteHash(`${JSON.stringify(withSortedKeys(content))} ${body}`);
}

function withSortedKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withSortedKeys);
  if (typeof value !== "object" || value === null) return value;
  const pairs = Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1));
  return Object.fromEntries(pairs.map(([key, inner]) => [key, withSortedKeys(inner)]));
}
