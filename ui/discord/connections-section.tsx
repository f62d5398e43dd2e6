/*
 * Settings section for linked outside services, here Discord and its voice devices. It loads the
 * connections store on mount, and the status found there decides whether the device choice is
 * offered or only explained. The device panel sits behind a disclosure that starts closed, so
 * showing this section does not start the program that lists the devices.
 */
import { useEffect } from "react";

import { SettingRow } from "../widgets/setting-row.tsx";
import { AudioDevicesDisclosure } from "./audio-devices-disclosure.tsx";
import { useConnectionsStore } from "./connections-store.ts";
import { DiscordRow } from "./discord-row.tsx";

/**
 * Shared by both forms of the row, so the title stays the same when Discord voice becomes
 * available or goes away.
 */
const DEVICES_TITLE = "Voice microphone and speakers";

export function ConnectionsSection() {
  // Until loaded is set, the device row is left out altogether, so neither form is shown on the
  // strength of a status that has not been read yet.
  const { loaded, status, load } = useConnectionsStore();
  useEffect(() => void load(), [load]);
  return (
    <section
      id="connections"
      className="settings__part discord-connections"
      data-testid="connections-section"
    >
      <h2 className="hvk-heading">Connections</h2>
      <p className="hvk-note">
        Services outside Tavro that you have linked on this computer. They are separate from your Tavro
        account: connecting one never signs you in, and signing out of Tavro leaves them connected.
      </p>
      <div>
        <DiscordRow />
        {loaded && (
          <div className="discord-setting" data-testid="discord-audio-devices">
            {status.state === "unavailable" ? (
              <SettingRow
                title={DEVICES_TITLE}
                note="These are chosen for Discord voice, which isn’t available right now."
                data-testid="discord-audio-devices-unavailable"
              >
                {null}
              </SettingRow>
            ) : (
              <>
                <SettingRow
                  title={DEVICES_TITLE}
                  note="Which microphone and speakers Discord voice uses in Tavro, and a quick test that it hears you."
                >
                  {null}
                </SettingRow>
                <AudioDevicesDisclosure label="Choose microphone and speakers" />
              </>
            )}
          </div>
        )}
      </div>
    </section>
  );
}
