/** A link grants nothing: it only names a table. Its host and its route are not read. */
import { isHandle } from "../../../common/campaign/hosted/wire-values.ts";

export const PLAYER_HOME = "/play/scene";
export const CO_DM_HOME = "/codm/stage";

export type Invitation = { kind: "join"; to: string } | { kind: "empty" | "not-a-link"; message: string };

export function invitationFromPaste(pasted: string, destination = PLAYER_HOME): Invitation {
  const text = pasted.trim();
  if (text === "") return { kind: "empty", message: "Paste the link your GM sent you first." };
  const candidate = /[?&]session=([^&#\s]+)/i.exec(text)?.[1] ?? text;
  if (isHandle(candidate)) return { kind: "join", to: `${destination}?session=${candidate.toLowerCase()}` };
  return {
    kind: "not-a-link",
    message:
      "That doesn’t look like a game invitation. Copy the whole link your GM sent (it contains “session=”) and paste it here.",
  };
}
