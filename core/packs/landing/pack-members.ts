/** What an import, an install and an update put into their one save in the same way. */
import type { FrontMatter } from "../../../common/entries.ts";
import type { NameInPack } from "../../../common/packs/import.ts";
import type { InstalledPackRecord } from "../../../common/packs/installed.ts";
import { type UncheckedManifest } from "../../../common/packs/manifest.ts";
import { PACK_ID_RE, packWorldId } from "../../../common/packs/vocabulary.ts";
import { ABSENT } from "../../../common/persistence.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import { hasText, isFilledText, shown, trimmedText } from "../../../common/unknown-values.ts";
import { tokenOfText } from "../../disk/byte-token.ts";
import { objectUidOf } from "../../disk/object-uid.ts";
import { attachImageRefAssetUids, stripImageRefAssetUids } from "../../formats/asset-manifest.ts";
import type {
  CrossFamilyMember,
  LandedMember,
  PlannedCrossFamilyMember,
} from "../../saving/cross-family-types.ts";
import { stagedPaths } from "../../world/bin/world-bin.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import type { ArchiveEntry, LoadedArchive } from "../format/archive.ts";

/** In an import from a file every write is the person's own act. */
export const AUTHORED = { derivation: "authored" } as const;
/** An install, an update and an uninstall begin with the pack's record, and all else follows from that. */
export const FOLLOWS_FROM_FIRST = { derivation: "generated", causedByIndex: 0 } as const;
export type Cause = typeof AUTHORED | typeof FOLLOWS_FROM_FIRST;

export interface PackOrigin {
  pack_id: string;
  pack_version: string;
}

export const NO_PACK_IDENTITY = "This pack’s list of contents does not give it a usable name and version.";

/** Null unless the id may become part of a path. */
export function packOriginOf({ pack_id, pack_version }: UncheckedManifest): PackOrigin | null {
  const isUsable = isFilledText(pack_id) && PACK_ID_RE.test(pack_id) && isFilledText(pack_version);
  return isUsable ? { pack_id, pack_version } : null;
}

/** A pack's entry as it is saved. The author's identities never travel: the save keeps this world's, or makes one. */
export function landingFrontMatter(
  frontmatter: FrontMatter,
  id: string,
  origin: PackOrigin,
  assetUids: ReadonlyMap<string, string>,
): FrontMatter {
  const { object_uid: _authors, ...content } = stripImageRefAssetUids(frontmatter);
  const stamps = { id, world: packWorldId(origin.pack_id), pack_origin: { ...origin } };
  return attachImageRefAssetUids({ ...content, ...stamps }, assetUids);
}

/** The author's identity of an entry, by which the versions of a pack know each other's entries. */
export function packKeyOf({ frontmatter }: { frontmatter: FrontMatter }): string | null {
  const key = frontmatter["object_uid"];
  return isFilledText(key) ? key : null;
}

/**
 * Two computers that share a world may each install the pack before they sync, and are to find the same entries in it then.
 * The save leaves out what is taken: `withFreeIdentitiesLocked`.
 */
export async function sharedIdentities(
  root: string,
  { manifest }: Pick<LoadedArchive, "manifest">,
): Promise<(entry: Pick<ArchiveEntry, "frontmatter">) => { newUid?: string }> {
  const world = await loadManifest(root);
  return (entry) => {
    const key = packKeyOf(entry);
    if (key === null || world.state !== "valid") return {};
    return { newUid: objectUidOf(world.manifest.world_uid, "pack", shown(manifest["pack_id"]), key) };
  };
}

/** How a preview names an entry that the world does not have. By its level the page knows whom not to tell the name. */
export function nameInPack({
  frontmatter: { name, spoiler_level },
}: Pick<ArchiveEntry, "frontmatter">): NameInPack {
  return { ...(hasText(name) && { name }), ...(spoiler_level !== undefined && { spoiler_level }) };
}

const LONGEST_TITLE = 200;

export function installedPackTitle(manifest: UncheckedManifest): { pack_title?: string } {
  const title = trimmedText(manifest["pack_title"]).replaceAll(/\s+/g, " ").slice(0, LONGEST_TITLE);
  return title === "" ? {} : { pack_title: title };
}

/** The identity that the entry at this place of the save will have on disk; undefined for none. */
export type IdentityOfMember = (index: number) => unknown;

/** The pack's record names the identities of its entries, and those are known only while the save is being planned. */
export function recordMember(
  change: "add" | "replace",
  registryText: string | null,
  recordOf: (identityOf: IdentityOfMember) => InstalledPackRecord,
): { member: CrossFamilyMember; planned: () => InstalledPackRecord | null } {
  const family = "installed-packs";
  let record: InstalledPackRecord | null = null;
  const derive = (planned: readonly (PlannedCrossFamilyMember | undefined)[]) => {
    record = recordOf((index) => {
      const entry = planned[index];
      if (entry?.family !== "entry") throw new Error(`the entry of member ${index} was not planned`);
      const { identity } = entry.prepared;
      return identity.state === "present" ? identity.value : undefined;
    });
    return { family, [change]: record } as const;
  };
  return {
    member: {
      family: "singleton",
      action: { family },
      derive,
      expected: tokenOfText(registryText),
      ...AUTHORED,
    },
    planned: () => record,
  };
}

/** What earlier versions are kept of. Pictures are large, and no save puts them there. */
export function versionedPaths(results: readonly LandedMember[]): string[] {
  return stagedPaths(results.filter(({ family }) => family !== "opaque"));
}

export function newEdgeMember(edge: RelationshipEdge, cause: Cause): CrossFamilyMember {
  const { object_uid: _authors, ...data } = edge;
  const address = { kind: "edge", id: edge.id } as const;
  return { family: "one-file", writer: "edge", address, data, expected: ABSENT, ...cause };
}
