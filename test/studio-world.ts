/** A pack to author, for tests of the studio. */
import type { PackManifest } from "../common/packs/manifest.ts";
import type { PackAuthorMarkerInput } from "../common/studio/registry.ts";

export const AS_OWNER = { HALVEK_OWNER_GATE_STUB: "owner" };

/** The first two arguments of `packRegistryCreate`. */
export function studioPack(
  pack_id: string,
  more: Partial<PackManifest> = {},
): [PackAuthorMarkerInput, PackManifest] {
  const marker = { pack_id, pack_archetype: "starter", world_id: `pack/${pack_id}` } as const;
  return [
    marker,
    {
      ...marker,
      pack_version: "1.0.0",
      pack_title: "River Folk",
      pack_description: "Who lives by the river.",
      pack_license: "CC0",
      pack_author: { name: "Wren" },
      sources_summary: [],
      halvek_schema_version: 2,
      entry_type_allowlist: ["character", "place"],
      ...more,
    },
  ];
}
