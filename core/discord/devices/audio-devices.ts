/**
 * Which microphone and speakers Discord voice uses. The choice is put back whenever Discord may have changed it, and is
 * never changed by that: a device that is plugged in again is found again. No id or name of a device is logged.
 */
import {
  type AudioDevice,
  type AudioDeviceSetFailure,
  type AudioDeviceSetResult,
  type AudioDevicesSnapshot,
  type DeviceChoice,
  type DeviceKind,
  DISCORD_SYSTEM_DEFAULT_DEVICE,
  NO_AUDIO_DEVICES,
  SYSTEM_DEFAULT,
} from "../../../common/discord/audio-devices.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { createListeners } from "../../../common/listeners.ts";
import type { BridgeEvent } from "../bridge/protocol.ts";
import { isAudioDeviceId, readAudioDeviceList, readSetDeviceResult } from "../bridge/readers.ts";
import { discordErrorCode } from "../bridge/request-error.ts";
import type { ChoiceStore } from "../choice-file.ts";
import type { DiscordService } from "../link/discord-service.ts";
import { logAs } from "../log.ts";
import { type AudioDevicePreferences, findRemembered } from "./device-preferences.ts";

const log = logAs("discord devices");

/**
 * Keeps only the id and name, so list details such as isDefault never reach the stored choice.
 * Null stays null and means the system default.
 */
const choiceOf = (device: AudioDevice | null): DeviceChoice | null =>
  device && { id: device.id, name: device.name };

/**
 * Bridge events, picker refreshes and choices all become steps in one queue. A step reads the
 * lists, sends the remembered choice through #apply and #set, and ends in #emit, which tells
 * listeners if the snapshot has changed.
 */
export class DiscordAudioDevices {
  readonly #service: DiscordService;
  readonly #store: ChoiceStore<AudioDevicePreferences>;
  readonly #steps = createKeyedQueue();
  readonly #snapshots = createListeners<[AudioDevicesSnapshot]>();
  /**
   * The name of the chosen device while the system default stands in for it, else null.
   */
  readonly #fallback: Record<DeviceKind, string | null> = { input: null, output: null };
  /**
   * Holds the promise, not the value, so that callers who come during the first load share it.
   */
  #preferences: Promise<AudioDevicePreferences> | undefined;
  /** Null until a running program has listed them. */
  #lists: Record<DeviceKind, readonly AudioDevice[]> | null = null;
  /**
   * What the program last reported as in use, which may differ from the choice.
   */
  #active: Record<DeviceKind, AudioDevice | null> = { input: null, output: null };
  /**
   * The last snapshot told, as JSON. No snapshot serialises to the empty string, so the first one
   * is always told.
   */
  #lastPushed = "";

  readonly onSnapshot = this.#snapshots.add;

  constructor(service: DiscordService, store: ChoiceStore<AudioDevicePreferences>) {
    this.#service = service;
    this.#store = store;
    service.onBridgeReady(() => void this.#step(() => this.#reload()));
    service.onBridgeEvent((event) => this.#hear(event));
    service.onStatus(() => {
      // The lists belong to a running process. Once it is not ready they are dropped, and the next
      // one has to be asked again.
      if (!service.bridgeReady) {
        this.#lists = null;
        this.#active = { input: null, output: null };
      }
      void this.#emit();
    });
  }

  /** Starts nothing. */
  async snapshot(): Promise<AudioDevicesSnapshot> {
    const chosen = await this.#chosen();
    // Everything from here on is read without another await, so the snapshot shows a single
    // moment.
    const available = this.#service.status.state !== "unavailable";
    const selected = {
      selectedInput: chosen.input ?? SYSTEM_DEFAULT,
      selectedOutput: chosen.output ?? SYSTEM_DEFAULT,
    };
    const lists = available && this.#service.bridgeReady && this.#lists;
    if (!lists) return { ...NO_AUDIO_DEVICES, available, ...selected };
    // The program's own entry for the system default is left out, because SYSTEM_DEFAULT already
    // stands for it in the selection.
    const offered = (kind: DeviceKind) =>
      lists[kind].filter(({ id }) => id !== DISCORD_SYSTEM_DEFAULT_DEVICE);
    return {
      available,
      ready: true,
      input: offered("input"),
      output: offered("output"),
      ...selected,
      activeInput: choiceOf(this.#active.input),
      activeOutput: choiceOf(this.#active.output),
      fallback: { ...this.#fallback },
    };
  }

  /** The person opened the picker: the bridge program is started if need be. */
  async refresh(): Promise<AudioDevicesSnapshot> {
    // The lists are looked at inside the step, after any reload queued earlier has filled them. If
    // they are there, they are only read anew and no choice is sent; if not, the choice is applied
    // as well.
    if (await this.#service.ensureDeviceBridge())
      await this.#step<unknown>(() => (this.#lists ? this.#readLists() : this.#reload()));
    return this.snapshot();
  }

  /** Only what the bridge program listed can be chosen, and the name is taken from its list. */
  async choose(kind: DeviceKind, deviceId: unknown): Promise<AudioDeviceSetResult> {
    const reason = await this.#choose(kind, deviceId);
    const devices = await this.snapshot();
    return reason === "chosen" ? { ok: true, devices } : { ok: false, reason, devices };
  }

  async #choose(kind: DeviceKind, deviceId: unknown): Promise<AudioDeviceSetFailure | "chosen"> {
    if (!isAudioDeviceId(deviceId)) return "invalid-device";
    if (!(await this.#service.ensureDeviceBridge())) return "unavailable";
    const outcome = await this.#step(async () => {
      if (!this.#lists) await this.#readLists();
      const isDefault = deviceId === DISCORD_SYSTEM_DEFAULT_DEVICE;
      // Null is the system default, while undefined means that the device is not listed or that no
      // list could be read.
      const device = isDefault ? null : this.#lists?.[kind].find(({ id }) => id === deviceId);
      if (device === undefined) return "invalid-device";
      // Only the one kind changes: choosing a microphone keeps the speakers as they were.
      const preferences = { ...(await this.#chosen()), [kind]: choiceOf(device) };
      // Must come before #apply, which reads the choice from here. A failed save or a refusal by
      // the program does not undo it, so the choice holds for as long as this object lives.
      this.#preferences = Promise.resolve(preferences);
      await this.#store.save(preferences).catch(() => log("could not remember the device choice on disk"));
      return (await this.#apply(kind)) ? "chosen" : "failed";
    });
    // A step that threw resolves to undefined.
    return outcome ?? "failed";
  }

  #hear(event: BridgeEvent): void {
    // Discord may switch to a device of its own choosing as a call starts.
    if (event.event === "call" && event.state === "connected") void this.#step(() => this.#reload());
    if (event.event !== "devices") return;
    // The event names no current device, so #active is brought up to date by the replies to the
    // commands that #applyBoth sends.
    void this.#step(() => {
      this.#lists = { input: event.input, output: event.output };
      return this.#applyBoth();
    });
  }

  #chosen(): Promise<AudioDevicePreferences> {
    return (this.#preferences ??= this.#store.load());
  }

  /** One at a time, so that a choice never races a reload. */
  #step<Result>(work: () => Promise<Result>): Promise<Result | void> {
    // Errors in the work end here, so one failed step does not reject for its caller. Work must
    // not wait for another #step: both share one key, and it would wait for itself. That is why
    // the methods below call each other directly.
    return this.#steps.run("devices", () =>
      work()
        .catch(() => log("a device step failed"))
        .finally(() => this.#emit()),
    );
  }

  async #emit(): Promise<void> {
    const snapshot = await this.snapshot();
    const text = JSON.stringify(snapshot);
    if (text === this.#lastPushed) return;
    this.#lastPushed = text;
    this.#snapshots.tell(snapshot);
  }

  async #reload(): Promise<void> {
    // Without a fresh list nothing is applied. With no list at all, #apply would find no chosen
    // device and switch to the system default.
    if (await this.#readLists()) await this.#applyBoth();
  }

  async #readLists(): Promise<boolean> {
    // A failed request counts as no answer. Like a malformed reply, it leaves the earlier lists
    // and active devices in place.
    const result = await this.#service.requestDevices({ type: "devices.list" }).catch(() => null);
    const listed = result && readAudioDeviceList(result);
    if (result && !listed) log("device list reply was malformed");
    if (!listed) return false;
    this.#lists = { input: listed.input, output: listed.output };
    this.#active = { input: listed.currentInput, output: listed.currentOutput };
    return true;
  }

  async #applyBoth(): Promise<void> {
    // A refusal comes back as false and does not throw, so the speakers still get their turn.
    await this.#apply("input");
    await this.#apply("output");
  }

  /**
   * With a remembered "Headset" that is unplugged, nothing matches, the system default is set and
   * #fallback becomes "Headset". Once it is listed again its own id is set and #fallback returns
   * to null. With no choice the default is set too, but #fallback stays null.
   */
  async #apply(kind: DeviceKind): Promise<boolean> {
    const remembered = (await this.#chosen())[kind];
    const device = remembered && findRemembered(remembered, this.#lists?.[kind] ?? []);
    // It may also have gone between the listing and the command.
    const own = device ? await this.#set(kind, device.id) : "not-found";
    // Only "not-found" leads to the default. After any other failure the default is not tried, and
    // #fallback keeps its value.
    const last = own === "not-found" ? await this.#set(kind, DISCORD_SYSTEM_DEFAULT_DEVICE) : own;
    if (last === "ok") this.#fallback[kind] = own === "ok" ? null : (remembered?.name ?? null);
    return last === "ok";
  }

  async #set(kind: DeviceKind, deviceId: string): Promise<"ok" | "not-found" | "failed"> {
    const type = kind === "input" ? "devices.setInput" : "devices.setOutput";
    const result = await this.#service.requestDevices({ type, deviceId }).catch(discordErrorCode);
    // discordErrorCode turns a rejection into a string, so a string here is an error code and not
    // a reply. All codes but "not-found" are treated alike.
    if (typeof result === "string") return result === "not-found" ? result : "failed";
    const set = readSetDeviceResult(result);
    // Taken from the reply and not from the id that was asked for, so #active shows what the
    // program says it uses.
    if (set) this.#active[kind] = set.current;
    else log("device choice reply was malformed");
    return set ? "ok" : "failed";
  }
}
