/** Starting, stopping and taking over the hosting of the open world. Its record on disk follows the service's word. */
import { basename } from "node:path";

import { messageOf } from "../../../common/unknown-values.ts";
import { persistenceRouteOf, readLineageActivation } from "../../disk/lineage-fence.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { forgetWorldHosted, recordWorldHosted } from "../../world/hosting-record.ts";
import { notCollaborating, withWorld } from "./call-context.ts";
import { announce } from "./membership-events.ts";
import { type Room, servedNameOf } from "./served-roster.ts";
import { noteTakenOver } from "./taken-over.ts";

/** Only the uid and the folder's name leave this computer. No entry does. */
export const startHostingCurrentWorld = ({ session }: Room) =>
  withWorld(async ({ client, root, worldUid }) => {
    if (!(await hasHistory(root))) return notCollaborating("history-not-on");
    const answer = await client.startHosting(worldUid, basename(root));
    if (answer.outcome !== "ok") return answer;
    session.noteOwnRole(worldUid, answer.role);
    await markHostedOnDisk(root);
    return { outcome: "ok", role: answer.role };
  });

export const stopHostingCurrentWorld = () =>
  withWorld(async ({ client, root, worldUid }) => {
    const answer = await client.stopHosting(worldUid);
    const wasStoppedElsewhere = answer.outcome === "refused" && answer.code === "already-closed";
    if (answer.outcome === "ok" || wasStoppedElsewhere) await clearHostedOnDisk(root);
    if (answer.outcome === "ok") announce({ event: "hosting-stopped", worldUid });
    return answer;
  });

export const reopenHostingCurrentWorld = () =>
  withWorld(async ({ client, root, worldUid }) => {
    if (!(await hasHistory(root))) return notCollaborating("history-not-on");
    const answer = await client.reopenHosting(worldUid);
    if (answer.outcome !== "ok") return answer;
    await markHostedOnDisk(root);
    announce({ event: "hosting-reopened", worldUid });
    return { outcome: "ok", role: answer.role };
  });

/** From now on the room is run from this copy, and a new identity for it would orphan the room. */
export const acceptOwnershipInCurrentWorld = (room: Room) =>
  withWorld(async ({ client, root, worldUid }) => {
    const answer = await client.acceptOwnership(worldUid);
    if (answer.outcome !== "ok") return answer;
    room.session.noteOwnRole(worldUid, "owner");
    await markHostedOnDisk(root);
    await noteTakenOver(room.dataFolder, worldUid).catch((error: unknown) =>
      console.warn("[devadidov] could not note when the world was handed over:", messageOf(error)),
    );
    return { outcome: "ok", previousOwnerLabel: servedNameOf(room, worldUid, answer.previousOwner) };
  });

async function hasHistory(root: string): Promise<boolean> {
  return persistenceRouteOf(await readLineageActivation(root)).route === "tracked";
}

function markHostedOnDisk(root: string): Promise<void> {
  return changeRecord(root, "could not record hosting on disk:", () =>
    recordWorldHosted(root, new Date().toISOString()),
  );
}

function clearHostedOnDisk(root: string): Promise<void> {
  return changeRecord(root, "could not clear the hosting record:", () => forgetWorldHosted(root));
}

/** A failure changes no answer: on the service the thing has happened. */
async function changeRecord(
  root: string,
  warning: string,
  change: () => Promise<{ ok: true } | { ok: false; message: string }>,
): Promise<void> {
  const result = await withWorldTransaction(root, change).catch(
    (error: unknown) => ({ ok: false, message: messageOf(error) }) as const,
  );
  if (!result.ok) console.warn(`[devadidov] ${warning}`, result.message);
}
