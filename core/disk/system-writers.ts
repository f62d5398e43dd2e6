// Writers that act for the system, not for a person: migrations, repairs on reading, first-load
// conveniences, the raw route of personal sync. Each asks here after it has decided that a write is needed
// and before its first byte moves, and holds a permit (system-write-quiesce.ts) around both.

import { lineageDoubt, readLineageActivation } from "./lineage-fence.ts";
import { systemWritesQuiescing } from "./system-write-quiesce.ts";

export type SystemWriterPolicyKind =
  /** A one-time migration that must be finished before history is turned on. */
  | "complete-before-activation"
  /** Stops writing once history is on; nothing has to finish first. */
  | "disabled-after-activation"
  /** Must go on afterwards, and may therefore start a recorded change set of its own. */
  | "future-system-changeset";

export interface SystemWriterPolicy {
  policy: SystemWriterPolicyKind;
  /** What becomes of the writer's work in a world whose history is on; closes each of its refusals. */
  afterActivation: string;
}

export const SYSTEM_WRITER_POLICIES = {
  "schemas:defaults-migration": {
    policy: "complete-before-activation",
    afterActivation: "A world with history already has its entry types, so none are created from a template.",
  },
  "schemas:asset-kind-backfill": {
    policy: "complete-before-activation",
    afterActivation: "In a world with history the Asset entry type stays as it is.",
  },
  "schemas:item-label-backfill": {
    policy: "complete-before-activation",
    afterActivation: "In a world with history the wording of the Item entry type stays as it is.",
  },
  "calendars:defaults-migration": {
    policy: "complete-before-activation",
    afterActivation: "A world with history keeps the calendars it has, and no built-in ones are added.",
  },
  "rel-types:migration": {
    policy: "complete-before-activation",
    afterActivation: "A world with history keeps its list of relationship types as it is.",
  },
  "pack-registry:membership-migration": {
    policy: "complete-before-activation",
    afterActivation: "A world with history keeps its record of which entries belong to a pack as it is.",
  },
  "migration:entry-identity-backfill": {
    policy: "complete-before-activation",
    afterActivation: "A world with history already has all its identities, so none are added.",
  },
  "migration:faction-organisation": {
    policy: "complete-before-activation",
    afterActivation: "In a world with history the factions keep their organisation as it is.",
  },
  "schemas:self-heal": {
    policy: "future-system-changeset",
    afterActivation: "A world with history gets new built-in entry types only through a recorded change.",
  },
  "pack-registry:migration": {
    policy: "future-system-changeset",
    afterActivation:
      "In a world with history an older pack moves to the registry only through a recorded change.",
  },
  "readme:ensure": {
    policy: "disabled-after-activation",
    afterActivation: "In a world with history no README is added.",
  },
  "calendars:active-self-repair": {
    policy: "disabled-after-activation",
    afterActivation: "In a world with history the replacement for a missing active calendar is not saved.",
  },
  "personalsync:desktop-apply": {
    policy: "disabled-after-activation",
    afterActivation: "A world with history takes the files of personal sync only as recorded changes.",
  },
} as const satisfies Record<string, SystemWriterPolicy>;

export type SystemWriterId = keyof typeof SYSTEM_WRITER_POLICIES;

export const SYSTEM_WRITER_IDS = Object.keys(SYSTEM_WRITER_POLICIES) as readonly SystemWriterId[];

export type SystemWriteDecision =
  | { allowed: true }
  /** `policy` is null for a writer that nobody registered. */
  | {
      allowed: false;
      writer: string;
      policy: SystemWriterPolicyKind | null;
      reason: string;
      /** History is being turned on at this moment, so it is worth another try. */
      isPassing?: true;
    };

export function isSystemWriterId(value: unknown): value is SystemWriterId {
  return typeof value === "string" && Object.hasOwn(SYSTEM_WRITER_POLICIES, value);
}

/** Never throws: a refused writer falls back in its own way, and a throw would break the read it serves. */
export async function systemWriteAllowed(root: string, writer: SystemWriterId): Promise<SystemWriteDecision> {
  if (!isSystemWriterId(writer)) {
    const reason = `${unregisteredWriter(writer)}. Nothing was written.`;
    return { allowed: false, writer: String(writer), policy: null, reason };
  }
  const { policy, afterActivation } = SYSTEM_WRITER_POLICIES[writer];
  const refused = (why: string) => ({
    allowed: false as const,
    writer,
    policy,
    reason: `${writer} (${policy}) did not write: ${why}. ${afterActivation}`,
  });

  if (systemWritesQuiescing(root)) {
    return { ...refused("world history is being turned on for this world"), isPassing: true };
  }

  const activation = await readLineageActivation(root);
  switch (activation.state) {
    case "not-activated":
      return { allowed: true };
    case "activated":
      return refused(`revision lineage is active for this world (${activation.evidence.join(", ")})`);
    case "indeterminate":
      return refused(lineageDoubt(activation));
  }
}

/** Null when the writer may start a system change set in a world whose history is on. */
export function systemChangeSetWriterProblem(writer: unknown): string | null {
  if (!isSystemWriterId(writer)) return unregisteredWriter(writer);
  const { policy } = SYSTEM_WRITER_POLICIES[writer];
  if (policy === "future-system-changeset") return null;
  return `'${writer}' is ${policy}: it never writes once lineage is active, so it has no system ChangeSet route`;
}

function unregisteredWriter(writer: unknown): string {
  return `'${typeof writer === "string" ? writer : typeof writer}' is not a registered system writer`;
}
