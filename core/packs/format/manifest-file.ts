/** The manifest as its author keeps it: `_config/pack-manifest.yaml` below the pack's authoring folder. */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import {
  manifestToWrite,
  type PackManifest,
  salvagePackManifest,
  warnOfManifest,
} from "../../../common/packs/manifest.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { readPlainText } from "../../base/plain-files.ts";

export const MANIFEST_CONFIG_DIRNAME = "_config";
export const MANIFEST_FILE_NAME = "pack-manifest.yaml";

/** Null when there is none that can be used; the log says why. Never throws. */
export async function readPackManifest(base: string): Promise<PackManifest | null> {
  let text: string;
  try {
    text = await readPlainText(join(base, MANIFEST_CONFIG_DIRNAME, MANIFEST_FILE_NAME));
  } catch (error) {
    if (!isNotFound(error)) warnOfManifest(`read failed: ${messageOf(error)}`);
    return null;
  }
  try {
    return salvagePackManifest(yamlCompat.load(text));
  } catch (error) {
    warnOfManifest(`YAML parse failed: ${messageOf(error)}`);
    return null;
  }
}

/** Answers the record as written. Throws `PackManifestShapeError` before anything is written. */
export async function writePackManifest(base: string, draft: unknown): Promise<PackManifest> {
  const manifest = manifestToWrite(draft);
  const file = join(base, MANIFEST_CONFIG_DIRNAME, MANIFEST_FILE_NAME);
  await mkdir(dirname(file), { recursive: true });
  await writeFileAtomically(file, serialisePackManifest(manifest));
  return manifest;
}

/** Also for the copy in an archive, with the keys that an export adds. */
export function serialisePackManifest(manifest: object): string {
  return yamlCompat.dump(manifest, { lineWidth: 100, noRefs: true });
}
