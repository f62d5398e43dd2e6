import { BUILT_IN_SCHEMA_TEXTS } from "./built-in-schema-texts.ts";

/** One entry type as it is shipped, whether with the application or with a game-system template. */
export interface BundledSchema {
  id: string;
  /** The file it becomes in a world's `_schemas` folder. */
  filename: string;
  yaml: string;
  /** False: only a world that already holds entries of the type gets it. */
  generalPurpose: boolean;
}

export const SCHEMAS_FOLDER_NAME = "_schemas";
/** Present once a world has its own entry types. Without it the next pass writes every built-in file anew. */
export const MIGRATION_MARKER_FILENAME = ".do-not-delete-schemas-will-reset";
export const ASSET_KIND_FIELD_MARKER_FILENAME = ".do-not-delete-asset-kind-field-added";
export const ITEM_LABEL_MARKER_FILENAME = ".do-not-delete-item-labels-applied";

/** The types whose words changed when the type `artifact` came to be shown as "Item". */
export const ITEM_WORDING_SCHEMA_IDS = ["faction", "artifact", "event", "story-arc", "quest"] as const;

export const BUNDLED_SCHEMAS: readonly BundledSchema[] = BUILT_IN_SCHEMA_TEXTS.map(([id, yaml]) => ({
  id,
  filename: `${id}.yaml`,
  yaml,
  generalPurpose: true,
}));

export function isBundledSchemaId(id: string): boolean {
  return BUNDLED_SCHEMAS.some((schema) => schema.id === id);
}

const ARTIFACT_WORDING: readonly (readonly [now: string, before: string])[] = [
  [
    "id: artifact\nname: Item\nplural_name: Items\n",
    "id: artifact\nname: Artifact\nplural_name: Artifacts\n",
  ],
  [
    "  - id: notable_artifacts\n    name: Notable items\n",
    "  - id: notable_artifacts\n    name: Notable artifacts\n",
  ],
  [
    "  - id: artifacts_present\n    name: Items present\n",
    "  - id: artifacts_present\n    name: Artifacts present\n",
  ],
  ["  - id: artifacts\n    name: Items\n", "  - id: artifacts\n    name: Artifacts\n"],
];

/** A built-in text with the words it had before "Artifact" came to be shown as "Item". */
export function withArtifactWording(yaml: string): string {
  return ARTIFACT_WORDING.reduce((text, [now, before]) => text.replaceAll(now, before), yaml);
}
