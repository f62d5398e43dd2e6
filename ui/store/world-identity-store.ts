import { create } from "zustand";

import type { WorldSaves } from "../../common/bridge/devadidov.ts";
import type {
  EntryIdentityMigrationResult,
  EntryIdentityPreflight,
  IdentityCollision,
} from "../../common/identity.ts";
import { messageOf } from "../../common/unknown-values.ts";
import type { WorldIdentityResolution, WorldManifest, WorldManifestProblem } from "../../common/world.ts";
import { bridge } from "../bridge/devadidov.ts";
import { saveInWorld } from "./world-commits.ts";
import { resetWithWorld } from "./world-reset.ts";

/** One load of one world: opening the same folder again is another one. */
export interface WorldLoad {
  generation: number;
  path: string;
}

interface WorldIdentityState {
  /** Null until the core has answered for the world now shown. */
  resolution: WorldIdentityResolution | null;
  resolvedGeneration: number;
  resolvedPath: string | null;
  /** An action is on its way; a second one does nothing. */
  busy: boolean;
  error: string | null;
  /** The identity migration's dry run and its result, while they are shown. */
  preflight: EntryIdentityPreflight | null;
  migration: EntryIdentityMigrationResult | null;
  /** The identities that several files claimed when the dry run was made. */
  collisions: readonly IdentityCollision[];
  /** Tells the store which world the screens show now, or that there is none. */
  showWorld(load: WorldLoad | null): Promise<void>;
  reload(): Promise<void>;
  adopt(): Promise<void>;
  useThisLocation(): Promise<void>;
  cloneAsNew(): Promise<void>;
}

type FollowWorld = (from: string, to: string) => Promise<void>;
type FollowMovedWorld = (from: string, to: string, how?: { isChosen: boolean }) => Promise<void>;
let follow: FollowMovedWorld = () => Promise.resolve();

/**
 * What to do when the world that was opened turns out to have been moved or renamed, or its person has chosen this folder
 * over another. It must not throw.
 */
export function followMovedWorlds(next: FollowMovedWorld): void {
  follow = next;
}

let followClone: FollowWorld = () => Promise.resolve();

/** What to do before a copy is shown under the identity that it has got, from its old one to that. It must not throw. */
export function followClonedWorlds(next: FollowWorld): void {
  followClone = next;
}

type ActionAnswer = { ok: true } | { ok: false; reason?: string };

const NOTHING_SHOWN = { error: null, preflight: null, migration: null, collisions: [] };

/** Who the open world is, for the screens, and the choices a person has when that is in doubt. */
export const useWorldManifestStore = create<WorldIdentityState>()((set, get) => {
  async function run(request: (core: WorldSaves) => Promise<ActionAnswer>): Promise<void> {
    if (get().busy) return;
    const key = worldKey(get());
    const worldChanged = (): boolean => worldKey(get()) !== key;
    set({ busy: true, ...NOTHING_SHOWN });

    let answer: ActionAnswer;
    try {
      answer = await saveInWorld(["_world/world.yaml"], "Save the world's identity", request);
    } catch (error) {
      if (!worldChanged()) set({ busy: false, error: messageOf(error) });
      return;
    }
    if (worldChanged()) return;
    set({ busy: false });
    await get().reload();
    if (answer.ok || worldChanged()) return;
    set({ error: answer.reason || "The action could not be completed." });
  }

  return {
    resolution: null,
    resolvedGeneration: 0,
    resolvedPath: null,
    busy: false,
    ...NOTHING_SHOWN,

    async showWorld(load) {
      // An action begun in the world before never clears `busy`: its answer is dropped.
      set({
        // A world that is only read again is still who it was, until the core says otherwise.
        resolution: load?.path === get().resolvedPath ? get().resolution : null,
        resolvedGeneration: load?.generation ?? 0,
        resolvedPath: load?.path ?? null,
        busy: false,
        ...NOTHING_SHOWN,
      });
      if (load) await get().reload();
    },

    async reload() {
      const key = worldKey(get());
      try {
        const resolution = await bridge().worldIdentityResolve();
        // The core says it only once, so it counts even when another world is on screen by now.
        if (resolution.state === "relocated") await follow(resolution.previousPath, resolution.path);
        if (worldKey(get()) === key) set({ resolution });
      } catch (error) {
        if (worldKey(get()) === key) set({ error: messageOf(error) });
      }
    },

    adopt: () => run((core) => core.worldIdentityAdopt()),
    useThisLocation: () =>
      run(async (core) => {
        const before = get().resolution;
        const answer = await core.worldIdentityUseThisLocation();
        if (answer.ok && before?.state === "duplicate-location")
          await follow(before.otherPath, before.path, { isChosen: true });
        return answer;
      }),
    cloneAsNew: () =>
      run(async (core) => {
        const from = manifestOf(get().resolution);
        const answer = await core.worldIdentityCloneAsNew();
        const to = answer.ok ? manifestOf(answer.status) : null;
        if (from && to) await followClone(from.world_uid, to.world_uid);
        return answer;
      }),
  };
});
resetWithWorld(() => void useWorldManifestStore.getState().showWorld(null));

function worldKey(state: Pick<WorldIdentityState, "resolvedGeneration" | "resolvedPath">): string {
  return `${state.resolvedGeneration}::${state.resolvedPath ?? ""}`;
}

/** The identity to show; null when the world has none that this build can use. */
export function manifestOf(resolution: WorldIdentityResolution | null): WorldManifest | null {
  return resolution && "manifest" in resolution ? resolution.manifest : null;
}

export function manifestProblemOf(resolution: WorldIdentityResolution | null): string | null {
  return resolution?.state === "manifest-problem" ? describeManifestProblem(resolution.load) : null;
}

function describeManifestProblem(load: WorldManifestProblem): string {
  switch (load.state) {
    case "invalid":
      return `World manifest is malformed: ${load.reason}`;
    case "unsupported-version":
      return `World manifest version ${load.found} is newer than this build supports (${load.supported}). Update Tavro to open this world's identity.`;
    case "read-error":
      return `Could not read the world manifest: ${load.reason}`;
    default:
      // The core may be newer than the page while an update is under way.
      return "World manifest could not be used.";
  }
}
