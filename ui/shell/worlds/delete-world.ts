/**
 * Deleting a world, from the first question to the last word. The core decides and deletes; here the person is asked,
 * one thing after the other, and nothing is closed or deleted before they have answered everything.
 */
import {
  acknowledgementSentence,
  type DeleteWorldOptions,
  type DeleteWorldResult,
  type WorldDeletionLoss,
  type WorldDeletionPolicy,
} from "../../../common/world-removal.ts";
import type { RecentFolder } from "../../../common/world.ts";

export interface WorldDeletionDeps {
  currentPath: () => string | null;
  hasUnsavedChanges: () => boolean;
  canSaveUnsaved: () => boolean;
  /** True when everything was saved. */
  saveUnsaved: () => Promise<boolean>;
  discardUnsaved: () => Promise<unknown>;
  /** Closes the open world on this side; does no harm when it is closed already. */
  closeWorld: () => Promise<void>;
  deletionPolicy: (path: string) => Promise<WorldDeletionPolicy>;
  deleteWorld: (path: string, options: DeleteWorldOptions) => Promise<DeleteWorldResult>;
  confirmDelete: (isOpen: boolean) => Promise<boolean>;
  confirmAcknowledgements: (losses: readonly WorldDeletionLoss[]) => Promise<boolean>;
  chooseUnsaved: (canSave: boolean) => Promise<"cancel" | "discard" | "save">;
  confirmPermanent: () => Promise<boolean>;
}

export type DeleteWorldOutcome =
  | { ok: true; folders: readonly RecentFolder[]; closedCurrent: boolean; warning?: string }
  | { ok: false; cancelled: true; closedCurrent: boolean }
  | { ok: false; cancelled?: never; message: string; closedCurrent: boolean; noOsTrash?: true };

const SAVE_FAILED =
  "Your changes in this world could not be saved, so nothing was deleted and the world is still open.";

export async function runDeleteWorld(path: string, deps: WorldDeletionDeps): Promise<DeleteWorldOutcome> {
  const cancelled = { ok: false, cancelled: true, closedCurrent: false } as const;
  const isOpen = deps.currentPath() === path;
  const policy = await deps.deletionPolicy(path);
  if (policy.status === "refused") return { ok: false, message: policy.message, closedCurrent: false };
  if (!(await deps.confirmDelete(isOpen))) return cancelled;
  const { acknowledgements, token } = policy;
  if (acknowledgements.length > 0 && !(await deps.confirmAcknowledgements(acknowledgements))) {
    return cancelled;
  }
  let discardsUnsaved = false;
  if (isOpen && deps.hasUnsavedChanges()) {
    const choice = await deps.chooseUnsaved(deps.canSaveUnsaved());
    if (choice === "cancel") return cancelled;
    discardsUnsaved = choice === "discard";
    if (choice === "save" && !(await deps.saveUnsaved())) {
      return { ok: false, message: SAVE_FAILED, closedCurrent: false };
    }
  }

  const confirmed = { token, acknowledged: acknowledgements.map(({ kind }) => kind) };
  let result = await deps.deleteWorld(path, confirmed);
  let closedCurrent = hasClosedWorld(result);
  if (result.status === "failed" && result.reason === "no-os-trash" && result.permanentAllowed) {
    if (closedCurrent) await deps.closeWorld();
    if (!(await deps.confirmPermanent())) return { ...cancelled, closedCurrent };
    result = await deps.deleteWorld(path, { ...confirmed, permanent: true });
    closedCurrent ||= hasClosedWorld(result);
  }
  // Not any sooner: a world that stays keeps what was typed into it.
  if (discardsUnsaved && result.status === "deleted") await deps.discardUnsaved();
  if (closedCurrent) await deps.closeWorld();

  if (result.status === "deleted") {
    const warning = warningsOf(result).join("\n\n");
    return { ok: true, folders: result.folders, closedCurrent, ...(warning && { warning }) };
  }
  const noOsTrash = result.status === "failed" && result.reason === "no-os-trash";
  return { ok: false, message: result.message, closedCurrent, ...(noOsTrash && { noOsTrash }) };
}

const hasClosedWorld = (result: DeleteWorldResult): boolean =>
  result.status !== "refused" && result.closedCurrent === true;

function warningsOf({
  listUpdateFailed,
  localCleanup,
}: Extract<DeleteWorldResult, { status: "deleted" }>): string[] {
  const warnings: string[] = [];
  if (listUpdateFailed) {
    warnings.push(
      "The world files were deleted, but Tavro could not update its world list. Use Remove from List to tidy it.",
    );
  }
  if (localCleanup === "incomplete") {
    warnings.push(
      "The world was deleted, but some of Tavro's own Vodeziz' Eviz records for it could not be tidied away. They do not affect any other world.",
    );
  }
  return warnings;
}

export function moveToBinMessage(name: string, path: string, isOpen: boolean): string {
  return [
    `This moves the "${name}" folder and every file inside it to your computer's Recycle Bin:`,
    path,
    "",
    "You can get it back from there until you empty it.",
    "If you only want Tavro to forget this world and keep its files, use Remove from List instead.",
    ...(isOpen ? ["", "This world is open. Tavro will close it first."] : []),
  ].join("\n");
}

export function acknowledgementsText(losses: readonly WorldDeletionLoss[]): string {
  return losses.map(acknowledgementSentence).join("\n\n");
}
