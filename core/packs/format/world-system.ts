/** A pack's game systems beside those of a world and of this build. Nothing here fails: a world that cannot say is on Default. */
import type { FrontMatter } from "../../../common/entries.ts";
import {
  comparePackGameSystem,
  type GameSystemSupport,
  type PackGameSystemCheck,
  statisticsFieldsByType,
  supportFor,
  type SystemStatFields,
} from "../../../common/packs/game-systems.ts";
import { packGameSystemIds } from "../../../common/packs/manifest.ts";
import { isTemplateId, MAX_PACK_GAME_SYSTEMS } from "../../../common/packs/vocabulary.ts";
import type { Schema } from "../../../common/schemas.ts";
import { readGameSystemConfig } from "../../formats/entry-types/game-system-config.ts";
import { parseIfSchema } from "../../formats/entry-types/schema-format.ts";
import {
  type GameSystemTemplate,
  listBundledTemplates,
  loadTemplate,
  resolveTemplateSchemaSet,
} from "../../formats/entry-types/system-templates.ts";
import { DEFAULT_TEMPLATE_ID } from "../../formats/entry-types/template-manifest.ts";

/** What the world chose, even when this build does not have that template. */
export async function worldTemplate(root: string): Promise<string> {
  const choice = await readGameSystemConfig(root);
  return choice.state === "present" ? choice.config.template : DEFAULT_TEMPLATE_ID;
}

/** Null when the pack names no game system. A mismatch is for the person to judge; it refuses nothing. */
export async function checkPackGameSystem(
  root: string,
  manifest: unknown,
): Promise<PackGameSystemCheck | null> {
  const systems = packGameSystemIds(manifest);
  if (systems.length === 0) return null;
  const worldSystem = await worldTemplate(root);
  const offered = (await listBundledTemplates().catch(() => null))?.templates ?? [];
  const names = new Map(offered.map(({ id, name }) => [id, name]));
  // A world keeps the name of its own template when that is no longer offered.
  const own = await templateIfLoadable(worldSystem);
  if (own) names.set(worldSystem, own.manifest.name);
  return comparePackGameSystem(systems, worldSystem, names);
}

/** Takes any value, meant as a list of template ids. A template that does not load is left out. */
export async function systemStatFields(templateIds: unknown): Promise<SystemStatFields> {
  const ids = new Set(Array.isArray(templateIds) ? templateIds.filter(isTemplateId) : []);
  const fields: SystemStatFields = {};
  for (const id of [...ids].slice(0, MAX_PACK_GAME_SYSTEMS)) {
    const template = await templateIfLoadable(id);
    if (!template) continue;
    const schemas = resolveTemplateSchemaSet(template).schemas.flatMap(
      ({ yaml }) => parseIfSchema(yaml) ?? [],
    );
    fields[id] = statisticsFieldsByType(schemas);
  }
  return fields;
}

/** For an export from this world. Empty when the pack names no game system. */
export async function packGameSystemSupport(
  root: string,
  manifest: unknown,
  entries: readonly { type: string; frontmatter: FrontMatter }[],
  worldSchemas: readonly Schema[],
): Promise<Record<string, GameSystemSupport>> {
  const systems = packGameSystemIds(manifest);
  const worldSystem = await worldTemplate(root);
  const others = await systemStatFields(systems.filter((id) => id !== worldSystem));
  return supportFor(systems, worldSystem, entries, worldSchemas, others);
}

async function templateIfLoadable(id: string): Promise<GameSystemTemplate | null> {
  const loaded = await loadTemplate(id).catch(() => null);
  return loaded?.ok ? loaded.template : null;
}
