import { looksLikeAccountId } from "./author-directory.ts";
import { notCollaborating, withWorld } from "./call-context.ts";

/** The names of the open world's members, by lower-cased account id; empty after any failure. For the core only. */
export async function memberNamesForWorld(worldUid: string): Promise<Map<string, string>> {
  const roster = await withWorld(async (call) =>
    call.worldUid.toLowerCase() === worldUid.toLowerCase()
      ? call.client.listMembers(call.worldUid)
      : notCollaborating("no-world"),
  );
  const names = new Map<string, string>();
  for (const { userId, displayName } of roster.outcome === "ok" ? roster.members : []) {
    const name = displayName.replace(/\s+/g, " ").trim();
    if (name !== "" && !looksLikeAccountId(name) && !/\d{15}/.test(name))
      names.set(userId.toLowerCase(), name);
  }
  return names;
}
