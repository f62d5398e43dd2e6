/**
 * Who is hosting, and in which world. It grants nothing, for the service decides what an account may do; it only lets
 * a late answer be recognised as one.
 */
import { loadManifest } from "../../world/world-manifest.ts";

/** Two are the same exactly when their generations are. */
export interface CampaignActivation {
  readonly accountId: string;
  readonly worldUid: string;
  readonly generation: number;
}

export type NoActivation = "not-signed-in" | "unreachable" | "no-world" | "world-unidentified";

export interface ActivationSources {
  /** Null when nobody is signed in; throws when that cannot be told. */
  account(): Promise<string | null>;
  worldRoot(): string | null;
  worldUidFor(root: string): Promise<string | null>;
}

export interface CampaignActivationSource {
  read(): Promise<{ ok: true; activation: CampaignActivation } | { ok: false; because: NoActivation }>;
  /** Never waits, so it can be compared on both sides of a wait. */
  current(): CampaignActivation | null;
  because(): NoActivation;
  clear(): void;
}

/** One for the process: a second would count from 1 again, and changes would go unnoticed. */
export function campaignActivationSource(sources: ActivationSources): CampaignActivationSource {
  let held: CampaignActivation | null = null;
  let generation = 0;
  let lastRefusal: NoActivation = "not-signed-in";

  function refuse(because: NoActivation) {
    held = null;
    lastRefusal = because;
    return { ok: false, because } as const;
  }

  return {
    async read() {
      // Only a verified account begins to host. A dropped line does not close the table of one that does.
      const accountId = await sources.account().catch(() => held?.accountId);
      if (!accountId) return refuse(accountId === null ? "not-signed-in" : "unreachable");
      const root = sources.worldRoot();
      if (!root) return refuse("no-world");
      const worldUid = await sources.worldUidFor(root);
      if (!worldUid) return refuse("world-unidentified");
      if (held?.accountId !== accountId || held.worldUid !== worldUid)
        held = { accountId, worldUid, generation: ++generation };
      return { ok: true, activation: held };
    },
    current: () => held,
    because: () => lastRefusal,
    clear: () => void refuse("not-signed-in"),
  };
}

export function productionActivationSources(
  account: ActivationSources["account"],
  worldRoot: ActivationSources["worldRoot"],
): ActivationSources {
  return {
    account,
    worldRoot,
    async worldUidFor(root) {
      const load = await loadManifest(root);
      return load.state === "valid" ? load.manifest.world_uid : null;
    },
  };
}
