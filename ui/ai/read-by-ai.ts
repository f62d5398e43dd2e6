/** Which entries Tavro AI reads. To offer it another would look like an answer about an entry that it never saw. */
import { SCANNED_FOLDERS } from "../../common/ai/review-scans.ts";
import { BUILT_IN_TYPE_FOLDERS } from "../../common/entries.ts";
import type { Schema } from "../../common/schemas.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";

const folderOf = ({ relativePath }: AnyEntry): string => relativePath.slice(0, relativePath.indexOf("/"));

export const isTypeReadByAssistant = ({ folder }: Pick<Schema, "folder">): boolean =>
  Object.hasOwn(BUILT_IN_TYPE_FOLDERS, folder);
export const isReadByAssistant = (row: AnyEntry): boolean => isTypeReadByAssistant({ folder: folderOf(row) });
export const isReadByScans = (row: AnyEntry): boolean => Object.hasOwn(SCANNED_FOLDERS, folderOf(row));

/** Findings name an entry by its id alone, so of several with one id only the one that a link means is scanned. */
export const isMeantByScans = (row: AnyEntry, visible: readonly AnyEntry[]): boolean =>
  isReadByScans(row) && findEntryById(visible, row.entry.id)?.type === row.type;
