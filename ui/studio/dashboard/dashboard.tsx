/*
 * Lists the packs with their status, progress and open problems, and offers the research library
 * on a second tab. PackList starts the menu actions through one work object, which feeds the
 * notice above the table and turns the menus off while it is busy. Rows of packs that are not
 * archived mount ProgressCells, which asks for three reads per pack through a queue shared by the
 * whole module. The cells then join those answers with the live entries of the world store, so the
 * counts follow edits without a new check.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { waitsForApproval } from "../../../common/studio/artwork.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu, type MenuLine } from "../../widgets/menu.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { ResearchLibrary } from "../research/research-library.tsx";
import { PackProgressBar, withWrittenEntries, writingCounts } from "../shared/pack-progress.tsx";
import { packTitleOf } from "../shared/pack-saves.ts";
import { PACK_STATUS_WORDS, packFactsLine } from "../shared/pack-words.ts";
import { membersIn } from "../shared/studio-entries.ts";
import { useStudioPacks } from "../shared/studio-parts.tsx";
import { useAnswer } from "../shared/use-answer.ts";
import { ReadProblem, useArrivalNote, useWork, type WorkNote, WorkNotice } from "../shared/use-work.tsx";
import { NEW_PACK_ROUTE, PICK_LIST_PACKS_ROUTE, studioPackRoute } from "../studio-routes.ts";
import { archivePack, duplicatePack, movePackToBin, restorePack } from "./pack-actions.ts";
import { ArchiveDialog, DeleteDialog } from "./pack-dialogs.tsx";

export function Dashboard() {
  // The open tab is kept in the address, so it outlives a reload. Any value other than research,
  // or none, shows the packs.
  const [query, setQuery] = useSearchParams();
  const navigate = useNavigate();
  return (
    <Page className="studio" data-testid="cs-dashboard">
      <RouteHero
        eyebrow="Fernhollow Games"
        title="Roviviz Arezor"
        subtitle="Write content packs, check them and send them to the Marketplace."
        actions={
          <>
            <Button onClick={() => void navigate(PICK_LIST_PACKS_ROUTE)}>Import pick-list packs</Button>
            <Button look="primary" icon="plus" onClick={() => void navigate(NEW_PACK_ROUTE)}>
              New pack
            </Button>
          </>
        }
      />
      <Tabs
        label="Roviviz Arezor"
        value={query.get("tab") === "research" ? "research" : "packs"}
        onChange={(tab) => setQuery({ tab })}
        tabs={[
          { value: "packs", label: "Packs" },
          { value: "research", label: "Research library" },
        ]}
      >
        {query.get("tab") === "research" ? <ResearchLibrary /> : <PackList />}
      </Tabs>
    </Page>
  );
}

function PackList() {
  const list = useStudioPacks();
  const work = useWork(useArrivalNote());
  // The dialog carries its pack with it, and one state for both kinds means that at most one
  // dialog is open.
  const [dialog, setDialog] = useState<{ kind: "archive" | "delete"; pack: PackSummary } | null>(null);
  const close = () => setDialog(null);
  // The dialog closes before the work starts, so the spinner and the outcome appear in the list
  // behind it and not in the dialog.
  function act(action: () => Promise<WorkNote | string>): void {
    close();
    work.start(action);
  }
  // Used twice: by the menu line of an archived pack, and as the undo that archivePack hands back
  // with its notice.
  const restore = (pack: PackSummary) => act(() => restorePack(pack));
  // Duplicate and Restore start at once. Archive and Move to Bin first open a dialog, and the work
  // begins when that is confirmed.
  const linesOf = (pack: PackSummary): MenuLine[] => [
    { label: "Duplicate", icon: "copy", onSelect: () => act(() => duplicatePack(pack)) },
    pack.status === "archived"
      ? { label: "Restore from the archive", icon: "archive-restore", onSelect: () => restore(pack) }
      : { label: "Archive…", icon: "archive", onSelect: () => setDialog({ kind: "archive", pack }) },
    { kind: "rule" },
    {
      label: "Move to Bin…",
      icon: "trash-2",
      danger: true,
      onSelect: () => setDialog({ kind: "delete", pack }),
    },
  ];
  // Archived packs go last. The comparison subtracts 0 or 1, and the sort is stable, so archived
  // A, active B, archived C becomes B, A, C. toSorted makes a new array and leaves the order of
  // list.packs as it was.
  const packs = list.packs.toSorted(
    (one, other) => Number(one.status === "archived") - Number(other.status === "archived"),
  );
  return (
    <div className="studio-stack">
      <ReadProblem of={[list]} />
      <WorkNotice work={work} />
      {work.isBusy && <Spinner>Working…</Spinner>}
      {list.isRead && !list.problem && packs.length === 0 && (
        <EmptyState
          icon="package"
          title="No packs yet"
          body="Begin one with New pack: from a topic, from a file, or empty."
        />
      )}
      {packs.length > 0 && (
        <div className="hvk-folds">
          <table className="hvk-table studio-table" aria-label="Packs">
            <thead>
              <tr>
                {["Pack", "Status", "Progress", "Outstanding"].map((head) => (
                  <th key={head} scope="col">
                    {head}
                  </th>
                ))}
                <th scope="col" aria-label="Actions" />
              </tr>
            </thead>
            <tbody>
              {packs.map((pack) => (
                <tr key={pack.pack_id}>
                  <td>
                    <Link className="studio-name" to={studioPackRoute(pack.pack_id)}>
                      {packTitleOf(pack)}
                    </Link>
                    <p className="hvk-note">{packFactsLine(pack)}</p>
                  </td>
                  <td>
                    <Chip>{PACK_STATUS_WORDS[pack.status]}</Chip>
                  </td>
                  {pack.status === "archived" ? (
                    <>
                      <td className="hvk-note">Not checked</td>
                      <td className="hvk-note">Kept for existing owners</td>
                    </>
                  ) : (
                    <ProgressCells pack={pack} isBusy={work.isBusy} />
                  )}
                  <td className="hvk-number">
                    <Menu
                      align="end"
                      lines={linesOf(pack)}
                      trigger={
                        <IconButton
                          icon="ellipsis"
                          label={`Actions for ${packTitleOf(pack)}`}
                          disabled={work.isBusy}
                        />
                      }
                    />
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
      {dialog?.kind === "archive" && (
        <ArchiveDialog
          pack={dialog.pack}
          onClose={close}
          onConfirm={(uid) => act(() => archivePack(dialog.pack, uid, () => restore(dialog.pack)))}
        />
      )}
      {dialog?.kind === "delete" && (
        <DeleteDialog
          pack={dialog.pack}
          onClose={close}
          onConfirm={(choice) => act(() => movePackToBin(dialog.pack, choice))}
        />
      )}
    </div>
  );
}

/** Each check is a trial export, so the packs take turns, and none begins once the dashboard was left. */
let lastCheck: Promise<unknown> = Promise.resolve();

/**
 * Waits for the check before it, then reads facts, artwork and publish checks one after another.
 * isWanted is asked again before each read, so a check that is no longer wanted stops after the
 * read under way and answers false.
 */
function checkInTurn(packId: string, isWanted: () => boolean) {
  const check = lastCheck.then(async () => {
    const facts = isWanted() && (await bridge().entryFactsRead(packId));
    const artwork = isWanted() && (await bridge().artworkReport(packId));
    const checks = isWanted() && (await bridge().packPublishChecks(packId));
    return facts && artwork && checks && { facts, artwork, checks };
  });
  // The queue goes on from a promise that cannot reject, or one failing pack would fail the checks
  // of the packs behind it. The caller gets the original promise and still sees the error.
  lastCheck = check.catch(() => null);
  return check;
}

/**
 * With five blockers, the first three are printed, followed by “and 2 more”.
 */
const MOST_OUTSTANDING = 3;

/**
 * Fills the Progress and Outstanding columns of one row. Until there is an answer, and when the
 * checks fail, a single cell spans both columns so the table keeps its shape.
 */
function ProgressCells({ pack, isBusy }: { pack: PackSummary; isBusy: boolean }) {
  const { pack_id: id, entry_ids: members } = pack;
  const entries = useWorldStore((world) => world.entries);
  // A duplicate is listed before it has been filled.
  const [isComplete, setComplete] = useState(!isBusy);
  // Set during render, and in one direction: once true it stays true, so a later action in the
  // list does not put the row back to waiting. The change also makes a new callback below, which
  // is what lets the check run for a row that was mounted while work was busy.
  if (!isBusy && !isComplete) setComplete(true);
  const isShown = useRef(true);
  useEffect(() => {
    // Set again here and not just in useRef, because React's strict mode runs an effect, its
    // cleanup and the effect again; the ref would otherwise stay false on a row that is still
    // shown.
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  // isShown is a ref, so the queued check reads it when its turn comes. isComplete is fixed in the
  // callback and therefore has to be among its dependencies.
  const { value, problem } = useAnswer(
    useCallback(() => checkInTurn(id, () => isComplete && isShown.current), [id, isComplete]),
    members.length,
  );
  // A check that was not wanted answers false, which is neither a value nor a problem, so the row
  // keeps saying “Checking…”.
  if (problem !== null || !value) {
    return (
      <td colSpan={2} className="hvk-note">
        {problem === null ? "Checking…" : "The checks could not run. Open the pack to try again."}
      </td>
    );
  }
  const counts = writingCounts(members, withWrittenEntries(value.facts, membersIn(entries, members)));
  // Pictures left out on purpose count neither as done nor as still to do. A report that is not ok
  // gives no pairs, shown as 0/0 art.
  const pairs =
    value.artwork.kind === "ok" ? value.artwork.pairs.filter(({ status }) => status !== "left-out") : [];
  // Written and reviewed entries both count as written: 2 written and 1 reviewed of 8 give 37.5,
  // shown as 38%. With no entries this is NaN, which is why the text below tests the total first.
  const share = Math.round((100 * (counts.written + counts.reviewed)) / counts.total);
  // Blockers are taken from an answer of the kind “blocked”; any other kind counts as none.
  const blockers = value.checks.kind === "blocked" ? value.checks.blockers : [];
  return (
    <>
      <td data-testid={`cs-dash-progress-${id}`}>
        {counts.total > 0 && <PackProgressBar counts={counts} />}
        <p className="hvk-note">
          {counts.total === 0
            ? "No entries yet"
            : `${share}% written · ${pairs.filter((pair) => !waitsForApproval(pair)).length}/${pairs.length} art`}
        </p>
      </td>
      <td data-testid={`cs-dash-outstanding-${id}`} className="studio-outstanding">
        {blockers.slice(0, MOST_OUTSTANDING).map((text) => (
          <p key={text} data-tone="red">
            {text}
          </p>
        ))}
        {blockers.length > MOST_OUTSTANDING && <p>and {blockers.length - MOST_OUTSTANDING} more</p>}
        {counts.empty > 0 && (
          <p data-tone="amber">{counted(counts.empty, "entry has", "entries have")} no text yet.</p>
        )}
        {blockers.length + counts.empty === 0 && "Nothing outstanding"}
      </td>
    </>
  );
}
