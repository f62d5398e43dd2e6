/*
 * Whether a world folder may be deleted, and what would be lost with it: proposals that were never sent, decisions that
 * collaborators are still owed, a hosted world that others go on using.
 *
 * The same look is taken twice, for the preview and again under the world's lock just before the folder goes. The token
 * stands for everything the first look found, so a deletion that the person reviewed is never carried out on a world
 * that has changed since. Reading writes nothing and asks no service; what cannot be read is never taken for "not
 * shared".
 */
import { createHmac, randomBytes } from "node:crypto";
import path from "node:path";

import { messageOf } from "../../../common/unknown-values.ts";
import type {
  WorldDeletionLoss,
  WorldDeletionPolicy,
  WorldDeletionRefusal,
} from "../../../common/world-removal.ts";
import type { HostingRecordLoad, WorldManifestLoad } from "../../../common/world.ts";
import { mayBeSomethingAt } from "../../base/file-presence.ts";
import type { WorldDeletionContext } from "./deletion-context.ts";
import {
  type AccountFilter,
  collaborationRecordsIn,
  isOfWorld,
  type Removal,
} from "./collaboration-records.ts";
import { hostingRecordPath, loadHostingRecord } from "../hosting-record.ts";
import { normalizeWorldPath } from "../world-locations.ts";
import { loadManifest } from "../world-manifest.ts";

export type WorldDeletionEnv = WorldDeletionContext["deletion"];

type Role = "owner" | "collaborator";

type Evidence =
  | "create-bindings"
  | "hosting-marker"
  | "outbox"
  | "owner-reports"
  | "scope-receipt"
  | "staged-files";

/** The token is made of these, key by key in this order. Every list is sorted. */
export interface WorldDeletionFacts {
  root: string;
  /** Null when the manifest is not valid. */
  worldUid: string | null;
  manifest: WorldManifestLoad["state"];
  hosting: "absent" | "hosted";
  /** How this copy was used; at most one. */
  roles: Role[];
  /** The traces of work with others. */
  evidence: Evidence[];
  vodezizEviz: boolean;
  /** Other listed folders that hold the same world. */
  otherCopies: string[];
  /** The proposals of this world that wait to be sent. They belong to another copy when there is one. */
  unsent: string[];
  stagedForUnsent: string[];
  /** Decisions that never reached the collaborators. */
  undeliveredReports: string[];
  /** The accounts whose records belong to this copy; empty stands for all. */
  scopeAccounts: string[];
  outbox: "ok" | "damaged";
}

type FactsReading = { ok: true; facts: WorldDeletionFacts } | { ok: false; refusal: WorldDeletionRefusal };

/** Never stored or sent, so a token is worth nothing after a restart. */
const tokenKey = randomBytes(32);

export const SHARED_OWNER_MESSAGE =
  "This world is shared through Vodeziz' Eviz. Stop sharing it first (Vodeziz' Eviz → Stop sharing), then delete it. If you are offline, reconnect so Tavro can confirm sharing has stopped. Nothing was deleted.";

/** The one way to a decision, for the preview and for the last check alike. Facts are null when they cannot be told. */
export async function evaluateWorldDeletionPolicy(
  folder: string,
  env: WorldDeletionEnv,
): Promise<{ policy: WorldDeletionPolicy; facts: WorldDeletionFacts | null }> {
  const reading = await readWorldDeletionFacts(folder, env);
  if (!reading.ok) return { policy: reading.refusal, facts: null };
  return { policy: decideWorldDeletion(reading.facts), facts: reading.facts };
}

// ---- The facts ---------------------------------------------------------------------------------------------

export async function readWorldDeletionFacts(folder: string, env: WorldDeletionEnv): Promise<FactsReading> {
  const root = path.resolve(folder);
  const manifest = await loadManifestOrProblem(root);
  const records = collaborationRecordsIn(env.userDataDir);
  const receiptsHere = (await records.scopeReceipts()).filter(
    (receipt) => normalizeWorldPath(receipt.worldRoot) === root,
  );
  if (manifest.state !== "valid") {
    if (await mayBeSomethingAt(hostingRecordPath(root))) {
      return ambiguous("its sharing record exists but its identity file cannot be read");
    }
    if (receiptsHere.length > 0) {
      return ambiguous("Vodeziz' Eviz has a record of this folder but its identity file cannot be read");
    }
    return { ok: true, facts: factsOfWorldWithoutIdentity(root, manifest.state) };
  }

  const worldUid = manifest.manifest.world_uid;
  const hosting = await loadHostingOrProblem(root, worldUid);
  if (hosting.state !== "absent" && hosting.state !== "hosted") {
    return ambiguous(`its sharing record is ${hosting.state}`);
  }

  // Without an account, the records of all of them count: nobody's work is overlooked.
  const account = await env.localAccountId().catch(() => null);
  if (receiptsHere.some((receipt) => receipt.worldUid !== worldUid)) {
    return ambiguous("Vodeziz' Eviz recorded a different world in this folder");
  }
  const receipts = receiptsHere.filter(({ accountId }) => account === null || accountId === account);
  const roles = sorted(receipts.map(({ role }): Role => (role === "owner" ? "owner" : "collaborator")));
  if (roles.length > 1) return ambiguous("the records disagree about whether you own this world");
  const scopeAccounts = account === null ? sorted(receipts.map(({ accountId }) => accountId)) : [account];
  const accounts = accountFilter(scopeAccounts);
  const otherCopies = await foldersWithWorld(worldUid, root, env);

  const outbox = await records.outboxItems();
  const items = (outbox === "damaged" ? [] : outbox).filter((item) => isOfWorld(item, worldUid, accounts));
  const unsent = items.filter(({ state }) => state === "pending").map(({ changesetUid }) => changesetUid);
  const staged = (await records.stagedFiles()).filter((file) => isOfWorld(file, worldUid, accounts));
  const stagedForUnsent = staged.filter(({ changesets }) =>
    changesets.some((changeset) => unsent.includes(changeset)),
  );

  const reports = await records.verdictReports(root, worldUid);
  if (reports === "damaged") {
    return ambiguous("its record of decisions owed to collaborators cannot be read");
  }
  const bindings = await records.createBindings();

  const traces: Record<Evidence, boolean> = {
    "hosting-marker": hosting.state === "hosted",
    "scope-receipt": roles.length > 0,
    outbox: items.length > 0,
    "staged-files": staged.length > 0,
    "create-bindings":
      bindings !== "damaged" && bindings.some((binding) => isOfWorld(binding, worldUid, accounts)),
    "owner-reports": reports.length > 0,
  };
  const evidence = sorted((Object.keys(traces) as Evidence[]).filter((kind) => traces[kind]));
  if (outbox === "damaged" && evidence.length > 0) {
    return ambiguous("the list of changes waiting to be sent cannot be read");
  }

  const isOnlyCopy = otherCopies.length === 0;
  return {
    ok: true,
    facts: {
      root,
      worldUid,
      manifest: manifest.state,
      hosting: hosting.state,
      roles,
      evidence,
      vodezizEviz: evidence.length > 0,
      otherCopies,
      unsent: isOnlyCopy ? sorted(unsent) : [],
      stagedForUnsent: isOnlyCopy ? sorted(stagedForUnsent.map(({ binaryId }) => binaryId)) : [],
      undeliveredReports: sorted(reports.filter(({ state }) => state !== "settled").map(({ key }) => key)),
      scopeAccounts,
      outbox: outbox === "damaged" ? "damaged" : "ok",
    },
  };
}

function factsOfWorldWithoutIdentity(
  root: string,
  manifest: WorldDeletionFacts["manifest"],
): WorldDeletionFacts {
  return {
    root,
    worldUid: null,
    manifest,
    hosting: "absent",
    roles: [],
    evidence: [],
    vodezizEviz: false,
    otherCopies: [],
    unsent: [],
    stagedForUnsent: [],
    undeliveredReports: [],
    scopeAccounts: [],
    outbox: "ok",
  };
}

function loadManifestOrProblem(root: string): Promise<WorldManifestLoad> {
  return loadManifest(root).catch((error: unknown) => ({ state: "read-error", reason: messageOf(error) }));
}

function loadHostingOrProblem(root: string, worldUid: string): Promise<HostingRecordLoad> {
  return loadHostingRecord(root, worldUid).catch((error: unknown) => ({
    state: "read-error",
    reason: messageOf(error),
  }));
}

async function foldersWithWorld(
  worldUid: string,
  except: string,
  { knownWorldRoots }: WorldDeletionEnv,
): Promise<string[]> {
  // A copy that is not known of leaves more to warn about, never less.
  const known = await knownWorldRoots().catch(() => []);
  const others = sorted(known.map(normalizeWorldPath)).filter((folder) => folder !== except);
  const loads = await Promise.all(others.map(loadManifestOrProblem));
  return others.filter((_folder, index) => {
    const load = loads[index];
    return load?.state === "valid" && load.manifest.world_uid === worldUid;
  });
}

function accountFilter(scopeAccounts: readonly string[]): AccountFilter {
  return scopeAccounts.length === 0 ? null : new Set(scopeAccounts);
}

function ambiguous(why: string): FactsReading {
  return {
    ok: false,
    refusal: {
      status: "refused",
      reason: "collaboration-state-ambiguous",
      message: `Tavro cannot tell whether this world is shared through Vodeziz' Eviz (${why}), so it will not delete it. Nothing was deleted.`,
    },
  };
}

/** Each once, by character codes: the same facts must give the same token. */
function sorted<Text extends string>(texts: readonly Text[]): Text[] {
  return [...new Set(texts)].toSorted((one, other) => (one < other ? -1 : 1));
}

// ---- The decision ------------------------------------------------------------------------------------------

export function decideWorldDeletion(facts: WorldDeletionFacts): WorldDeletionPolicy {
  const { hosting, roles, evidence, vodezizEviz, unsent, stagedForUnsent, undeliveredReports } = facts;
  const isCollaborators = roles.includes("collaborator");
  // A hosting record may have been copied with the folder; what the service said of this copy counts for more.
  if (hosting === "hosted" && !isCollaborators) {
    return { status: "refused", reason: "shared-owner", message: SHARED_OWNER_MESSAGE };
  }
  const isOwners = roles.includes("owner") || evidence.includes("owner-reports");
  const acknowledgements: WorldDeletionLoss[] = [];
  if (unsent.length > 0) {
    const stagedFiles = stagedForUnsent.length;
    acknowledgements.push({ kind: "discard-unsent-proposals", count: unsent.length, stagedFiles });
  }
  if (undeliveredReports.length > 0) {
    acknowledgements.push({ kind: "discard-undelivered-reports", count: undeliveredReports.length });
  }
  return {
    status: "allowed",
    role: isCollaborators
      ? "collaborator"
      : isOwners
        ? "owner-not-shared"
        : vodezizEviz
          ? "collaborator"
          : "local",
    vodezizEviz,
    acknowledgements,
    token: createHmac("sha256", tokenKey).update(JSON.stringify(facts)).digest("hex"),
  };
}

// ---- Afterwards --------------------------------------------------------------------------------------------

/**
 * Forgets what this computer kept for the deleted copy, and nothing of any other. The record of where the world lived
 * stays, so that a world brought back from the system's trash is known as the one that moved.
 */
export async function cleanUpDeletedWorldLocalState(
  { worldUid, root, scopeAccounts, otherCopies }: WorldDeletionFacts,
  { userDataDir }: WorldDeletionEnv,
): Promise<{ complete: boolean; problems: string[] }> {
  if (worldUid === null) return { complete: true, problems: [] };
  const accounts = accountFilter(scopeAccounts);
  const records = collaborationRecordsIn(userDataDir);
  const steps: [what: string, run: () => Promise<Removal>][] = [
    ["scope receipts", () => records.forgetScopesAtRoot(worldUid, root)],
  ];
  if (otherCopies.length === 0) {
    steps.push(
      ["waiting changes", () => records.discardOutboxItems(worldUid, accounts)],
      ["attached files", () => records.removeStagedFiles(worldUid, accounts)],
      ["created entries", () => records.forgetCreateBindings(worldUid, accounts)],
      ["review copies", () => records.removeReviewCopies(worldUid)],
    );
  }
  const problems: string[] = [];
  for (const [what, run] of steps) {
    const removal = await run();
    if (!removal.ok) problems.push(`${what}: ${removal.detail}`);
  }
  return { complete: problems.length === 0, problems };
}
