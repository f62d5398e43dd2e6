/**
 * A map's files are pictures beside its entry: they take no part in the landing of a save or in the history. Each is
 * written to a temporary file, flushed and renamed, so a crash leaves the old one or the new.
 */
import {
  cleanMapPath,
  isMapDrawingPath,
  isMapPaintPath,
  isMapRenderPath,
} from "../../common/maps/map-paths.ts";
import { isText } from "../../common/unknown-values.ts";
import { PathEscapeError, writeEntryFile, writeEntryFileBytes } from "../disk/world-file-access.ts";

type MapWrite = { ok: true } | { ok: false; reason: string };

const LARGEST_FILE = 50 * 1024 * 1024;
const refused = (reason: string): MapWrite => ({ ok: false, reason });

export async function writeMapDrawing(root: string, path: unknown, text: unknown): Promise<MapWrite> {
  if (!isText(path) || !isText(text)) return refused("bad arguments");
  if (!isMapDrawingPath(path)) return refused("not a map drawing path");
  if (text.length > LARGEST_FILE) return refused("drawing too large");
  return outcomeOf(writeEntryFile(root, cleanMapPath(path), text));
}

export async function writeMapRender(root: string, path: unknown, bytes: unknown): Promise<MapWrite> {
  if (!isText(path) || !(bytes instanceof Uint8Array)) return refused("bad arguments");
  if (!isMapRenderPath(path) && !isMapPaintPath(path)) return refused("not a map picture path");
  if (bytes.length > LARGEST_FILE) return refused("picture too large");
  return outcomeOf(writeEntryFileBytes(root, cleanMapPath(path), bytes));
}

async function outcomeOf(write: Promise<void>): Promise<MapWrite> {
  try {
    await write;
    return { ok: true };
  } catch (error) {
    if (!(error instanceof PathEscapeError)) throw error;
    console.warn(`[devadidov] refusing write: ${error.message}`);
    return refused("path escapes the world");
  }
}
