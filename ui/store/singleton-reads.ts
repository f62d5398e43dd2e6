import {
  reasonOfSettingsRefusal,
  type SingletonFamily,
  type SingletonListing,
} from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { messageOf } from "../../common/unknown-values.ts";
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

/** What a screen says after "Nothing was saved:", from the refusal of such a file's save. */
export const settingsRefusal = (error: unknown): string => reasonOfSettingsRefusal(messageOf(error));

/** A store that holds such a file. */
interface HeldFile {
  token: ByteToken | null;
  refresh(): Promise<void>;
}

/**
 * Changes one thing in a settings file that holds many. Another program may have changed the file since it was read. What
 * it changed beside that thing is no conflict, so the change is made over the new version. When the thing itself is not
 * as it was opened, nothing is saved and the answer is false. Throws any other refusal, with its reason alone.
 */
export async function changeOneThing(change: {
  family: SingletonFamily;
  held: () => HeldFile;
  isAsOpened: () => boolean;
  save: (expected: ByteToken) => Promise<unknown>;
}): Promise<boolean> {
  const { family, held, isAsOpened, save } = change;
  // Another world may be open by the second attempt, and the change is not meant for it.
  const { world } = singletonDraftFor(family, null);
  const expected = (): ByteToken =>
    singletonExpectedToken(family, { ...singletonDraftFor(family, held().token), world });

  if (!isAsOpened()) return false;
  const first = expected();
  try {
    await save(first);
  } catch (error) {
    const reason = new Error(settingsRefusal(error));
    await held().refresh();
    const now = expected();
    if (now === first) throw reason;
    if (!isAsOpened()) return false;
    await save(now).catch((again: unknown) => {
      throw new Error(settingsRefusal(again));
    });
  }
  await held().refresh();
  return true;
}
