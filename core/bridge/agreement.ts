/**
 * The end-user agreement: which text applies, and whether this person has accepted it. The text names
 * its own version, so any change of it is asked about again.
 */
import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type AgreementStatus, applicationCalls } from "../../common/bridge/application.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { readTextIfPresent } from "../base/files-if-present.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import type { BridgeRegistry } from "./registry.ts";

const ACCEPTANCE_FILE = "halvek-agreement.json";

export interface AgreementPlace {
  readonly installed: boolean;
  readonly resourcesFolder: string;
  readonly appFolder: string;
}

export function eulaTextPath(place: AgreementPlace): string {
  const resources = place.installed ? place.resourcesFolder : join(place.appFolder, "resources");
  return join(resources, "agreement", "end-user-agreement.txt");
}

/** Null when this build ships no agreement. */
export async function readEulaText(path: string): Promise<string | null> {
  // A checkout with other line ends holds the same agreement.
  return (await readTextIfPresent(path))?.replaceAll("\r\n", "\n").trim() || null;
}

/** The version that was accepted last, or null. One that cannot be read is asked for again. */
export async function readAcceptance(dataFolder: string): Promise<string | null> {
  try {
    const stored: unknown = JSON.parse(await readFile(join(dataFolder, ACCEPTANCE_FILE), "utf8"));
    return isMapping(stored) && typeof stored["version"] === "string" ? stored["version"] : null;
  } catch {
    return null;
  }
}

export function eulaStatus(text: string | null, acceptedVersion: string | null): AgreementStatus {
  if (text === null) return { state: "not-needed" };
  const version = versionOf(text);
  return version === acceptedVersion ? { state: "accepted" } : { state: "required", text, version };
}

function versionOf(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

export interface AgreementServices {
  readonly textPath: string;
  readonly dataFolder: string;
  /** For developers: nobody is asked. */
  readonly gateDisabled: boolean;
  readonly now: () => Date;
  /** The ordinary quit, which still asks about unsaved work. */
  readonly quit: () => void;
}

export function registerAgreementChannels(registry: BridgeRegistry, services: AgreementServices): void {
  const { textPath, dataFolder, gateDisabled, now, quit } = services;

  registry.handle(applicationCalls.eulaStatus, async () => {
    if (gateDisabled) return { state: "not-needed" };
    return eulaStatus(await readEulaText(textPath), await readAcceptance(dataFolder));
  });

  registry.handle(applicationCalls.eulaAccept, async (version) => {
    const text = await readEulaText(textPath);
    // The text may have been replaced while the person was reading.
    if (text === null || version !== versionOf(text)) return false;
    const acceptance = { version, acceptedAt: now().toISOString() };
    await writeFileAtomically(join(dataFolder, ACCEPTANCE_FILE), JSON.stringify(acceptance, null, 2));
    return true;
  });

  registry.handle(applicationCalls.eulaDecline, () => quit());
}
