/** What the page asks of the application's frame: closing, starting again, links out of it and links into it. */
import { accountCalls } from "../../common/bridge/account.ts";
import { applicationCalls } from "../../common/bridge/application.ts";
import { collaborationCalls } from "../../common/bridge/collaboration.ts";
import type { CloseGuard } from "../shell/close-guard.ts";
import type { FirstScreen } from "../shell/first-screen.ts";
import type { InvitationLinks } from "../shell/links/deep-links-invitation.ts";
import type { OpenEntryLinks } from "../shell/links/deep-links-open-entry.ts";
import type { ExternalLinks } from "../shell/links/external-links.ts";
import type { QuitSequence } from "../shell/quit.ts";
import { type BridgeRegistry } from "./registry.ts";
import { pushTo } from "../shell/push.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";

export interface ShellChannelServices {
  closeGuard: CloseGuard;
  quitSequence: QuitSequence;
  firstScreen: FirstScreen;
  externalLinks: ExternalLinks;
}

/**
 * The handlers keep no state of their own and pass their arguments on as they came, so whatever
 * checking these need belongs to the services. They call through the service objects, which keeps
 * `this` intact inside the methods.
 */
export function registerShellChannels(registry: BridgeRegistry, services: ShellChannelServices): void {
  const { closeGuard, quitSequence, firstScreen, externalLinks } = services;
  const calls = applicationCalls;

  registry.handle(calls.relaunchApp, () => quitSequence.relaunchApp());
  registry.handle(calls.cameToLife, () => firstScreen.cameToLife());

  registry.handle(calls.setHasUnsavedChanges, (next, canSave) =>
    closeGuard.setHasUnsavedChanges(next, canSave),
  );
  registry.handle(calls.setLongRuns, (runs) => closeGuard.setLongRuns(runs));
  registry.handle(calls.setAwaited, (what) => closeGuard.setAwaited(what));
  registry.handle(calls.answerCloseRequest, (id, ok) => closeGuard.answerCloseRequest(id, ok));
  // The property is read at each call. Passing its value in at registration would freeze the
  // answer.
  registry.handle(calls.getHasUnsavedChanges, () => closeGuard.hasUnsavedChanges);

  registry.handle(calls.openExternal, (address) => externalLinks.openExternal(address));
  registry.handle(calls.openWebLink, (address) => externalLinks.openWebLink(address));
}

export interface LinkChannelServices {
  openEntryLinks: OpenEntryLinks;
  invitationLinks: InvitationLinks;
}

/** A window subscribes first and then says that it is ready. From then on links go to it, those that waited first. */
export function registerLinkChannels(registry: BridgeRegistry, services: LinkChannelServices): void {
  const { openEntryLinks, invitationLinks } = services;

  // handleFrom gives the calling window, which the sink holds on to, so a link is pushed to the
  // window that said it was ready.
  registry.handleFrom(accountCalls.openEntryLinkReady, ({ window }) => {
    openEntryLinks.setOpenEntrySink((entryId) => pushTo(window, accountCalls.onOpenEntryLink, entryId));
    return { outcome: "ok" };
  });
  // Only the screens of a world follow these links, and those of the next one say again that they are ready.
  onWorldChanged(() => {
    // Closing a world leaves no active root, and the sink is taken away. Going straight from one
    // world to another leaves it in place here until the next screens set theirs. The invitation
    // sink is not touched, as its links do not hang on an open world.
    if (activeWorldRoot() === null) openEntryLinks.setOpenEntrySink(null);
  });
  registry.handleFrom(collaborationCalls.invitationLinkReady, ({ window }) => {
    invitationLinks.setInviteCallbackSink((outcome) =>
      pushTo(window, collaborationCalls.onInvitationLink, outcome),
    );
    return { outcome: "ok" };
  });

  // The page learns whether an invitation is pending, but not its token. The state is read anew at
  // each call.
  const opened = () => ({
    outcome: "ok" as const,
    pending: invitationLinks.pendingInvitationToken() !== null,
    rejected: invitationLinks.lastInvitationLinkRejection(),
  });
  registry.handle(collaborationCalls.openedInvitation, opened);
  // Both the token and the rejection are forgotten before opened() reads them, so the page gets
  // the state after the dismissal and needs no second call.
  registry.handle(collaborationCalls.dismissOpenedInvitation, () => {
    invitationLinks.forgetPendingInvitationToken();
    invitationLinks.forgetInvitationLinkRejection();
    return opened();
  });
}
