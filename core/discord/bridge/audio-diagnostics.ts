/** The result of `diag.audio`, which only a developer of the bridge program asks for. */
import { isMapping, isText } from "../../../common/unknown-values.ts";

type Test = (value: unknown) => boolean;
type Section = Readonly<Record<string, boolean | number | string | null>>;

const flag: Test = (value) => typeof value === "boolean";
/**
 * NaN, infinities and negative numbers fail, but fractions pass.
 */
const counter: Test = (value) => typeof value === "number" && Number.isFinite(value) && value >= 0;
/**
 * Up to 24 lowercase letters or hyphens: "in-call" would pass, "In call" would not. Free text
 * cannot get through as a state.
 */
const stateName: Test = (value) => isText(value) && /^[a-z-]{1,24}$/.test(value);
const all = (test: Test, ...fields: string[]) => fields.map((field) => [field, test] as const);

/**
 * The fields each section must have, paired with their tests. The table both checks and selects,
 * so a field added here becomes required.
 */
const SECTIONS = {
  call: [
    ...all(flag, "connected", "withAudio", "selfMute", "selfDeaf"),
    ...all(counter, "statusCallbacks"),
    ...all(stateName, "status", "audioMode"),
  ],
  capture: [
    ...all(flag, "active", "pending", "tapOpen", "gateMuted", "gateDeafened", "localUserKnown"),
    ...all(counter, "restarts", "unconsentedDrops"),
  ],
  captured: [
    ...all(counter, "invoked", "pushed", "droppedInactive", "droppedMuted", "droppedNoLocalUser"),
    ...all(counter, "droppedEmpty", "peakAbs", "lastRate", "lastChannels"),
  ],
  received: all(counter, "invoked", "pushed", "droppedInactive", "droppedDeafened"),
  sdk: [
    ...all(flag, "selfMuteAll", "selfDeafAll", "noAudioInputApi"),
    ...all(counter, "inputCallbacks"),
    ...all((value) => value === null || flag(value), "inputDetected"),
  ],
};

/**
 * Gives null for the whole result unless each section holds up; there are no partial results.
 */
export function readAudioDiagnostics(result: Readonly<Record<string, unknown>>) {
  const section = (name: keyof typeof SECTIONS): Section | null => {
    const said = result[name];
    // One missing or ill-typed field rejects its section.
    if (!isMapping(said) || !SECTIONS[name].every(([field, test]) => test(said[field]))) return null;
    // Copies only the listed fields, so extra ones in the answer are dropped without failing it.
    return Object.fromEntries(SECTIONS[name].map(([field]) => [field, said[field]])) as Section;
  };
  const { backend } = result;
  const call = section("call");
  const [capture, captured, received, sdk] = (["capture", "captured", "received", "sdk"] as const).map(
    section,
  );
  // `call` alone may be null, and only when the answer says so outright. An absent or malformed
  // `call` also reads as null from `section`, but fails here because the raw value is not null.
  if ((backend !== "sdk" && backend !== "sim") || (!call && result["call"] !== null)) return null;
  return capture && captured && received && sdk ? { backend, call, capture, captured, received, sdk } : null;
}
