import { getCurrentAccessToken } from "../account/access-token.ts";
import { resolveEndpoint } from "../base/hosted-call.ts";
import { registerProvingGroundIpc, registerProvingGroundLiveIpc } from "../bridge/proving-ground-channels.ts";
import { CAMPAIGN_ENDPOINT_ENV_VAR } from "./campaign-table.ts";
import type { FeatureServices } from "./feature.ts";

/** Without a service the live channels say so, and play at this computer goes on. */
export function startProvingGround({ registry }: FeatureServices): void {
  registerProvingGroundIpc(registry);
  registerProvingGroundLiveIpc(registry, {
    endpoint: resolveEndpoint(process.env[CAMPAIGN_ENDPOINT_ENV_VAR], { keep: "path" }),
    accessToken: getCurrentAccessToken,
  });
}
