/** What a test can tell a stand-in to do wrong. */

export type Mishap =
  /** Cuts the line before the service has done anything. */
  | { kind: "drop" }
  /** The service acts, and its answer is lost. */
  | { kind: "lose-answer" }
  /** Holds the request until the fault is lifted. */
  | { kind: "stall" }
  /** Sends so many bytes of the body, then cuts the line or falls silent. */
  | { kind: "drop-after" | "stall-after"; bytes: number }
  | { kind: "refuse"; status: number; json?: unknown; text?: string; headers?: Record<string, string> };

export type Fault = Mishap & {
  /** Matched against `METHOD /path?query`; every request by default. */
  on?: string | RegExp;
  /** How many requests it strikes; all of them, until it is lifted, by default. */
  times?: number;
};

export interface Faults {
  /** Answers the way to lift it. */
  add(fault: Fault): () => void;
  /** The fault that strikes this request, and when it is lifted. */
  take(line: string): { mishap: Mishap; lifted: Promise<void> } | undefined;
}

export function createFaults(): Faults {
  const waiting = new Set<{ fault: Fault; left: number; lifted: Promise<void> }>();
  return {
    add(fault) {
      let lift = () => {};
      const armed = {
        fault,
        left: fault.times ?? Infinity,
        lifted: new Promise<void>((done) => (lift = done)),
      };
      waiting.add(armed);
      return () => {
        waiting.delete(armed);
        lift();
      };
    },
    take(line) {
      const armed = [...waiting].find(({ fault: { on = "" } }) =>
        typeof on === "string" ? line.includes(on) : on.test(line),
      );
      if (!armed) return undefined;
      if (--armed.left === 0) waiting.delete(armed);
      return { mishap: armed.fault, lifted: armed.lifted };
    },
  };
}
