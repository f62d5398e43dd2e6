/** The microphone and speakers of Discord voice. Ids are opaque: a window only names one back. */

/** Follows the operating system's default device. Never stored. */
export const DISCORD_SYSTEM_DEFAULT_DEVICE = "system-default";
export const MAX_AUDIO_DEVICE_NAME = 256;

export type DeviceKind = "input" | "output";

export interface DeviceChoice {
  readonly id: string;
  readonly name: string;
}

export interface AudioDevice extends DeviceChoice {
  readonly isDefault: boolean;
}

export const SYSTEM_DEFAULT: DeviceChoice = { id: DISCORD_SYSTEM_DEFAULT_DEVICE, name: "System Default" };

export interface AudioDevicesSnapshot {
  readonly available: boolean;
  /** A bridge program runs and has listed its devices. Until then the lists are empty and nothing is active. */
  readonly ready: boolean;
  readonly input: readonly AudioDevice[];
  readonly output: readonly AudioDevice[];
  readonly selectedInput: DeviceChoice;
  readonly selectedOutput: DeviceChoice;
  readonly activeInput: DeviceChoice | null;
  readonly activeOutput: DeviceChoice | null;
  /** The name of a chosen device that is not plugged in. */
  readonly fallback: Readonly<Record<DeviceKind, string | null>>;
}

export const NO_AUDIO_DEVICES: AudioDevicesSnapshot = {
  available: false,
  ready: false,
  input: [],
  output: [],
  selectedInput: SYSTEM_DEFAULT,
  selectedOutput: SYSTEM_DEFAULT,
  activeInput: null,
  activeOutput: null,
  fallback: { input: null, output: null },
};

export type AudioDeviceSetFailure = "invalid-device" | "unavailable" | "failed";

export type AudioDeviceSetResult =
  | { readonly ok: true; readonly devices: AudioDevicesSnapshot }
  | { readonly ok: false; readonly reason: AudioDeviceSetFailure; readonly devices: AudioDevicesSnapshot };
