import type { DroppedFilePathCall, FactsCall, ListenerCall, RequestCall, SendCall } from "./kinds.ts";
import type { BridgeCalls } from "./calls.ts";

/** The function of the bridge object by which a screen makes a call. */
export type CallFunction<Call> =
  Call extends RequestCall<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Call extends ListenerCall<infer Heard, infer _Pushed>
      ? (listener: (...heard: Heard) => void) => () => void
      : Call extends SendCall<infer Args>
        ? (...args: Args) => void
        : Call extends FactsCall<infer Facts>
          ? () => Facts
          : Call extends DroppedFilePathCall
            ? (file: unknown) => string
            : never;

/** The bridge object: the only way from a page to the core. */
export type Devadidov = {
  readonly [Name in keyof BridgeCalls]: CallFunction<BridgeCalls[Name]>;
};

/** What of it saves something of the open world. */
export type WorldSaves = {
  readonly [
    Name in keyof BridgeCalls as BridgeCalls[Name] extends { savesWorld: true } ? Name : never
  ]: Devadidov[Name];
};
