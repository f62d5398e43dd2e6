/** The realtime part of the sign-in and database service: private broadcast channels over a WebSocket. */
import { type WebSocket, WebSocketServer } from "ws";

import { isMapping, isText } from "../../common/unknown-values.ts";
import { accountStandIn } from "./account.ts";
import type { Account } from "./frame/accounts.ts";
import type { StandIn } from "./frame/stand-ins.ts";

export interface RealtimeService {
  /** A topic is open to an account when one of these says so. They are asked again at every message. */
  readonly policies: ((topic: string, account: Account) => boolean)[];
}

type Message = [joinRef: string | null, ref: string | null, topic: string, event: string, payload: unknown];

/**
 * One socket in one topic, so a socket that joins two topics has two of these.
 */
interface Member {
  socket: WebSocket;
  topic: string;
  joinRef: string | null;
  token: string | undefined;
}

export const realtimeStandIn: StandIn<RealtimeService> = async (standIns) => {
  const { server } = await standIns.use(accountStandIn);
  const policies: RealtimeService["policies"] = [];
  const members = new Set<Member>();
  const send = (socket: WebSocket, message: Message) => socket.send(JSON.stringify(message));

  // The session is looked up anew each time, so a token that has stopped working counts at once.
  // "realtime:room" reaches the policies as "room", and with no policies nobody is let in.
  function isAllowed({ topic, token }: Member): boolean {
    const account = standIns.accounts.sessionOf(token)?.account;
    return (
      account !== undefined && policies.some((allows) => allows(topic.replace(/^realtime:/, ""), account))
    );
  }

  // Runs when a message arrives, not on a timer, so a member stays until some socket next speaks.
  function dropTheUnwelcome(): void {
    for (const member of members) {
      if (isAllowed(member)) continue;
      members.delete(member);
      send(member.socket, [member.joinRef, member.joinRef, member.topic, "phx_error", {}]);
    }
  }

  function hear(socket: WebSocket, [joinRef, ref, topic, event, payload]: Message): void {
    // Must come before the member is looked up, or one who has lost access could still send or
    // receive this message.
    dropTheUnwelcome();
    const reply = (isOk: boolean) =>
      send(socket, [joinRef, ref, topic, "phx_reply", { status: isOk ? "ok" : "error", response: {} }]);
    const token = isMapping(payload) && isText(payload["access_token"]) ? payload["access_token"] : undefined;
    const member = [...members].find((each) => each.socket === socket && each.topic === topic);
    if (event === "phx_join") {
      const joining = { socket, topic, joinRef, token };
      // add returns the set, so has gives true after a join. A refused join stores nothing.
      return reply(isAllowed(joining) && members.add(joining).has(joining));
    }
    if (event === "access_token" && member) member.token = token;
    if (event === "phx_leave" && member) members.delete(member);
    // Other events, known or not, are answered with ok.
    if (event !== "broadcast") return reply(true);
    // The sender gets only the reply. A socket that has not joined reaches nobody and gets an
    // error.
    for (const other of member ? members : [])
      if (other !== member && other.topic === topic) send(other.socket, [null, null, topic, event, payload]);
    reply(member !== undefined);
  }

  const sockets = new WebSocketServer({ server: server.http, path: "/realtime/v1/websocket" });
  sockets.on("connection", (socket) => {
    socket.on("message", (bytes: Buffer, isBinary) =>
      hear(socket, isBinary ? broadcastOf(bytes) : (JSON.parse(bytes.toString()) as Message)),
    );
    // Without a listener, an "error" event would be thrown. Terminating leads to "close", which
    // removes the members.
    socket.on("error", () => socket.terminate());
    socket.on("close", () => {
      for (const member of members) if (member.socket === socket) members.delete(member);
    });
  });
  return { policies };
};

/** A kind, five lengths and an encoding; then those five texts; then the payload as JSON. */
function broadcastOf(bytes: Buffer): Message {
  let at = 7;
  // The texts start at byte 7, after the kind, five lengths and the encoding. Lengths 1, 1, 4, 5,
  // 0 start them at 7, 8, 9, 13 and 18, and the payload at 18. The fifth text is not kept, but at
  // must still move past it.
  const [joinRef = "", ref = "", topic = "", event] = [...bytes.subarray(1, 6)].map((length) =>
    bytes.toString("utf8", at, (at += length)),
  );
  const payload: unknown = JSON.parse(bytes.toString("utf8", at));
  return [joinRef, ref, topic, "broadcast", { type: "broadcast", event, payload }];
}
