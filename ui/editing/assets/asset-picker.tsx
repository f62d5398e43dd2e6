import { useEffect, useMemo, useRef, useState } from "react";
import { withReason } from "../../../common/display-words.ts";
import { cardPictureAddress, worldAssetUrlFor } from "../../../common/asset-url.ts";
import { messageOf, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useEditedType } from "../form/use-edit-controller.ts";
import { assetChoices, pickerWording, type AssetChoice } from "./asset-choices.ts";
import { ensureAssetEntryForFile } from "./asset-entries.ts";
import { importWorldAsset, type ImportedAsset } from "./asset-import.ts";
import { assetKindGlyph, isImageKind, type AssetKind } from "./asset-kinds.ts";
import { bringInFiles, useFileDrop } from "./file-drop.ts";
import { useDrawPictureMaker } from "./picture-maker-slot.ts";

const PICTURES: readonly AssetKind[] = ["image", "vector"];
/** Fewer files than this are found with the eye. */
const SEARCHED_FROM = 13;

export interface ImageAssetPickerDialogProps {
  kinds?: readonly AssetKind[] | undefined;
  /** Several may be picked, in an order. */
  multiple?: boolean | undefined;
  /** The entry whose own pictures are offered first. */
  ownPicturesOf?: string | undefined;
  /** Its type, outside of its form. */
  ownerType?: string | undefined;
  /** For a text, which no later portrait may change. */
  forText?: boolean | undefined;
  /** Opens with the picture maker, and closes with it. */
  startsMaking?: boolean | undefined;
  /** Gets a wiki link to the asset entry. */
  onSelect: (link: string) => void;
  /** Gets the ids of the asset entries, in the order of picking. */
  onSelectMany?: ((assetIds: readonly string[]) => void) | undefined;
  onDismiss: () => void;
}

/** Chooses among the pictures and files of the world. */
export function ImageAssetPickerDialog(props: ImageAssetPickerDialogProps) {
  const { kinds = PICTURES, multiple = false, ownPicturesOf, onSelect, onSelectMany, onDismiss } = props;
  const entries = useWorldStore((world) => world.entries);
  const assets = useAssetManifestStore((state) => state.assets);
  const status = useLoaded(useAssetManifestStore);
  const threshold = useSpoilerThreshold();
  const editedType = useEditedType(ownPicturesOf);
  const owner = findEntryById(entries, ownPicturesOf ?? "", props.ownerType ?? editedType);
  const choices = useMemo(
    () => assetChoices(entries, assets, { kinds, ownPicturesOf: owner, threshold }),
    [entries, assets, kinds, owner, threshold],
  );
  const [search, setSearch] = useState("");
  const [picked, setPicked] = useState<readonly string[]>([]);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const drawPictureMaker = useDrawPictureMaker();
  const [isMaking, setMaking] = useState(props.startsMaking === true);
  const words = pickerWording(kinds);
  const wanted = foldForSearch(search.trim());
  const isEmpty = choices.length === 0;
  const shown = choices.filter(({ name, path }) => foldForSearch(`${name} ${path}`).includes(wanted));

  async function work(action: () => Promise<void>): Promise<void> {
    setBusy(true);
    setProblem(null);
    try {
      await action();
    } catch (error) {
      setProblem(messageOf(error));
    } finally {
      setBusy(false);
    }
  }
  // One after another: each new entry takes a name that is free only then.
  const finish = (paths: readonly string[], made?: string) =>
    work(async () => {
      const ids: string[] = [];
      // The file of a picture that was made is called after its entry, which may be hidden.
      const level = textOrEmpty(owner?.entry["spoiler_level"]) || "public";
      const own = new Set([made, ...recordsIn(owner?.entry["images"]).map((image) => image["path"])]);
      for (const path of paths)
        ids.push(await ensureAssetEntryForFile(path, own.has(path) ? level : "public"));
      if (multiple && onSelectMany) onSelectMany(ids);
      else if (ids[0] !== undefined) onSelect(wikiLink(ids[0]));
    });
  const press = ({ path }: AssetChoice) => {
    if (!multiple) void finish([path]);
    else setPicked(picked.includes(path) ? picked.filter((one) => one !== path) : [...picked, path]);
  };
  /** What fits is chosen; the rest is in the world for other uses. */
  const takeNew = (assets: readonly ImportedAsset[]) => {
    const fitting = assets.filter(({ kind }) => kinds.length === 0 || kinds.includes(kind));
    const other = assets.find((asset) => !fitting.includes(asset));
    if (other) setProblem(`“${other.filename}” is among the world’s assets now, but does not fit here.`);
    const [first] = fitting;
    if (!first) return;
    if (!multiple || !onSelectMany) onSelect(wikiLink(first.assetId));
    else if (picked.length > 0) setPicked([...picked, ...fitting.map(({ filePath }) => filePath)]);
    else onSelectMany(fitting.map(({ assetId }) => assetId));
  };
  const upload = () =>
    work(async () => {
      const dialog = kinds.length > 0 && kinds.every(isImageKind) ? "pictures" : undefined;
      const asset = await importWorldAsset(undefined, dialog).catch((error: unknown) => {
        throw new Error(withReason("The file was not added:", error));
      });
      if (asset) takeNew([asset]);
      else if (isEmpty) onDismiss();
    });
  // There is nothing to choose from yet, so whoever wants a picture is asked for its file at once, and for nothing else.
  const isFirst = isEmpty && !isMaking && problem === null;
  const isKnown = status === "ready" || status === "error";
  const hasAsked = useRef(false);
  useEffect(() => {
    if (!isFirst || !isKnown || hasAsked.current) return;
    hasAsked.current = true;
    void upload();
  });
  const dropTarget = useFileDrop((paths) => {
    void work(async () => takeNew(await bringInFiles(multiple ? paths : paths.slice(0, 1))));
  }, isBusy);

  const canMake = drawPictureMaker !== null && ownPicturesOf !== undefined && kinds.includes("image");
  if (canMake && isMaking) {
    return drawPictureMaker({
      entryId: ownPicturesOf,
      owner: props.forText ? undefined : owner,
      onDismiss: props.startsMaking ? onDismiss : () => setMaking(false),
      // Should its entry fail to be made, the picker says so, with the picture among its tiles.
      onKept: (path, isListed) => {
        // A portrait is among the entry's pictures, and at its top, by itself.
        const isDone = isListed && (props.startsMaking || multiple);
        if (isDone && picked.length === 0) onDismiss();
        else void finish(isDone ? picked : [...picked, path], path).then(() => setMaking(false));
      },
    });
  }

  if (isFirst) return null;
  const makeButton = canMake && (
    <Button look="quiet" icon="sparkles" disabled={isBusy} onClick={() => setMaking(true)}>
      Make a picture
    </Button>
  );
  const uploadButton = (
    <Button
      look={isEmpty ? "primary" : "quiet"}
      busy={isBusy}
      busyLabel={words.uploading}
      onClick={() => void upload()}
    >
      {words.upload}
    </Button>
  );

  return (
    <AppDialog
      wide
      top
      title={words.title}
      onClose={isBusy ? undefined : onDismiss}
      data-testid="asset-picker"
      actions={
        <>
          {!isEmpty && uploadButton}
          {!isEmpty && makeButton}
          <Button look="quiet" disabled={isBusy} onClick={onDismiss}>
            Not now
          </Button>
          {isEmpty && makeButton}
          {isEmpty && uploadButton}
          {multiple && !isEmpty && (
            <Button
              look="primary"
              disabled={picked.length === 0}
              busy={isBusy}
              onClick={() => void finish(picked)}
              data-testid="asset-picker-done"
            >
              {picked.length > 1 ? `Put in ${picked.length} pictures` : "Put it in"}
            </Button>
          )}
        </>
      }
    >
      <div className="hvk-picker-place" {...dropTarget}>
        {choices.length >= SEARCHED_FROM && (
          <SearchInput label="Find a file" value={search} onChange={setSearch} data-autofocus="" />
        )}
        {problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )}
        {shown.length === 0 ? (
          <p className="hvk-text hvk-picker__empty">
            {choices.length > 0 ? "No file has this in its name." : words.empty}
          </p>
        ) : (
          <div className="hvk-picker">
            {shown.map((choice) => (
              <AssetTile
                key={choice.path}
                choice={choice}
                place={picked.indexOf(choice.path) + 1}
                onPress={() => press(choice)}
              />
            ))}
          </div>
        )}
      </div>
      {words.note && <p className="hvk-note">{words.note}</p>}
    </AppDialog>
  );
}

interface AssetTileProps {
  choice: AssetChoice;
  /** In the order of picking, from 1; 0 when it is not picked. */
  place: number;
  onPress: () => void;
}

function AssetTile({ choice: { path, name, kind, entryId }, place, onPress }: AssetTileProps) {
  const [isMissing, setMissing] = useState(false);
  // The register keeps the row of a file that is in the Bin.
  if (isMissing && entryId === undefined) return null;
  const hasPicture = isImageKind(kind) && !isMissing;
  return (
    <button
      type="button"
      className="hvk-picker__tile"
      aria-pressed={place > 0}
      title={name}
      onClick={onPress}
    >
      {hasPicture ? (
        <img
          src={cardPictureAddress(worldAssetUrlFor(path))}
          alt=""
          loading="lazy"
          onError={() => setMissing(true)}
        />
      ) : (
        <span className="hvk-picker__glyph" aria-hidden="true">
          {isImageKind(kind) ? "🖼" : assetKindGlyph(kind)}
        </span>
      )}
      <span className="hvk-clip">{name}</span>
      {place > 0 && <span className="hvk-picker__place">{place}</span>}
    </button>
  );
}
