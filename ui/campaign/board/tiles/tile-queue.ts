/** Runs one drive at a time. An audience has at most one waiting, and a newer request takes that one's place. */
import type { TileDrive } from "./tile-drive.ts";

export type TileSettlement =
  | { kind: "driven"; seq: number; outcome: TileDrive }
  | { kind: "superseded"; seq: number };

export interface TileJob {
  key: string;
  /** Asks before each step whether it may still go on, and has the whole deadline for that step. */
  run: (mayGoOn: () => boolean) => Promise<TileDrive>;
  settled: (settlement: TileSettlement) => void;
}

type Listener = (news: { key: string; settled?: { seq: number; outcome: TileDrive } }) => void;

export function createTileDeliveryQueue({ deadlineMs }: { deadlineMs: number }) {
  const waiting = new Map<string, TileJob & { seq: number }>();
  const lastSeq = new Map<string, number>();
  const appliedSeq = new Map<string, number>();
  const listeners = new Set<Listener>();
  const idleWaiters: (() => void)[] = [];
  let runningKey: string | null = null;

  const tell: Listener = (news) => listeners.forEach((listener) => quietly(() => listener(news)));

  function pump(): void {
    if (runningKey !== null) return;
    const [job] = waiting.values();
    if (!job) return idleWaiters.splice(0).forEach((release) => release());
    const { key, seq } = job;
    waiting.delete(key);
    runningKey = key;
    tell({ key });

    let isOver = false;
    const finish = (outcome: TileDrive) => {
      // A drive that outlived its deadline was settled then.
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      appliedSeq.set(key, seq);
      quietly(() => job.settled({ kind: "driven", seq, outcome }));
      runningKey = null;
      tell({ key, settled: { seq, outcome } });
      pump();
    };
    let timer: ReturnType<typeof setTimeout> | undefined;
    const mayGoOn = () => {
      clearTimeout(timer);
      if (!isOver)
        timer = setTimeout(() => finish({ ok: false, because: "timed-out", uploaded: 0 }), deadlineMs);
      return !isOver;
    };
    mayGoOn();
    new Promise<TileDrive>((resolve) => resolve(job.run(mayGoOn))).then(finish, () =>
      finish({ ok: false, because: "upload-failed", uploaded: 0 }),
    );
  }

  const busy = () => runningKey !== null || waiting.size > 0;
  return {
    submit(job: TileJob): { seq: number; coalesced: boolean } {
      const seq = (lastSeq.get(job.key) ?? 0) + 1;
      lastSeq.set(job.key, seq);
      const replaced = waiting.get(job.key);
      waiting.set(job.key, { ...job, seq });
      if (replaced) quietly(() => replaced.settled({ kind: "superseded", seq: replaced.seq }));
      tell({ key: job.key });
      pump();
      return { seq, coalesced: replaced !== undefined };
    },
    status: (key: string) => ({ running: runningKey === key, queued: waiting.has(key) }),
    busy,
    appliedSeq: (key: string) => appliedSeq.get(key) ?? 0,
    subscribe: (listener: Listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    idle: () => new Promise<void>((resolve) => (busy() ? void idleWaiters.push(resolve) : resolve())),
  };
}

/** A fault in somebody who listens must not stop the deliveries behind it. */
function quietly(tell: () => void): void {
  try {
    tell();
  } catch (error) {
    console.warn("[Campaign] a listener of the map's delivery failed:", error);
  }
}
