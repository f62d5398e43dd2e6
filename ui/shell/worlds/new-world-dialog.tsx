/*
 * Asks for the name, template, preset and profile of a new world, then makes it. The host shows
 * the dialog while the world store holds an offer, and the dialog keeps the answers in its own
 * state until they go to createWorld. That function stores the tour setting first, has the store
 * make the world, and only with the world open starts the tour and saves the profile. A refusal
 * comes back as an answer, which the dialog throws for the form to show. Templates and presets
 * load meanwhile, and their fields appear only when there is something to choose.
 */
import { useEffect, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { TemplateSummary } from "../../../common/schemas.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { worldFolderNameFor } from "../../../common/world-folder-name.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSchemaPresetsStore } from "../../store/schema-presets-store.ts";
import type { NewWorldAnswer, NewWorldChoices, NewWorldOffer } from "../../store/world-state.ts";
import {
  EMPTY_WORLD_PROFILE,
  useWorldProfileStore,
  type WorldProfile,
} from "../../store/world-profile-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { moveBetweenRadios } from "../../widgets/radio-keys.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useSettingsStore } from "../../store/settings-store.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { WorldProfileFields } from "./new-world-profile-fields.tsx";
import { TemplateCard } from "./new-world-template-card.tsx";

/**
 * Chosen before the list of templates arrives, and sent as it is when the list fails or holds a
 * single template, since no cards are shown then.
 */
const DEFAULT_TEMPLATE = "default";

/** Asks what a new world is to be, once a folder without one was chosen. */
export function NewWorldDialogHost() {
  // The dialog has no open flag of its own: it is there exactly as long as the store has an offer.
  const offer = useWorldStore((world) => world.newWorld);
  // Another folder starts the questions afresh.
  return offer && <NewWorldDialog key={offer.folder} offer={offer} />;
}

/** Makes the world and opens it; answers why not when it was not made. */
async function createWorld(
  choices: NewWorldChoices,
  profile: WorldProfile,
  runTour: boolean,
): Promise<NewWorldAnswer> {
  // Read before the next step overwrites it, so that a refusal can put it back. With false stored
  // and the tour unticked, true is written first, and a refusal writes false again.
  const { tutorialCompleted } = useSettingsStore.getState();
  // Kept before the world opens, for the tour starts with it.
  await rememberTour(!runTour);
  let answer: NewWorldAnswer;
  // A thrown error becomes the same kind of answer as a refusal, so both restore the tour setting
  // below.
  try {
    answer = await useWorldStore.getState().createNewWorld(choices);
  } catch (error) {
    answer = { ok: false, message: messageOf(error) };
  }
  if (!answer.ok) {
    await rememberTour(tutorialCompleted);
    return answer;
  }
  // The world can be made and still not be open. The answer stays a success, but the tour, the
  // preset message and the profile are left out, as they are meant for an open world.
  if (useWorldStore.getState().status !== "ready") return answer;
  if (runTour) useUiStore.getState().startTour();
  // The message is awaited, so the profile is saved only after it, while the tour has already been
  // started.
  if (answer.presetProblem) {
    await alertDialog(answer.presetProblem, { title: "Your world is ready, but without your preset" });
  }
  await saveProfile(profile);
  return answer;
}

/** No world stays unmade because this was not kept. */
async function rememberTour(isCompleted: boolean): Promise<void> {
  try {
    await useSettingsStore.getState().setTutorialCompleted(isCompleted);
  } catch (error) {
    console.warn("[devadidov] whether the tour was taken could not be kept:", error);
  }
}

async function saveProfile(profile: WorldProfile): Promise<void> {
  // A genre name is kept only beside the genre "other", so these two fields tell whether anything
  // was answered. With both open there is nothing to write.
  if (profile.world_type === null && profile.genre === null) return;
  // The world exists by now, so a failure is told in a message of its own. Passed on, it would
  // reach the form as if the world had not been made.
  try {
    await useWorldProfileStore.getState().save(profile);
  } catch (error) {
    await alertDialog(
      `${withReason("Your world is ready, but its type and genre were not saved:", error)} You can set them again under Settings, World.`,
      { title: "Type and genre not saved" },
    );
  }
}

function NewWorldDialog({ offer }: { offer: NewWorldOffer }) {
  const cancel = useWorldStore((world) => world.cancelNewWorld);
  // Under the folder's own name, the world's files would lie among whatever the folder holds.
  const [name, setName] = useState(offer.empty ? offer.folderName : "");
  const [templateId, setTemplateId] = useState(DEFAULT_TEMPLATE);
  // Undefined means no preset, and the key is then left out of the choices altogether.
  const [presetId, setPresetId] = useState<string>();
  const [profile, setProfile] = useState(EMPTY_WORLD_PROFILE);
  // Read once, when the dialog opens. createWorld changes the same setting while the dialog is
  // still there, and the tick must not follow it.
  const [runTour, setRunTour] = useState(() => !useSettingsStore.getState().tutorialCompleted);
  const templates = useTemplates();
  const presets = useSchemaPresetsStore((state) => state.presets);
  // The void drops the promise, because React takes whatever an effect returns for its cleanup
  // function.
  useEffect(() => void useSchemaPresetsStore.getState().load(), []);

  // FormDialog learns of a refusal only through the rejected promise. An answer that was merely
  // returned would look like success.
  const make = async () => {
    const answer = await createWorld({ name, templateId, ...(presetId && { presetId }) }, profile, runTour);
    if (!answer.ok) throw new Error(answer.message);
  };
  return (
    <FormDialog
      wide
      title="Make a new world"
      actLabel="Make this world"
      busyLabel="Making your world…"
      canAct={name.trim() !== ""}
      onAct={make}
      onDismiss={cancel}
      testId="new-world"
    >
      {(isMaking) => (
        <>
          <TextField
            label="Name"
            value={name}
            onChange={setName}
            placeholder="e.g. The Tessmark"
            hint={placeText(offer, name)}
            voice={false}
            data-autofocus
            data-testid="new-world-name"
          />
          {templates.length > 1 && (
            <div>
              <p className="hvk-field__label" id="new-world-template">
                Template
              </p>
              <div
                className="nw-cards"
                role="radiogroup"
                aria-labelledby="new-world-template"
                onKeyDown={moveBetweenRadios}
              >
                {templates.map((template) => (
                  <TemplateCard
                    key={template.id}
                    template={template}
                    selected={template.id === templateId}
                    onPick={() => setTemplateId(template.id)}
                  />
                ))}
              </div>
            </div>
          )}
          {presets.length > 0 && (
            <SelectField
              label="Entry types from a preset"
              optional
              value={presetId}
              onChange={setPresetId}
              options={presets.map((preset) => ({ value: preset.id, label: preset.name }))}
              emptyLabel="No preset"
              data-testid="new-world-preset"
            />
          )}
          <WorldProfileFields value={profile} onChange={setProfile} disabled={isMaking} />
          <TickBox checked={runTour} onChange={setRunTour} data-testid="new-world-tour">
            Show me around when it is ready
          </TickBox>
        </>
      )}
    </FormDialog>
  );
}

/**
 * Compares the typed name with the folder name that can be made of it. "Mira: part 1?" becomes
 * "Mira- part 1-", so the changed name is announced; "Mira, part 1 " differs only by the space at
 * its end, which is trimmed, and gets the plain sentence.
 */
function placeText({ folder, folderName, ownFolderRequired }: NewWorldOffer, name: string): string {
  const newName = worldFolderNameFor(name);
  // The chosen folder itself is used only if the offer allows it and the name still matches. In an
  // empty folder "Mira", typing "Mira 2" announces a folder inside it.
  if (!ownFolderRequired && newName === folderName) return `Kept in ${folder}`;
  const place = `Tavro makes a folder of its own for it in ${folder}`;
  // Null means that no folder name came of the input, so there is no other name to announce.
  return newName === null || newName === name.trim()
    ? place
    : `${place}. Not every computer takes this name for a folder, so your world will be called “${newName}”.`;
}

function useTemplates(): readonly TemplateSummary[] {
  const [templates, setTemplates] = useState<readonly TemplateSummary[]>([]);
  useEffect(() => {
    // The list can arrive after the dialog was closed. The cleanup turns this off, and the late
    // answer is dropped.
    let isThere = true;
    bridge()
      .gameSystemListTemplates()
      .then(
        (found) => isThere && setTemplates(found),
        // The default template needs no list.
        (error: unknown) => console.warn("[devadidov] the templates could not be listed:", error),
      );
    return () => {
      isThere = false;
    };
  }, []);
  return templates;
}
