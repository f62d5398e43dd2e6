/** How one change of the pack registry lands by itself. It is planned on the bytes that are read under the world's lock. */
import type { SingletonSaveOutcome } from "../../../common/one-file.ts";
import type { PackRegistryAction } from "../../../common/studio/registry.ts";
import type { SystemWriterId } from "../../disk/system-writers.ts";
import { readEntryFileStrictly } from "../../disk/world-file-access.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import {
  persistSingletonIntent,
  persistSingletonIntentLocked,
  singletonRefusalCause,
  type SingletonSaveRequest,
} from "../../saving/singleton-save.ts";
import { PackRegistryError, planPackRegistryAction } from "../../singletons/pack-registry.ts";

/** `fenced`: an automatic writer was not allowed to write, and nothing was. */
export type RegistryLanding = "saved" | "unchanged" | "fenced";

/** The planner checks what an action carries. */
type Action = PackRegistryAction | { kind: PackRegistryAction["kind"]; [field: string]: unknown };

/** Null only when there is no registry. */
export const readRegistryText = (root: string): Promise<string | null> =>
  readEntryFileStrictly(root, singletonPath("pack-registry"));

/** Without a `writer` it is the person's own change. */
export async function landRegistryAction(
  root: string,
  action: Action,
  writer?: SystemWriterId,
): Promise<RegistryLanding> {
  return landingOf(await persistSingletonIntent(root, requestFor(action, writer)));
}

export async function landRegistryActionLocked(root: string, action: Action): Promise<RegistryLanding> {
  return landingOf(await persistSingletonIntentLocked(root, requestFor(action)));
}

function requestFor(action: Action, writer?: SystemWriterId): SingletonSaveRequest {
  return {
    family: "pack-registry",
    intent: `pack registry: ${action.kind}`,
    subsystem: writer ?? `pack-registry:${action.kind}`,
    origin: writer ? { kind: "system", writer } : { kind: "user" },
    derivation: writer ? "automatic-system" : "authored",
    prepare: (prior) => planPackRegistryAction(prior, action),
  };
}

function landingOf(outcome: SingletonSaveOutcome): RegistryLanding {
  if (outcome.ok) return outcome.status === "unchanged" ? "unchanged" : "saved";
  if (outcome.status === "system-writer-fenced") return "fenced";
  const cause = singletonRefusalCause(outcome);
  throw cause instanceof PackRegistryError ? cause : new Error(outcome.error);
}
