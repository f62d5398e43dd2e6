/** The way from an empty table to play. */
import { create } from "zustand";

import { sameSeatName } from "../../../common/campaign/proving-ground/live-calls.ts";
import {
  CURRENT_VERSION,
  type ProvingGroundSession,
} from "../../../common/campaign/proving-ground/session.ts";
import { resetWithWorld } from "../../store/world-reset.ts";

/**
 * The order is the order of the set-up: a step's place is its index here, and the stepper, Back,
 * Next and unfinishedStep compare these places. Moving an entry moves the step everywhere.
 */
export const SETUP_STEPS = [
  { id: "table", label: "Table" },
  { id: "seats", label: "Seats" },
  { id: "rules", label: "Rules" },
  { id: "notes", label: "Notes" },
  { id: "board", label: "Board and cards" },
] as const;
export type SetupStep = (typeof SETUP_STEPS)[number]["id"];

export interface StepperState {
  stage: SetupStep | "play";
  /** The place of the furthest step that was shown. */
  furthest: number;
}

interface SetupStore {
  stepper: StepperState;
  confirming: boolean;
  boardEditorOpen: boolean;
  jump: (step: SetupStep) => void;
  openConfirm: () => void;
  closeConfirm: () => void;
  enterPlay: () => void;
  setBoardEditorOpen: (isOpen: boolean) => void;
  reset: () => void;
}

/**
 * Gives -1 for "play", which is no step, so the stepper then marks none as current.
 */
export const placeOfStep = (stage: StepperState["stage"]): number =>
  SETUP_STEPS.findIndex(({ id }) => id === stage);

const START = {
  stepper: { stage: "table", furthest: 0 },
  confirming: false,
  boardEditorOpen: false,
} as const;

export const useProvingGroundSetupStore = create<SetupStore>()((set) => ({
  ...START,
  // Going back does not lower furthest: from the board (4) to the seats (1) it stays 4, and the
  // later steps can still be pressed.
  jump: (stage) =>
    set(({ stepper }) => ({ stepper: { stage, furthest: Math.max(stepper.furthest, placeOfStep(stage)) } })),
  openConfirm: () => set({ confirming: true }),
  closeConfirm: () => set({ confirming: false }),
  // The furthest place is set to 5, one past the last step at 4, because the stepper ticks places
  // below furthest. With 4, the board would show no tick after play has begun.
  enterPlay: () => set({ confirming: false, stepper: { stage: "play", furthest: SETUP_STEPS.length } }),
  setBoardEditorOpen: (boardEditorOpen) => set({ boardEditorOpen }),
  // Zustand merges what set is given, so START puts the values back and the actions survive.
  reset: () => set(START),
}));

resetWithWorld(() => useProvingGroundSetupStore.getState().reset());

/**
 * The same id goes into the metadata and the durable state. The one seat is named and played by a
 * person, so a new table with a title passes unfinishedStep at once.
 */
export function newSession(title: string): ProvingGroundSession {
  const id = crypto.randomUUID();
  return {
    version: CURRENT_VERSION,
    metadata: { id, title, world: "", created: new Date().toISOString(), updated: "", turnNumber: 0 },
    durableState: {
      session_id: id,
      seats: [{ name: "Player", controller: "human" }],
      activeRuleIds: [],
      standingNotes: "",
      turnNumber: 0,
    },
    transcript: [],
    summary: "",
  };
}

/** The first step that cannot be left as it is. Rules, notes and a board are for those who want them. */
export function unfinishedStep(session: ProvingGroundSession | null): { place: number; why: string } | null {
  // Checks run in the order of the steps, so the earliest problem is the one reported. No session
  // counts as no name, and so does a title of spaces.
  if (!session?.metadata.title.trim()) return { place: placeOfStep("table"), why: "Give the table a name." };
  const { seats } = session.durableState;
  const seatsNeed = (why: string) => ({ place: placeOfStep("seats"), why });
  if (seats.some(({ name }) => name.trim() === "")) return seatsNeed("Every seat needs a name.");
  // The find gives the first seat with an equal name, compared by identity. With two seats called
  // Mira, the second finds the first instead of itself, and that marks the duplicate.
  if (seats.some((seat) => seats.find(({ name }) => sameSeatName(name, seat.name)) !== seat))
    return seatsNeed("Two seats have the same name.");
  return seats.some(({ controller }) => controller === "human")
    ? null
    : seatsNeed("A person must play one seat.");
}
