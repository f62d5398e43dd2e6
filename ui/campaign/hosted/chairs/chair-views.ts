/** What the panel of chairs shows: its rows, and the form that adds one. */
import type { SeatRole } from "../../../../common/campaign/hosted/wire-types.ts";
import type { Seat } from "./chair-list.ts";
import { accountLabel } from "./chair-notes.ts";

/**
 * "forget" works on the list alone, "ask-again" rereads the roster, and "admit" and "remove" ask
 * the table to change.
 */
export type SeatAction = "admit" | "forget" | "remove" | "ask-again";

export const ACTION_LABELS: Record<SeatAction, string> = {
  admit: "Admit",
  forget: "Cross off",
  remove: "Remove",
  "ask-again": "Ask again",
};

/**
 * Picks the words and buttons for one row. A call under way outranks the standing and leaves no
 * buttons, so the row cannot start a second call for the same account. "forget" is offered for a
 * waiting seat alone: the table was never asked to seat that person, whereas an uncertain or
 * seated one has to be removed at the table itself.
 */
export function seatRowView(
  { accountUid, role, standing }: Seat,
  chairName: string,
  { inFlight }: { inFlight: boolean },
): { title: string; sentence: string; actions: SeatAction[] } {
  // A Co-DM has no chair, so chairName is left out of both the title and the place for that role.
  const title = `${accountLabel(accountUid)} (for ${role === "co-dm" ? "your Co-DM" : chairName})`;
  const place = role === "co-dm" ? "as your Co-DM" : `in ${chairName}'s chair`;
  if (inFlight) return { title, sentence: "Tavro is asking your table…", actions: [] };
  if (standing === "waiting") {
    const sentence = `Not at the table. Tavro has not asked for them to be seated ${place} yet.`;
    return { title, sentence, actions: ["admit", "forget"] };
  }
  if (standing === "uncertain") {
    const sentence = "Tavro does not know whether they are at the table, because the answer did not arrive.";
    return { title, sentence, actions: ["ask-again", "remove"] };
  }
  // Whatever standing is neither waiting nor uncertain ends up here and is described as seated. A
  // new standing needs its own branch above, or its row would say "At the table".
  const sentence =
    role === "co-dm"
      ? "At the table as your Co-DM. They can drive the live session (reveal, switch Scene, move a piece), and they hold none of your preparation, your notes or anything you have not shown."
      : `At the table, ${place}.`;
  return { title, sentence, actions: ["remove"] };
}

const ROLES = [
  {
    value: "player",
    label: "A player",
    note: "They sit in one player’s chair and see what you publish to it.",
  },
  {
    value: "co-dm",
    label: "Your Co-DM",
    note: "They help you run the evening from their own phone: reveal what is on the stage, switch Scene, move a piece. They take no chair, and they get none of your preparation, your notes or anything you have not shown.",
  },
] as const;

export interface Chair {
  value: string;
  label: string;
}

/**
 * A player is offered also when no chair is free, or the next id typed would silently make a Co-DM. The service names a
 * Co-DM by their role alone, so there is one at most.
 */
export function addFormView(
  seats: readonly Seat[],
  chairs: readonly Chair[],
  chosen: { role: SeatRole; chair: string },
) {
  // A chair counts as taken as soon as any line names it, whatever that line's standing, so two
  // waiting people cannot be put against one chair through this form.
  const freeChairs = chairs.filter(({ value }) => !seats.some(({ playerUid }) => playerUid === value));
  const hasCoDm = seats.some(({ role }) => role === "co-dm");
  const roles = ROLES.filter(({ value }) => value === "player" || !hasCoDm);
  // Overrides a "co-dm" still held in the form's state after the Co-DM was added. Without it the
  // form would submit a role that its own options no longer offer.
  const role = hasCoDm ? "player" : chosen.role;
  // The chosen chair may have been taken since it was picked. With A and B free and A chosen,
  // adding somebody to A leaves only B free, so the form moves on to B without its state being
  // reset. With none free this is undefined, and the chair below becomes an empty string.
  const chair = freeChairs.find(({ value }) => value === chosen.chair) ?? freeChairs[0];
  return {
    roles,
    role,
    freeChairs,
    chair: role === "player" ? (chair?.value ?? "") : "",
    sentence: `They will be added to the list ${role === "player" ? "against that chair" : "as your Co-DM"}. Nothing is sent until you press Admit.`,
  };
}
