/** The stand-in of the collaboration service. It brings the sign-in service with it. */
import { accountStandIn } from "./account.ts";
import { addMemberRoutes } from "./collaboration-members.ts";
import { type CollaborationService, createCollaborationService } from "./collaboration-state.ts";
import type { StandIn } from "./frame/stand-ins.ts";

/** Worlds, members and invitations. */
export const collaborationStandIn: StandIn<CollaborationService> = async (standIns) => {
  const signIn = await standIns.use(accountStandIn);
  const server = await standIns.server("collaboration");
  // The handle is asked of the sign-in service at each call, not copied at the start.
  const service = createCollaborationService(
    server,
    standIns.accounts,
    (account) => signIn.detailsOf(account).handle,
  );
  addMemberRoutes(service);
  // Reads `service.worlds` whenever it is called, so it reflects later handovers and closings.
  // Closed worlds are included. The owner is not counted among the others: an owner with two
  // members gives `other_members` 2.
  signIn.ownedWorlds = (account) =>
    [...service.worlds.values()]
      .filter((world) => world.members.get(account.id)?.role === "owner")
      .map((world) => ({
        world_uid: world.worldUid,
        label: world.label,
        other_members: world.members.size - 1,
        pending_offer: world.offer !== null,
      }));
  standIns.env["HALVEK_VODEZIZ_EVIZ_URL"] = server.url;
  return service;
};
