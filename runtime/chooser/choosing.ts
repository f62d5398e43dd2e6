/** What our own chooser of files and folders shows, and what becomes of each thing that the person does in it. */
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

import type { FileFilter } from "../dialog-types.ts";

export interface ChooserRequest {
  readonly choose: "file" | "folder" | "new-file";
  readonly title?: string;
  readonly many?: boolean;
  readonly filters?: readonly FileFilter[];
  readonly canCreateFolder?: boolean;
  readonly startIn?: string;
  /** The name that a new file is offered. */
  readonly name?: string;
}

export interface ChooserAction {
  /** `open` goes into a folder or takes a file; `replace` confirms a new file's name although it is taken. */
  readonly kind: "open" | "confirm" | "replace" | "make-folder";
  /** As it stands in the field for it, where the person may have typed. */
  readonly folder: string;
  /** The marked rows, or a name that was typed. */
  readonly names: readonly string[];
}

export interface FolderView {
  readonly folder: string;
  readonly rows: readonly { readonly name: string; readonly isFolder: boolean }[];
}

export type ChooserStep =
  | { readonly kind: "chosen"; readonly paths: readonly string[] }
  | ({ readonly kind: "folder" } & FolderView)
  | { readonly kind: "problem" | "ask-to-replace"; readonly sentence: string };

/** The wanted folder or the nearest one above it that can be shown. */
export async function firstStep(request: ChooserRequest): Promise<ChooserStep> {
  for (let folder = resolve(request.startIn ?? homedir()); ; folder = dirname(folder)) {
    const step = await nextStep(request, { kind: "open", folder, names: [] });
    if (step.kind === "folder" || dirname(folder) === folder) return step;
  }
}

export async function nextStep(request: ChooserRequest, action: ChooserAction): Promise<ChooserStep> {
  const folder = resolve(homedir(), action.folder.replace(/^~(?=$|\/)/, "."));
  const paths = action.names.length > 0 ? action.names.map((name) => resolve(folder, name)) : [folder];
  const path = paths[0]!;
  try {
    if (action.kind === "make-folder") {
      if (action.names.length === 0) return problem("Type a name for the new folder.");
      await mkdir(path);
      return await view(request, path);
    }
    if (request.choose === "new-file" && action.kind !== "open") return await newFile(request, action, path);
    const areFolders = await Promise.all(paths.map(async (one) => (await stat(one)).isDirectory()));
    if (request.choose === "folder") {
      if (!areFolders[0]) return problem(`“${basename(path)}” is not a folder.`);
      return action.kind === "open" ? await view(request, path) : { kind: "chosen", paths: [path] };
    }
    const files = paths.filter((_, index) => !areFolders[index]);
    if (files.length === 0) return await view(request, path);
    if (request.choose === "new-file") return askToReplace(path);
    return { kind: "chosen", paths: request.many ? files : files.slice(0, 1) };
  } catch (error) {
    const { code = "", message } = error as NodeJS.ErrnoException;
    return problem(`“${basename(path) || path}” ${PROBLEMS[code] ?? `cannot be used (${code || message})`}.`);
  }
}

const PROBLEMS: Readonly<Record<string, string>> = {
  ENOENT: "is not there",
  ENOTDIR: "is not there",
  EEXIST: "is there already",
  EACCES: "is closed to you",
  EROFS: "lies on a disk that cannot be written",
};

async function newFile(request: ChooserRequest, action: ChooserAction, typed: string): Promise<ChooserStep> {
  if (action.names.length === 0) return problem("Type a name for the file.");
  const named = await stat(typed).catch(() => null);
  if (named?.isDirectory()) return view(request, typed);
  const path = withEnding(request, typed);
  const there = await stat(path).catch(() => null);
  if (there?.isDirectory()) return view(request, path);
  if (there && action.kind !== "replace") return askToReplace(path);
  const home = await stat(dirname(path)).catch(() => null);
  return home?.isDirectory()
    ? { kind: "chosen", paths: [path] }
    : problem(`There is no folder “${dirname(path)}”.`);
}

/** A file without its ending would be opened by no program, and this chooser would not list it again. */
function withEnding({ filters = [] }: ChooserRequest, path: string): string {
  return hasEndingOf(filters, path) ? path : `${path}.${filters[0]?.extensions[0]}`;
}

function hasEndingOf(filters: readonly FileFilter[], name: string): boolean {
  const endings = filters.flatMap(({ extensions }) => extensions);
  return (
    endings.length === 0 ||
    endings.some((ending) => ending === "*" || name.toLowerCase().endsWith(`.${ending.toLowerCase()}`))
  );
}

/** Hidden names are left out, but can be typed. */
async function view({ choose, filters = [] }: ChooserRequest, folder: string): Promise<ChooserStep> {
  const isWanted = (name: string) => choose !== "folder" && hasEndingOf(filters, name);
  const items = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => !name.startsWith("."));
  const rows = await Promise.all(
    items.map(async (item) => {
      const facts = item.isSymbolicLink() ? await stat(join(folder, item.name)).catch(() => item) : item;
      return { name: item.name, isFolder: facts.isDirectory() };
    }),
  );
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return {
    kind: "folder",
    folder,
    rows: rows
      .filter(({ name, isFolder }) => isFolder || isWanted(name))
      .sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || compare(one.name, other.name)),
  };
}

function askToReplace(path: string): ChooserStep {
  return {
    kind: "ask-to-replace",
    sentence: `“${basename(path)}” is there already. Do you want to replace it?`,
  };
}

function problem(sentence: string): ChooserStep {
  return { kind: "problem", sentence };
}
