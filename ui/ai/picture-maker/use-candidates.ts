/** Picture candidates that the person's own image server paints for an entry. */
import { useEffect, useRef, useState } from "react";
import { create } from "zustand";

import {
  candidatesFolder,
  type ComfyFailure,
  type ComfyResult,
  type EntryBatchesResult,
  type EntryCandidateBatch,
  isArtEligibleEntryType,
  isSlug,
  type ListEntryBatchesRequest,
} from "../../../common/ai/pictures/image-candidates.ts";
import { renewAddresses, worldAssetUrlFor } from "../../../common/asset-url.ts";
import { ASSET_MANIFEST_PATH } from "../../../common/assets.ts";
import { counted } from "../../../common/display-words.ts";
import { pictureFieldOf } from "../../../common/schemas.ts";
import { messageOf, textOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { ensureAssetEntryForFile } from "../../editing/assets/asset-entries.ts";
import type { PictureMakerProps } from "../../editing/assets/picture-maker-slot.ts";
import { entryPicture } from "../../entries/entry-picture.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { asLongRun } from "../../services/long-runs.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { saveInWorld } from "../../store/world-commits.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";

/**
 * How long a finished picture may lie on disk before a visible window shows it.
 */
const LOOK_EVERY_MS = 2000;

/**
 * No value stands for both "never ordered" and "ended well"; the pictures themselves tell the two
 * apart.
 */
type Painting =
  | { kind: "painting"; count: number }
  | { kind: "failed"; message: string; detail: string | undefined };

/** By entry and world. The server goes on while the person is on another screen, or in another world. */
const usePaintings = create<Readonly<Record<string, Painting | undefined>>>()(() => ({}));

export interface PaintingOrder {
  description: string;
  presetId: string;
  batchSize: number;
}

/**
 * Both numbers count from 0 and are what the core needs to find the picture again.
 */
export interface Candidate {
  batchN: number;
  candidateIdx: number;
  /** World-relative. */
  path: string;
}

/**
 * The dialog asks this before it offers the own server at all.
 */
export const canHaveCandidates = (row: LoadedEntry): boolean =>
  isArtEligibleEntryType(row.type) && isSlug(fileIdOf(row));

export function useCandidates(row: LoadedEntry, onPortrait: PictureMakerProps["onKept"]) {
  const world = useWorldStore(({ path }) => path);
  // The uid is preferred because it does not change with the path of the file. The world is added
  // since two worlds can hold the same relative path.
  const key = `${textOrEmpty(row.entry["object_uid"]) || row.relativePath} ${world}`;
  const painting = usePaintings((all) => all[key]);
  // True for a run of any entry in any world. Finished runs leave an undefined value under their
  // key, hence the `?.`.
  const isAnyPainted = usePaintings((all) => Object.values(all).some((one) => one?.kind === "painting"));
  const request = { entryType: row.type, entryId: fileIdOf(row) };
  const { candidates, problem, forget } = useCandidatesOnDisk(request, painting);
  const { attempt, ...taking } = useAttempt();
  const latest = useRef(onPortrait);
  // Runs after each render. `promote` waits several times before it reports, and must then call
  // the callback of the newest render, not the one it started with.
  useEffect(() => void (latest.current = onPortrait));

  async function paint({ batchSize, ...order }: PaintingOrder): Promise<void> {
    const run = {
      name: `Painting ${counted(batchSize, "picture")} of ${row.entry.name}`,
      remedy: "It ends when Tavro is closed. What was painted stays.",
    };
    // Seeds count up from it, and by its own choice the server would paint the very same pictures again.
    const baseSeed = Math.floor(Math.random() * 2 ** 32);
    // `setState` merges, so runs of other entries keep their place in the record.
    usePaintings.setState({ [key]: { kind: "painting", count: batchSize } });
    // A rejected call becomes an ordinary failure here. Otherwise the entry would stay at
    // "painting" and the removal would be held back for good.
    const answer = await asLongRun(run, () =>
      bridge().comfyGenerateCandidates({ ...request, ...order, options: { batchSize, baseSeed } }),
    ).catch(failed);
    usePaintings.setState({
      [key]: answer.ok ? undefined : { kind: "failed", message: answer.message, detail: answer.detail },
    });
  }

  async function promote({ batchN, candidateIdx }: Candidate): Promise<void> {
    const paths = [row.relativePath, ASSET_MANIFEST_PATH];
    const answer = await saveInWorld(paths, `Add a portrait to ${row.entry.name}`, (core) =>
      core.comfyPromoteCandidate({ ...request, batchN, candidateIdx }),
    );
    const { destination } = requireDone(answer);
    const portrait = placeInWorld(destination, "images");
    // A later portrait is written to the same file, and its address has to change for the new one
    // to be seen.
    renewAddresses(portrait);
    // A form that is open lists the picture by then, and does not take it twice.
    await useWorldStore.getState().takeInChanges();
    // `showAtTop` reads the manifest to find out which picture is shown, so this has to be
    // finished first.
    await useAssetManifestStore.getState().refresh();
    // The person may have changed worlds during the waits above. From here on the code would write
    // to the store of the other world.
    if (useWorldStore.getState().path !== world) return;
    await showAtTop(row, portrait);
    // Comes last, so whoever reacts to it finds the entry already showing the portrait.
    latest.current(portrait, true);
  }

  async function removeAll(): Promise<void> {
    // Measures all candidates of the world, not just this entry's, since that is what will be
    // deleted. A failure throws, so nothing is asked or removed.
    const { fileCount, entryCount, bytes } = requireDone(await bridge().comfyMeasureCandidates());
    // 1572864 bytes give "1.5"; a few thousand bytes give "0.0".
    const megabytes = (bytes / 2 ** 20).toFixed(1);
    const isSure = await confirmDialog(
      `${counted(fileCount, "picture")} of ${counted(entryCount, "entry", "entries")}, ${megabytes} MB in all, will be deleted permanently. What became a portrait stays.`,
      {
        title: "Remove all candidates of this world?",
        okLabel: "Remove them",
        cancelLabel: "Keep them",
        danger: true,
      },
    );
    if (!isSure) return;
    // Whatever its name suggests, this call deletes the candidates. It must stay behind the
    // question above.
    requireDone(await saveInWorld([], "", (core) => core.comfyConfirmPack()));
    // The next batch begins with the same names.
    renewAddresses(candidatesFolder());
    forget();
  }

  return {
    candidates,
    painting,
    isAnyPainted,
    isBusy: taking.isBusy,
    problem: taking.problem ?? problem,
    // Does not go through `attempt`: a run may take long and has its own record of progress and
    // failure. The two below do, and so share `isBusy` and `problem`.
    paint: (order: PaintingOrder) => void paint(order),
    promote: (candidate: Candidate) => void attempt(() => promote(candidate)),
    removeAll: () => void attempt(removeAll),
  };
}

/** Newest batch first. A picture is among them as soon as it is painted. */
function useCandidatesOnDisk(
  { entryType, entryId }: ListEntryBatchesRequest,
  painting: Painting | undefined,
) {
  // Null until the first answer, and again after `forget`.
  const [answer, setAnswer] = useState<EntryBatchesResult | ReturnType<typeof failed> | null>(null);
  const ask = useNewestQuestion();
  // `painting` is among the dependencies so that the start and the end of a run cause a look at
  // once, rather than at the next tick.
  useEffect(() => {
    const look = () => {
      // Looks can overlap. An answer counts only while no newer question has been asked, so a slow
      // old one cannot replace a newer list.
      const isWanted = ask();
      void bridge()
        .comfyListEntryBatches({ entryType, entryId })
        .catch(failed)
        .then((given) => isWanted() && setAnswer(given));
    };
    look();
    // A hidden window skips its turns but keeps the timer, so the list catches up within one
    // interval of being shown again.
    const timer = setInterval(() => document.hidden || look(), LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, [ask, entryType, entryId, painting]);
  // `toReversed` makes a copy; reversing the state itself would turn the order around at each
  // render. After a failed look the list is empty and the message is shown, until a later look
  // succeeds.
  return {
    candidates: answer?.ok ? answer.batches.toReversed().flatMap(candidatesOf) : [],
    problem: answer?.ok === false ? answer.message : null,
    forget() {
      // Asked only to outdate a look that is still under way, which could bring the deleted
      // pictures back.
      ask();
      setAnswer(null);
    },
  };
}

function candidatesOf({ batchN, candidatePaths }: EntryCandidateBatch): Candidate[] {
  return candidatePaths.map((file) => {
    const path = placeInWorld(file, "_assets");
    // Takes the digits right before ".png": "batch-0/candidate-01.png" gives "01" and so 1. The
    // number of the batch is not matched.
    return { batchN, candidateIdx: Number(/\d+(?=\.png$)/.exec(path)), path };
  });
}

/** The core names files by their absolute paths. Below `folder` nothing has its name. */
const placeInWorld = (file: string, folder: "images" | "_assets"): string => {
  // "C:\w\images\generated\place\mill.png" becomes "images/generated/place/mill.png". The last
  // match is taken because folders above the world may have the same names. Without a match, -1 +
  // 1 is 0 and the whole path comes back.
  const path = file.replaceAll("\\", "/");
  return path.slice(path.lastIndexOf(`/${folder}/generated/`) + 1);
};

/** An entry shows the picture that it names, else its first. The new one is the last. */
async function showAtTop({ entry: { id }, type }: LoadedEntry, portrait: string): Promise<void> {
  const { entries, path, updateEntry } = useWorldStore.getState();
  const schema = schemaOf(useSchemasStore.getState().schemas, type);
  const field = pictureFieldOf(schema);
  // Looked up anew, because the row that was passed in is older than the promotion, and saving it
  // would undo what has been taken in since.
  const row = findEntryById(entries, id, type);
  if (!row || !field) return;
  const { src } = entryPicture(row, schema, entries, path, useAssetManifestStore.getState().assets);
  // The portrait is at the top already, as when the entry has no other picture. No link is needed
  // then, and no asset entry is made.
  if (src === worldAssetUrlFor(portrait)) return;
  // The file is called after the entry, which may be hidden.
  const link = wikiLink(
    await ensureAssetEntryForFile(portrait, textOrEmpty(row.entry["spoiler_level"]) || "public"),
  );
  // Only the picture field changes, for example from '[[sails]]' to '[[mill-2]]'. The asset entry
  // has to exist by now for the link to lead anywhere.
  await updateEntry({ ...row, entry: { ...row.entry, [field]: link } });
}

/**
 * Gives a thrown error the shape of a failed answer, so callers check `ok` and nothing else.
 */
const failed = (error: unknown): Omit<ComfyFailure, "reason"> => ({ ok: false, message: messageOf(error) });

/**
 * The opposite way: a failed answer becomes an exception, which ends the action early and lets
 * `attempt` show the message.
 */
function requireDone<What>(answer: ComfyResult<What>): What {
  if (!answer.ok) throw new Error(answer.message);
  return answer;
}
