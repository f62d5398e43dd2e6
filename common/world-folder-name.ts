const MAX_WORLD_NAME = 120;

/** A world is called what its folder is called. Null when nothing of the name can be used. */
export function worldFolderNameFor(name: string): string | null {
  const usable = name
    .trim()
    // oxlint-disable-next-line no-control-regex -- file systems refuse these characters
    .replaceAll(/[\\/:*?"<>|\u0000-\u001f]+/g, "-")
    .replaceAll(/^[.\s]+|[.\s]+$/g, "")
    .slice(0, MAX_WORLD_NAME)
    .trim();
  return usable === "" || usable === "." || usable === ".." ? null : usable;
}
