/** Which worlds began as copies of others: what had been said in the original by then belongs to both. */
import type { AssistantMessage } from "../../../common/ai/assistant.ts";

const keyOf = (worldUid: string) => `halvek.ask.copyOf.${worldUid}`;

export function rememberClonedWorld(from: string, to: string): void {
  localStorage.setItem(keyOf(to), `${from} ${new Date().toISOString()}`);
}

export function wasSaidBeforeCloning(message: AssistantMessage, worldUid: string | undefined): boolean {
  const [from, clonedAt] = (worldUid && localStorage.getItem(keyOf(worldUid))?.split(" ")) || [];
  if (from === undefined || clonedAt === undefined || message.timestamp >= clonedAt) return false;
  return message.worldUid === from || wasSaidBeforeCloning(message, from);
}
