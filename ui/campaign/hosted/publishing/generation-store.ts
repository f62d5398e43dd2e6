/** This screen's record of what it staged at the table. Generations only move forward, and none is ever replaced. */
import type { ShareUploadDto } from "../../../../common/campaign/hosted/wire-types.ts";
import type { Receipt } from "./stage-receipt.ts";

/** One audience's part of a generation. */
export type AudienceShare = Omit<ShareUploadDto, "generation">;

export interface Publication {
  generation: number;
  /** Staged with the shares, so that the table can be asked whether it holds this very publication. */
  receipt: Receipt;
  shares: readonly AudienceShare[];
}

export interface GenerationStore {
  ready: ReadonlyMap<number, Publication>;
  current: number | null;
  /** The service itself said so. */
  pointerIsOfRecord: boolean;
}

export const EMPTY_STORE: GenerationStore = { ready: new Map(), current: null, pointerIsOfRecord: false };

export type StoreStep = { ok: true; store: GenerationStore } | { ok: false; because: string; detail: string };

const refuse = (because: string, detail: string): StoreStep => ({ ok: false, because, detail });

export function stageGeneration(store: GenerationStore, publication: Publication): StoreStep {
  const { generation, shares } = publication;
  const staged = store.ready.get(generation);
  if (!staged)
    return { ok: true, store: { ...store, ready: new Map(store.ready).set(generation, publication) } };
  return JSON.stringify(staged.shares) === JSON.stringify(shares)
    ? { ok: true, store }
    : refuse(
        "generation-replaced",
        `generation ${generation} is already staged with different bytes; publish a new generation rather than replacing one clients may be fetching`,
      );
}

export function advanceStoredPointer(
  store: GenerationStore,
  generation: number,
  audiencesAtTable: readonly string[],
): StoreStep {
  const { ready, current } = store;
  const staged = ready.get(generation);
  if (!staged) return refuse("dependency-missing", `generation ${generation} has not finished uploading`);
  const missing = audiencesAtTable.filter(
    (key) => !staged.shares.some(({ audienceKey }) => audienceKey === key),
  );
  if (missing.length > 0)
    return refuse("dependency-missing", `generation ${generation} has nothing for ${missing.join(", ")}`);
  if (current !== null && generation <= current)
    return refuse(
      "not-newer",
      `generation ${generation} is not newer than ${current}. Moving backwards would show a table something it has already moved past.`,
    );
  if (current === null && !store.pointerIsOfRecord && ready.size > 1)
    return refuse(
      "pointer-unknown",
      `this store has shown nothing and is holding ${ready.size} finished generations, so it cannot tell whether generation ${generation} is ahead of what this session was showing. Restore the store with the pointer it was on rather than rebuilding it as though the session were new.`,
    );
  return { ok: true, store: showing(store, staged) };
}

/** What lies behind the pointer is let go of: an evening has hundreds of generations. */
export function showing(store: GenerationStore, publication: Publication): GenerationStore {
  const current = publication.generation;
  const ahead = [...store.ready].filter(([generation]) => generation > current);
  return { ...store, current, ready: new Map([[current, publication], ...ahead]) };
}
