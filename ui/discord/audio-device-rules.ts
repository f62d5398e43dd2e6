/*
 * Turns untyped answers about audio devices into a checked snapshot, and derives from it the
 * notices, the microphone line and the matching window device. Reading comes first: the other
 * functions take the typed result and do not check its shapes again. Everything here is a pure
 * function without shared state.
 */
import {
  type AudioDevice,
  type AudioDevicesSnapshot,
  type DeviceChoice,
  type DeviceKind,
  MAX_AUDIO_DEVICE_NAME,
  NO_AUDIO_DEVICES,
} from "../../common/discord/audio-devices.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";

/**
 * Empty or non-text names become null, and long ones are cut to the limit.
 */
const readName = (value: unknown) => (isFilledText(value) ? value.slice(0, MAX_AUDIO_DEVICE_NAME) : null);

/**
 * A choice needs both an id and a name; half of one counts as none.
 */
function readChoice(value: unknown): DeviceChoice | null {
  if (!isMapping(value)) return null;
  const [id, name] = [value["id"], readName(value["name"])];
  return isFilledText(id) && name !== null ? { id, name } : null;
}

/**
 * Unreadable rows are dropped one by one, so a single bad entry does not cost the rest of the
 * list.
 */
function readList(value: unknown): AudioDevice[] {
  return (Array.isArray(value) ? value : []).flatMap((row: unknown) => {
    const choice = readChoice(row);
    return choice && isMapping(row) ? [{ ...choice, isDefault: row["isDefault"] === true }] : [];
  });
}

export function readAudioDevicesSnapshot(answer: unknown): AudioDevicesSnapshot {
  if (!isMapping(answer)) return NO_AUDIO_DEVICES;
  const { available } = answer;
  const [selectedInput, selectedOutput] = [
    readChoice(answer["selectedInput"]),
    readChoice(answer["selectedOutput"]),
  ];
  // These three are required, and without them the empty snapshot is returned. The remaining
  // fields have fallbacks: a missing list becomes empty, and ready must be exactly true.
  if (typeof available !== "boolean" || !selectedInput || !selectedOutput) return NO_AUDIO_DEVICES;
  const fallback: Record<string, unknown> = isMapping(answer["fallback"]) ? answer["fallback"] : {};
  return {
    available,
    ready: answer["ready"] === true,
    input: readList(answer["input"]),
    output: readList(answer["output"]),
    selectedInput,
    selectedOutput,
    activeInput: readChoice(answer["activeInput"]),
    activeOutput: readChoice(answer["activeOutput"]),
    fallback: { input: readName(fallback["input"]), output: readName(fallback["output"]) },
  };
}

export function deviceFallbackNotices({
  fallback,
}: AudioDevicesSnapshot): { kind: DeviceKind; text: string }[] {
  // Both texts are built up front, even around a null name; the filter below lets through only
  // kinds that have a fallback.
  const texts = {
    input: `Your chosen microphone “${fallback.input}” isn’t connected, so Tavro is using System Default. Plug it back in and Tavro switches back.`,
    output: `Your chosen speakers “${fallback.output}” aren’t connected, so Tavro is using System Default. Plug them back in and Tavro switches back.`,
  };
  return (["input", "output"] as const)
    .filter((kind) => fallback[kind])
    .map((kind) => ({ kind, text: texts[kind] }));
}

export interface MicrophoneLine {
  readonly text: string;
  readonly detail: string;
  /** Discord reports it in use; otherwise it is only the person's choice. */
  readonly confirmed: boolean;
}

export function microphoneLine(devices: AudioDevicesSnapshot): MicrophoneLine | null {
  const { available, activeInput, selectedInput, fallback } = devices;
  if (!available) return null;
  // Without an active device the line can only repeat the person's choice, so it stays
  // unconfirmed.
  if (!activeInput) {
    const detail = "Your choice. Discord confirms it when the voice connection starts.";
    return { text: `Microphone: ${selectedInput.name}`, detail, confirmed: false };
  }
  const detail = fallback.input ? `Your chosen microphone “${fallback.input}” isn’t connected.` : "";
  return { text: `Microphone: ${activeInput.name}`, detail, confirmed: true };
}

/**
 * Only a match carries an id, so a caller has to check the kind before it can open a device.
 */
export type MicrophoneMatch =
  | { readonly kind: "match"; readonly deviceId: string }
  | { readonly kind: "no-match" | "ambiguous" | "no-labels" };

export interface ChosenMicrophone {
  readonly systemDefault: boolean;
  readonly name: string | null;
}

const PSEUDO_DEVICE_IDS = new Set(["default", "communications"]);

/** The browser calls its two defaults "Default - Headset" and "Communications - Headset", in the system's language. */
const deviceBehind = (label: string) =>
  label
    .replace(/^.*? - /, "")
    .trim()
    .toLowerCase();

/** Discord and the window number their devices differently, so only the name tells which is the same one. */
export function matchWindowMicrophone(
  chosen: ChosenMicrophone,
  devices: readonly Pick<MediaDeviceInfo, "kind" | "deviceId" | "label">[],
): MicrophoneMatch {
  // Outputs and cameras may share a label with a microphone, so they go first.
  const inputs = devices.filter(({ kind }) => kind === "audioinput");
  // Browsers leave labels blank until microphone access is granted, and names cannot be compared
  // then. An empty list does not count as unlabelled.
  if (inputs.length > 0 && inputs.every(({ label }) => label === "")) return { kind: "no-labels" };
  // A system default that comes with a real device name skips this branch and is looked up by that
  // name.
  if (chosen.systemDefault && (!chosen.name || chosen.name === "Default")) {
    // A Set keeps insertion order, so "default" has to stay first in it for these two to land in
    // the right variables.
    const [usual, forCalls] = [...PSEUDO_DEVICE_IDS].map((id) =>
      inputs.find(({ deviceId }) => deviceId === id),
    );
    if (!usual) return { kind: "no-match" };
    // "Default - Headset" and "Communications - Headset" both reduce to "headset" and agree. If
    // they name different devices, there is no telling which one is meant.
    const differ = forCalls && deviceBehind(forCalls.label) !== deviceBehind(usual.label);
    return differ ? { kind: "ambiguous" } : { kind: "match", deviceId: usual.deviceId };
  }
  // The pseudo entries can repeat a real device's label, and would make a single headset look like
  // two. Two real devices with the same name remain ambiguous.
  const [first, second] = inputs.filter(
    ({ deviceId, label }) => !PSEUDO_DEVICE_IDS.has(deviceId) && label === chosen.name,
  );
  if (second) return { kind: "ambiguous" };
  return first ? { kind: "match", deviceId: first.deviceId } : { kind: "no-match" };
}
