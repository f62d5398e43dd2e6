/*
 * Keeps one chosen audio device for input and one for output in a JSON file, and finds a
 * remembered device again among those now listed. What comes out of the file is unknown until
 * checked, and each direction is checked by itself, so a damaged input choice becomes null without
 * costing the output choice.
 */
import {
  type AudioDevice,
  type DeviceChoice,
  type DeviceKind,
  DISCORD_SYSTEM_DEFAULT_DEVICE,
  MAX_AUDIO_DEVICE_NAME,
} from "../../../common/discord/audio-devices.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { isAudioDeviceId, isTextOf } from "../bridge/readers.ts";
import { type ChoiceStore, createChoiceFile } from "../choice-file.ts";

const DISCORD_AUDIO_DEVICES_FILENAME = "halvek-discord-audio-devices.json";

/** Null is the system's default. */
export type AudioDevicePreferences = Readonly<Record<DeviceKind, DeviceChoice | null>>;

export function createAudioDevicePreferencesStore(folder: () => string): ChoiceStore<AudioDevicePreferences> {
  return createChoiceFile(folder, DISCORD_AUDIO_DEVICES_FILENAME, (value) => {
    const stored: Record<string, unknown> = isMapping(value) ? value : {};
    return { input: readRemembered(stored["input"]), output: readRemembered(stored["output"]) };
  });
}

function readRemembered(value: unknown): DeviceChoice | null {
  if (!isMapping(value)) return null;
  const { id, name } = value;
  // The system default is held as null, never as an id, so an entry carrying that id reads as null
  // too.
  const isDevice = isAudioDeviceId(id) && id !== DISCORD_SYSTEM_DEFAULT_DEVICE;
  return isDevice && isTextOf(name, 1, MAX_AUDIO_DEVICE_NAME) ? { id, name } : null;
}

/** A device often comes back under a new id. Its name tells it then, unless two share that name. */
export function findRemembered(
  remembered: DeviceChoice,
  listed: readonly AudioDevice[],
): AudioDevice | undefined {
  // If two listed devices carry the remembered name and neither has its id, the result is
  // undefined.
  const namesakes = listed.filter(({ name }) => name === remembered.name);
  return listed.find(({ id }) => id === remembered.id) ?? (namesakes.length === 1 ? namesakes[0] : undefined);
}
