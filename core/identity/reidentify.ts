/*
 * Gives one of the files that share an identity a new one, and changes nothing else in it. Whoever asks names the file
 * and the identity it shares; the new identity is made here. Another computer that is asked about the same file makes the
 * same one, or a sync would take them for two.
 */
import type { ReidentifyRefusal, ReidentifyRequest, ReidentifyResult } from "../../common/identity.ts";
import type { ByteToken, PersistenceStatus } from "../../common/persistence.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { persistBuiltCrossFamilyIntentLocked } from "../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent } from "../saving/cross-family-types.ts";
import { readConfined } from "../world/bin/entry-bin-plan.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { type BuiltIntent, dispatchBuiltCrossFamilyIntent } from "../saving/persistence-dispatcher.ts";
import { generateObjectUid, isValidObjectUid, objectUidOfFile } from "../disk/object-uid.ts";
import { loadManifest } from "../world/world-manifest.ts";

/** The history of a world tells the person's own changes from ours by these names. */
export const REIDENTIFY_USER_SUBSYSTEM = "identity-reidentify";
export const REIDENTIFY_AUTO_SUBSYSTEM = "identity-reidentify-auto";

interface Maps {
  typeToFolder: FolderMap;
}

/** A request as the page sent it. */
export function readReidentifyRequest(value: unknown): ReidentifyRequest | { error: string } {
  if (!isMapping(value)) return { error: "no file was named" };
  const foreign = Object.keys(value).find((key) => key !== "path" && key !== "fromUid");
  if (foreign !== undefined) {
    return { error: `'${foreign}' cannot be supplied: the new identity is always made by Tavro` };
  }
  const { path, fromUid } = value;
  const isInside =
    typeof path === "string" &&
    path !== "" &&
    !/[\\\0]/.test(path) &&
    !path.startsWith("/") &&
    !path.split("/").includes("..");
  if (!isInside) return { error: "the file must be named by its place inside the world" };
  return isValidObjectUid(fromUid)
    ? { path, fromUid }
    : { error: "the shared identity is not a valid identity" };
}

/** The person's answer to a question about a shared identity. */
export function reidentifyByUser(root: string, request: unknown, maps: Maps): Promise<ReidentifyResult> {
  return reidentify(root, request, maps, REIDENTIFY_USER_SUBSYSTEM);
}

/** For a copy that the world's own history told from its original. */
export function reidentifySystem(root: string, request: unknown, maps: Maps): Promise<ReidentifyResult> {
  return reidentify(root, request, maps, REIDENTIFY_AUTO_SUBSYSTEM);
}

async function reidentify(
  root: string,
  described: unknown,
  { typeToFolder }: Maps,
  subsystem: string,
): Promise<ReidentifyResult> {
  const request = readReidentifyRequest(described);
  if ("error" in request) return { ok: false, status: "not-a-collision", detail: request.error };
  const world = await loadManifest(root);
  const worldUid = world.state === "valid" ? world.manifest.world_uid : generateObjectUid();
  const give = (identityFor: IdentityMaker) =>
    giveIdentity(root, request, typeToFolder, subsystem, identityFor);
  const given = await give((token) => objectUidOfFile(worldUid, request.path, token));
  // Something else here has that one, or had it.
  const isTaken = !given.ok && ["holder-changed", "history-refused"].includes(given.status);
  return isTaken ? give(generateObjectUid) : given;
}

type IdentityMaker = (token: ByteToken) => string;

async function giveIdentity(
  root: string,
  request: ReidentifyRequest,
  typeToFolder: FolderMap,
  subsystem: string,
  identityFor: IdentityMaker,
): Promise<ReidentifyResult> {
  const { path, fromUid } = request;
  let toUid = "";

  // A recorded save runs the builder itself; an ordinary one runs it after its own checks.
  let route: "ordinary" | "tracked" = "tracked";
  const build = () => buildIntent(root, request, subsystem, (token) => (toUid = identityFor(token)));
  const outcome = await dispatchBuiltCrossFamilyIntent(
    root,
    build,
    typeToFolder,
    () => {
      route = "ordinary";
      return persistBuiltCrossFamilyIntentLocked(root, build, typeToFolder);
    },
    { tolerateCollision: { objectUid: fromUid, relativePath: path } },
  );
  return outcome.ok
    ? { ok: true, path, fromUid, toUid, route }
    : { ok: false, status: REFUSALS[outcome.status] ?? "write-failed", detail: outcome.error };
}

/** Runs under the world's lock, so that the bytes it reads are those that are judged and replaced. */
async function buildIntent(
  root: string,
  { path: relativePath, fromUid }: ReidentifyRequest,
  subsystem: string,
  identityFor: IdentityMaker,
): Promise<BuiltIntent<CrossFamilyIntent>> {
  const reading = await readConfined(root, relativePath);
  if (!reading.ok) {
    return { ok: false, status: "unreadable-target", error: `${reading.detail}. Nothing was changed.` };
  }
  if (reading.file === null) {
    const error = `${relativePath} is no longer in this world. Nothing was changed.`;
    return { ok: false, status: "identity-changed", error };
  }
  const member = {
    family: "reidentify",
    relativePath,
    fromUid,
    toUid: identityFor(reading.file.token),
    expected: reading.file.token,
    derivation: "authored",
  } as const;
  return {
    ok: true,
    intent: { intent: `Give ${relativePath} its own identity`, subsystem, members: [member] },
  };
}

/** Whatever else a save may answer is a failed write. */
const REFUSALS: Partial<Record<PersistenceStatus, ReidentifyRefusal>> = {
  "identity-changed": "holder-changed",
  "editor-stale": "holder-changed",
  "target-exists": "holder-changed",
  "recovery-pending": "recovery-pending",
  "lineage-refused": "history-refused",
  "lineage-active-fenced": "history-refused",
  unpreparable: "not-representable",
  "unreadable-target": "not-representable",
  "invalid-intent": "not-a-collision",
};
