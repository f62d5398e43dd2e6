/*
 * Shows the voice-to-text settings: the panel for the speech model, the spoken language and the
 * microphone. The two choices are read from the settings store and saved as soon as they change,
 * with the promise handed to `onSave`. The panel takes its state and its actions from
 * `useModelInstall` and decides which buttons fit that state. The list of microphones follows the
 * devices as they are plugged in and out.
 */
import { useEffect, useState } from "react";

import type { AccessibilitySettings } from "../../../common/settings.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { Select } from "../../widgets/select.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { modelLanguage } from "../speech/speech-transcriber.ts";
import { modelNote } from "./install-words.ts";
import { useModelInstall } from "./use-model-install.ts";

/**
 * `onSave` gets the name of what was changed and the promise of its saving, so the caller can
 * follow how it ends.
 */
interface VoiceToTextProps {
  languageName: (tag: string) => string;
  onSave: (what: string, saving: Promise<unknown>) => void;
}

/** Those that the model writes well. It tells no regions apart. */
const LANGUAGES =
  "ar bg ca cs cy da de el en es et fa fi fr gl he hi hr hu id is it ja ko lt lv mk ms nl no pl pt ro ru sk sl sr sv ta th tl tr uk ur vi zh".split(
    " ",
  );

export function VoiceToTextSettings({ languageName, onSave }: VoiceToTextProps) {
  const language = modelLanguage(useSettingsStore(({ accessibility }) => accessibility.voiceLang));
  const deviceId = useSettingsStore(({ accessibility }) => accessibility.voiceDeviceId);
  const microphones = useMicrophones();
  // The empty id stands for the system default and is never missing. Another id that is not listed
  // gets an option of its own, so the select still shows the saved choice and does not seem to
  // have changed it.
  const isMissing = deviceId !== "" && !microphones.some(({ value }) => value === deviceId);
  // The set adds the current language if the list lacks it, without listing it twice. Sorting
  // comes after the naming, because the order goes by the names that are shown and not by the
  // tags.
  const languages = [...new Set([...LANGUAGES, language])]
    .map((value) => ({ value, label: languageName(value) }))
    .toSorted((a, b) => a.label.localeCompare(b.label));
  // Hands over only the field that changed, so saving the language does not touch the microphone.
  const save = (what: string, change: Partial<AccessibilitySettings>) =>
    onSave(what, useSettingsStore.getState().update(change));
  return (
    <>
      <DictationInstallPanel />
      <SettingRow
        title="Spoken language"
        note="The language that you dictate in, and that your sessions are held in."
        htmlFor="settings-voice-language"
      >
        <Select
          id="settings-voice-language"
          className="settings__choice"
          value={language}
          options={languages}
          onChange={(voiceLang) => save("The spoken language", { voiceLang })}
        />
      </SettingRow>
      <SettingRow
        title="Microphone"
        note="For dictation, and for recording a session on this computer."
        htmlFor="settings-voice-device"
      >
        <Select
          id="settings-voice-device"
          className="settings__choice"
          value={deviceId}
          options={[
            { value: "", label: "System Default" },
            ...microphones,
            ...(isMissing ? [{ value: deviceId, label: "Your choice (not connected)" }] : []),
          ]}
          onChange={(voiceDeviceId) => save("The microphone", { voiceDeviceId })}
        />
      </SettingRow>
    </>
  );
}

/** Listing them opens none. */
function useMicrophones() {
  const [devices, setDevices] = useState<readonly MediaDeviceInfo[]>([]);
  useEffect(() => {
    // Browsers leave `mediaDevices` out where a page is not in a secure context, although the
    // types promise it. The list then stays empty.
    const media = navigator.mediaDevices as MediaDevices | undefined;
    // If listing fails, the devices found last are kept.
    const list = () => void media?.enumerateDevices().then(setDevices, () => undefined);
    list();
    media?.addEventListener("devicechange", list);
    // Must be given the same `list` function that was added, or the listener would outlive the
    // component.
    return () => media?.removeEventListener("devicechange", list);
  }, []);
  // “default” and “communications” are Chromium's aliases for devices that are listed under their
  // own id as well, and the id is empty until the microphone is permitted. Names can be missing
  // too, so a number stands in. It is counted after the filter, so cameras and speakers leave no
  // holes: the first microphone kept is “Microphone 1”.
  return devices
    .filter(
      ({ kind, deviceId }) => kind === "audioinput" && !["", "default", "communications"].includes(deviceId),
    )
    .map(({ deviceId, label }, index) => ({ value: deviceId, label: label || `Microphone ${index + 1}` }));
}

function DictationInstallPanel() {
  const { status, offeredBytes, work, said, install, check, remove, cancel } = useModelInstall();
  // Until the status has been read there is nothing true to show.
  if (!status) return null;
  // A damaged model still has files to remove, so it gets the “Remove” button as well.
  const isThere = status.state === "installed" || status.state === "damaged";
  // The label of the download button, or nothing when there is none to offer. An installed model
  // without an update gives an empty value, and “Check now” takes the place.
  const installs =
    status.state === "installed"
      ? status.update && "Update"
      : { "not-installed": "Install", damaged: "Repair", installing: null }[status.state];
  // `work` disables the buttons together, so one job runs at a time; only “Cancel” stays usable.
  // The progress is a fraction: 30 MB of 120 MB gives 0.25, and a total of 0 is passed on as 0
  // instead of dividing by it.
  return (
    <div className="voice-model" data-testid="voice-model" data-state={status.state}>
      <SettingRow title="Voice-to-text" note={modelNote(status, offeredBytes)}>
        <div className="hvk-actions">
          {status.state === "installing" && <Button onClick={() => void cancel()}>Cancel</Button>}
          {installs && (
            <Button
              icon="download"
              busy={work === "install"}
              disabled={work !== null}
              onClick={() => void install()}
            >
              {installs}
            </Button>
          )}
          {status.state === "installed" && !installs && (
            <Button busy={work === "check"} disabled={work !== null} onClick={() => void check()}>
              Check now
            </Button>
          )}
          {isThere && (
            <Button
              look="quiet"
              busy={work === "remove"}
              disabled={work !== null}
              onClick={() => void remove()}
            >
              Remove
            </Button>
          )}
        </div>
      </SettingRow>
      {status.state === "installing" && (
        <ProgressBar
          label="Speech model downloaded"
          value={status.totalBytes && status.receivedBytes / status.totalBytes}
        />
      )}
      {said && (
        <SeverityNotice severity={said.tone} live>
          {said.text}
        </SeverityNotice>
      )}
    </div>
  );
}
