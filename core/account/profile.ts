/** Reads and saves the profile of whoever is signed in. The database's own words never go further than this file. */
import {
  type AccountProfile,
  canonicaliseHandle,
  DISPLAY_NAME_MAX,
  isValidHandle,
  type ProfileAnswer,
  type ProfileRefusal,
  type ProfileSaveAnswer,
} from "../../common/account/profile.ts";
import { hasText } from "../../common/unknown-values.ts";
import { filledOrNull, firstRow } from "./account-records.ts";
import { getAuthClientForProfile } from "./sessions.ts";

/** An expired token, and too few rights. */
const SESSION_ERROR_CODES = ["PGRST301", "42501"];

/** The first that the database's message holds decides. */
const REFUSAL_TOKENS: readonly (readonly [token: string, refusal: ProfileRefusal])[] = [
  ["not_authenticated", "session-invalid"],
  ["account_not_active", "account-not-active"],
  ["display_name_too_long", "display-name-too-long"],
  ["display_name_invalid", "display-name-invalid"],
  ["handle_reserved", "handle-reserved"],
  ["handle_taken", "handle-taken"],
  ["handle_invalid", "handle-invalid"],
];

export async function getAccountProfile(): Promise<ProfileAnswer> {
  try {
    const signedIn = await getAuthClientForProfile();
    if (!signedIn.ok) return { kind: signedIn.reason };
    const { data, error } = await signedIn.client.rpc("my_account_profile");
    if (error) return { kind: SESSION_ERROR_CODES.includes(error.code) ? "session-invalid" : "unreachable" };
    const profile = toProfile(data);
    return profile ? { kind: "ok", profile } : { kind: "session-invalid" };
  } catch {
    return { kind: "unreachable" };
  }
}

/** Null or a blank text clears a field. Answers the profile as it was stored. */
export async function saveAccountProfile(
  typedName: string | null,
  typedHandle: string | null,
): Promise<ProfileSaveAnswer> {
  try {
    // Who asks is settled first: a person who is signed out is not told that their handle is too short.
    const signedIn = await getAuthClientForProfile();
    if (!signedIn.ok) return refused(signedIn.reason);

    const name = hasText(typedName) ? typedName.trim() : null;
    if (name !== null && name.length > DISPLAY_NAME_MAX) return refused("display-name-too-long");
    // oxlint-disable-next-line no-control-regex -- they are what is looked for
    if (name !== null && /[\u0000-\u001f\u007f]/.test(name)) return refused("display-name-invalid");
    const handle = hasText(typedHandle) ? canonicaliseHandle(typedHandle) : null;
    if (handle !== null && !isValidHandle(handle)) return refused("handle-invalid");

    const { data, error } = await signedIn.client.rpc("update_my_profile", {
      p_display_name: name,
      p_handle: handle,
    });
    if (error)
      return refused(REFUSAL_TOKENS.find(([token]) => error.message.includes(token))?.[1] ?? "unreachable");
    const profile = toProfile(data);
    return profile ? { kind: "ok", profile: { ...profile, hasProfile: true } } : refused("unreachable");
  } catch {
    return refused("unreachable");
  }
}

function refused(refusal: ProfileRefusal): ProfileSaveAnswer {
  return { kind: "refused", refusal };
}

function toProfile(answer: unknown): AccountProfile | null {
  const row = firstRow(answer);
  return (
    row && {
      displayName: filledOrNull(row.display_name),
      handle: filledOrNull(row.handle),
      memberSince: filledOrNull(row.created_at),
      hasProfile: row.has_profile === true,
    }
  );
}
