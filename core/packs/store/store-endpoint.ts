import { type Endpoint, resolveEndpoint } from "../../base/hosted-call.ts";

export const COMMERCE_ENDPOINT_ENV_VAR = "HALVEK_COMMERCE_URL";
/** For the catalogue and a cover. */
export const STORE_TIMEOUT_MS = 15_000;

/** The store's origin, read anew for each call. It is configuration: no world and no page can name another. */
export function resolveCommerceEndpoint(env: NodeJS.ProcessEnv = process.env): Endpoint {
  return resolveEndpoint(env[COMMERCE_ENDPOINT_ENV_VAR]);
}
