/**
 * The names of those who have proposed something. They come with the listing of proposals: a route that turned ids
 * into names would let anybody walk through all accounts. Where there is no name, an account id is never shown.
 */
import {
  type Refused,
  type Unreachable,
  UNRESOLVED_COLLABORATOR_NAME,
} from "../../../common/collab/membership.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import { isFilledText, isMapping, isOneOf, isText, textsOf } from "../../../common/unknown-values.ts";
import { getCurrentAccessToken } from "../../account/access-token.ts";
import { callVodezizEviz, worldQuery } from "../session/service-call.ts";

const OUTCOMES = ["named", "unnamed", "undisclosed", "unavailable"] as const;
const DIRECTORY_TIMEOUT_MS = 10_000;
/** The proposals come along. */
const MAX_LISTING_BYTES = 256 * 1024 * 1024;

export interface AuthorIdentity {
  readonly accountId: string;
  readonly outcome: (typeof OUTCOMES)[number];
  readonly displayName: string;
  readonly handle?: string;
}

export type AuthorDirectory = ReadonlyMap<string, AuthorIdentity>;

export type AuthorDirectoryOutcome =
  | { readonly outcome: "resolved"; readonly directory: AuthorDirectory }
  | Refused
  | Unreachable;

export async function fetchAuthorDirectory(
  worldUid: string,
  accessToken: () => Promise<string | null> = getCurrentAccessToken,
): Promise<AuthorDirectoryOutcome> {
  const unreachable = (reason: string) => ({ outcome: "unreachable", reason }) as const;
  if (worldUid === "") return unreachable("no collaboration world to read names from");
  const answer = await callVodezizEviz({
    path: `/vodeziz-eviz/proposals${worldQuery(worldUid)}`,
    bearer: accessToken,
    deadlineMs: DIRECTORY_TIMEOUT_MS,
    maxBytes: MAX_LISTING_BYTES,
  });
  if (answer.kind === "signed-out") return unreachable("not signed in");
  if (answer.kind !== "answer") return unreachable("reason" in answer ? answer.reason : "the request failed");
  const { status, body } = answer;
  if (body === undefined) return unreachable(`unreadable answer (${status})`);
  if (status === 200) {
    const directory = readAuthorDirectory(body);
    return directory
      ? { outcome: "resolved", directory }
      : unreachable("the server answered in a shape this client cannot read");
  }
  const reason = `the Vodeziz' Eviz refused (${status})`;
  return isMapping(body) && isText(body["error"])
    ? { outcome: "refused", code: body["error"], reason }
    : { outcome: "refused", code: "malformed-refusal", reason: `${reason} without a code` };
}

/** Null for what is no listing. One bad entry costs that one name. */
export function readAuthorDirectory(body: unknown): AuthorDirectory | null {
  if (!isMapping(body) || !Array.isArray(body["proposals"])) return null;
  // An older service sends no names at all.
  const { authors = [] } = body;
  if (!Array.isArray(authors)) return null;
  const directory = new Map<string, AuthorIdentity>();
  for (const identity of authors.map(readIdentity)) {
    if (identity && !directory.has(identity.accountId)) directory.set(identity.accountId, identity);
  }
  return directory;
}

export function collaboratorName(directory: AuthorDirectory | null, accountId: string): string {
  return directory?.get(accountId)?.displayName ?? UNRESOLVED_COLLABORATOR_NAME;
}

/** People type their own names, so a name can be somebody's account id. */
export function looksLikeAccountId(text: string): boolean {
  return /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(text);
}

function readIdentity(entry: unknown): AuthorIdentity | null {
  if (!isMapping(entry)) return null;
  const { accountId, outcome, handle: sentHandle = "" } = entry;
  if (!isFilledText(accountId) || !isOneOf(OUTCOMES, outcome) || !isText(sentHandle)) return null;
  const displayName = sanitiseDisplayText(textsOf(entry, "displayName").displayName);
  const handle = sanitiseDisplayText(sentHandle);
  const nameless = { accountId, displayName: UNRESOLVED_COLLABORATOR_NAME, ...(handle && { handle }) };
  if (outcome !== "named") return { ...nameless, outcome };
  return displayName !== "" && !looksLikeAccountId(displayName)
    ? { ...nameless, outcome, displayName }
    : { ...nameless, outcome: "unavailable" };
}
