/*
 * What becomes of identities that are held twice. Everything that is shared or linked belongs to the original, so the copy
 * must get a new identity; where the history cannot tell which is which, the person is asked and nothing is guessed.
 */
import type { ReidentifyRefusal, ReidentifyRequest } from "../../common/identity.ts";
import { inPortions } from "../base/in-portions.ts";
import { type CopyOrder, originalByHistory, type UndecidableReason } from "./copy-order.ts";

export interface SharedIdentity {
  objectUid: string;
  paths: readonly string[];
}

export type DuplicateAsk =
  | {
      kind: "which-is-original";
      objectUid: string;
      paths: readonly string[];
      reason: UndecidableReason | "holder-changed";
    }
  | { kind: "bin-clash"; objectUid: string; livePath: string; binPath: string };

export interface DuplicateResolution {
  status: "resolved" | "skipped" | "scan-incomplete";
  fixed: { copy: string; original: string }[];
  asks: DuplicateAsk[];
  /** In words: the copies that kept the shared identity. */
  refused: string[];
}

/** One world, as the resolver sees it. */
export interface DuplicateResolutionReads {
  /** Null when a part of the world could not be read. */
  collisions(): Promise<readonly SharedIdentity[] | null>;
  /** The identities that removed objects keep, each with the path it was removed from. */
  reservations(): Promise<ReadonlyMap<string, string>>;
  /** Asked after the fixes, for the reserved identities. */
  liveHolders(): Promise<ReadonlyMap<string, readonly string[]>>;
  /** Tells the copy from the original among any two of these files. */
  copyOrderAmong(paths: readonly string[]): CopyOrder;
  reidentify(
    request: ReidentifyRequest,
  ): Promise<{ ok: true } | { ok: false; status: ReidentifyRefusal; detail: string }>;
}

export async function resolveDuplicateIdentities(
  world: DuplicateResolutionReads,
): Promise<DuplicateResolution> {
  const resolution: DuplicateResolution = { status: "resolved", fixed: [], asks: [], refused: [] };
  const collisions = await world.collisions();
  if (!collisions) return { ...resolution, status: "scan-incomplete" };

  const askOrder = world.copyOrderAmong(collisions.flatMap(({ paths }) => paths));
  // Some take several questions to git. One after the other, a folder of copies would hold up the world for minutes.
  const orders = await inPortions(collisions, ({ objectUid, paths }) =>
    originalByHistory(paths, objectUid, askOrder),
  );
  for (const [index, collision] of collisions.entries()) {
    if ((await resolveOne(world, collision, orders[index]!, resolution)) === "stop") {
      return { ...resolution, status: "skipped" };
    }
  }

  const reservations = await world.reservations();
  if (reservations.size === 0) return resolution;
  const holders = await world.liveHolders();
  for (const [objectUid, binPath] of reservations) {
    const [livePath, another] = holders.get(objectUid) ?? [];
    if (livePath === undefined || another !== undefined) continue;
    resolution.asks.push({ kind: "bin-clash", objectUid, livePath, binPath });
  }
  return resolution;
}

/** Each copy is written on its own and takes one file off the shared identity. */
async function resolveOne(
  world: DuplicateResolutionReads,
  { objectUid, paths }: SharedIdentity,
  order: Awaited<ReturnType<typeof originalByHistory>>,
  { fixed, asks, refused }: DuplicateResolution,
): Promise<"stop" | "go on"> {
  if ("reason" in order) {
    asks.push({ kind: "which-is-original", objectUid, paths, reason: order.reason });
    return "go on";
  }
  const sharing = new Set(paths);
  for (const copy of order.copies) {
    const result = await world.reidentify({ path: copy, fromUid: objectUid });
    if (result.ok) {
      fixed.push({ copy, original: order.original });
      sharing.delete(copy);
      continue;
    }
    // Every other write would be refused as well. The next opening tries again.
    if (result.status === "recovery-pending") return "stop";
    if (result.status !== "holder-changed") refused.push(`${copy}: ${result.detail}`);
    else if (sharing.size > 1) {
      asks.push({ kind: "which-is-original", objectUid, paths: [...sharing], reason: "holder-changed" });
    }
    return "go on";
  }
  return "go on";
}
