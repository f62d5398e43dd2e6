import type {
  DroppedFilePathMember,
  FactsMember,
  ListenerMember,
  RequestMember,
  SendMember,
} from "./kinds.ts";
import type { BridgeMembers } from "./members.ts";

/** How a screen calls one member of the bridge object. */
export type MemberFunction<Member> =
  Member extends RequestMember<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Member extends ListenerMember<infer Heard, infer _Pushed>
      ? (listener: (...heard: Heard) => void) => () => void
      : Member extends SendMember<infer Args>
        ? (...args: Args) => void
        : Member extends FactsMember<infer Facts>
          ? () => Facts
          : Member extends DroppedFilePathMember
            ? (file: unknown) => string
            : never;

/** The bridge object: the only way from a page to the core. */
export type Devadidov = {
  readonly [Name in keyof BridgeMembers]: MemberFunction<BridgeMembers[Name]>;
};
