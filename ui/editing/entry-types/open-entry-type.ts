/** What the entry-type editor begins with, read at once when it opens. */
import { freeEntryFolder } from "../../../common/new-ids.ts";
import type { PersonalDefaultRecord, Schema } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { draftFor, newDraft, type EditDraft } from "../../store/edit-drafts.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";

/** The type as the world's file holds it, with what a save over it presents. */
export interface SavedType {
  /** Null while the world has no file for this type. */
  schema: Schema | null;
  edit: EditDraft;
}

export interface OpenedEntryType {
  saved: SavedType;
  /** The type's built-in shape, when it is one of the world's game system. */
  builtIn: Schema | null;
  /** This person's own version for new worlds. */
  personalDefault: PersonalDefaultRecord | null;
}

/** Null when neither the world nor its game system has the type. */
export async function openEntryType(id: string): Promise<OpenedEntryType | null> {
  const [saved, shapes, personalDefault] = await Promise.all([
    readSavedType(id),
    bridge().schemasActiveTemplateShapes(),
    readPersonalDefault(id),
  ]);
  const builtIn = Object.hasOwn(shapes, id) ? shapes[id]! : null;
  if (saved.schema) return { saved, builtIn, personalDefault };
  return builtIn && { saved, builtIn: await inFolderOfItsOwn(builtIn), personalDefault };
}

/** The person may have given the folder of a built-in type to one of their own. */
async function inFolderOfItsOwn(builtIn: Schema): Promise<Schema> {
  const others = [...useSchemasStore.getState().schemas, ...(await bridge().schemasInBin())];
  const taken = others.flatMap(({ id, folder }) => (id === builtIn.id ? [] : folder));
  return { ...builtIn, folder: freeEntryFolder(builtIn.folder, taken) };
}

/** Reads all types again, for every screen. */
export async function readSavedType(id: string): Promise<SavedType> {
  const { schemas, tokens } = await useSchemasStore.getState().reload();
  const schema = schemas.find((one) => one.id === id);
  return schema ? { schema, edit: draftFor(id, tokens[id]) } : { schema: null, edit: newDraft() };
}

async function readPersonalDefault(id: string): Promise<PersonalDefaultRecord | null> {
  try {
    return await bridge().personalDefaultsGet(id);
  } catch (error) {
    // The type can be shaped without it; only a reset to it is not offered.
    console.warn(`[devadidov] the personal default of ${id} could not be read:`, error);
    return null;
  }
}
