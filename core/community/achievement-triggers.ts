/** Which actions a landed save has earned. Only their names leave this computer. No trigger fails. */
import type { AchievementEventType } from "../../common/community/achievement-actions.ts";
import { anyText, memberOf, rowsOrNone, where } from "../../common/readers.ts";
import { hasText, isText } from "../../common/unknown-values.ts";
import { entryFileExists } from "../disk/world-file-access.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { requireActiveWorldRoot } from "../world/world-lease.ts";
import type { RecordAchievement } from "./achievement-delivery.ts";

/** The longest that a save's answer waits for its action to be queued. Offline, the sign-in service takes far longer. */
const SAVE_PATIENCE_MS = 2000;
/**
 * A longer list is dropped whole, not cut short, and its length is taken before duplicates are
 * removed.
 */
const MAX_IMPORTED_IDS = 500;
const LIVING_TYPES = ["character", "species"];

/**
 * A `Map` finds nothing for a type named "constructor", where a plain object would hand back an
 * inherited member. The type "event" is absent because it earns its action only with a date.
 */
const TYPE_ACTIONS = new Map<string, AchievementEventType>([
  ["character", "character_created"],
  ["species", "species_created"],
  ["culture", "culture_created"],
  ["place", "place_recorded"],
  ["faction", "faction_founded"],
  ["artifact", "artifact_created"],
  ["spell", "spell_created"],
  ["map", "map_drawn"],
  ["story-arc", "story_arc_begun"],
  ["quest", "quest_created"],
  ["rule", "rule_written"],
  ["language", "language_created"],
  ["dialogue", "dialogue_created"],
]);

interface SavedEntry {
  type: string;
  frontmatter: unknown;
}
type TypeToFolder = Readonly<Record<string, string>>;
type FileExists = (relativePath: string) => Promise<boolean>;

const entryId = where(anyText, ({ length }) => length >= 1 && length <= 200);

export type AchievementTriggers = ReturnType<typeof createAchievementTriggers>;

export function createAchievementTriggers(record: RecordAchievement) {
  return {
    /** For a save that answers once its action is queued. The recording goes on when the wait is over. */
    recordAchievementCandidate: (eventType: AchievementEventType, localThingId?: string) =>
      new Promise<void>((resolve) => {
        // Whichever comes first, the timer or the recording, resolves the promise; the later call
        // does nothing. `record` must not reject, because a rejection would clear the timer
        // without resolving.
        const patience = setTimeout(resolve, SAVE_PATIENCE_MS);
        void record(eventType, localThingId)
          .then(resolve)
          .finally(() => clearTimeout(patience));
      }),

    // The actions of all new members go in one list, so they reach the outbox in one write. A new
    // place and a new spell give four actions: `entry_created` and `place_recorded`, then
    // `entry_created` and `spell_created`.
    recordNewEntryAchievements: (members: (SavedEntry & { created: boolean })[]) =>
      reported("entry", () =>
        record(members.filter(({ created }) => created).flatMap(achievementActionsForNewEntry)),
      ),

    recordMapPinAchievements: (members: (SavedEntry & { id: string })[]) =>
      reported("map", async () => {
        // One call can carry only one local id, so each map gets its own. The id stays the same
        // from save to save, which gives the same thing token again.
        for (const { id } of members.filter(mapHasLinkedPin)) await record("map_pin_linked", `map:${id}`);
      }),

    recordNewRelationshipAchievements: (
      relationships: { fromEntryId: string; toEntryId: string }[],
      typeToFolder: TypeToFolder,
      fileExists: FileExists,
    ) =>
      reported("relationship", async () => {
        // A failed lookup becomes an unknown type, so the relationship still earns its basic
        // action instead of ending the whole report.
        const typeOf = (id: string) => entryTypeOfId(id, typeToFolder, fileExists).catch(() => undefined);
        for (const { fromEntryId, toEntryId } of relationships) {
          await record(relationshipActions(await typeOf(fromEntryId), await typeOf(toEntryId)));
        }
      }),

    recordAssetAddedAchievement: (result: { ok: boolean; deduplicated?: boolean }) =>
      reported("asset", () => record(result.ok && !result.deduplicated ? ["asset_added"] : [])),

    // The last two are told by the page, so they are checked against the world.

    simulationRunFinished: (sent: unknown) =>
      reported("simulation", async () => {
        const graphId = entryId(sent);
        if (!graphId) return;
        const { typeToFolder, fileExists } = await openWorld();
        // The first folder that holds the file wins, so an id found under both types is reported
        // as a quest only.
        for (const type of ["quest", "dialogue"]) {
          const folder = typeToFolder[type];
          if (folder && (await fileExists(`${folder}/${graphId}.md`)))
            return void record("simulation_completed", `graph:${type}:${graphId}`);
        }
      }),

    importReviewApplied: (sent: unknown) =>
      reported("import", async () => {
        if (!Array.isArray(sent) || sent.length > MAX_IMPORTED_IDS) return;
        // Without duplicates and in sorted order, the same set of ids gives the same key however
        // the page sent it: b, a, b becomes "import:a" and "b" on two lines.
        const ids = [...new Set(rowsOrNone(entryId)(sent))].toSorted();
        if (ids.length === 0) return;
        const { typeToFolder, fileExists } = await openWorld();
        for (const id of ids) {
          // One id that resolves to a type is enough, but the key is built from the full list,
          // including ids that were not found.
          if (await entryTypeOfId(id, typeToFolder, fileExists))
            return void record("import_applied", `import:${ids.join("\n")}`);
        }
      }),
  };
}

/**
 * `report` is called inside the `try`, so a failure to open the world or to look up a file ends in
 * a warning and does not reach the save.
 */
async function reported(what: string, report: () => Promise<void>): Promise<void> {
  try {
    await report();
  } catch {
    console.warn(`[devadidov] ${what} achievement report skipped`);
  }
}

/**
 * The root is taken once, before the first wait, so later file checks stay with that world even if
 * another becomes active during the report.
 */
async function openWorld(): Promise<{ typeToFolder: TypeToFolder; fileExists: FileExists }> {
  const root = requireActiveWorldRoot();
  const { typeToFolder } = await buildSchemaFolderMaps(root);
  return { typeToFolder, fileExists: (relativePath) => entryFileExists(root, relativePath) };
}

function achievementActionsForNewEntry({ type, frontmatter }: SavedEntry): AchievementEventType[] {
  const own = type === "event" && newEntryHasDate(frontmatter) ? "event_dated" : TYPE_ACTIONS.get(type);
  return own ? ["entry_created", own] : ["entry_created"];
}

function newEntryHasDate(frontmatter: unknown): boolean {
  const start = memberOf(frontmatter, "date_start");
  // `Number.isFinite` converts nothing, so a `Date` is first turned into its time. The number 1042
  // counts as a date; an invalid `Date` gives NaN and does not.
  return hasText(start) || Number.isFinite(start instanceof Date ? start.getTime() : start);
}

function mapHasLinkedPin({ type, frontmatter }: SavedEntry): boolean {
  const pins = memberOf(frontmatter, "pins");
  const linksOf = (pin: unknown) => [
    memberOf(pin, "linked_entry"),
    ...rowsOrNone(anyText)(memberOf(pin, "linked_entries")),
  ];
  return type === "map" && Array.isArray(pins) && pins.flatMap(linksOf).some(isLink);
}

function isLink(value: unknown): boolean {
  // Takes off one pair of link brackets before looking for text: "[[inn]]" leaves "inn" and
  // counts, while "[[ ]]" leaves a blank and does not.
  return isText(value) && hasText(value.trim().replace(/^\[\[/, "").replace(/\]\]$/, ""));
}

/**
 * A character linked to a place earns all three actions, and two places earn only the first. If
 * either type is unknown, nothing is said about crossing types or living things.
 */
function relationshipActions(from: string | undefined, to: string | undefined): AchievementEventType[] {
  const actions: AchievementEventType[] = ["relationship_created"];
  if (from === undefined || to === undefined) return actions;
  if (from !== to) actions.push("relationship_cross_type");
  if (LIVING_TYPES.includes(from) || LIVING_TYPES.includes(to)) actions.push("relationship_living");
  return actions;
}

/** An id that two types hold is not guessed at. */
async function entryTypeOfId(
  id: string,
  typeToFolder: TypeToFolder,
  fileExists: FileExists,
): Promise<string | undefined> {
  // The id becomes part of a file path, so an empty id, a leading dot and a slash or backslash
  // anywhere are refused: "../x" stops here, while "a.b" is looked up.
  if (!/^[^./\\][^/\\]*$/.test(id)) return undefined;
  const holders = await Promise.all(
    Object.entries(typeToFolder).map(async ([type, folder]) =>
      (await fileExists(`${folder}/${id}.md`)) ? [type] : [],
    ),
  );
  // Undefined has two meanings here: no folder holds the id, or more than one does.
  const [type, ...others] = holders.flat();
  return others.length === 0 ? type : undefined;
}
