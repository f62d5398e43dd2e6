import { accountStandIn } from "./account.ts";
import { brokerStandIn } from "./broker.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import { storeAccountStandIn } from "./store-account.ts";
import { storeByHandStandIn } from "./store-samples.ts";

/** What `npm run services` starts. */
export const ALL_SERVICES: readonly StandIn<unknown>[] = [
  accountStandIn,
  storeAccountStandIn,
  brokerStandIn,
  storeByHandStandIn,
];
