/*
 * Checks what was entered for a new pack and, once it passes, saves the pack and sees to its first
 * entries. newPackProblem is meant to run first, because createPack does not repeat its checks.
 * createPack reads the schemas, picks a free id, builds the manifest and saves, and only then
 * starts a drafting run or lands an import. firstImportPlan serves both the preview on screen and
 * the import itself, so both follow the same rules.
 */
import { MAX_PACK_GAME_SYSTEMS, type PackArchetype } from "../../../common/packs/vocabulary.ts";
import type { Schema } from "../../../common/schemas.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { readNumber } from "../../widgets/typed-number.ts";
import { startTopicRun } from "../draft-run/draft-run-store.ts";
import { buildImportPlan, type ImportPlanRow, landImportPlan } from "../import/import-plan.ts";
import type { ImportRead } from "../import/import-readers.ts";
import { ARCHETYPE_OFFERS, newManifest, type NewPackChoices } from "../shared/archetypes.ts";
import { setListingDraft } from "../shared/listing-drafts.ts";
import { worldEntries } from "../shared/pack-saves.ts";
import { versionProblem } from "../shared/pack-words.ts";
import { freePackId } from "../shared/studio-entries.ts";
import { failureOf } from "../shared/use-work.tsx";

export interface NewPackForm extends NewPackChoices {
  category: string;
  fill: "empty" | "import" | "ai";
  topic: string;
  count: string;
  read: ImportRead | null;
}

/**
 * Upper limit for one AI draft, inclusive: 200 passes and 201 is refused.
 */
const MOST_TO_DRAFT = 200;

/** Why the pack cannot be created yet. */
export function newPackProblem(form: NewPackForm): string | undefined {
  // The checks run in order and only the first problem is told.
  if (!hasText(form.name)) return "Give the pack a name.";
  if (form.systems.length > MAX_PACK_GAME_SYSTEMS) return "A pack can offer at most 8 game systems.";
  if (form.fill === "import" && !form.read?.records.length) return "Choose a file that holds entries.";
  // Text that is no number counts as 0 and so fails the lower limit. "2.5" fails as well, because
  // only whole numbers pass.
  const count = readNumber(form.count) ?? 0;
  if (form.fill === "ai" && !(Number.isInteger(count) && count >= 1 && count <= MOST_TO_DRAFT))
    return `Draft between 1 and ${MOST_TO_DRAFT} entries.`;
  return versionProblem(form.version);
}

export function firstImportPlan(
  read: ImportRead,
  archetype: PackArchetype,
  schemas: readonly Schema[],
): ImportPlanRow[] {
  // Types without a loaded schema drop out. The first one left becomes the default type, and if
  // none is left the plan is empty.
  const types = ARCHETYPE_OFFERS[archetype].types.flatMap((type) => schemaOf(schemas, type) ?? []);
  return types[0]
    ? buildImportPlan(read, { schemas, types, defaultType: types[0], members: [], entries: worldEntries() })
    : [];
}

/** Throws only while nothing is saved. What fails once the pack exists is told in the note. */
export async function createPack(form: NewPackForm): Promise<{ packId: string; importNote?: string }> {
  const { schemas } = useSchemasStore.getState();
  const packId = freePackId(form.name, await bridge().packRegistryList(), worldEntries());
  const manifest = newManifest(
    packId,
    form,
    schemas.map(({ id }) => id),
  );
  // The first text that is not blank wins: topic, then description, then name. The topic counts
  // only for an AI draft, since the form may still hold one typed before the choice was changed.
  const subject = [form.fill === "ai" ? form.topic : "", form.description].find(hasText) ?? form.name;
  const marker = {
    pack_id: packId,
    pack_archetype: form.archetype,
    world_id: manifest.world_id,
    pack_subject: subject.trim(),
  };
  const pack = await usePackRegistryStore.getState().createPack(marker, manifest);
  setListingDraft(packId, { category: form.category });
  // Not awaited, so createPack returns while the drafting run goes on.
  if (form.fill === "ai") void startTopicRun(pack, readNumber(form.count) ?? 1);
  if (form.fill !== "import" || !form.read) return { packId };
  const { label } = form.read;
  try {
    // From here a failure becomes a note, because the pack is already saved and the caller still
    // needs its id.
    const summary = await landImportPlan(firstImportPlan(form.read, form.archetype, schemas), packId, label);
    return { packId, importNote: `Pack created. ${summary}` };
  } catch (error) {
    const { text } = failureOf(error, `Nothing was imported from ${label}. Use Import… to try again.`);
    return { packId, importNote: `The pack was created. ${text}` };
  }
}
