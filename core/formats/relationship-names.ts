// Names in a world's relationships folder. No imports: identity and pack code need the names without the stores.

export const RELATIONSHIPS_FOLDER_NAME = "relationships";
/** The catalogue of relationship types; never an edge. */
export const RELATIONSHIP_TYPES_FILENAME = "types.yaml";
/** Stands in the folder once the built-in types are installed. */
export const MIGRATION_MARKER_FILENAME = ".do-not-delete-relationship-types-will-reset";

/** Files of the folder that are never edges. */
export const RESERVED_FILENAMES: readonly string[] = [RELATIONSHIP_TYPES_FILENAME, MIGRATION_MARKER_FILENAME];
/** Ids whose edges would take those files' places. */
export const RESERVED_ID_STEMS: readonly string[] = RESERVED_FILENAMES.map((name) =>
  name.replace(/\.yaml$/, ""),
);
