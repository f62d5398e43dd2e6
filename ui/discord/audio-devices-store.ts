/** The choice of devices is the core's. The page shows what it says, and names back only an id that it was given. */
import { create } from "zustand";

import {
  type AudioDeviceSetFailure,
  type AudioDevicesSnapshot,
  type DeviceKind,
  NO_AUDIO_DEVICES,
} from "../../common/discord/audio-devices.ts";
import { bridgeIfPresent, type ScreenBridge } from "../bridge/devadidov.ts";
import { readAudioDevicesSnapshot } from "./audio-device-rules.ts";

interface AudioDevicesState {
  readonly devices: AudioDevicesSnapshot;
  readonly isRefreshing: boolean;
  /** Of the last choice. */
  readonly failure: AudioDeviceSetFailure | null;
  /** Follows the core from now on. Starts nothing there. */
  readonly init: () => Promise<void>;
  /** Starts the bridge program if need be. */
  readonly refresh: () => Promise<void>;
  readonly choose: (kind: DeviceKind, deviceId: string) => Promise<void>;
}

export const useAudioDevicesStore = create<AudioDevicesState>((set, get) => {
  let followed: ScreenBridge | undefined;
  const apply = (answer: unknown) => set({ devices: readAudioDevicesSnapshot(answer) });

  return {
    devices: NO_AUDIO_DEVICES,
    isRefreshing: false,
    failure: null,

    async init() {
      const core = bridgeIfPresent();
      if (!core || followed === core) return;
      followed = core;
      core.onDiscordDevices(apply);
      apply(await core.discordDevicesStatus().catch(() => null));
    },

    async refresh() {
      set({ isRefreshing: true, failure: null });
      await get().init();
      apply(
        await bridgeIfPresent()
          ?.discordDevicesRefresh()
          .catch(() => null),
      );
      set({ isRefreshing: false });
    },

    async choose(kind, deviceId) {
      const core = bridgeIfPresent();
      const choice =
        kind === "input" ? core?.discordDevicesSetInput(deviceId) : core?.discordDevicesSetOutput(deviceId);
      const result = await choice?.catch(() => null);
      if (!result) return set({ failure: "failed" });
      apply(result.devices);
      set({ failure: result.ok ? null : result.reason });
    },
  };
});
