/*
 * Lets a person choose the microphone and speakers for Discord voice and test the microphone.
 * Mounting it refreshes the shared store, which the panel and both fields read; a choice goes back
 * through that store, and its answer redraws them all. The microphone test gets its device from
 * the same snapshot, so it follows the selection.
 */
import { useEffect } from "react";

import {
  type AudioDeviceSetFailure,
  type DeviceKind,
  SYSTEM_DEFAULT,
} from "../../common/discord/audio-devices.ts";
import { isLinked } from "../../common/discord/link.ts";
import { Button } from "../widgets/button.tsx";
import { ProgressBar } from "../widgets/progress-bar.tsx";
import { SelectField } from "../widgets/select-field.tsx";
import { ServiceNotice } from "../widgets/service-notice.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { type ChosenMicrophone, deviceFallbackNotices } from "./audio-device-rules.ts";
import { useAudioDevicesStore } from "./audio-devices-store.ts";
import { useConnectionsStore } from "./connections-store.ts";
import { useMicrophoneTest } from "./use-microphone-test.ts";

const FAILURE_TEXT: Record<AudioDeviceSetFailure, string> = {
  "invalid-device": "That device is no longer connected, so your choice was not changed.",
  unavailable: "Discord voice isn’t running, so your choice was not changed.",
  failed: "Discord didn’t switch to that device. Try again, or choose another.",
};

export function AudioDevicesPanel({ id }: { id: string }) {
  const { devices, isRefreshing, failure, refresh } = useAudioDevicesStore();
  // Only the yes or no of the link is selected, so other status changes do not trigger another
  // refresh.
  const hasLink = useConnectionsStore(({ status }) => isLinked(status));
  // A Disconnect stops the program that lists them.
  useEffect(() => void refresh(), [refresh, hasLink]);

  // The searching text and the retry notice appear only while no list is ready. A refresh over a
  // ready list leaves the fields in place.
  if (!devices.ready) {
    return (
      <div id={id} className="discord-devices__panel">
        {isRefreshing ? (
          <p className="hvk-note" role="status">
            Looking for microphones and speakers…
          </p>
        ) : (
          <ServiceNotice why="unreachable" onRetry={refresh}>
            The microphones and speakers can’t be listed right now.
          </ServiceNotice>
        )}
      </div>
    );
  }
  const { selectedInput, fallback } = devices;
  // A fallback means the chosen microphone is missing and the default is in use, so the test has
  // to listen to the default as well. The same flag sets the key below: a different device
  // remounts the test, and no state from the previous one carries over.
  const systemDefault = selectedInput.id === SYSTEM_DEFAULT.id || fallback.input !== null;
  return (
    <div id={id} className="discord-devices__panel">
      <div className="discord-devices__choices">
        <DeviceField kind="input" label="Microphone" />
        <DeviceField kind="output" label="Speakers" />
      </div>
      {failure && (
        <SeverityNotice severity="warn" live>
          {FAILURE_TEXT[failure]}
        </SeverityNotice>
      )}
      {deviceFallbackNotices(devices).map(({ kind, text }) => (
        <SeverityNotice key={kind} severity="warn" live>
          {text}
        </SeverityNotice>
      ))}
      <MicrophoneTest
        key={systemDefault ? SYSTEM_DEFAULT.id : selectedInput.id}
        systemDefault={systemDefault}
        name={systemDefault ? null : selectedInput.name}
      />
    </div>
  );
}

function DeviceField({ kind, label }: { kind: DeviceKind; label: string }) {
  const { devices, choose } = useAudioDevicesStore();
  // Selected is what the person chose and active is what is in use. They can differ, so the active
  // one is shown as a hint and not as the value.
  const [selected, active] =
    kind === "input"
      ? [devices.selectedInput, devices.activeInput]
      : [devices.selectedOutput, devices.activeOutput];
  // The system default is put in front of the list, so it can be chosen even when no device is
  // listed.
  const listed = [SYSTEM_DEFAULT, ...devices[kind]];
  // With a fallback reported, a listed device that merely shares the name is not accepted as the
  // chosen one.
  const isMissing = devices.fallback[kind] !== null;
  // A device that came back under a new id is still the chosen one.
  const shown =
    listed.find(({ id }) => id === selected.id) ??
    (isMissing ? undefined : listed.find(({ name }) => name === selected.name));
  // The field still needs an option for its value, so a missing device is added as a disabled one.
  // A chosen "Headset" that is gone reads "Headset (not connected)".
  const absent = shown
    ? []
    : [{ value: selected.id, label: `${selected.name} (not connected)`, disabled: true }];
  // The value is the id from the current list where one was found, so a device with a new id still
  // shows as selected. An undefined id from the field is taken as the system default.
  return (
    <SelectField
      label={label}
      hint={active ? `In use: ${active.name}` : undefined}
      allowEmpty={false}
      value={(shown ?? selected).id}
      options={[...listed.map(({ id, name }) => ({ value: id, label: name })), ...absent]}
      onChange={(id = SYSTEM_DEFAULT.id) => void choose(kind, id)}
    />
  );
}

function MicrophoneTest(chosen: ChosenMicrophone) {
  // The level is drawn only while listening; the text stays in place as a status, so its changes
  // can be announced.
  const { isListening, level, text, toggle } = useMicrophoneTest(chosen);
  return (
    <div className="discord-devices__test">
      <Button onClick={toggle}>{isListening ? "Stop the test" : "Test microphone"}</Button>
      <div>
        <p className="hvk-note" role="status">
          {text}
        </p>
        {isListening && <ProgressBar value={level} label="Microphone level" />}
      </div>
    </div>
  );
}
