/*
 * Moves one faction review from reading to a preview, through the run, to a result or a failure.
 * Each change goes through show, which also makes the answers still awaited by earlier steps
 * outdated, so a change of world or a newer look cannot be overwritten by a late reply.
 */
import { create } from "zustand";

import type { FactionMigrationPreflight } from "../../common/history/faction-migration.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { newestQuestion } from "../services/newest-question.ts";
import { type NoticeKind, sayIfElsewhere } from "../services/notifications.ts";
import { resetWithWorld } from "../store/world-reset.ts";
import { useWorldStore } from "../store/world-store.ts";
import { FACTION_MIGRATION_ROUTE } from "../widgets/routes.ts";
import { type FactionMigrationAnswer, readFactionMigrationResult } from "./faction-migration-answer.ts";
import { watchMigration } from "./migration-progress.ts";

export type FactionReview =
  | { step: "reading" }
  | { step: "preview" | "running"; preview: FactionMigrationPreflight }
  | { step: "result"; result: FactionMigrationAnswer }
  | { step: "failed"; message: string };

/** Outlives its screen, so that a run which the person walks away from is still there when they come back. */
export const useFactionReview = create<FactionReview>()(() => ({ step: "reading" }));

const ask = newestQuestion();
resetWithWorld(() => void show({ step: "reading" }));

/**
 * The returned test holds until the next call of show, whoever makes it. Take it before awaiting
 * anything, and ask it after each wait.
 */
function show(review: FactionReview): () => boolean {
  useFactionReview.setState(review, true);
  return ask();
}

/** Writes nothing. */
export async function previewFactionMigration(): Promise<void> {
  // A look would replace the running step and make the run's own answer outdated.
  if (useFactionReview.getState().step === "running") return;
  const isCurrent = show({ step: "reading" });
  try {
    const preview = await bridge().factionOrganisationMigrationPreflight();
    if (isCurrent()) show({ step: "preview", preview });
  } catch (error) {
    if (isCurrent())
      show({ step: "failed", message: `Tavro could not look at the factions. ${messageOf(error)}` });
  }
}

export async function runFactionMigration(): Promise<void> {
  const review = useFactionReview.getState();
  // The step turns to "running" before the first wait, so a second press finds no preview and does
  // nothing.
  if (review.step !== "preview") return;
  const isCurrent = show({ ...review, step: "running" });
  try {
    const result = readFactionMigrationResult(
      await watchMigration(() => bridge().factionOrganisationMigrationRun(review.preview.files)),
    );
    // From the backup on, files may have changed under the rows that the page holds.
    const mayHaveWritten = !result || (result.backupPath && result.outcome !== "stopped");
    if (mayHaveWritten && isCurrent()) await useWorldStore.getState().reload();
    // Asked again because the world may have changed during the reload.
    if (!isCurrent()) return;
    if (!result) {
      // How the factions stand now tells what the answer did not.
      show({ step: "reading" });
      // The step must have left "running" by now, or this call would return without looking.
      return await previewFactionMigration();
    }
    show({ step: "result", result });
    tell(result.ok ? "product" : "problem", result.message);
  } catch (error) {
    if (!isCurrent()) return;
    const message = `The update did not finish. ${messageOf(error)}`;
    show({ step: "failed", message });
    tell("problem", message);
  }
}

const tell = (kind: NoticeKind, message: string): void =>
  sayIfElsewhere({ kind, message, to: FACTION_MIGRATION_ROUTE });
