// The two files that a faction migration leaves in `_world/`: a report for the person, and a marker that it was completed.

import type {
  FactionMigrationMarker,
  FactionOrganisationPlan,
  PlannedFaction,
  PlannedRole,
  PlannedTenure,
} from "../../common/history/faction-migration.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { WORLD_DIRNAME } from "../formats/world-identity-file.ts";
import { quotedList } from "./faction-plan.ts";
import { LIST_KEY } from "./faction-rows.ts";
import { stampOf } from "./verified-backup.ts";

/**
 * Goes into both the marker and the report. readMigrationMarker hands back the number it finds and
 * does not compare it with this one.
 */
export const MIGRATION_VERSION = 1;
/**
 * One fixed name, so a later run replaces the marker, while the name of a report also carries the
 * stamp of its run.
 */
export const MARKER_FILENAME = "faction-organisation-migration.yaml";
export const MARKER_PATH = `${WORLD_DIRNAME}/${MARKER_FILENAME}`;
export const REPORT_PREFIX = "faction-organisation-migration-report-";

/**
 * What markerText and buildReport both draw on. The backup is given by its folder name and the
 * files by world-relative paths, so neither text depends on where the world lies on the disk.
 */
export interface CompletedRun {
  plan: FactionOrganisationPlan;
  time: Date;
  backupName: string;
  changedFiles: readonly string[];
}

// ---- The marker --------------------------------------------------------------------------------------------

/** Line by line, so that an edit by hand does no harm. Never throws. */
export async function readMigrationMarker(root: string): Promise<FactionMigrationMarker> {
  // A read that fails ends as null too, so a marker that cannot be read is reported as absent and
  // the caller gets no error.
  const text = await readEntryFile(root, MARKER_PATH).catch(() => null);
  if (text === null) return { present: false };
  const lines = text.split(/\r?\n/);
  // The names on the left follow the order of the keys on the right. A key counts only at the very
  // start of a line, so an indented or commented one is passed over, and the first match wins. A
  // missing key gives an empty text.
  const [version, completedAt, reportPath] = ["migration_version:", "completed_at:", "report_path:"].map(
    (key) => {
      const rest =
        lines
          .find((line) => line.startsWith(key))
          ?.slice(key.length)
          .trim() ?? "";
      // Takes off one pair of equal quotes: `"a.md"` becomes `a.md`, while `"a.md'` stays as it
      // is. For `""` the group matches and is empty, and `??` keeps that empty text where `||`
      // would bring the two quotes back.
      return (/^(["'])(.*)\1$/.exec(rest)?.[2] ?? rest).trim();
    },
  );
  // Empty values add no field at all. A run whose report could not be written has `report_path:
  // ""` in its marker, and is read back without a reportPath.
  return {
    present: true,
    ...(version && { migrationVersion: Number(version) }),
    ...(completedAt && { completedAt }),
    ...(reportPath && { reportPath }),
  };
}

/**
 * The report has to be written first, because its path goes in here. It is undefined when that
 * write failed.
 */
export function markerText(
  { plan, time, changedFiles }: CompletedRun,
  reportPath: string | undefined,
): string {
  // The text is not indented because readMigrationMarker looks for its three keys at the start of
  // a line. The counts below them are not read back by it.
  return `# Faction organisation migration: completion marker.
#
# Audit state, not authority: Tavro always re-inspects live world
# data. If legacy membership rows reappear (an import, a copied
# file, a hand edit), they are reported rather than skipped.
migration_version: ${MIGRATION_VERSION}
completed_at: "${time.toISOString()}"
report_path: "${reportPath ?? ""}"
files_changed: ${changedFiles.length}
roles_created: ${plan.counts.rolesToCreate}
tenures_created: ${plan.counts.tenuresToCreate}
`;
}

// ---- The report --------------------------------------------------------------------------------------------

export function reportPathAt(time: Date): string {
  // The backup folder is named with the stamp of the same time, so a report and its backup can be
  // matched by name.
  return `${WORLD_DIRNAME}/${REPORT_PREFIX}${stampOf(time)}.md`;
}

/**
 * Works from the plan and the run alone and reads no file. A section without lines keeps its
 * heading, except for the notes, which are left out altogether when there are none.
 */
export function buildReport({ plan, time, backupName, changedFiles }: CompletedRun): string {
  const { counts, notes } = plan;
  return [
    ...section("# Faction organisation migration report", [
      `- Migrated: ${time.toISOString()}`,
      `- Migration version: ${MIGRATION_VERSION}`,
      `- Backup: \`${backupName}\``,
      `- Files changed: ${changedFiles.length}`,
      `- Roles created: ${counts.rolesToCreate}`,
      `- Tenures created: ${counts.tenuresToCreate}`,
      `- Legacy source rows: ${counts.legacySourceRows}`,
      `- Matched mirrors: ${counts.matchedMirrors} · character-only: ${counts.characterOnlyRows} · mirror-only recovered: ${counts.mirrorOnlyRows}`,
      "- Git: see below",
    ]),
    ...section("## What changed", [
      "Legacy `faction_memberships` (characters) and `members` (factions) were converted into faction-owned `roles` and `tenures`. The flat `factions` / `notable_members` lists, `leader`, artwork, heraldry, entry bodies and every other field were left untouched, as were the faction tree layout files.",
    ]),
    ...section(
      "## Files changed",
      changedFiles.map((path) => `- \`${path}\``),
    ),
    ...plan.factions.flatMap(factionSections),
    ...section(
      "## Character files",
      plan.characterChanges.map(
        ({ relativePath, removedIndexes, remainingRowCount }) =>
          `- \`${relativePath}\`: removed ${removedIndexes.length} migrated membership row(s); ${remainingRowCount} remaining.`,
      ),
    ),
    ...(notes.length === 0
      ? []
      : section(
          "## Things worth knowing",
          notes.map(({ message }) => `- ${message}`),
        )),
    ...section("## Rollback", [
      `Every file listed above was copied to \`${backupName}\` and verified byte-for-byte before anything was written. To undo this migration, copy those files back over the originals.`,
    ]),
  ].join("\n");
}

/**
 * Ends with an empty line, so sections can follow each other directly, and the last one gives the
 * joined report its final line break.
 */
function section(heading: string, lines: readonly string[]): string[] {
  return [heading, "", ...lines, ""];
}

function factionSections(faction: PlannedFaction): string[] {
  return [
    ...section(`## ${faction.factionId}`, [`Source file: \`${faction.relativePath}\``]),
    ...section("### Roles created", faction.roles.map(roleLine)),
    ...section("### Tenures created", faction.tenures.map(tenureLine)),
    `Legacy \`members\` rows removed: ${faction.removedMemberRowCount}. Decorative layout connections preserved: ${faction.decorativeConnectionCount}.`,
    "",
  ];
}

/**
 * The order is compared with undefined, so an order of 0 is still shown. One spelling alone is no
 * merge and is not mentioned.
 */
function roleLine({ id, title, order, variantSpellings, rankValues, rankAmbiguous }: PlannedRole): string {
  return listItem([
    `\`${id}\`: "${title}"`,
    order !== undefined && `order ${order}`,
    variantSpellings.length > 1 && `merged spellings: ${quotedList(variantSpellings)}`,
    rankAmbiguous && `conflicting legacy ranks (${rankValues.join(", ")}), so no order assigned`,
  ]);
}

function tenureLine(tenure: PlannedTenure): string {
  const { id, character, role_id, start, end, source } = tenure;
  // With only an end of 12 this gives "? to 12", with only a start of 3 it gives "3 to ongoing".
  const period =
    start === undefined && end === undefined ? "no dates" : `${start ?? "?"} to ${end ?? "ongoing"}`;
  const line = listItem([
    `\`${id}\`: ${character} as \`${role_id}\` (${period})`,
    tenure.disposition,
    tenure.notes !== undefined && "notes preserved",
    tenure.characterMissing === true && "character entry missing (link preserved)",
  ]);
  // Names the legacy row that the tenure was made from. The row is gone from the live file by
  // then, but the copy in the backup still has it.
  return `${line} (from \`${source.relativePath}\` ${LIST_KEY[source.origin]}[${source.index}])`;
}

/**
 * Drops only the parts that are exactly false, which is what the `condition && text` parts above
 * become when they do not apply.
 */
function listItem(parts: readonly (string | false)[]): string {
  return `- ${parts.filter((part) => part !== false).join(" · ")}`;
}
