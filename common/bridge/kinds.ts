/**
 * The kinds of call that the bridge object offers. A family file names each of its calls
 * once, with one of the constructors below; the page's script, the core's registry and the types
 * of the screens are all made from that one line.
 */

/** A question: the page sends arguments and gets a promise of the core's answer. */
export interface RequestCall<Args extends readonly unknown[], Sent extends readonly unknown[], Answer> {
  readonly kind: "request";
  readonly channel: string;
  /** What crosses to the core, made from what the screen passed. */
  readonly toSend: (...args: Args) => Sent;
  /** Exists for the compiler alone. */
  readonly answerType?: Answer;
}

/** A push of the core that screens can hear. */
export interface ListenerCall<Heard extends readonly unknown[], Pushed> {
  readonly kind: "listener";
  readonly channel: string;
  /** What the listener is called with, or null when this push is not for it. */
  readonly toHeard: (payload: unknown) => Heard | null;
  /** A buffered push is kept for the first subscriber, and has only one subscriber at a time. */
  readonly buffered: boolean;
  /** Exists for the compiler alone. */
  readonly pushedType?: Pushed;
}

/** A report to the core that gets no answer. */
export interface SendCall<Args extends readonly unknown[]> {
  readonly kind: "send";
  readonly channel: string;
  /** Exists for the compiler alone. */
  readonly argsType?: Args;
}

/** Values that the core fixed before the page loaded, readable without waiting. */
export interface FactsCall<Facts> {
  readonly kind: "facts";
  /** Exists for the compiler alone. */
  readonly factsType?: Facts;
}

/** The path of a file that was dropped on the page. It reaches no channel. */
export interface DroppedFilePathCall {
  readonly kind: "dropped-file-path";
}

/**
 * A question without arguments. Whatever it is called with stays in the page, so a button may
 * name it as its click handler.
 */
export function ask<Answer>(channel: string): RequestCall<[], [], Answer> {
  return { kind: "request", channel, toSend: () => [] };
}

/** A question whose arguments cross as they are. One without arguments is an `ask`. */
export function request<Args extends readonly unknown[], Answer>(
  channel: Args extends readonly [] ? never : string,
): RequestCall<Args, Args, Answer> {
  return { kind: "request", channel, toSend: (...args) => args };
}

/** What a save sends after its own arguments. The core refuses it while another world is open. */
export interface ForWorld {
  readonly forWorld: string;
}

/** A question that saves something of the open world. The screens ask it through `saveInWorld` alone. */
export interface WorldSaveCall<Args extends readonly unknown[], Answer> extends RequestCall<
  Args,
  Args,
  Answer
> {
  readonly savesWorld: true;
}

export function worldSave<Args extends readonly unknown[], Answer>(
  channel: string,
): WorldSaveCall<Args, Answer> {
  return { kind: "request", channel, toSend: (...args) => args, savesWorld: true };
}

/** A question whose arguments change on the way to the core. */
export function reshapedRequest<Args extends readonly unknown[], Sent extends readonly unknown[], Answer>(
  channel: string,
  toSend: (...args: Args) => Sent,
): RequestCall<Args, Sent, Answer> {
  return { kind: "request", channel, toSend };
}

/** A push whose payload reaches the listener as the core sent it. */
export function listener<Payload>(channel: string): ListenerCall<[payload: Payload], Payload> {
  return { kind: "listener", channel, toHeard: (payload) => [payload as Payload], buffered: false };
}

/** A push that only says that something happened. */
export function signal(channel: string): ListenerCall<[], undefined> {
  return { kind: "listener", channel, toHeard: () => [], buffered: false };
}

/** A push whose payload is checked or narrowed first; null drops it. */
export function narrowedListener<Heard, Pushed = Heard>(
  channel: string,
  narrow: (payload: unknown) => Heard | null,
): ListenerCall<[payload: Heard], Pushed> {
  const toHeard = (payload: unknown): [payload: Heard] | null => {
    const heard = narrow(payload);
    return heard === null ? null : [heard];
  };
  return { kind: "listener", channel, toHeard, buffered: false };
}

/** A push that the page's script keeps until a screen subscribes. */
export function bufferedListener<Payload>(channel: string): ListenerCall<[payload: Payload], Payload> {
  return { ...listener<Payload>(channel), buffered: true };
}

export function send<Args extends readonly unknown[]>(channel: string): SendCall<Args> {
  return { kind: "send", channel };
}

export function facts<Facts>(): FactsCall<Facts> {
  return { kind: "facts" };
}

export function droppedFilePath(): DroppedFilePathCall {
  return { kind: "dropped-file-path" };
}

/** Any call, whatever it carries. */
export type Call =
  // Arguments are compared the other way round, so only `never` accepts every call here.
  | RequestCall<never, readonly unknown[], unknown>
  | ListenerCall<readonly unknown[], unknown>
  | SendCall<readonly unknown[]>
  | FactsCall<unknown>
  | DroppedFilePathCall;
