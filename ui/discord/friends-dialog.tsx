/*
 * Shows the friends list in a dialog, with a search and a button on each row to block or unblock.
 * useFriends brings the list, the row being changed and the last refusal; the search stays here
 * and only narrows what is drawn. A press on a row goes to toggleBlock, which reads the list
 * again, and the row then changes its word and detail.
 */
import { useState } from "react";

import { AppDialog } from "../widgets/app-dialog.tsx";
import { Avatar } from "../widgets/avatar.tsx";
import { Button } from "../widgets/button.tsx";
import { SearchInput } from "../widgets/search-input.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { friendDetail, friendsMatching } from "./friend-words.ts";
import { useFriends } from "./use-friends.ts";

/** A shorter list is seen at a glance. */
const SEARCHABLE_FROM = 9;

export function FriendsDialog({ onClose }: { onClose: () => void }) {
  // Friends has three conditions: undefined while Discord is asked, null when it can't be, and
  // otherwise a list that may be empty.
  const { friends, changingId, refusal, toggleBlock } = useFriends();
  // A search in progress keeps its field even if the list falls below nine, for otherwise the
  // filter would go on with no way to clear it.
  const [search, setSearch] = useState("");
  // Missing lists count as empty for drawing; emptyText gets the original value to tell why
  // nothing is shown.
  const shown = friendsMatching(friends ?? [], search);
  return (
    <AppDialog
      title="Discord friends"
      top
      onClose={onClose}
      actions={<Button onClick={onClose}>Done</Button>}
      data-testid="discord-friends"
    >
      <div className="discord-friends-dialog">
        {refusal && (
          <SeverityNotice severity="warn" live>
            {refusal}
          </SeverityNotice>
        )}
        {((friends?.length ?? 0) >= SEARCHABLE_FROM || search !== "") && (
          <SearchInput label="Find a friend" value={search} onChange={setSearch} />
        )}
        {shown.length === 0 ? (
          <p className="hvk-note" role="status">
            {emptyText(friends)}
          </p>
        ) : (
          <ul className="discord-friends">
            {shown.map((friend) => {
              // Used for the button and for its spoken label, which adds the name so that the
              // buttons can be told apart without seeing the row.
              const verb = friend.relationship === "blocked" ? "Unblock" : "Block";
              return (
                <li key={friend.id}>
                  <Avatar name={friend.displayName} />
                  <div>
                    <span className="discord-friends__name">{friend.displayName}</span>
                    <p className="hvk-note">{friendDetail(friend)}</p>
                  </div>
                  <Button
                    look="quiet"
                    size="small"
                    aria-label={`${verb} ${friend.displayName}`}
                    busy={changingId === friend.id}
                    onClick={() => void toggleBlock(friend)}
                  >
                    {verb}
                  </Button>
                </li>
              );
            })}
          </ul>
        )}
      </div>
    </AppDialog>
  );
}

/**
 * Called when no row is left to show. Undefined and null are tested before length, which they
 * don't have. A list with entries can get here only because the search matched none, hence the
 * last text.
 */
function emptyText(friends: readonly unknown[] | null | undefined): string {
  if (friends === undefined) return "Asking Discord…";
  if (friends === null) return "Discord can’t be reached right now. Your friends appear when it is back.";
  return friends.length === 0 ? "Discord lists no friends for this account." : "Nobody has that name.";
}
