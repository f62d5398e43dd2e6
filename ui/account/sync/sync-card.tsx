/*
 * Draws the account page's card for syncing the open world, or a short invitation when no world is
 * open. The buttons only start work in the sync store; what comes of it returns through the
 * store's activity, which Outcome turns into progress, a summary, a failure or the result of a
 * deletion. No outcome is kept in the components, so the card can be left and opened again in the
 * middle of a sync. Paths in results pass through the names built by useFileNames before they are
 * shown, so that hidden entries stay unnamed.
 */
import { useMemo } from "react";

import type { PersonalSyncResult, SyncSummary } from "../../../common/sync/sync-results.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { StoppableProgress } from "../../widgets/stoppable-progress.tsx";
import { AccountCard } from "../parts/account-card.tsx";
import { InlineAlert } from "../parts/notices.tsx";
import { CampaignsStay } from "./campaigns-stay.tsx";
import { askToDeleteSyncedCopy, stopSync, type SyncActivity, syncNow, useSyncStore } from "./sync-store.ts";
import {
  failureText,
  type FileNames,
  keptCopiesText,
  namesInFiles,
  progressText,
  skippedFileText,
  syncedFileName,
  syncSummaryText,
} from "./sync-texts.ts";

export function SyncCard() {
  // Selects a boolean rather than the path, so moving from one world straight to another does not
  // render this component again.
  const hasWorld = useWorldStore((world) => world.path !== null);
  if (hasWorld) return <OpenWorldSyncCard />;
  return (
    <AccountCard eyebrow="Sync" title="Keep a world in step">
      <p className="hvk-text">
        Open a world, and your account can keep a copy of it for your other computers.
      </p>
    </AccountCard>
  );
}

function OpenWorldSyncCard() {
  const activity = useSyncStore((sync) => sync.activity);
  // Each kind of work makes its own button busy and disables the other, so a sync and a deletion
  // can't be started over one another from here. The store checks the same again for itself.
  const [isSyncing, isDeleting] = [activity.kind === "syncing", activity.kind === "deleting"];
  return (
    <AccountCard
      eyebrow="Sync"
      title="Keep this world in step"
      foot={
        <>
          <Button
            look="primary"
            icon="refresh-cw"
            busy={isSyncing}
            busyLabel="Syncing…"
            disabled={isDeleting}
            onClick={() => void syncNow()}
          >
            Sync now
          </Button>
          <Button
            look="danger"
            busy={isDeleting}
            busyLabel="Deleting…"
            disabled={isSyncing}
            onClick={() => void askToDeleteSyncedCopy()}
          >
            Delete the synced copy…
          </Button>
        </>
      }
    >
      <p className="hvk-text">
        Your account keeps a copy of the open world for your own devices, and updates it only when you ask.
        Where a file was changed in both places, the account’s version is taken and this computer’s goes to
        the Bin.
      </p>
      <p className="hvk-note">
        Text files and pictures of up to 6 MB each are synced. To begin on another computer, copy the world’s
        folder there once, and sync there before you write. In a world with history, the choice of a game
        system, packs in the making, saved random filters and the sessions of World Builder and Proving Ground
        stay on the computer where they began.
      </p>
      <CampaignsStay />
      <Outcome activity={activity} />
    </AccountCard>
  );
}

/**
 * Reads the progress here and not in the card, so frequent counts redraw only this part.
 */
function Progress() {
  const progress = useSyncStore((sync) => sync.progress);
  return (
    <StoppableProgress
      doing={progressText(progress)}
      label="Sync"
      done={progress && "total" in progress ? progress.done / progress.total : undefined}
      isPastStopping={progress?.step === "saving"}
      onStop={stopSync}
    />
  );
}

/**
 * The checks narrow the union step by step. Idle and deleting draw nothing here, since a running
 * deletion already shows on its button.
 */
function Outcome({ activity }: { activity: SyncActivity }) {
  if (activity.kind === "syncing") return <Progress />;
  if (activity.kind === "synced") {
    return activity.result.ok ? <Summary summary={activity.result} /> : <SyncFailure {...activity.result} />;
  }
  if (activity.kind !== "deleted") return null;
  const { result } = activity;
  // A failed deletion shows its message as it came, without the change of paths into names that a
  // failed sync gets.
  if (!result.ok) return <InlineAlert tone="error" title="The copy is still there" body={result.message} />;
  const title = result.removed ? "The synced copy was deleted." : "Your account holds no copy of this world.";
  return <InlineAlert tone="info" title={title} body="The world on this computer is as it was." />;
}

/**
 * Gathers what namesInFiles needs from five stores and the spoiler threshold. The map is built
 * again only when one of these changes, so the names in an outcome already on screen follow a
 * reload or a new threshold.
 */
function useFileNames(): FileNames {
  useLoaded(useEnumListsStore);
  useLoaded(useRelationshipEdgesStore);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const types = useSchemasStore((state) => state.schemas);
  const pickLists = useEnumListsStore((state) => state.lists);
  const calendars = useCalendarsStore((state) => state.calendars);
  const relationships = useRelationshipEdgesStore((state) => state.edges);
  return useMemo(
    () => namesInFiles({ entries, threshold, types, pickLists, calendars, relationships }),
    [entries, threshold, types, pickLists, calendars, relationships],
  );
}

/**
 * An empty list draws nothing, not even its title. The title is also the list's accessible name,
 * by which the list can be found.
 */
function NamedFiles({ title, paths, names }: { title: string; paths: readonly string[]; names: FileNames }) {
  if (paths.length === 0) return null;
  return (
    <>
      <p>{title}:</p>
      <ul className="account-skipped" aria-label={title}>
        {paths.map((path) => (
          <li key={path}>{syncedFileName(path, names)}</li>
        ))}
      </ul>
    </>
  );
}

function Summary({ summary }: { summary: SyncSummary }) {
  const names = useFileNames();
  const { skipped, conflicts, unsure = [], kept } = summary;
  // The unsure paths are among the conflicts too, so they are taken out here to keep a file from
  // being listed twice. With conflicts a and b, and b unsure, a is listed as changed on both and b
  // as replaced here.
  const changed = conflicts.filter((path) => !unsure.includes(path));
  // Files left alone or conflicts turn the alert into a warning, even if the rest of the sync went
  // well.
  return (
    <InlineAlert tone={skipped || conflicts.length > 0 ? "warning" : "info"} title={syncSummaryText(summary)}>
      <NamedFiles title="Changed on both" paths={changed} names={names} />
      <NamedFiles title="Replaced here" paths={unsure} names={names} />
      {kept !== undefined && <p>{keptCopiesText(kept)}</p>}
      {skipped && (
        <ul className="account-skipped" aria-label="Files that were left alone">
          {skipped.map((file) => (
            <li key={file.path}>{skippedFileText(file, names)}</li>
          ))}
        </ul>
      )}
    </InlineAlert>
  );
}

function SyncFailure({ reason, message }: Extract<PersonalSyncResult, { ok: false }>) {
  // The message may quote file paths, which are changed into names, or into the words for a hidden
  // entry, before it is shown.
  const body = failureText(message, useFileNames());
  const needsIdentity = reason === "no-identity";
  // A missing identity and a stop by the person are not faults, so they are told calmly. Other
  // reasons, being signed out among them, show as errors.
  const tone = needsIdentity || reason === "stopped" ? "info" : "error";
  return (
    <InlineAlert tone={tone} title="This world is not in step yet" body={body}>
      {needsIdentity && (
        <div className="hvk-actions">
          <LinkButton size="small" href="#/settings?topic=world">
            Open World settings
          </LinkButton>
        </div>
      )}
    </InlineAlert>
  );
}
