/**
 * This window's place at a live table. The service pushes nothing, so every few seconds the host seats newcomers,
 * publishes what changed and pulls the waiting actions, and a player reads the table. It goes on behind other screens.
 */
import { create } from "zustand";

import type { ProvingGroundLiveAnswer } from "../../../common/campaign/proving-ground/live-calls.ts";
import { isText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  addLiveSeats,
  liveErrorSentence,
  type LiveTableView,
  liveViewSession,
  readLiveCode,
  readLiveTableView,
  readWaitingActions,
  type WaitingAction,
} from "./live-view.ts";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { useProvingGroundSetupStore } from "./setup-store.ts";
import { tableForGuests } from "./shared-table.ts";
import type { TableInvite } from "./table-invite.ts";

interface LiveTableStore {
  mode: "off" | "host" | "player";
  inviteCode: string | null;
  players: LiveTableView["players"];
  hostOnline: boolean;
  /** The rules by the names they have in the host's world. */
  hostRules: TableInvite["rules"];
  /** Why a player's table closed. */
  closed: string | null;
  waiting: WaitingAction[];
  busy: boolean;
  /** Why the last press failed. */
  error: string | null;
  /** Why the table cannot be followed just now; it goes away by itself. */
  outage: string | null;
  startHosting: () => Promise<void>;
  join: (code: string, seat: string) => Promise<boolean>;
  sendAction: (text: string) => Promise<boolean>;
  ackFirst: () => void;
  stopHosting: () => void;
  leaveAsPlayer: () => void;
}

interface Seating {
  tableUid: string;
  /** A player's name; null for the host. */
  seat: string | null;
  since: number;
  done: number;
  published: string;
  /** Sent again, it keeps its id, and so waits only once. */
  unconfirmed: { text: string; clientOp: string } | null;
  isSyncing: boolean;
  timer: ReturnType<typeof setInterval>;
}

const POLL_MS = 3000;
const CLOSING_TRIES = (30 * 60_000) / POLL_MS;
const OUTAGE_WORDS = new Set(["offline", "unavailable"]);
const FINAL_WORDS = new Set(["table-closed", "not-authorised", "no-such-table"]);
const UNAVAILABLE = { ok: false, error: "unavailable" } as const;

let seating: Seating | null = null;

const sessions = () => useProvingGroundSessionStore.getState();
const answerOf = (call: Promise<ProvingGroundLiveAnswer>) => call.catch(() => UNAVAILABLE);

export const useLiveTableStore = create<LiveTableStore>()((set, get) => ({
  mode: "off",
  inviteCode: null,
  players: [],
  hostOnline: false,
  hostRules: [],
  closed: null,
  waiting: [],
  busy: false,
  error: null,
  outage: null,

  async startHosting() {
    const { active } = sessions();
    if (active) await sitDown(() => bridge().provingGroundLiveOpen(active.metadata.title), null);
  },

  join: (code, seat) => sitDown(() => bridge().provingGroundLiveJoin(code, seat), seat),

  async sendAction(text) {
    const at = seating;
    if (!at || get().busy) return false;
    if (at.unconfirmed?.text !== text) at.unconfirmed = { text, clientOp: crypto.randomUUID() };
    set({ busy: true, error: null });
    const answer = await answerOf(bridge().provingGroundLiveAct(at.tableUid, text, at.unconfirmed.clientOp));
    if (seating !== at) return false;
    if (answer.ok) at.unconfirmed = null;
    set({ busy: false, error: answer.ok ? null : liveErrorSentence(answer.error) });
    return answer.ok;
  },

  ackFirst() {
    const [first, ...waiting] = get().waiting;
    if (!first || !seating) return;
    seating.done = first.seq;
    set({ waiting });
    void followLiveTable();
  },

  stopHosting: leaveLiveTable,
  leaveAsPlayer: leaveLiveTable,
}));

const show = useLiveTableStore.setState;

async function sitDown(ask: () => Promise<ProvingGroundLiveAnswer>, seat: string | null): Promise<boolean> {
  if (seating || useLiveTableStore.getState().busy) return false;
  const isSameWorld = markOpenWorld();
  const sessionId = sessions().active?.metadata.id;
  show({ busy: true, error: null });
  const answer = await answerOf(ask());
  const { tableUid, inviteCode } = answer.ok ? answer.value : {};
  if (!isText(tableUid)) {
    show({ busy: false, error: liveErrorSentence(answer.ok ? UNAVAILABLE.error : answer.error) });
    return false;
  }
  // In a covered window too: whoever looks at a video call is still the host.
  const timer = setInterval(() => void followLiveTable(), POLL_MS);
  seating = { tableUid, seat, since: 0, done: 0, published: "", unconfirmed: null, isSyncing: false, timer };
  // Whoever went elsewhere meanwhile must not find another table of theirs published.
  if (!isSameWorld() || sessions().active?.metadata.id !== sessionId) {
    leaveLiveTable();
    return false;
  }
  if (seat !== null) sessions().close();
  show({ mode: seat === null ? "host" : "player", inviteCode: readLiveCode(inviteCode), busy: false });
  await followLiveTable();
  return true;
}

export function leaveLiveTable(): void {
  if (seating) {
    clearInterval(seating.timer);
    // A player says it once: said again later, it could unseat them after they have come back.
    void sayLeaving(seating.tableUid, seating.seat === null ? CLOSING_TRIES : 1);
  }
  seating = null;
  show(useLiveTableStore.getInitialState());
}

/** Until the service has heard that its host left, a table's code still lets people in. */
async function sayLeaving(tableUid: string, tries: number): Promise<void> {
  const answer = await answerOf(bridge().provingGroundLiveLeave(tableUid));
  if (!answer.ok && OUTAGE_WORDS.has(answer.error) && tries > 1)
    setTimeout(() => void sayLeaving(tableUid, tries - 1), POLL_MS);
}

export async function followLiveTable(): Promise<void> {
  const at = seating;
  if (!at || at.isSyncing) return;
  at.isSyncing = true;
  const failure = await exchange(at).finally(() => (at.isSyncing = false));
  if (seating !== at) return;
  const sentence = failure === null ? null : liveErrorSentence(failure);
  if (failure === null || !FINAL_WORDS.has(failure)) {
    show({ outage: sentence });
  } else if (at.seat === null) {
    leaveLiveTable();
    show({ error: sentence });
  } else {
    clearInterval(at.timer);
    show({ closed: sentence, outage: null });
  }
}

/** Answers the word of a failure, or null. */
async function exchange(at: Seating): Promise<string | null> {
  const answer = await answerOf(bridge().provingGroundLiveRead(at.tableUid, at.since));
  if (seating !== at) return null;
  if (!answer.ok) return answer.error;
  const view = readLiveTableView(answer.value);
  if (!view) return UNAVAILABLE.error;
  at.since = view.generation;
  show({ players: view.players, hostOnline: view.hostOnline });
  if (at.seat === null) return keepTable(at, view);
  if (view.table) {
    sessions().show(liveViewSession(view.table, view.seat ?? at.seat, at.tableUid));
    show({ hostRules: view.table.rules });
    useProvingGroundSetupStore.getState().enterPlay();
  }
  return null;
}

async function keepTable(at: Seating, { players, inviteCode }: LiveTableView): Promise<string | null> {
  // On another screen, a rule may have got another file name.
  await sessions().readRulesAgain();
  const { active, change } = sessions();
  if (!active || seating !== at) return null;
  if (inviteCode) show({ inviteCode });
  // While the set-up is being changed, a name may be half typed.
  const isPlaying = useProvingGroundSetupStore.getState().stepper.stage === "play";
  const seated = isPlaying
    ? addLiveSeats(
        active,
        players.map(({ seat }) => seat),
      )
    : active;
  if (seated !== active) change(() => seated);

  let failure: string | null = null;
  const snapshot = tableForGuests(seated, useWorldStore.getState().entries);
  const bytes = JSON.stringify(snapshot);
  if (isPlaying && bytes !== at.published) {
    const published = await answerOf(bridge().provingGroundLivePublish(at.tableUid, snapshot));
    if (published.ok) at.published = bytes;
    else failure = published.error;
  }
  const pulled = await answerOf(bridge().provingGroundLivePull(at.tableUid, at.done));
  if (!pulled.ok) return pulled.error;
  if (seating === at) show({ waiting: readWaitingActions(pulled.value).filter(({ seq }) => seq > at.done) });
  return failure;
}

resetWithWorld(leaveLiveTable);
