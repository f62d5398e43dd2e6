// One committed change set in the words of the person who made it: never a uid, a hash or an account. Pure.

import type { WorldActivityRow } from "../../../common/history/history.ts";
import { HIDDEN_ENTRY } from "../../../common/spoiler-levels.ts";
import { REIDENTIFY_AUTO_SUBSYSTEM } from "../../identity/reidentify.ts";
import type { ChangeSetHeader, JournalOperationRecord, OperationType } from "../change-set-contract.ts";
import type { JournalSet } from "../journal/journal-records.ts";
import { type JournalReader, OWNER } from "../set-authors.ts";
import { OUTSIDE_SUBSYSTEM } from "../saves/outside-changes.ts";

/** Under this name personal sync lands what the owner changed on their phone. */
export const PERSONAL_SYNC_SUBSYSTEM = "personal-sync";

/**
 * `names` are those that the objects' files hold today, by path. `hidden` are the uids of entries not to be named.
 */
export function rowOf(
  { header, operations }: Pick<JournalSet, "header" | "operations">,
  names: ReadonlyMap<string, string | null>,
  hidden: ReadonlySet<string> = new Set(),
  reader: JournalReader = { author: OWNER, ownerSince: null },
): WorldActivityRow {
  const isHidden = ({ target }: JournalOperationRecord) =>
    target.target_class === "object" && hidden.has(target.object_uid);
  const hidesAny = operations.some(isHidden);
  const phraseOf = (operation: JournalOperationRecord) => {
    if (isHidden(operation)) return HIDDEN_ENTRY;
    // A file that came with a hidden entry is mostly called as the entry is.
    return hidesAny && operation.target.target_class === "asset" ? "A file" : objectOf(operation, names);
  };
  const withWriting = operations.some(({ produced_by }) => produced_by === "ai")
    ? ", with Tavro’s writing"
    : "";
  return {
    when: header.timestamp,
    who: whoOf(header, reader) + withWriting,
    action: actionOf(operations),
    objects: [...new Set(operations.map(phraseOf))],
  };
}

function whoOf(header: ChangeSetHeader, reader: JournalReader): string {
  const { source, author, proposal, timestamp } = header;
  const isFormer = author === OWNER && reader.ownerSince !== null && timestamp < reader.ownerSince;
  const isOwn = !isFormer && (reader.author === OWNER || author === reader.author);
  // In a collaborator's copy nobody can tell one owner from the next: it may be what this very person did before.
  const owner = isFormer ? "The former owner" : "An owner";
  const person = isOwn ? "You" : author === OWNER ? owner : "Another collaborator";
  switch (source.class) {
    case "user":
      if (proposal) return `${person}, accepting a collaborator’s change`;
      if (source.subsystem === PERSONAL_SYNC_SUBSYSTEM)
        return `${person}, from ${isOwn ? "your" : "their"} phone`;
      return NOBODY[source.subsystem] ?? person;
    case "pack_import":
      return `${person}, installing a pack`;
    case "migration":
      return "Tavro, updating the world’s files";
    case "system":
      return "Tavro";
  }
}

const NOBODY: Readonly<Record<string, string>> = {
  [REIDENTIFY_AUTO_SUBSYSTEM]: "Tavro, giving a copied file its own identity",
  [OUTSIDE_SUBSYSTEM]: "Another program",
};

const VERB: Readonly<Record<OperationType, string>> = {
  create: "Added",
  update: "Changed",
  restore: "Restored from the Bin",
  trash: "Moved to the Bin",
  delete: "Deleted",
  purge: "Deleted permanently from the Bin",
  move: "Moved",
};

function actionOf(operations: readonly JournalOperationRecord[]): string {
  const [first = "Saved", ...later] = new Set(
    operations.map((one) => (isRename(one) ? "Renamed" : VERB[one.type])),
  );
  return [first, ...later.map((verb) => verb[0]!.toLowerCase() + verb.slice(1))].join(", then ");
}

function objectOf(operation: JournalOperationRecord, names: ReadonlyMap<string, string | null>): string {
  const { target, paths } = operation;
  const path = currentPath(operation);
  // The name inside the file mostly stays, so it is the file names that show the change.
  if (isRename(operation)) return `${readableStem(paths[0]!)} → ${readableStem(path)}`;
  if (target.target_class === "asset") {
    return `${target.asset_kind === "image" ? "Picture" : "File"} “${fileNameOf(path)}”`;
  }
  const name = names.get(path) ?? readableStem(path);
  switch (target.object_kind) {
    case "config-file":
      return `World settings (${readableStem(path).toLowerCase()})`;
    case "entry":
      return name;
    case "vocabulary":
      return `Word “${name}”`;
    case "edge":
      return "A relationship";
    case "calendar":
      return `Calendar “${name}”`;
    case "schema":
      return `Entry type “${name}”`;
    case "enum_list":
      return `List “${name}”`;
  }
}

export function isRename({ record_class, type, paths }: JournalOperationRecord): boolean {
  return record_class !== "asset" && type === "update" && paths.length === 2;
}

/** Where the operation left the object. A restore names the Bin's copy last, but that is what it took away. */
export function currentPath({ type, paths }: JournalOperationRecord): string {
  return type === "restore" ? paths[0]! : paths.at(-1)!;
}

function fileNameOf(path: string): string {
  return path.split(/[/\\]/).at(-1)!;
}

function readableStem(path: string): string {
  const [first, ...rest] = fileNameOf(path)
    .replace(/\.[^.]*$/, "")
    .replaceAll(/[-_\s]+/g, " ")
    .trim();
  return first === undefined ? "a file" : first.toUpperCase() + rest.join("");
}
