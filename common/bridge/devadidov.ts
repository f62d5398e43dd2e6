import type { DroppedFilePathCall, FactsCall, ListenerCall, RequestCall, SendCall } from "./kinds.ts";
import type { BridgeCalls } from "./calls.ts";

/** How a screen calls one member of the bridge object. */
export type CallFunction<Member> =
  Member extends RequestCall<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Member extends ListenerCall<infer Heard, infer _Pushed>
      ? (listener: (...heard: Heard) => void) => () => void
      : Member extends SendCall<infer Args>
        ? (...args: Args) => void
        : Member extends FactsCall<infer Facts>
          ? () => Facts
          : Member extends DroppedFilePathCall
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
