/*
 * Carries an entry's new id into the files that name it and are no part of the rename's own save: what is pinned for the
 * assistant, the findings of earlier checks, the author's files, the World Builder's sessions, the play-tests of a rule,
 * the regions of maps, picture candidates, and this computer's tree layouts.
 *
 * The rename has landed and stands, whatever becomes of this. Each file is a step of its own: a step that fails is
 * reported and the next ones still run.
 */
import { readdir, readFile } from "node:fs/promises";
import { join, relative } from "node:path";

import { candidatesFolder } from "../../common/ai/pictures/image-candidates.ts";
import { SESSIONS_DIRNAME } from "../../common/campaign/proving-ground/session.ts";
import {
  type EntryRenameFollowUpRequest,
  isAddressableId,
  type RenameFollowUpReport,
} from "../../common/cross-family.ts";
import { drawingBlock, splitDrawingFile } from "../../common/maps/drawing-block.ts";
import { isMapDrawingPath, MAPS_FOLDER } from "../../common/maps/map-paths.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { WORLD_BUILDER_SESSIONS_DIR } from "../../common/world-builder/session-files.ts";
import { canReach, isNotFound } from "../base/file-presence.ts";
import { isSameOrInside } from "../base/folder-relations.ts";
import { withStateFile, writeFileAtomically } from "../base/state-files.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";
import { WORLD_DIRNAME } from "../formats/world-identity-file.ts";
import { renamePatiently } from "../base/patient-rename.ts";
import { LAYOUT_DIRNAME, safeFocusId } from "../world/tree-layouts.ts";

type Mapping = Record<string, unknown>;
type NewId = Pick<EntryRenameFollowUpRequest, "fromId" | "toId">;

/** Changes the document in place; answers how many references it changed. */
type Edit = (document: Mapping, renamed: EntryRenameFollowUpRequest) => number;

interface Step {
  /** In words for the user. */
  label: string;
  /** Where it finds the entry by its id alone, another entry with that id would lose its references. */
  needsUniqueId: boolean;
  /** Answers how much changed; adds the world files it wrote. */
  run: (worldPaths: string[]) => Promise<number>;
}

/** The caller holds the world's lock. Never throws. */
export async function followEntryRename(
  root: string,
  renamed: EntryRenameFollowUpRequest,
  dataFolder?: string,
): Promise<RenameFollowUpReport> {
  const report: RenameFollowUpReport = { worldPaths: [], changed: [], failed: [] };
  const { fromId, toId } = renamed;
  if (!isAddressableId(fromId) || !isAddressableId(toId) || fromId === toId) {
    const reason = "the file names are not ones Tavro can address";
    return { ...report, failed: [{ what: "the follow-up", reason }] };
  }
  for (const { label, needsUniqueId, run } of await stepsOf(root, renamed, dataFolder)) {
    if (needsUniqueId && renamed.ambiguous) continue;
    try {
      if ((await run(report.worldPaths)) > 0) report.changed.push(label);
    } catch (error) {
      report.failed.push({ what: label, reason: messageOf(error) });
    }
  }
  return report;
}

const AUTHOR_FILES: readonly { name: string; label: string }[] = [
  { name: "image-approvals.yaml", label: "artwork approvals (approve the pictures again)" },
  { name: "artwork-imports.yaml", label: "imported artwork" },
  { name: "artwork-left-out.yaml", label: "artwork left out" },
  { name: "writing.yaml", label: "the writing studio" },
  { name: "entry-facts.yaml", label: "the writing statuses" },
  { name: "entity-list.yaml", label: "the entity list" },
  { name: "review-queue.yaml", label: "the review queue" },
];

async function stepsOf(
  root: string,
  renamed: EntryRenameFollowUpRequest,
  dataFolder: string | undefined,
): Promise<Step[]> {
  const yamlStep = (
    label: string,
    path: string,
    edit: Edit,
    { needsUniqueId }: Pick<Step, "needsUniqueId">,
  ): Step => ({
    label,
    needsUniqueId,
    run: async (worldPaths) => {
      const changes = await editYamlFile(resolveInsideRoot(root, path), (document) =>
        edit(document, renamed),
      );
      if (changes > 0) worldPaths.push(path);
      return changes;
    },
  });
  const steps = [
    yamlStep("pinned Tavro context", "_world/halvek-pinned-context.yaml", editPins, { needsUniqueId: true }),
    yamlStep("lore review findings", "_world/lore-review-findings.yaml", editLoreFindings, {
      needsUniqueId: true,
    }),
    yamlStep("rule contradiction findings", "_world/rule-contradiction-findings.yaml", editRuleFindings, {
      needsUniqueId: true,
    }),
  ];
  for (const base of await authorBases(root)) {
    const inBase = (label: string) => (base === "" ? label : `${label} in ${base.slice(0, -1)}`);
    steps.push({
      label: inBase("the author brief"),
      needsUniqueId: false,
      run: (worldPaths) => moveBrief(root, `${base}_author/briefs`, renamed, worldPaths),
    });
    for (const { name, label } of AUTHOR_FILES) {
      steps.push(yamlStep(inBase(label), `${base}_author/${name}`, editAuthorFile, { needsUniqueId: false }));
    }
  }
  steps.push({
    label: "World Builder sessions",
    needsUniqueId: false,
    run: (worldPaths) => editSessions(root, WORLD_BUILDER_SESSIONS_DIR, editAddresses, renamed, worldPaths),
  });
  steps.push({
    label: "Proving Ground tables",
    needsUniqueId: false,
    run: (worldPaths) =>
      editSessions(root, `${WORLD_DIRNAME}/${SESSIONS_DIRNAME}`, editRulesInForce, renamed, worldPaths),
  });
  steps.push({
    label: "map drawings",
    needsUniqueId: true,
    run: (worldPaths) => editMapDrawings(root, renamed, worldPaths),
  });
  steps.push({
    label: "picture candidates",
    needsUniqueId: false,
    run: () => moveCandidates(root, renamed),
  });
  if (dataFolder !== undefined) {
    steps.push({
      label: "family-tree layouts",
      needsUniqueId: true,
      run: () => editTreeLayouts(dataFolder, renamed),
    });
  }
  return steps;
}

/** Where author files lie: the world itself, then each of its packs. Each ends in a slash, the world's is empty. */
async function authorBases(root: string): Promise<string[]> {
  const packs = await readdir(join(root, "_packs"), { withFileTypes: true }).catch(() => []);
  return ["", ...packs.filter((pack) => pack.isDirectory()).map(({ name }) => `_packs/${name}/`)];
}

// ---- YAML files --------------------------------------------------------------------------------------------

function editYamlFile(path: string, edit: (document: Mapping) => number): Promise<number> {
  // Pins and findings are written outside the world's lock; what is written meanwhile must not be lost.
  return withStateFile(path, async (file) => {
    const text = await readPriorBytes(path);
    const document: unknown = text === null ? null : yamlCompat.load(text);
    if (!isMapping(document)) return 0;
    const changes = edit(document);
    if (changes > 0) await file.write(yamlText(document), { temporary: temporaryFor(path) });
    return changes;
  });
}

function yamlText(document: Mapping): string {
  return yamlCompat.dump(document, { lineWidth: 120, noRefs: true });
}

function replaceText(path: string, text: string): Promise<void> {
  return writeFileAtomically(path, text, { temporary: temporaryFor(path) });
}

function temporaryFor(path: string): string {
  return `${path}.${process.pid}.${Date.now()}.tmp`;
}

function mappingsIn(list: unknown): Mapping[] {
  return Array.isArray(list) ? list.filter(isMapping) : [];
}

/** Answers whether the field held the old id. */
function renameField(record: Mapping, field: string, { fromId, toId }: NewId): boolean {
  if (record[field] !== fromId) return false;
  record[field] = toId;
  return true;
}

const editPins: Edit = (document, renamed) => {
  const pins = mappingsIn(document["entries"]);
  const ofOldId = pins.filter((pin) => pin["entry_id"] === renamed.fromId);
  if (pins.some((pin) => pin["entry_id"] === renamed.toId)) {
    const old = new Set<unknown>(ofOldId);
    if (old.size > 0) document["entries"] = (document["entries"] as unknown[]).filter((pin) => !old.has(pin));
  } else {
    for (const pin of ofOldId) renameField(pin, "entry_id", renamed);
  }
  return ofOldId.length;
};

const editLoreFindings: Edit = (document, renamed) => {
  const { fromId, toId } = renamed;
  let changes = 0;
  for (const finding of mappingsIn(document["findings"])) {
    if (renameField(finding, "entry_id", renamed)) changes += 1;
    const { id, related_entry_ids: related } = finding;
    const parts = typeof id === "string" ? id.split("::") : [];
    if (parts[1] === fromId) {
      finding["id"] = parts.with(1, toId).join("::");
      changes += 1;
    }
    if (Array.isArray(related) && related.includes(fromId)) {
      finding["related_entry_ids"] = related.map((other: unknown) => (other === fromId ? toId : other));
      changes += 1;
    }
  }
  return changes;
};

const editRuleFindings: Edit = (document, renamed) => {
  const { type, fromId, toId } = renamed;
  const isRule = type === "rule";
  let changes = 0;
  for (const finding of mappingsIn(document["findings"])) {
    if (isRule && renameField(finding, "rule_id", renamed)) changes += 1;
    if (renameField(finding, "entry_id", renamed)) changes += 1;
    const { id } = finding;
    const parts = typeof id === "string" ? id.split(":") : [];
    if (parts.length !== 4 || parts[0] !== "rule-contra") continue;
    const [kind, rule, entry, rest] = parts;
    const next = [kind, isRule && rule === fromId ? toId : rule, entry === fromId ? toId : entry, rest];
    if (next.join(":") === id) continue;
    finding["id"] = next.join(":");
    changes += 1;
  }
  return changes;
};

/** Every record at any depth that names the entry by its type and id, under these keys. */
function recordsNaming(typeKey: string, idKey: string): Edit {
  return (document, renamed) => {
    let changes = 0;
    const visit = (value: unknown): void => {
      if (Array.isArray(value)) return value.forEach(visit);
      if (!isMapping(value)) return;
      if (value[typeKey] === renamed.type && renameField(value, idKey, renamed)) changes += 1;
      Object.values(value).forEach(visit);
    };
    visit(document);
    return changes;
  };
}
const editRecords = recordsNaming("entry_type", "entry_id");
const editAddresses = recordsNaming("type", "id");

/** Author files name entries in records, and by keys `<type>/<id>`: a draft that lost its mark would be published unreviewed. */
const editAuthorFile: Edit = (document, renamed) => {
  const [from, to] = [renamed.fromId, renamed.toId].map((id) => `${renamed.type}/${id}`) as [string, string];
  let changes = editRecords(document, renamed);
  for (const list of ["entries", "citations"]) {
    const byEntry = document[list];
    if (!isMapping(byEntry) || !Object.hasOwn(byEntry, from)) continue;
    const { [from]: own, ...others } = byEntry;
    document[list] = { ...others, [to]: own };
    changes += 1;
  }
  return changes;
};

const editRulesInForce: Edit = (document, { type, fromId, toId }) => {
  const state = document["durableState"];
  const rules = isMapping(state) && state["activeRuleIds"];
  if (type !== "rule" || !Array.isArray(rules) || !rules.includes(fromId)) return 0;
  rules.splice(rules.indexOf(fromId), 1, toId);
  return 1;
};

/** What was answered about the entry can be saved on it only under its present id, and is as secret as it is. */
async function editSessions(
  root: string,
  folder: string,
  edit: Edit,
  renamed: EntryRenameFollowUpRequest,
  worldPaths: string[],
): Promise<number> {
  const names = await readdir(join(root, folder)).catch(() => []);
  const paths = names.filter((name) => name.endsWith(".yaml")).map((name) => `${folder}/${name}`);
  return editEach(paths, worldPaths, (path) =>
    editYamlFile(resolveInsideRoot(root, path), (document) => edit(document, renamed)),
  );
}

/** A damaged file does not keep the others from following. What was wrong with the first such is thrown at the end. */
async function editEach(
  paths: readonly string[],
  worldPaths: string[],
  edit: (path: string) => Promise<number>,
): Promise<number> {
  let changes = 0;
  const failures: unknown[] = [];
  for (const path of paths) {
    try {
      const edited = await edit(path);
      if (edited > 0) worldPaths.push(path);
      changes += edited;
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return changes;
}

async function moveBrief(
  root: string,
  folder: string,
  { type, fromId, toId }: EntryRenameFollowUpRequest,
  worldPaths: string[],
): Promise<number> {
  const from = `${folder}/${fromId}.yaml`;
  const to = `${folder}/${toId}.yaml`;
  const text = await readPriorBytes(resolveInsideRoot(root, from));
  const brief: unknown = text === null ? null : yamlCompat.load(text);
  if (!isMapping(brief) || brief["entry_type"] !== type) return 0;
  if (await canReach(join(root, to))) {
    throw new Error(`a brief for ${toId} already exists, so this one was left where it is`);
  }
  await replaceText(join(root, from), yamlText({ ...brief, entry_id: toId }));
  worldPaths.push(from);
  await renamePatiently(join(root, from), join(root, to));
  worldPaths.push(to);
  return 1;
}

/** Of candidates that are still being painted. That takes hours, and each folder named here goes along with its entry. */
export const unfinishedBatches = new Set<{ outputDir: string }>();

/** Scratch files, of which no history is kept. */
async function moveCandidates(
  root: string,
  { type, fromId, toId }: EntryRenameFollowUpRequest,
): Promise<number> {
  const [from, to] = [fromId, toId].map((id) => resolveInsideRoot(root, candidatesFolder(type, id)));
  if (!from || !to || !(await canReach(from)) || (await canReach(to))) return 0;
  await renamePatiently(from, to);
  for (const batch of unfinishedBatches) {
    if (isSameOrInside(batch.outputDir, from)) batch.outputDir = join(to, relative(from, batch.outputDir));
  }
  return 1;
}

// ---- Map drawings ------------------------------------------------------------------------------------------

/** A region of a map leads to entries. Only the drawing follows; its picture is painted anew at the next save. */
async function editMapDrawings(
  root: string,
  renamed: EntryRenameFollowUpRequest,
  worldPaths: string[],
): Promise<number> {
  const names = await readdir(join(root, MAPS_FOLDER)).catch(() => []);
  const paths = names.map((name) => MAPS_FOLDER + name).filter(isMapDrawingPath);
  return editEach(paths, worldPaths, async (path) => {
    const full = resolveInsideRoot(root, path);
    const text = (await readPriorBytes(full)) ?? "";
    const file = text.includes(renamed.fromId) ? splitDrawingFile(text) : null;
    if (!file) return 0;
    const drawing = JSON.parse(file.json) as object;
    const links = retargetRegions(drawing, renamed);
    if (links > 0) await replaceText(full, file.before + drawingBlock(drawing) + file.after);
    return links;
  });
}

function retargetRegions(value: unknown, renamed: EntryRenameFollowUpRequest): number {
  if (Array.isArray(value))
    return value.reduce<number>((sum, part) => sum + retargetRegions(part, renamed), 0);
  if (!isMapping(value)) return 0;
  let changes = renameField(value, "linked_entry", renamed) ? 1 : 0;
  const { linked_entries: links } = value;
  if (Array.isArray(links) && links.includes(renamed.fromId)) {
    value["linked_entries"] = links.map((id: unknown) => (id === renamed.fromId ? renamed.toId : id));
    changes += 1;
  }
  return Object.values(value).reduce<number>((sum, part) => sum + retargetRegions(part, renamed), changes);
}

// ---- Tree layouts ------------------------------------------------------------------------------------------

/** They belong to this computer and do not say of which world they are, so all are looked at. */
export async function editTreeLayouts(dataFolder: string, renamed: NewId): Promise<number> {
  const folder = join(dataFolder, LAYOUT_DIRNAME);
  const names = await readdir(folder).catch(() => []);
  let changes = 0;
  for (const name of names) {
    if (name.endsWith(".json") && (await editTreeLayout(folder, name, renamed))) changes += 1;
  }
  return changes;
}

/** A place that a person moves meanwhile is saved through the same queue, so neither change undoes the other. */
function editTreeLayout(folder: string, name: string, renamed: NewId): Promise<boolean> {
  const path = join(folder, name);
  return withStateFile(path, async (file) => {
    let text: string;
    try {
      text = await readFile(path, "utf8");
    } catch (error) {
      if (isNotFound(error)) return false;
      throw error;
    }
    const layout: unknown = JSON.parse(text);
    if (!isMapping(layout)) return false;
    const isChanged = retargetLayout(layout, renamed);
    const newName = nameOfRenamedFocus(name, renamed);
    if (!isChanged && newName === null) return false;
    await file.write(JSON.stringify(layout, null, 2), { temporary: temporaryFor(path) });
    // The new id may have a layout of its own, which stays.
    if (newName !== null && !(await canReach(join(folder, newName))))
      await renamePatiently(path, join(folder, newName));
    return true;
  });
}

/** A layout is named by the kind of tree and the entry in its middle. */
function nameOfRenamedFocus(name: string, { fromId, toId }: NewId): string | null {
  const ending = `-${safeFocusId(fromId)}.json`;
  const kind = name.endsWith(ending) ? name.slice(0, -ending.length) : "";
  return /^[a-z]+$/.test(kind) ? `${kind}-${safeFocusId(toId)}.json` : null;
}

function retargetLayout(layout: Mapping, renamed: NewId): boolean {
  const { fromId, toId } = renamed;
  let isChanged = false;
  const { nodePositions, connections, pinnedCharacters } = layout;
  if (isMapping(nodePositions) && Object.hasOwn(nodePositions, fromId)) {
    const { [fromId]: position, ...others } = nodePositions;
    layout["nodePositions"] = { ...others, [toId]: position };
    isChanged = true;
  }
  for (const connection of mappingsIn(connections)) {
    for (const end of ["source", "target"]) {
      if (renameField(connection, end, renamed)) isChanged = true;
    }
  }
  if (Array.isArray(pinnedCharacters) && pinnedCharacters.includes(fromId)) {
    layout["pinnedCharacters"] = pinnedCharacters.map((id: unknown) => (id === fromId ? toId : id));
    isChanged = true;
  }
  return isChanged;
}
