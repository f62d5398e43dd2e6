/** One account at one table: keeps reading it, and holds what the person has typed while they move between pages. */
import { createStore } from "zustand";

import { mintUid } from "../../store/uids.ts";
import type { TableClient, TableOutcome } from "../client/table-client.ts";
import { onComingBack, oneAtATime } from "./coming-back.ts";
import { applyReadingToHost, type CompanionHostModel, NOTHING_READ } from "./host-model.ts";
import type { Unsent } from "./kept-unsent.ts";
import { isFinal } from "./player-state.ts";
import { readTable, type TableReading } from "./table-reading.ts";

const READ_EVERY_MS = 5000;
const SLOWEST_MS = 30_000;

export interface Typed {
  note: string;
  /** By the key of the class choice. */
  picks: Readonly<Record<string, readonly string[]>>;
  /** Keys of the class choices that the table has taken. */
  sentChoices: readonly string[];
}

export function seatAtTable(client: TableClient, role: "player" | "codm", kept?: Unsent) {
  const model = createStore<CompanionHostModel>(() => NOTHING_READ);
  const typed = createStore<Typed>(() => ({ note: kept?.read("note") ?? "", picks: {}, sentChoices: [] }));
  typed.subscribe(({ note }) => kept?.write("note", note));
  const unsettled = new Map<string, string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isWatched = false;

  /** Controls that could not be read count as a table out of reach: they would be pressed as if they were true. */
  async function readControls(reading: TableReading) {
    if (role === "player" || reading.generation?.outcome !== "ok") return { reading };
    const board = await client.campaignSessionReadControls();
    if (board.outcome !== "ok") return { reading: { ...reading, generation: board } };
    const pieces = board.value.capabilities.mayMoveAnyToken ? await client.tokenControls?.() : undefined;
    if (pieces?.outcome === "unreachable") return { reading: { ...reading, generation: pieces } };
    return { reading, controls: board.value, tokenControls: pieces?.outcome === "ok" ? pieces.value : null };
  }

  const refresh = oneAtATime(async () => {
    clearTimeout(timer);
    if (!isWatched || isFinal(model.getState().state.phase)) return;
    const { reading, ...controls } = await readControls(
      await readTable(client, model.getState().publication),
    );
    if (!isWatched) return;
    model.setState((before) => ({ ...applyReadingToHost(before, reading), ...controls }));
    const failures = model.getState().state.consecutiveFailures;
    const pause = Math.min(SLOWEST_MS, READ_EVERY_MS * 2 ** Math.max(0, failures - 1));
    timer = setTimeout(() => void (document.hidden || refresh()), pause);
  });

  /** What is sent again after an unknown outcome keeps its uid, so that the table takes it once. */
  async function sendOnce<Value>(what: unknown, send: (uid: string) => Promise<TableOutcome<Value>>) {
    const key = JSON.stringify(what);
    const uid = unsettled.get(key) ?? (kept?.read(key) || mintUid());
    unsettled.set(key, uid);
    kept?.write(key, uid);
    const answer = await send(uid);
    if (answer.outcome === "ok") {
      unsettled.delete(key);
      kept?.write(key, "");
    }
    return answer;
  }

  return {
    client,
    model,
    typed,
    refresh,
    sendOnce,

    /** Reads the table until the answered undo is called. */
    watch(): () => void {
      isWatched = true;
      const look = () => void refresh();
      const stop = onComingBack(look);
      window.addEventListener("offline", look);
      look();
      return () => {
        isWatched = false;
        clearTimeout(timer);
        window.removeEventListener("offline", look);
        stop();
      };
    },

    sendContribution: (body: string, kind: "note" | "ledger" | "class-choice") =>
      sendOnce([kind, body], async (contributionUid) => {
        const participantUid = model.getState().seat?.chairKey.slice("player:".length) ?? "";
        const answer = await client.campaignSessionPostContribution({
          contributionUid,
          participantUid,
          kind,
          body,
        });
        if (answer.outcome === "ok" && kind !== "class-choice")
          model.setState(({ sent }) => ({ sent: [...sent, { kind, text: body }] }));
        return answer;
      }),
  };
}

export type SeatAtTable = ReturnType<typeof seatAtTable>;
