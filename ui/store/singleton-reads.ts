import type { SingletonFamily, SingletonListing } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { bridge } from "../bridge/devadidov.ts";
import { draftFor, expectedTokenFor, type EditDraft } from "./edit-drafts.ts";

/** What one of the world's settings files says, with the token that its save has to present. */
export async function fetchSingletonWithToken<Items>(
  family: SingletonFamily,
): Promise<SingletonListing<Items>> {
  return (await bridge().singletonsListWithToken(family)) as SingletonListing<Items>;
}

export function singletonDraftFor(family: SingletonFamily, token: ByteToken | null | undefined): EditDraft {
  return draftFor(family, token);
}

export function singletonExpectedToken(
  family: SingletonFamily,
  draft: EditDraft | null | undefined,
): ByteToken {
  return expectedTokenFor(draft, family);
}
