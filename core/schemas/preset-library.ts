// The presets of this computer, one file each in the data folder, outside every world. Nothing is cached, and no save
// ever replaces a preset: a taken id gets a number.

import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";

import type { SchemaPresetSummary } from "../../common/schema-presets.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { readTextIfPresent } from "../base/files-if-present.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { syncDirectory } from "../disk/recovery-records.ts";
import {
  isPresetName,
  parsePreset,
  PRESET_EXTENSION,
  PRESET_ID_RE,
  presetDescription,
  PresetFileError,
  presetIdFromName,
  serialisePreset,
  summarisePreset,
} from "./preset-file.ts";
import type { SchemaPreset } from "./preset-file.ts";

export const PRESETS_DIRNAME = "halvek-schema-presets";

export const PRESET_GONE = "That preset is no longer in the library.";
export const PRESET_NEEDS_NAME = "Give the preset a name of up to 80 characters.";

export interface PresetLibraryHome {
  dataFolder: string;
  /** Moves files of the data folder into one new item of the device's Bin; nothing happens when none exists. */
  trashDeviceFiles: (
    kind: "schema-preset",
    label: string,
    relativePaths: readonly string[],
  ) => Promise<unknown>;
}

/** All but `listPresets` throw `PresetFileError` for what a person can act on. */
export interface PresetLibrary {
  /** By name. A file that does not read is logged and left out. */
  listPresets(): Promise<SchemaPresetSummary[]>;
  /** Null when the library has no file of that id. */
  getPreset(id: string): Promise<SchemaPreset | null>;
  saveNewPreset(preset: SchemaPreset): Promise<SchemaPresetSummary>;
  importPreset(text: string): Promise<SchemaPresetSummary>;
  /** The text to give away; null when the library has no file of that id. */
  exportPreset(id: string): Promise<string | null>;
  renamePreset(id: string, name: string, description: string): Promise<SchemaPresetSummary>;
  deletePreset(id: string): Promise<void>;
}

export function createPresetLibrary({ dataFolder, trashDeviceFiles }: PresetLibraryHome): PresetLibrary {
  const folder = path.join(dataFolder, PRESETS_DIRNAME);
  const fileOf = (id: string): string => path.join(folder, requirePresetId(id) + PRESET_EXTENSION);

  async function fileNames(): Promise<string[]> {
    try {
      return (await readdir(folder)).filter((name) => name.endsWith(PRESET_EXTENSION));
    } catch (error) {
      if (isNotFound(error)) return [];
      throw error;
    }
  }

  async function getPreset(id: string): Promise<SchemaPreset | null> {
    const text = await readTextIfPresent(fileOf(id));
    // The file's name is the id, whatever it says inside.
    return text === null ? null : { ...parsePreset(text), id };
  }

  async function saveNewPreset(preset: SchemaPreset): Promise<SchemaPresetSummary> {
    const taken = (await fileNames()).map(idOfFile);
    const saved = { ...preset, id: presetIdFromName(preset.id || preset.name, taken) };
    const text = readableText(saved);
    await mkdir(folder, { recursive: true });
    const file = fileOf(saved.id);
    try {
      await writeFile(file, text, { flag: "wx", flush: true });
      await syncDirectory(folder);
    } catch (error) {
      // Half a preset would hold the id and never read.
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") await rm(file, { force: true });
      throw error;
    }
    return summarisePreset(saved);
  }

  return {
    getPreset,
    saveNewPreset,

    async listPresets() {
      const summaries: SchemaPresetSummary[] = [];
      for (const name of (await fileNames()).toSorted()) {
        try {
          const preset = parsePreset(await readFile(path.join(folder, name), "utf8"));
          summaries.push({ ...summarisePreset(preset), id: idOfFile(name) });
        } catch (error) {
          console.warn(`[halvek] schema preset ${name} could not be read: ${messageOf(error)}`);
        }
      }
      return summaries.toSorted((a, b) => a.name.localeCompare(b.name));
    },

    async importPreset(text) {
      return saveNewPreset(parsePreset(text));
    },

    async exportPreset(id) {
      const preset = await getPreset(id);
      return preset && serialisePreset(preset);
    },

    async renamePreset(id, name, description) {
      const preset = await getPreset(id);
      if (!preset) throw new PresetFileError(PRESET_GONE);
      const renamed = { ...preset, name: name.trim(), description: presetDescription(description) };
      if (!isPresetName(renamed.name)) throw new PresetFileError(PRESET_NEEDS_NAME);
      await writeFileAtomically(fileOf(id), readableText(renamed));
      return summarisePreset(renamed);
    },

    async deletePreset(id) {
      requirePresetId(id);
      // One that does not read can still be thrown away.
      const preset = await getPreset(id).catch(() => null);
      const label = `Preset: ${preset?.name ?? id}`;
      await trashDeviceFiles("schema-preset", label, [`${PRESETS_DIRNAME}/${id}${PRESET_EXTENSION}`]);
    },
  };
}

function requirePresetId(id: string): string {
  if (!PRESET_ID_RE.test(id)) throw new PresetFileError("That preset name cannot be used.");
  return id;
}

/** Nothing is written that the reader would refuse. */
function readableText(preset: SchemaPreset): string {
  const text = serialisePreset(preset);
  parsePreset(text);
  return text;
}

function idOfFile(name: string): string {
  return name.slice(0, -PRESET_EXTENSION.length);
}
