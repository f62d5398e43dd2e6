/**
 * What Tavro keeps of a world's files before it changes them, as files and folders beside them. Each is for the person at
 * this computer, who may delete it: elsewhere it would only double what is there.
 */
const FOLDERS = /^(?:_|relationships\.)[^/]*backup-\d{4}-\d\d-\d\dT[^/]*(?:\/|$)/;
const TIME = String.raw`\d{4}-?\d\d-?\d\dT[\d-]+Z`;
const FILES = new RegExp(
  [
    String.raw`\.other-version-${TIME}\.txt$`,
    String.raw`^_schemas/[^/]+\.yaml\.earlier-[0-9a-f]+\.txt$`,
    String.raw`^_world/proving-ground-ledger\.kept-[^/]+\.yaml$`,
    String.raw`^images/maps/[^/]+-(?:damaged|replaced)-${TIME}\.map\.svg$`,
  ].join("|"),
);

/** By its path in the world. */
export function isSafetyCopy(path: string): boolean {
  return FOLDERS.test(path) || FILES.test(path);
}
