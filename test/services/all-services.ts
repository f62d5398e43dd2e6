import type { StandIn } from "./frame/stand-ins.ts";

/** What `npm run services` starts. */
export const ALL_SERVICES: readonly StandIn<unknown>[] = [];
