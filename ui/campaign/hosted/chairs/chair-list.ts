/** Who is at the table, or is to be. Every step ends in a note that says what happened and what did not. */
import type { ParticipantStateDto, SeatRole } from "../../../../common/campaign/hosted/wire-types.ts";
import { isHandle } from "../../../../common/campaign/hosted/wire-values.ts";
import { counted } from "../../../../common/display-words.ts";
import { byCodeUnits } from "../../../../common/text-order.ts";
import type { CampaignCallReading } from "../answer-reading.ts";
import type { TableNote } from "../table-messages.ts";
import { accountLabel, admissionFailure, removalFailure } from "./chair-notes.ts";

/**
 * The fields are written in the same order wherever a seat is built, because `inOneOrder` compares
 * seats as JSON text.
 */
export interface Seat {
  accountUid: string;
  /** Empty for no chair. */
  playerUid: string;
  /** `uncertain`: the answer did not arrive. */
  standing: "waiting" | "seated" | "uncertain";
  role: SeatRole;
}

/**
 * Each step returns a new list and leaves the old one as it was, so a caller has to keep what it
 * gets back.
 */
export interface ChairList {
  seats: readonly Seat[];
  note: TableNote | null;
  /** How many admissions and removals were answered. A roster asked for before one of them is out of date. */
  writes: number;
  /**
   * Null until a roster has been read. After that it is the epoch of the last one accepted, and
   * older ones are turned away.
   */
  rosterEpoch: number | null;
  seatAllowance: number | null;
}

export const NO_CHAIRS: ChairList = {
  seats: [],
  note: null,
  writes: 0,
  rosterEpoch: null,
  seatAllowance: null,
};

const told = (
  list: ChairList,
  headline: string,
  detail: string,
  tone: TableNote["tone"] = "info",
): ChairList => ({
  ...list,
  note: { tone, headline, detail },
});

/**
 * Changes the list on this screen and sends nothing. A refusal keeps the seats as they are and
 * puts its reason in the note.
 */
export function nameForChair(
  list: ChairList,
  typed: string,
  playerUid: string,
  role: SeatRole = "player",
): ChairList {
  // Trimmed and put in lower case before any check, so the same id typed in capitals or with
  // spaces around it is found as a duplicate.
  const accountUid = typed.trim().toLowerCase();
  const refusal = whyNotNamed(list.seats, { accountUid, playerUid, role });
  if (refusal) return told(list, ...refusal, "warn");
  return told(
    { ...list, seats: [...list.seats, { accountUid, playerUid, role, standing: "waiting" }] },
    "Added to the list.",
    role === "player"
      ? "Nothing has been sent yet. Press Admit when you want them at the table."
      : "Nothing has been sent yet. Press Admit when you want them running the table beside you. They get the live controls and none of your preparation.",
  );
}

/**
 * The first rule that fails gives the note, so the order matters: an empty id is told apart from a
 * malformed one, and both come before the questions about chairs and duplicates.
 */
function whyNotNamed(
  seats: readonly Seat[],
  { accountUid, playerUid, role }: Omit<Seat, "standing">,
): [headline: string, detail: string] | null {
  if (accountUid === "")
    return [
      "Tavro needs an account id.",
      "Whoever is joining can copy theirs from their own account screen and send it to you.",
    ];
  if (!isHandle(accountUid))
    return [
      "That is not an account id.",
      "An account id looks like 8-4-4-4-12 letters and numbers. An email address or a name is not one, and Tavro has not sent anything.",
    ];
  if (role === "player" && playerUid === "")
    return [
      "Nobody has a chair yet.",
      "A player sits in a chair, and which chair has to be said. Add a player to this campaign first, then seat somebody in their chair.",
    ];
  if (role === "co-dm" && playerUid !== "")
    return [
      "A Co-DM does not sit in a player’s chair.",
      "They help you run the evening rather than play a character, so they take no chair and no character’s view. Leave the chair unchosen.",
    ];
  if (seats.some((seat) => seat.accountUid === accountUid))
    return [
      "That account is already on this list.",
      "One person, one place at the table. Tavro has not sent anything.",
    ];
  // Seats without a chair are left out of this check, or a second Co-DM would clash with the
  // first.
  if (playerUid !== "" && seats.some((seat) => seat.playerUid === playerUid))
    return [
      "Somebody is already in that chair.",
      "One chair, one person. Take the other person out of it first, or choose another chair. Tavro has not sent anything.",
    ];
  return null;
}

export function crossOff(list: ChairList, accountUid: string): ChairList {
  const seat = list.seats.find((each) => each.accountUid === accountUid);
  if (!seat) return list;
  // Only a waiting seat can go without asking the table, as nothing was sent about it. For the
  // other two standings the list stays and the note says what to do instead.
  if (seat.standing === "waiting") {
    const seats = list.seats.filter((each) => each !== seat);
    return told(
      { ...list, seats },
      "Crossed off the list.",
      "Nothing was ever sent about them, so nothing else changed.",
    );
  }
  return told(
    list,
    "That one cannot just be crossed out.",
    seat.standing === "seated"
      ? "They are at the table. Remove them from it instead, so your table knows too."
      : "Tavro does not know whether they were seated. Ask again, or remove them, so the answer comes from your table rather than from this list.",
    "warn",
  );
}

/**
 * For every admission or removal that was answered, whether it worked or not. The count goes up
 * even on failure, so a roster requested earlier cannot undo what was just learnt.
 */
function answered(list: ChairList, accountUid: string, standing: Seat["standing"] | "gone"): ChairList {
  const seats = list.seats.flatMap((seat) => {
    if (seat.accountUid !== accountUid) return [seat];
    return standing === "gone" ? [] : [{ ...seat, standing }];
  });
  return { ...list, seats, writes: list.writes + 1 };
}

export function applyAdmitAnswer(
  list: ChairList,
  { accountUid, role }: Seat,
  chairName: string,
  reading: CampaignCallReading,
): ChairList {
  // Worked out ahead because two outcomes lead to it: a plain success, and a refusal saying that
  // the account is already there.
  const seated = answered(list, accountUid, "seated");
  if (reading.outcome === "ok")
    return told(
      seated,
      "They are at the table.",
      role === "co-dm"
        ? `${accountLabel(accountUid)} is your Co-DM, and can drive what is on the table from now on.`
        : `${accountLabel(accountUid)} is seated in ${chairName}'s chair, and can see what you publish to that chair from now on.`,
    );
  if (reading.outcome === "refused" && reading.code === "already-here")
    return told(
      seated,
      "They were already at the table.",
      "Your table says this account is already seated, so nothing needed doing. Tavro has marked them accordingly.",
    );
  const { isSettled, note } = admissionFailure(reading);
  // A settled failure means that they are surely not seated, so they wait again and can be crossed
  // off. Otherwise the seat is `uncertain`, which `crossOff` will not remove.
  return { ...answered(list, accountUid, isSettled ? "waiting" : "uncertain"), note };
}

export function applyRemoveAnswer(
  list: ChairList,
  accountUid: string,
  reading: CampaignCallReading,
): ChairList {
  if (reading.outcome === "ok")
    return told(
      answered(list, accountUid, "gone"),
      "They are no longer at the table.",
      `${accountLabel(accountUid)} will not receive anything else you publish. WHAT THEY WERE ALREADY SHOWN IS STILL RECORDED. Leaving the table stops them receiving; it does not unsay anything.`,
    );
  const { isSettled, note } = removalFailure(reading);
  // The mirror of a failed admission: if the failure is settled they still sit at the table, and
  // if not, nobody here knows.
  return { ...answered(list, accountUid, isSettled ? "seated" : "uncertain"), note };
}

/**
 * Sorts a copy by account, so that a mere change of place does not count as news. Text is
 * compared, so the order of the fields inside a seat counts too.
 */
const inOneOrder = (seats: readonly Seat[]) =>
  JSON.stringify(seats.toSorted((one, other) => byCodeUnits(one.accountUid, other.accountUid)));

export function readBackRoster(
  list: ChairList,
  { roster, rosterEpoch, seatAllowance: seatsAllowed }: ParticipantStateDto,
  writesWhenAsked: number,
): ChairList {
  const seatAllowance = seatsAllowed ?? null;
  // Two ways to be out of date. Asked at 3 writes and read at 4, the roster is ignored; so is
  // epoch 4 after epoch 5. The same epoch again is accepted.
  if (list.writes !== writesWhenAsked || rosterEpoch < (list.rosterEpoch ?? 0)) return list;
  // The epoch and the allowance of such an answer are not taken over either, as the list did not
  // come from it.
  if (!roster)
    return told(
      list,
      "Your table did not say who is at it.",
      "It answered as though this account were a guest at the table rather than the one running it. Tavro has left the list below exactly as it was.",
      "warn",
    );

  // The table's word replaces what the list had for these accounts, chair and role included. The
  // game master is on the roster but takes no seat in this list.
  const seated = roster.flatMap(({ accountUid, playerUid, role }): Seat[] =>
    role === "gm" ? [] : [{ accountUid, playerUid: playerUid ?? "", role, standing: "seated" }],
  );
  const absent = list.seats.filter(
    (seat) => !roster.some(({ accountUid }) => accountUid === seat.accountUid),
  );
  // Those still waiting were not sent yet, so their absence is no surprise and they stay. They go
  // only if the roster has somebody else in their chair.
  const waiting = absent.filter(
    (seat) => seat.standing === "waiting" && !roster.some(({ playerUid }) => playerUid === seat.playerUid),
  );
  // Counts those who were thought seated or were uncertain. With A seated, B uncertain and C
  // waiting, a roster that has only A keeps A and C, and 1 name is reported as taken off.
  const left = absent.filter(({ standing }) => standing !== "waiting").length;
  const seats = [...seated, ...waiting];
  // Whoever was admitted has only moved up, and the note that tells of it is read at this moment.
  if (inOneOrder(seats) === inOneOrder(list.seats)) return { ...list, seats, rosterEpoch, seatAllowance };
  const present = seated.length === 0 ? "Nobody is" : counted(seated.length, "person is", "people are");
  const gone =
    left === 0 ? "" : ` ${counted(left, "name was", "names were")} taken off the list: they are not there.`;
  // Reached only when the seats differ from before, so reading the same roster again does not
  // replace the note on the screen.
  return told(
    { ...list, seats, rosterEpoch, seatAllowance },
    "Your table, read back.",
    `${present} at the table.${gone}`,
  );
}

/** A new table has nobody at it. The names stay, so that the same people need only be admitted again. */
export function rebased(list: ChairList): ChairList {
  // The epoch starts again from null, or the low epochs of a new table would be turned away. The
  // writes count on instead of going back to 0, so a roster asked of the old table is recognised
  // as out of date.
  return {
    ...NO_CHAIRS,
    seats: list.seats.map((seat) => ({ ...seat, standing: "waiting" })),
    writes: list.writes + 1,
  };
}
