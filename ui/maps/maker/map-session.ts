/**
 * Ties the map maker to the entry that is being edited. A save goes in this order, and each file is replaced whole:
 * 1. A drawing on the disk that was damaged, or changed since it was read, is kept under another name.
 * 2. The painted layers. A crash here leaves the old drawing, perhaps with newer paint.
 * 3. The drawing. From here on a crash leaves the new one.
 * 4. The render for cards, whose failure stops nothing.
 * 5. The entry, with its pins and the drawing's path, which the edit controller saves.
 */
import { dequal } from "dequal";
import { createStore } from "zustand/vanilla";

import { withReason } from "../../../common/display-words.ts";
import { isMapDrawingPath, keptDrawingPathFor, mapRenderPathFor } from "../../../common/maps/map-paths.ts";
import { sha256Hex } from "../../../common/sha256.ts";
import { isMapping, textOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import { createLayerPaints } from "../files/layer-paint.ts";
import {
  blankDrawingFor,
  drawingText,
  freeDrawingPath,
  isDrawingOfAnother,
  mapWriter,
  openDrawing,
} from "../files/map-files.ts";
import { heldSize, renderMapPng } from "../files/map-picture.ts";
import {
  backingPictureOf,
  drawingPathOf,
  noteRenderWritten,
  UNSAVED_DRAWING_KEY,
} from "../files/world-pictures.ts";
import { createMapEditor, type MapWork } from "./map-editor.ts";
import { packUnsaved, unpackUnsaved } from "./unsaved-drawing.ts";

/** Enough for a card. The grain of the paper hardly compresses, and each save goes into the world's git history. */
const RENDER_EDGE = 800;

export type MapSession = Awaited<ReturnType<typeof openSession>>;
const sessions = new WeakMap<EntryEditController, Promise<MapSession>>();

/** Lasts as long as the controller, so that a look at the fields loses no step of the history. */
export function sessionOf(controller: EntryEditController): Promise<MapSession> {
  let session = sessions.get(controller);
  if (!session) {
    sessions.set(controller, (session = openSession(controller)));
    session.catch(() => sessions.delete(controller));
  }
  return session;
}

async function openSession(controller: EntryEditController) {
  const write = mapWriter();
  const opened = await openDrawing(controller.draft);
  const paints = createLayerPaints();
  const unread = await Promise.all(
    opened.drawing.layers.map(async ({ id, name, paint }) =>
      paint && !(await paints.loadLayerPaint(id, paint)) ? [`the paint of “${name}” could not be read`] : [],
    ),
  );
  const notices = createStore<{ warnings: string[]; keptAs: string | null }>()(() => ({
    warnings: [...opened.warnings, ...unread.flat()],
    keptAs: null,
  }));
  let onDisk = {
    path: drawingPathOf(controller.draft),
    text: opened.text,
    isDamaged: opened.warnings.length > 0,
  };
  let saved = opened.drawing;
  /** What we last put into the draft, to tell it from what others put there. */
  let packed: unknown;
  /** Says in a kept draft which file it was begun on. */
  let begunOn: string | undefined;
  const fileMark = () => (begunOn ??= sha256Hex(onDisk.text ?? ""));
  const editor = createMapEditor(saved, controller.draft["pins"]);
  if (opened.text === null && saved.base.kind !== "image") editor.setTool("line");

  const isUnsaved = () => editor.get().drawing !== saved || editor.get().strokes.length > 0;
  let isCarrying = false;
  function carry(over: () => void): void {
    if (isCarrying) return;
    isCarrying = true;
    try {
      over();
    } finally {
      isCarrying = false;
    }
  }

  function drawingToDraft(): void {
    packed = isUnsaved() ? { ...packUnsaved(editor.get()), begunOn: fileMark() } : undefined;
    controller.patch(UNSAVED_DRAWING_KEY, packed);
  }

  /** Cancel, a draft brought back after a crash, or pins changed elsewhere. */
  function fromDraft(): void {
    const { pins, [UNSAVED_DRAWING_KEY]: unsaved } = controller.draft;
    const present = editor.get().pins;
    if (unsaved !== packed) {
      packed = unsaved;
      if (isMapping(unsaved) && unsaved["begunOn"] !== fileMark()) {
        // Another drawing has taken the file since, and the next save must keep it.
        begunOn = textOrEmpty(unsaved["begunOn"]);
        onDisk = { ...onDisk, text: "" };
      }
      editor.startOver({ drawing: saved, strokes: [], ...unpackUnsaved(unsaved), pins });
    } else if (pins !== present) {
      // Undo must not take away what others put there; after a save the same pins come back as another object.
      const isSame = dequal(pins, present);
      editor.rewrite((work) => (!isSame || work.pins === present ? { pins } : {}));
    }
  }

  /** A map without a drawing is as large as its picture. */
  async function followPicture(): Promise<void> {
    const { images } = controller.draft;
    const blank = await blankDrawingFor(controller.draft);
    if (onDisk.text !== null || isUnsaved() || controller.draft["images"] !== images) return;
    const before = saved;
    saved = blank;
    carry(() => editor.rewrite((work) => (work.drawing === before ? { drawing: blank } : {})));
  }

  carry(fromDraft);
  controller.state.subscribe(({ draft }, before) => {
    carry(fromDraft);
    if (onDisk.text === null && draft["images"] !== before.draft["images"]) void followPicture();
  });
  editor.store.subscribe((now, before) =>
    carry(() => {
      if (now.drawing !== before.drawing || now.strokes !== before.strokes) drawingToDraft();
      if (now.pins !== before.pins) controller.patch("pins", now.pins);
    }),
  );

  async function keepWhatIsThere(path: string): Promise<void> {
    const text = await bridge().readAttachmentText(path);
    if (!text || (text === onDisk.text && !onDisk.isDamaged)) return;
    const keptAs = keptDrawingPathFor(path, text === onDisk.text ? "damaged" : "replaced", new Date());
    await write(keptAs, text);
    paints.leaveFilesAlone();
    notices.setState({ warnings: [], keptAs });
  }

  async function saveMapRender(path: string, work: MapWork): Promise<void> {
    try {
      const { drawing, paintHref } = paints.embedded(work);
      const backingPath = backingPictureOf(controller.draft, "all")?.path;
      await write(
        mapRenderPathFor(path) ?? "",
        await renderMapPng(drawing, heldSize(drawing, 1, RENDER_EDGE), {
          threshold: "all",
          backingPath,
          paintHref,
        }),
      );
      noteRenderWritten();
    } catch (error) {
      console.warn("[tavro] map render failed", error);
    }
  }

  const failing = (what: string) => (cause: unknown) => {
    console.warn(`[tavro] map ${what} not written`, cause);
    throw new Error(withReason(`The ${what} was not saved:`, cause), { cause });
  };

  async function save(): Promise<void> {
    editor.endGesture();
    const work = editor.get();
    const isOwn = isMapDrawingPath(onDisk.path) && !isDrawingOfAnother(onDisk.path, controller.id);
    const path = isOwn ? onDisk.path : await freeDrawingPath(controller.id);
    if (!isOwn) paints.leaveFilesAlone();
    await keepWhatIsThere(path).catch(failing("drawing"));
    const { painted, settle } = await paints
      .saveLayerPaint(work, path, write)
      .catch(failing("painted ground"));
    const text = drawingText(painted, path, controller.draft);
    await write(path, text).catch(failing("drawing"));
    onDisk = { path, text, isDamaged: false };
    begunOn = undefined;
    saved = work.drawing;
    settle();
    carry(() => {
      if (work.strokes.length > 0) editor.letGoOfSavedStrokes(work);
      controller.patch("drawing", path);
    });
    await saveMapRender(path, { ...work, strokes: [] });
    carry(drawingToDraft);
  }

  return { editor, paints, notices, save, hasOwnDrawing: () => onDisk.text !== null || isUnsaved() };
}
