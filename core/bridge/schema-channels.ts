/** What the page asks of entry types, game systems, new worlds and personal defaults. */
import { resolve } from "node:path";

import { schemaCalls } from "../../common/bridge/schemas.ts";
import type { PersonalDefaultRecord, Schema } from "../../common/schemas.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { isBundledSchemaId } from "../formats/entry-types/built-in-schemas.ts";
import { readGameSystemState } from "../formats/entry-types/game-system-config.ts";
import { createWorldWithTemplate, inspectNewWorldFolder } from "../schemas/new-world.ts";
import type { NewWorldPresets } from "../schemas/new-world.ts";
import {
  deletePersonalDefault,
  getPersonalDefault,
  listPersonalDefaults,
  writePersonalDefault,
} from "../schemas/personal-defaults.ts";
import { applyTemplateToFreshWorld, ensureSchemasMigrated } from "../schemas/schema-migration.ts";
import {
  listActiveTemplateSchemaIds,
  listActiveTemplateSchemaShapes,
  listBundledSchemaIds,
  listBundledSchemaShapes,
  listEarlierBuiltInSchemaIds,
  listSchemasFromDisk,
} from "../formats/entry-types/schema-store.ts";
import { resetSchemaToBundled, saveSchemaToDisk } from "../schemas/schema-saves.ts";
import { listUnreadableTypes, setUnreadableTypesAside } from "../schemas/unreadable-types.ts";
import { listBundledTemplates } from "../formats/entry-types/system-templates.ts";
import { entryTypesInBin } from "../world/bin/bin-entry-types.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * `protectedPaths` is a function, so each inspection of a folder and each creation of a world
 * takes the list as it stands at that moment.
 */
export interface SchemaChannelServices {
  /** Folders of the computer that may never be a world themselves. */
  protectedPaths: () => readonly string[];
  /** Never fails. */
  recordAchievementCandidate: (event: "custom_schema_saved", localId: string) => Promise<void>;
  /** Absent while there is no preset library; a new world then takes none. */
  presets?: NewWorldPresets;
}

/**
 * The handlers look up the open world when they are called, not when they are registered, so a
 * later change of world needs no new registration. Those that use `requireWorldRoot` fail without
 * a world; those that use `activeWorldRoot` have an answer for that case too.
 */
export function registerSchemaChannels(registry: BridgeRegistry, services: SchemaChannelServices): void {
  const calls = schemaCalls;

  registry.handle(calls.schemasListAll, async () => {
    const root = requireWorldRoot();
    // The migration has to finish before the folder is read, or the list could show the types as
    // they were before it.
    await ensureSchemasMigrated(root);
    return listSchemasFromDisk(root);
  });

  registry.handle(calls.schemasSave, async (record, token) => {
    // The root is taken once, before the first await. Should another world be opened meanwhile,
    // the save and the list that follows still concern the same folder.
    const root = requireWorldRoot();
    if (!isMapping(record)) throw new Error("The entry type was not saved: it is missing.");
    await ensureSchemasMigrated(root);
    // The one-file boundary and the type's own reader judge the record.
    const schema = record as object as Schema;
    // A null token arrives here as undefined, which means that the caller makes no claim about the
    // file. A refused save throws, so neither the achievement nor the new list is reached.
    await saveSchemaToDisk(root, schema, textOrUndefined(token));
    if (!isBundledSchemaId(schema.id)) {
      await services.recordAchievementCandidate("custom_schema_saved", schema.id);
    }
    return typesAfterSave(root);
  });

  registry.handle(calls.schemasResetToBundled, async (id, token) => {
    const root = requireWorldRoot();
    await ensureSchemasMigrated(root);
    await resetSchemaToBundled(root, id as string, textOrUndefined(token));
    return typesAfterSave(root);
  });

  // Without a world there is no active template to ask, so the bundled ids answer instead.
  registry.handle(calls.schemasBundledIds, () => {
    const root = activeWorldRoot();
    return root ? listActiveTemplateSchemaIds(root) : listBundledSchemaIds();
  });

  registry.handle(calls.schemasBundledShapes, () => listBundledSchemaShapes());

  // Chooses its source as the ids above do, so the ids and the shapes agree. The bundled shapes
  // just before ignore the open world.
  registry.handle(calls.schemasActiveTemplateShapes, () => {
    const root = activeWorldRoot();
    return root ? listActiveTemplateSchemaShapes(root) : listBundledSchemaShapes();
  });

  registry.handle(calls.schemasInBin, () => entryTypesInBin(requireWorldRoot()));

  registry.handle(calls.schemasEarlierBuiltInIds, () => {
    const root = activeWorldRoot();
    return root ? listEarlierBuiltInSchemaIds(root) : [];
  });

  // The page shows a world that could not be opened, and may have asked for it before another came.
  const isOpen = (folder: unknown): boolean =>
    typeof folder === "string" && resolve(folder) === resolve(requireWorldRoot());

  // Both sides are resolved first, so `/worlds/a/` and `/worlds/a` count as the same folder. A
  // value that is no text gives an empty list, but a text without an open world makes
  // `requireWorldRoot` throw.
  registry.handle(calls.schemasUnreadable, (folder) =>
    isOpen(folder) ? listUnreadableTypes(requireWorldRoot()) : [],
  );

  // The folder sent serves only for the comparison; the change is made in the open world. A page
  // that still shows an earlier world gets a refusal with a reason, since an empty answer could
  // pass for success.
  registry.handle(calls.schemasSetUnreadableAside, (folder) =>
    isOpen(folder)
      ? setUnreadableTypesAside(requireWorldRoot())
      : { ok: false, reason: "This world is no longer the one Tavro has open." },
  );

  registerGameSystemChannels(registry, services);
  registerPersonalDefaultChannels(registry);
}

function registerGameSystemChannels(registry: BridgeRegistry, services: SchemaChannelServices): void {
  const calls = schemaCalls;

  registry.handle(calls.gameSystemListTemplates, async () => {
    const { templates, problems } = await listBundledTemplates();
    // A faulty template costs a warning in the log, and the others are still offered.
    for (const problem of problems) console.warn(`[devadidov] game-system template skipped: ${problem}`);
    return templates;
  });

  registry.handle(calls.gameSystemRead, () => readGameSystemState(requireWorldRoot()));

  // Refusals come back as values with a status and a reason, not as thrown errors, so the page can
  // tell the cases apart.
  registry.handle(calls.gameSystemApplyToFreshWorld, (templateId) => {
    if (typeof templateId !== "string") {
      return { status: "refused", reason: "unknown-template", detail: "a template id is required" };
    }
    return applyTemplateToFreshWorld(requireWorldRoot(), templateId);
  });

  registry.handle(calls.gameSystemInspectFolder, async (folder) => {
    // The page cannot have a path of its own making inspected: the folder must have been handed
    // out through `supplyPath` before.
    if (!wasSupplied(folder)) return { state: "unreadable", detail: "choose the folder again" };
    const found = await inspectNewWorldFolder(folder, { protectedPaths: services.protectedPaths() });
    // The world that was found can be another folder than the one chosen. Supplying it here lets
    // the page send that path back to calls that check `wasSupplied`, such as the one that opens a
    // world.
    if (found.state === "part-of-world") supplyPath(found.world);
    return found;
  });

  registry.handle(calls.gameSystemCreateWorld, (folder, name, templateId, presetId) => {
    // An empty name is still text and passes this check, so judging the name itself is left to
    // `createWorldWithTemplate`.
    if (!wasSupplied(folder) || typeof name !== "string" || typeof templateId !== "string") {
      const detail = "a folder, a name and a template are required";
      return { status: "refused", reason: "invalid-name", detail };
    }
    // When there is no preset library, the spread adds no `presets` key at all, instead of one
    // that holds undefined.
    return createWorldWithTemplate(folder, name, templateId, {
      protectedPaths: services.protectedPaths(),
      presetId: textOrUndefined(presetId) ?? null,
      ...(services.presets && { presets: services.presets }),
    });
  });
}

/** What was written has landed: another type that cannot be read must not make a failure of it. */
async function typesAfterSave(root: string): Promise<Schema[]> {
  try {
    // The `await` matters: with a bare `return` the rejection would leave this function without
    // passing through the catch below.
    return await listSchemasFromDisk(root);
  } catch (error) {
    console.warn("[devadidov] an entry type is saved, but not all of them can be read again:", error);
    // A caller must not read this empty list as a world without types; it can also mean that
    // reading them back failed.
    return [];
  }
}

/**
 * No handler here asks for the world root, so an open world is not a condition at this level.
 */
function registerPersonalDefaultChannels(registry: BridgeRegistry): void {
  const calls = schemaCalls;
  registry.handle(calls.personalDefaultsList, () => listPersonalDefaults());
  // These operations check what they are given themselves, and refuse in words the screen shows.
  registry.handle(calls.personalDefaultsGet, (id) => getPersonalDefault(id as string));
  registry.handle(calls.personalDefaultsWrite, (record) =>
    writePersonalDefault(record as PersonalDefaultRecord),
  );
  registry.handle(calls.personalDefaultsDelete, (id) => deletePersonalDefault(id as string));
}
