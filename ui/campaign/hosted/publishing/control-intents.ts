/** A Co-DM's presses. The service has authorised each; it is checked once more against this screen's own stage. */
import {
  capabilitiesOf,
  CONTROL_VERBS,
  type ControlVerb,
  isControlVerb,
  pressedConditionFrom,
} from "../../../../common/campaign/hosted/control-verbs.ts";
import type {
  ControlIntentDto,
  ControlManifestDto,
  SessionParticipant,
} from "../../../../common/campaign/hosted/wire-types.ts";
import { everyRow, isAbsent, isDateText, isWhole } from "../../../../common/campaign/hosted/wire-values.ts";
import { isFilledText, isMapping } from "../../../../common/unknown-values.ts";
import type { Mint } from "../../store/uids.ts";

export type ControlIntent = ControlIntentDto & { verb: ControlVerb };

/** All or none: a press that was silently dropped would be one that the table never saw. */
export function readControlIntents(rows: unknown): ControlIntent[] | null {
  return everyRow(rows, (row) => {
    if (!isMapping(row)) return null;
    const { intentUid, participantUid, verb, itemUid, controlRevision, raisedAtIso } = row;
    if (!isFilledText(intentUid) || !isFilledText(participantUid) || !isControlVerb(verb)) return null;
    if (
      (itemUid !== null && !isFilledText(itemUid)) ||
      !isWhole(controlRevision, 1) ||
      !isDateText(raisedAtIso)
    )
      return null;
    const intent = { intentUid, participantUid, verb, itemUid, controlRevision, raisedAtIso };
    if (isAbsent(row["condition"])) return intent;
    const condition = pressedConditionFrom(row["condition"]);
    return condition && { ...intent, condition };
  });
}

export interface PostedControls {
  manifest: ControlManifestDto;
  revision: number;
  /** Lower when posts of this very manifest had gone without an answer: a Co-DM may have been given one of them. */
  firstRevision: number;
}

export interface AdmissionFacts {
  settled: ReadonlySet<string>;
  liveSceneUid: string | null;
  posted: PostedControls | null;
  roster: readonly SessionParticipant[];
}

export type IntentRefusal =
  | "already-settled"
  | "no-stage"
  | "stale-revision"
  | "not-seated"
  | "not-permitted"
  | "unknown-handle"
  | "no-encounter"
  | "no-condition";

/** Null admits the press. */
export function whyNotAdmitted(
  intent: ControlIntent,
  { settled, liveSceneUid, posted, roster }: AdmissionFacts,
): IntentRefusal | null {
  const { verb, itemUid, condition } = intent;
  const { needs, names, inFight } = CONTROL_VERBS[verb];
  if (settled.has(intent.intentUid)) return "already-settled";
  if (liveSceneUid === null || !posted) return "no-stage";
  if (intent.controlRevision < posted.firstRevision || intent.controlRevision > posted.revision)
    return "stale-revision";
  const seat = roster.find(({ playerUid, role }) => (playerUid ?? role) === intent.participantUid);
  if (!seat) return "not-seated";
  if (!capabilitiesOf(seat)[needs]) return "not-permitted";
  if ((names === undefined) !== (itemUid === null)) return "unknown-handle";
  if (inFight && !posted.manifest.combatantUids) return "no-encounter";
  if ((verb === "add-condition") !== (condition !== undefined)) return "no-condition";
  return names && !posted.manifest[names]?.includes(itemUid ?? "") ? "unknown-handle" : null;
}

/** The names under which a Co-DM knows the combatants. Each keeps its own for as long as the fight runs. */
export interface CombatantHandleBook {
  encounterUid: string | null;
  byCombatant: ReadonlyMap<string, string>;
}

export const EMPTY_BOOK: CombatantHandleBook = { encounterUid: null, byCombatant: new Map() };

export function holdCombatantHandles(
  book: CombatantHandleBook,
  fight: { encounterUid: string; combatantIds: readonly string[] } | null,
  mint: Mint,
): { book: CombatantHandleBook; handles?: string[] } {
  if (!fight) return { book: EMPTY_BOOK };
  const { encounterUid, combatantIds } = fight;
  const byCombatant = new Map(book.encounterUid === encounterUid ? book.byCombatant : []);
  const handles = combatantIds.map((id) => {
    const handle = byCombatant.get(id) ?? mint();
    byCombatant.set(id, handle);
    return handle;
  });
  return { book: { encounterUid, byCombatant }, handles };
}
