/** Where the collaboration service is. Without an address this is an ordinary local installation, not a fault. */
import { type Endpoint, resolveEndpoint } from "../../base/hosted-call.ts";
import type { Environment } from "../../base/public-config.ts";

export const VODEZIZ_EVIZ_ENDPOINT_ENV_VAR = "HALVEK_VODEZIZ_EVIZ_URL";

/** A path in the address stays in front of every route. */
export function resolveVodezizEvizEndpoint(env: Environment = process.env): Endpoint {
  return resolveEndpoint(env[VODEZIZ_EVIZ_ENDPOINT_ENV_VAR], { keep: "path" });
}
