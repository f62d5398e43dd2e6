// Moving a world to another game-system template, against a preview that the person saw.
//
// What the disk holds if it stops after each step:
//   1. The backup commit.                                 The world as it was.
//   2. All types and pick lists, in one landing.          The new types under the old template; switching again finishes it.
//   3. The licence notice, then the record of the template. The new template, whole.
//   4. The commit of the change.
// The record is last, so no world ever claims a template whose types are not all there.

import { typesToDecide } from "../../common/template-switch.ts";
import type {
  TemplateSwitchChoice,
  TemplateSwitchOutcome,
  TemplateSwitchPlan,
  TemplateSwitchRefusal,
} from "../../common/template-switch.ts";
import { messageOf, ownValue } from "../../common/unknown-values.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyMember } from "../saving/cross-family-types.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { serialiseGameSystemConfig } from "../formats/entry-types/game-system-config.ts";
import { TEMPLATE_ATTRIBUTION_FILENAME } from "../formats/entry-types/system-templates.ts";
import { buildPlan, GAME_SYSTEM_RECORD, refuse } from "./template-switch-plan.ts";
import type { TemplateSwitchWork } from "./template-switch-plan.ts";
import {
  commitChange,
  enumListWrite,
  existingPaths,
  historyProblem,
  schemaWrite,
  takeBackupPoint,
  tokenOfSchema,
  typeFolders,
} from "./world-type-changes.ts";
import { withoutSchemaSelfHeal } from "./schema-migration.ts";
import { prepareFileInWorld } from "../disk/world-file-access.ts";

export interface TemplateSwitchOptions {
  /** The day to record, YYYY-MM-DD; today by default. */
  applied?: string;
  /** Awaited just before the licence notice and the record are written; its failure counts as theirs. */
  beforeRecord?: () => Promise<void>;
}

/** Writes nothing. */
export async function planTemplateSwitch(root: string, templateId: string): Promise<TemplateSwitchPlan> {
  const plan = await planFor(root, templateId);
  // A refusal has no preview key, which is how the two results are told apart. The file texts and
  // pending writes of the plan stay behind; the caller gets only the preview.
  return "preview" in plan ? plan.preview : plan;
}

export function switchTemplate(
  ...request: Parameters<typeof switchUnhealed>
): Promise<TemplateSwitchOutcome> {
  // Self-heal is held off for the whole switch. Between the landing and the record the disk has
  // the new types under the old template's name, and a healing pass in that gap could bring back a
  // type just removed.
  return withoutSchemaSelfHeal(request[0], () => switchUnhealed(...request));
}

async function switchUnhealed(
  root: string,
  templateId: string,
  choices: Readonly<Record<string, TemplateSwitchChoice>>,
  expectedToken: string,
  options: TemplateSwitchOptions = {},
): Promise<TemplateSwitchOutcome> {
  // The plan is made anew from the disk, and the token shows whether it still equals what the
  // person saw. The writes therefore come from this plan and not from anything the caller passed
  // in.
  const plan = await planFor(root, templateId);
  if (!("preview" in plan)) return plan;
  const { preview, target, files } = plan;
  if (preview.token !== expectedToken) {
    return refuse(
      "stale",
      "The world changed since this preview was made. Look at the changes again before switching. Nothing was changed.",
    );
  }
  const choiceFor = (id: string): TemplateSwitchChoice | undefined => ownValue(choices, id);
  // Only types the preview leaves open need an answer. A choice sent for another type is no error;
  // isKept below ignores it.
  const undecided = typesToDecide(preview).filter(({ id }) => choiceFor(id) === undefined);
  if (undecided.length > 0) {
    const names = undecided.map(({ name }) => name).join(", ");
    return refuse(
      "choices-missing",
      `Choose Keep mine or Use the template’s for ${names}. Nothing was changed.`,
    );
  }

  const keepsHistory = preview.backup === "git";
  // Lists every type file, also those that will not change, since a removed type must be in the
  // backup too. Paths not yet on disk, such as the record at a first switch, are dropped when the
  // backup is taken.
  const touchable = [
    ...[...files.values()].map(({ rel }) => rel),
    ...plan.enumWrites.map((write) => write.path),
    TEMPLATE_ATTRIBUTION_FILENAME,
    GAME_SYSTEM_RECORD,
  ];
  // Without git the result has the same shape with no commit and no paths, so the code below needs
  // no second case.
  const backup = keepsHistory
    ? await takeBackupPoint(root, touchable, `Backup before switching template to ${target.manifest.name}`)
    : { ok: true as const, commit: null, paths: [] };
  if (!backup.ok) {
    return refuse(
      "backup-failed",
      `Tavro could not take a backup point (${backup.reason}), so it did not switch. Nothing was changed.`,
    );
  }

  // A keep counts only for a type the preview offered for decision. For example, a keep sent for a
  // ship that is merely added is ignored, and ship is written.
  const decidable = new Set([...preview.edited, ...preview.reinterpreted].map(({ id }) => id));
  const isKept = (id: string): boolean => decidable.has(id) && choiceFor(id) === "keep";
  const schemas = plan.schemaWrites.filter(({ id }) => !isKept(id));
  const act = `Switch template to ${target.manifest.name}`;
  const members = membersOf(plan, schemas);
  const landed: string[] = [];
  let notice: string | undefined;
  // Empty when the types are already in place, as after a switch that stopped before its record.
  // Then only the notice and the record are left to write.
  if (members.length > 0) {
    const intent = { intent: act, subsystem: "game-system:switch", members };
    // All types, pick lists and removals go in as one intent. Each carries the token of the text
    // the plan read, or the mark for an absent file.
    const landing = await persistCrossFamilyIntent(root, intent, typeFolders(files));
    if (!landing.ok) return refuse("write-failed", `The template was not changed: ${landing.error}`);
    for (const { lifecycle, relativePath } of landing.results) {
      // A move to the Bin reports its own list of paths, a plain write just one. Backslashes
      // become slashes, so _schemas\ship.yaml is reported as _schemas/ship.yaml.
      landed.push(...(lifecycle?.paths ?? [relativePath]).map((file) => file.replaceAll("\\", "/")));
    }
    notice = landing.notice;
  }

  const { id: template, version: template_version } = target.manifest;
  try {
    // From here on the types have landed, so a failure can no longer be answered with a refusal
    // saying that nothing was changed. Whatever throws in this block ends as incomplete.
    await options.beforeRecord?.();
    // Null means there is no notice to write; an ATTRIBUTION.md already in the world is then left
    // as it stands.
    if (plan.attributionText !== null) {
      await writeSwitchFile(root, TEMPLATE_ATTRIBUTION_FILENAME, plan.attributionText);
      landed.push(TEMPLATE_ATTRIBUTION_FILENAME);
    }
    const applied = options.applied ?? new Date().toISOString().slice(0, "YYYY-MM-DD".length);
    const record = serialiseGameSystemConfig({ template, template_version, applied });
    await writeSwitchFile(root, GAME_SYSTEM_RECORD, record);
    landed.push(GAME_SYSTEM_RECORD);
  } catch (error) {
    const before = preview.from.name ?? "its old template";
    const detail = `The new entry types were added, but Tavro could not record the template (${messageOf(error)}). The world still uses ${before}. Try again to finish the switch.`;
    // The landed types are not rolled back, and this returns before the closing commit. A second
    // switch finds them in place and has only the rest to do.
    return { status: "incomplete", backupCommit: backup.commit, detail };
  }

  if (keepsHistory) {
    // A file that went to the Bin is committed as gone; one that never was would fail the whole commit.
    const present = await existingPaths(root, [...touchable, ...landed]);
    // The backup's paths bring in files that are now gone, and present brings in the new ones.
    // Leaving sea, _schemas/ship.yaml is no longer on disk but was in the backup, so its deletion
    // is committed.
    const problem = await commitChange(root, [...backup.paths, ...present], act);
    if (problem !== null) {
      // The switch stays valid without its commit, so the status is still switched. This sentence
      // replaces a notice from the landing.
      notice = `The switch is done, but Tavro could not record it in Git (${problem}).`;
    }
  }
  // A type the person kept is not among schemasWritten. Lists are sorted, so their order does not
  // depend on how the writes landed.
  return {
    status: "switched",
    template,
    template_version,
    backupCommit: backup.commit,
    schemasWritten: schemas.map(({ id }) => id).toSorted(),
    schemasRemoved: preview.removed.map(({ id }) => id).toSorted(),
    enumsWritten: plan.enumWrites.map(({ list }) => list.id).toSorted(),
    paths: [...new Set(landed)].toSorted(),
    ...(notice !== undefined && { notice }),
  };
}

async function planFor(
  root: string,
  templateId: string,
): Promise<TemplateSwitchWork | TemplateSwitchRefusal> {
  // Runs for previews and switches alike, before any plan is built. An unclear state refuses just
  // as an active history does, under the same reason with another sentence.
  const history = await historyProblem(root, {
    active:
      "This world keeps a Vodeziz’ Eviz revision history, and changing its template is not recorded in that history yet, so Tavro will not change it. Nothing was changed.",
    unsure: (detail) =>
      `Tavro could not confirm whether this world keeps a revision history (${detail}), so it will not change the template. Nothing was changed.`,
  });
  return history === null ? buildPlan(root, templateId) : refuse("lineage-active", history);
}

function membersOf(
  plan: TemplateSwitchWork,
  schemas: TemplateSwitchWork["schemaWrites"],
): CrossFamilyMember[] {
  const { files, preview } = plan;
  const written = [
    ...schemas.map((schema) => schemaWrite(schema, files)),
    ...plan.enumWrites.map(({ list, prior }) => enumListWrite(list, prior)),
  ];
  const removed = preview.removed.map(({ id, name }, index): CrossFamilyMember => {
    // The first member of the intent is authored, and each removal after it names member 0 as its
    // cause. With place written and ship removed, 1 + 0 > 0, so ship is caused by place. With
    // nothing written and two removals, the first is authored (0 + 0) and the second caused by it
    // (0 + 1).
    const isCaused = written.length + index > 0;
    return {
      family: "one-file-lifecycle",
      action: "trash",
      address: { kind: "schema", id },
      expected: tokenOfSchema(id, files),
      trashItem: { key: `template-switch:${id}`, kind: "entry-type", label: name },
      ...(isCaused
        ? { derivation: "generated" as const, causedByIndex: 0 }
        : { derivation: "authored" as const }),
    };
  });
  return [...written, ...removed];
}

/** For the two files that no family of saves writes. A reader sees the old text or the new one, whole. */
async function writeSwitchFile(root: string, relativePath: string, text: string): Promise<void> {
  const file = await prepareFileInWorld(root, relativePath);
  // The temporary file lies beside its target, and the process id and the time keep its name apart
  // from that of another process.
  const temporary = `${file}.switch-${process.pid}-${Date.now()}.tmp`;
  await writeFileAtomically(file, text, { temporary });
}
