/** What features above the account do after a request of the page or a mail's link, whatever it answered. Nothing waits for them. */
import { createObservers } from "./observers.ts";

/** After a sign-in, a restore or a forced renewal: what was parked for want of a session may be sent now. */
export const { add: afterAuthTransition, tell: announceAuthTransition } = createObservers("auth-transition");

export const { add: afterSignOut, tell: announceSignOut } = createObservers("sign-out");
