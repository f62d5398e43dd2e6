/** The consent routes of the Discord auth service, and the private channel on which a capture's people nudge each other. */
import { memberOf } from "../../common/readers.ts";
import { CaptureAuthority } from "./capture-authority.ts";
import { textOf } from "./collaboration-state.ts";
import { collaborationStandIn } from "./collaboration.ts";
import { discordStandIn } from "./discord.ts";
import type { ServiceRequest } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import { realtimeStandIn } from "./realtime.ts";

export const captureConsentStandIn: StandIn<CaptureAuthority> = async (standIns) => {
  const discord = await standIns.use(discordStandIn);
  const { worlds } = await standIns.use(collaborationStandIn);
  // Looked up afresh on each call, so a change of membership counts at once. An unknown world and
  // a closed one give nobody a role, not even the owner.
  const roleOf = (worldUid: string, account: string) => {
    const world = worlds.get(worldUid);
    return world?.closedAt === null ? world.members.get(account)?.role : undefined;
  };
  // The authority knows worlds and accounts only through these functions, which read the live
  // state of the other two services.
  const authority = new CaptureAuthority({
    roleOf,
    // Null for an account without a linked Discord user, which the authority reports as such.
    discordIdOf: (account) => discord.links.get(account)?.discordUserId ?? null,
    now: Date.now,
  });

  // The caller is taken from the request by `accountOf`, and not from a field of the body. A
  // refusal by the authority is sent as JSON in the same way as a success.
  const route = (name: string, answer: (caller: string, request: ServiceRequest) => object) =>
    discord.server.route(`POST /discord/capture/${name}`, (request) => ({
      json: answer(discord.accountOf(request).id, request),
    }));
  route("open", (caller, request) =>
    authority.open(caller, textOf(request, "contextId"), textOf(request, "captureId")),
  );
  route("state", (caller, request) =>
    authority.setState(caller, textOf(request, "captureId"), textOf(request, "state")),
  );
  // Only a literal `true` counts as consent. A missing field or the text "true" is recorded as a
  // refusal.
  route("consent", (caller, request) =>
    authority.decide(caller, textOf(request, "captureId"), memberOf(request.json, "granted") === true),
  );
  route("read", (caller, request) => authority.read(caller, textOf(request, "contextId")));

  // Anyone with a role in the world may listen, whether or not they have answered, so that people
  // who are still undecided can be nudged too. Once the capture is stored as ended, or the world
  // is closed, the topic admits nobody.
  (await standIns.use(realtimeStandIn)).policies.push((topic, { id }) =>
    [...authority.captures.values()].some(
      ({ captureId, state, worldUid }) =>
        topic === `wr-capture:${captureId}` && state !== "ended" && roleOf(worldUid, id),
    ),
  );
  return authority;
};
