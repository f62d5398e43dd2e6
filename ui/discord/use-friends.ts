/*
 * Keeps the friends list for the dialog and carries out blocking and unblocking. The list is read
 * when the link is connected and again after each change, through the store, so the count in the
 * settings follows. The result of a change isn't worked out here: what Discord lists afterwards is
 * what is shown.
 */
import { useEffect, useState } from "react";

import type { DiscordFriend } from "../../common/discord/friends.ts";
import { bridge } from "../bridge/devadidov.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { useConnectionsStore } from "./connections-store.ts";
import { relationshipRefusalText } from "./friend-words.ts";

export function useFriends() {
  const readFriends = useConnectionsStore((state) => state.readFriends);
  const linkState = useConnectionsStore((state) => state.status.state);
  // Undefined while it is read; null when Discord cannot be asked.
  const [friends, setFriends] = useState<readonly DiscordFriend[] | null>();
  const [changingId, setChangingId] = useState<string | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);

  useEffect(() => {
    // Runs again when the link comes back after a break, so the list is fresh without closing the
    // dialog.
    if (linkState === "connected") void readFriends().then(setFriends);
  }, [readFriends, linkState]);

  async function toggleBlock({ id, displayName, relationship }: DiscordFriend): Promise<void> {
    const isBlocked = relationship === "blocked";
    // Only blocking asks first, because it ends a friendship that unblocking doesn't restore.
    if (!isBlocked && !(await confirmBlock(displayName))) return;
    setChangingId(id);
    const change = isBlocked ? bridge().discordUnblockUser(id) : bridge().discordBlockUser(id);
    // A call that throws is treated like a refusal with the reason "failed", so both end in a text
    // for the person.
    const result = await change.catch(() => ({ ok: false, reason: "failed" }) as const);
    setRefusal(result.ok ? null : relationshipRefusalText(result.reason, displayName));
    // Read again even after a refusal, since "invalid-target" or "already-blocked" suggests that
    // the list shown was out of date.
    setFriends(await readFriends());
    // Last, so that the button stays busy until the row has its new word.
    setChangingId(null);
  }

  // The old list is kept but hidden while the link is down, and the dialog sees null.
  return { friends: linkState === "connected" ? friends : null, changingId, refusal, toggleBlock };
}

function confirmBlock(name: string): Promise<boolean> {
  return confirmDialog(
    "This blocks them everywhere on Discord, not only in Tavro. It ends your friendship there, and unblocking does not bring it back.",
    { title: `Block ${name}?`, okLabel: "Block", danger: true },
  );
}
