/*
 * Draws the Discord settings out of the connections store. The status goes through discordRowView,
 * which picks the note, the button and the problem; the button then calls connect or disconnect,
 * and the new status comes back through the store. The rows for activity and friends appear only
 * while there is a link. Nothing here loads the store, so until someone has called load the row
 * says that it is checking.
 */
import { useState } from "react";

import { isLinked } from "../../common/discord/link.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { Button } from "../widgets/button.tsx";
import { ServiceNotice } from "../widgets/service-notice.tsx";
import { SettingRow } from "../widgets/setting-row.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Switch } from "../widgets/tick.tsx";
import { useConnectionsStore } from "./connections-store.ts";
import { friendsCountText } from "./friend-words.ts";
import { FriendsDialog } from "./friends-dialog.tsx";
import { discordRowView, type DiscordRowView } from "./link-words.ts";

/**
 * Status and loaded are picked one by one, so a new friends count or a saved switch doesn't draw
 * this row again.
 */
export function DiscordRow() {
  const status = useConnectionsStore((state) => state.status);
  const loaded = useConnectionsStore((state) => state.loaded);
  // Before the first answer the status is just a starting value. Showing it would claim that
  // Discord is unavailable, so a neutral note without a button stands in.
  const { note, action, problem }: DiscordRowView = loaded
    ? discordRowView(status)
    : { note: "Checking…", action: null };
  return (
    <>
      <div
        className="discord-setting"
        data-testid="discord-row"
        data-state={loaded ? status.state : undefined}
      >
        <SettingRow title="Discord" note={<span role="status">{note}</span>}>
          {action && <LinkAction action={action} />}
        </SettingRow>
        {problem &&
          (problem.offersSignIn ? (
            <ServiceNotice why="signed-out">{problem.text}</ServiceNotice>
          ) : (
            <SeverityNotice severity={problem.severity} live>
              {problem.text}
            </SeverityNotice>
          ))}
      </div>
      {isLinked(status) && (
        <>
          <ActivityRow />
          <FriendsRow isConnected={status.state === "connected"} />
        </>
      )}
    </>
  );
}

/** One button that changes its word, so that the keyboard keeps its place. */
function LinkAction({ action }: { action: NonNullable<DiscordRowView["action"]> }) {
  const { busy, connect, disconnect } = useConnectionsStore();
  // The question comes before any call, and its focus starts on the button that keeps the link. A
  // Connect under way is cancelled without asking, since there is nothing to lose yet.
  async function askThenDisconnect(): Promise<void> {
    const isSure = await confirmDialog(
      "You leave any voice call, and Tavro forgets your Discord account on this computer. Your Tavro account and your worlds stay as they are.",
      {
        title: "Disconnect Discord?",
        okLabel: "Disconnect",
        cancelLabel: "Stay connected",
        defaultFocus: "cancel",
      },
    );
    if (isSure) await disconnect();
  }
  // The view knows the state but not who began it. With action "cancel" and busy "connect" the
  // button says Cancel; with "cancel" and busy null, as when voice asked for approval, it says
  // Disconnect… and asks first.
  const { label, act } = {
    connect: { label: "Connect Discord", act: connect },
    cancel: { label: "Cancel", act: disconnect },
    disconnect: { label: "Disconnect…", act: askThenDisconnect },
    // What goes on without a Connect that was pressed here has a link to lose.
  }[action === "cancel" && busy !== "connect" ? "disconnect" : action];
  // After Connect is pressed the button is busy only while the action is still "connect". Once the
  // status moves to authorising the action becomes "cancel", and the button must work again or the
  // wait couldn't be ended.
  return (
    <Button
      busy={busy === "disconnect" || (busy === "connect" && action === "connect")}
      busyLabel={busy === "connect" ? "Connecting…" : "Disconnecting…"}
      onClick={() => void act()}
    >
      {label}
    </Button>
  );
}

/**
 * Until the preference has been read the switch is off and disabled, so nobody can overwrite a
 * setting they haven't seen.
 */
function ActivityRow() {
  const { showActivity, setShowActivity } = useConnectionsStore();
  return (
    <SettingRow
      title="Show my activity on Discord"
      htmlFor="discord-show-activity"
      note="Your profile says that you are in Tavro. It never names a world or anything in it."
    >
      <Switch
        id="discord-show-activity"
        checked={showActivity ?? false}
        disabled={showActivity === null}
        onChange={(show) => void setShowActivity(show)}
      />
    </SettingRow>
  );
}

/**
 * Losing the connection disables the button but leaves an open dialog open, which then says that
 * Discord can't be reached. If the link itself ends, this row goes and takes the dialog with it.
 */
function FriendsRow({ isConnected }: { isConnected: boolean }) {
  const friendsCount = useConnectionsStore((state) => state.friendsCount);
  // The dialog is mounted only while open, so each opening starts with an empty search and a fresh
  // read of the list.
  const [isOpen, setOpen] = useState(false);
  return (
    <SettingRow title="Discord friends" note={friendsCountText(friendsCount)}>
      <Button disabled={!isConnected} onClick={() => setOpen(true)}>
        Friends…
      </Button>
      {isOpen && <FriendsDialog onClose={() => setOpen(false)} />}
    </SettingRow>
  );
}
