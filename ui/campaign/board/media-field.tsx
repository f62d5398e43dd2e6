/** Choosing a picture, film or sound: one that the world has, or a file that is then copied into it. */
import { useRef, useState } from "react";
import {
  admitMedia,
  chosenMediaImport,
  describeMediaAdmission,
  MEDIA_CLASS_LABELS,
  type ChosenMediaImport,
  type MediaAdmissionView,
} from "../../../common/campaign/scenes/media-admission.ts";
import { MEDIA_FORMATS, type MediaClass } from "../../../common/campaign/scenes/media-sniff.ts";
import { hasText, messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { type AssetChoice, assetChoices } from "../../editing/assets/asset-choices.ts";
import { persistAssetImport } from "../../editing/assets/asset-import.ts";
import { assetKindOfPath, fileExtension, fileNameOf } from "../../editing/assets/asset-kinds.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useCampaignWorld } from "../campaign-world.ts";
import { CampaignNotice } from "../section-card.tsx";
import { PictureTiles } from "./picture-tiles.tsx";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * A file whose bytes have been read and judged. It may still be refused, so having one is not
 * enough to accept it.
 */
interface Chosen {
  name: string;
  /** Null for a sound that is for this computer alone: whether it can be played, playing it tells. */
  view: MediaAdmissionView | null;
  /** In the world, or on the computer while it is not copied yet. */
  place: { relativePath: string } | { sourcePath: string };
}

/**
 * Each extension has its dot, as the file input's `accept` needs it and as the extensions of paths
 * are compared.
 */
const extensionsOf = (kind: MediaClass) =>
  Object.values(MEDIA_FORMATS)
    .filter(({ mediaClass }) => mediaClass === kind)
    .flatMap(({ extensions }) => extensions.map((extension) => `.${extension}`));

/** The world's files that look like this kind. Their bytes are judged when one is chosen. */
function useWorldMedia(kind: MediaClass, isForHere: boolean): AssetChoice[] {
  useLoaded(useAssetManifestStore);
  const assets = useAssetManifestStore((state) => state.assets);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // A path without an extension passes too, because its name cannot rule it out. A sound for this
  // computer alone skips the test altogether.
  const fits = ({ path }: AssetChoice) =>
    isForHere || ["", ...extensionsOf(kind)].includes(fileExtension(path));
  // The sort works in place, but on the new array that `filter` made, so the list from
  // `assetChoices` keeps its order.
  return assetChoices(entries, assets, { kinds: [kind], threshold })
    .filter(fits)
    .sort((a, b) => byCodeUnits(a.name, b.name));
}

/**
 * Null takes three things together: the sound is for here, its bytes are not recognised, and its
 * name is that of a sound. For a Scene the same bytes give a refusal with its reason, and a file
 * that is refused for another reason stays refused in both cases.
 */
function judged(bytes: Uint8Array, name: string, isForHere: boolean): MediaAdmissionView | null {
  const admission = admitMedia(bytes, name);
  const isOtherSound =
    !admission.admitted && admission.reason === "unrecognised-bytes" && assetKindOfPath(name) === "audio";
  return isForHere && isOtherSound ? null : describeMediaAdmission(admission, name);
}

async function copyIntoWorld(sourcePath: string, name: string): Promise<ChosenMediaImport> {
  // Without a source path there is nothing to copy from, so `chosenMediaImport` is asked without a
  // result and words the outcome.
  if (sourcePath === "") return chosenMediaImport({ canImport: true, sourcePath });
  const lane = assetKindOfPath(name) === "image" ? "image" : "attachment";
  // A failed copy does not reject: its message becomes an `error` beside the other facts, so that
  // the caller gets a refusal to show and not an exception.
  const copy = await persistAssetImport({ lane, sourcePath, destSubfolder: "campaign" }).catch(
    (error: unknown) => ({ error: messageOf(error) }),
  );
  return chosenMediaImport({ canImport: true, sourcePath, ...copy });
}

interface MediaChooserProps {
  kind: MediaClass;
  /** Nothing of it is sent to players, whose devices play fewer formats. */
  isForHere?: boolean;
  /**
   * Gets a path inside the world, after any copying is done, and is called just before
   * `onDismiss`.
   */
  onChoose: (path: string) => void;
  onDismiss: () => void;
}

/**
 * Both ways in, the world's list and the computer's file picker, go through `look`, which reads
 * and judges the bytes. Nothing is copied or handed on until `accept`, so a file that was only
 * looked at leaves no trace in the world.
 */
export function MediaChooser({ kind, isForHere = false, onChoose, onDismiss }: MediaChooserProps) {
  const choices = useWorldMedia(kind, isForHere);
  // Pictures are shown as tiles and other kinds as a list. When the world has none of the kind,
  // neither appears and only the file picker is left.
  const hasTiles = kind === "image" && choices.length > 0;
  const input = useRef<HTMLInputElement>(null);
  const ask = useNewestQuestion();
  const [chosen, setChosen] = useState<Chosen | "reading" | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const noun = MEDIA_CLASS_LABELS[kind].toLowerCase();

  async function look(
    name: string,
    place: Chosen["place"],
    reading: Promise<Uint8Array | null>,
  ): Promise<void> {
    // The question is asked before the wait, so a later choice makes this one stale. If a large
    // film is picked and then a small one, the film's bytes arrive last and are dropped.
    const isWanted = ask();
    setChosen("reading");
    setProblem(null);
    // A read that fails and a read that finds nothing are treated alike, as null.
    const bytes = await reading.catch(() => null);
    if (!isWanted()) return;
    // Null bytes clear the choice. An empty file is different: its array has no bytes but is still
    // an object, so it is judged like the others.
    setChosen(bytes && { name, place, view: judged(bytes, name, isForHere) });
    if (!bytes) setProblem(`Tavro could not read “${name}”.`);
  }

  // While a file is being read there is no `file`, and so nothing that could be accepted.
  const file = chosen === "reading" ? null : chosen;
  const facts = file?.view?.admitted ? file.view.facts : null;
  const lookInWorld = (path: string) =>
    void look(fileNameOf(path), { relativePath: path }, bridge().readAttachmentBytes(path));
  // Marks the choice in the tiles or the list, and tells `accept` that no copy is needed.
  const inWorld = file && "relativePath" in file.place ? file.place.relativePath : null;

  async function accept(): Promise<void> {
    if (!file) return;
    const copy = "sourcePath" in file.place ? await copyIntoWorld(file.place.sourcePath, file.name) : null;
    const path = inWorld ?? copy?.gmLocalPath;
    // Without a path the dialog stays open and shows why, so that another file can be chosen.
    if (!path) return setProblem(copy?.importRefusal ?? null);
    onChoose(path);
    onDismiss();
  }

  // `canAct` compares with null strictly: without a file the view is undefined, which does not
  // count. Only a sound with no verdict passes that way, and everything else needs admitted facts
  // of the wanted kind. A film in a picture's place is admitted, but cannot be used.
  return (
    <FormDialog
      title={`Choose a ${noun}`}
      actLabel={`Use this ${noun}`}
      busyLabel="Copying…"
      canAct={file?.view === null || facts?.mediaClass === kind}
      onAct={accept}
      onDismiss={onDismiss}
      testId="media-chooser"
      wide={hasTiles}
    >
      {hasTiles && <PictureTiles choices={choices} chosenPath={inWorld} onChoose={lookInWorld} />}
      {!hasTiles && choices.length > 0 && (
        <SelectField
          label="From this world"
          allowEmpty
          emptyLabel="Choose one"
          options={choices.map(({ path, name }) => ({ value: path, label: name }))}
          value={inWorld}
          onChange={(path) => (path ? lookInWorld(path) : setChosen(null))}
        />
      )}
      <div className="hvk-actions">
        <Button
          icon="folder-open"
          busy={chosen === "reading"}
          busyLabel="Reading…"
          onClick={() => input.current?.click()}
        >
          From your computer…
        </Button>
        <span className="hvk-note">It is copied into your world.</span>
      </div>
      <input
        ref={input}
        type="file"
        hidden
        accept={isForHere ? `${kind}/*` : extensionsOf(kind).join()}
        data-testid="media-chooser-file"
        onChange={({ target }) => {
          // Closing the picker without a file leaves the earlier choice as it was.
          const picked = target.files?.[0];
          if (!picked) return;
          const bytes = picked.arrayBuffer().then((buffer) => new Uint8Array(buffer));
          // The bytes to judge come from the picked file itself, while the path is kept for the
          // copy that `accept` makes.
          void look(picked.name, { sourcePath: bridge().getPathForDroppedFile(picked) }, bytes);
          // Emptied so that picking the same file once more counts as a change, for instance after
          // it was repaired. The reading has already begun and does not need the input.
          target.value = "";
        }}
      />
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {file?.view?.admitted === false && (
        <CampaignNotice tone="danger" headline={file.view.headline} detail={file.view.detail} />
      )}
      {file && (facts || !file.view) && (
        <p role="status">
          {[file.name, facts && `${facts.formatLabel} ${facts.classLabel.toLowerCase()}`, facts?.duration]
            .filter(hasText)
            .join(" · ")}
        </p>
      )}
      {facts && facts.mediaClass !== kind && (
        <SeverityNotice severity="danger" live>
          This is a {facts.classLabel.toLowerCase()}, and a {noun} is needed here.
        </SeverityNotice>
      )}
      {facts?.nameWarning && <SeverityNotice severity="warn">{facts.nameWarning}</SeverityNotice>}
    </FormDialog>
  );
}

interface MediaFieldProps {
  label: string;
  kind: MediaClass;
  path: string | undefined;
  /**
   * Undefined means that the file was taken away, which is offered only when the field is not
   * required.
   */
  onChange: (path: string | undefined) => void;
  /** It can be changed, but not taken away. */
  required?: boolean;
}

/**
 * Shows what is chosen and opens the chooser. It does not pass `isForHere`, so only formats that
 * players' devices can show or play are accepted here.
 */
export function MediaField({ label, kind, path, onChange, required = false }: MediaFieldProps) {
  // The chooser is mounted only while this is true, so each opening starts with no choice and no
  // old problem.
  const [isChoosing, setChoosing] = useState(false);
  const { fileNames } = useCampaignWorld();
  const noun = label.toLowerCase();
  return (
    <div className="board-row">
      <span className={path ? "hvk-cue__text hvk-clip" : "hvk-cue__text hvk-note"} title={path}>
        {path ? (fileNames.get(path) ?? fileNameOf(path)) : `No ${noun}`}
      </span>
      <Button
        size="small"
        aria-label={`${path ? "Change" : "Choose"} the ${noun}`}
        onClick={() => setChoosing(true)}
      >
        {path ? "Change…" : "Choose…"}
      </Button>
      {path && !required && (
        <IconButton
          small
          look="quiet"
          icon="x"
          label={`Remove the ${noun}`}
          onClick={() => onChange(undefined)}
        />
      )}
      {isChoosing && <MediaChooser kind={kind} onChoose={onChange} onDismiss={() => setChoosing(false)} />}
    </div>
  );
}
