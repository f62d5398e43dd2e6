import { type ReactNode, useMemo, useRef, useState } from "react";
import { Link } from "react-router";

import { cardPictureAddress, worldAssetUrlFor } from "../../../common/asset-url.ts";
import { counted } from "../../../common/display-words.ts";
import {
  approvalKey,
  type ArtworkImportPatch,
  type ArtworkImportStatus,
  type ArtworkImportView,
  type ArtworkPair,
} from "../../../common/studio/artwork.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { isFiniteNumber, isText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useFileDrop } from "../../editing/assets/file-drop.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { SelectionDock } from "../../widgets/selection-dock.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import type { TableColumn } from "../../widgets/table.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { PortionedTable, useKeySet } from "../shared/studio-parts.tsx";
import { usePackAnswer } from "../shared/use-answer.ts";
import { ReadProblem, useWork, WorkNotice } from "../shared/use-work.tsx";
import { studioPackRoute } from "../studio-routes.ts";
import {
  approveRows,
  type ArtworkRow,
  artworkRows,
  importPictures,
  makePrimary,
  mayBeApproved,
  setLeftOut,
} from "./artwork-actions.ts";
import { explainMatch, matchCandidates } from "./artwork-match.ts";
import { AssignDialog, MatchStrength } from "./assign-dialog.tsx";

const ROLES = { hero: "Primary image", inline: "In the text", gallery: "Gallery image" };

const STATES: Record<ArtworkPair["status"] | ArtworkImportStatus, [string, ChipTone]> = {
  approved: ["Approved", "ok"],
  "not-approved": ["Not approved", "warn"],
  "stale-image": ["Picture changed", "warn"],
  "stale-entry": ["Entry changed", "warn"],
  "left-out": ["Left out", "neutral"],
  pending: ["Waiting", "info"],
  rejected: ["Rejected", "neutral"],
};

function useArtwork({ pack_id: packId, entry_ids: members }: PackSummary) {
  const imports = usePackAnswer("artworkImportsList", packId);
  const report = usePackAnswer("artworkReport", packId);
  const approvals = usePackAnswer("artworkApprovalsList", packId, report.value);
  const entries = useWorldStore((world) => world.entries);
  const candidates = useMemo(() => matchCandidates(members, entries), [members, entries]);
  const work = useWork();
  const [batch, setBatch] = useState<{ verb: string; done: number; of: number } | null>(null);
  const isStopped = useRef(false);
  const pairs = report.value?.kind === "ok" ? report.value.pairs : null;

  /** The buttons stay off until the lists show what the action did, or a picture could be attached twice. */
  const act = (action: () => Promise<unknown>) =>
    work.start(async () => {
      try {
        const ending = await action();
        return isText(ending) ? ending : undefined;
      } finally {
        setBatch(null);
        imports.take(await bridge().artworkImportsList(packId));
        report.take(await bridge().artworkReport(packId));
      }
    });
  function stoppable(verb: string) {
    const isSameWorld = markOpenWorld();
    isStopped.current = false;
    return (done: number, of: number): boolean => {
      setBatch({ verb, done, of });
      return !isStopped.current && isSameWorld();
    };
  }
  const approve = (rows: readonly ArtworkRow[]) =>
    act(() => approveRows(packId, rows, stoppable("Approving")));
  const bringIn = (choose: () => Promise<string[]>) =>
    act(async () => {
      const goesOn = stoppable("Importing");
      const paths = await choose();
      return paths.length > 0 && importPictures(packId, paths, candidates, goesOn);
    });
  const stop = () => (isStopped.current = true);
  return {
    imports,
    report,
    approvals,
    pairs: pairs ?? [],
    candidates,
    work,
    batch,
    stop,
    act,
    approve,
    bringIn,
    rows: artworkRows(imports.value ?? [], pairs),
  };
}

export function ArtworkTab({ pack }: { pack: PackSummary }) {
  const packId = pack.pack_id;
  const { imports, report, approvals, pairs, candidates, work, batch, stop, act, approve, bringIn, rows } =
    useArtwork(pack);
  const selection = useKeySet();
  const [changed, setChanged] = useState<ArtworkImportView | null>(null);
  const drop = useFileDrop((paths) => bringIn(() => bridge().artworkImportsExpand(paths)), work.isBusy);
  const chosen = rows.filter(({ key }) => selection.keys.has(key));
  const nameOf = ({ entry_type, entry_id }: { entry_type: string; entry_id: string }) =>
    candidates.find(({ type, id }) => type === entry_type && id === entry_id)?.name ??
    humanizeLabel(entry_id);
  const update = ({ id }: ArtworkImportView, patch: ArtworkImportPatch) =>
    act(() => bridge().artworkImportsUpdate(id, patch, packId));
  const button = (label: string, onClick: () => void, whyNot?: string | false) => (
    <Button
      key={label}
      size="small"
      disabled={work.isBusy || Boolean(whyNot)}
      title={whyNot || undefined}
      onClick={onClick}
    >
      {label}
    </Button>
  );
  const leaveOut = (of: readonly ArtworkRow[]) =>
    button("Leave out", () => act(() => setLeftOut(packId, of, { leftOut: true })));
  const ship = (of: readonly ArtworkRow[]) =>
    button("Ship with release", () => act(() => setLeftOut(packId, of, { leftOut: false })));

  function buttonsOf(row: ArtworkRow): ReactNode {
    if (row.kind === "import") {
      const { picture } = row;
      if (picture.status === "rejected")
        return button("Restore", () => update(picture, { status: "pending" }));
      return [
        button("Approve", () => approve([row]), !picture.match && "Choose an entry first"),
        button("Change", () => setChanged(picture)),
        button("Reject", () => update(picture, { status: "rejected" })),
      ];
    }
    const { pair } = row;
    if (pair.status === "left-out") return ship([row]);
    return [
      pair.role === "gallery" && button("Make primary", () => act(() => makePrimary(pair))),
      pair.status === "approved"
        ? button("Undo approval", () => act(() => bridge().artworkApprovalsRevoke(pair, packId)))
        : button("Approve", () => approve([row])),
      leaveOut([row]),
    ];
  }
  function entryCell(row: ArtworkRow): ReactNode {
    if (row.kind === "pair")
      return (
        <>
          {row.pair.entry_name}
          <p className="hvk-note">{ROLES[row.pair.role]}</p>
        </>
      );
    const { match, alts, status } = row.picture;
    return (
      <span title={explainMatch(row.picture, nameOf)}>
        {match ? nameOf(match) : "No suitable entry"}
        {status === "pending" && alts.length > 0 && (
          <p className="hvk-note">or {alts.slice(0, 2).map(nameOf).join(", ")}</p>
        )}
      </span>
    );
  }
  function statusCell(row: ArtworkRow): ReactNode {
    const [label, tone] = STATES[row.kind === "pair" ? row.pair.status : row.picture.status];
    const when = tone === "ok" && approvals.value?.find((one) => approvalKey(one) === row.key)?.approved_at;
    return (
      <>
        <Chip tone={tone}>{label}</Chip>
        {when && <p className="hvk-note">{relativeTimeText(when)}</p>}
      </>
    );
  }
  const columns: TableColumn<ArtworkRow>[] = [
    {
      key: "select",
      width: "2rem",
      head: (
        <TickBox
          aria-label="Select all"
          checked={chosen.length === rows.length}
          onChange={(on) =>
            selection.set(
              rows.map(({ key }) => key),
              on,
            )
          }
        />
      ),
      cell: ({ key, file }) => (
        <TickBox
          aria-label={`Select ${file}`}
          checked={selection.keys.has(key)}
          onChange={(on) => selection.set([key], on)}
        />
      ),
    },
    {
      key: "picture",
      head: "Picture",
      cell: ({ path, file }) => (
        <span className="studio-thumb">
          <img alt="" loading="lazy" src={cardPictureAddress(worldAssetUrlFor(path))} />
          {file}
        </span>
      ),
    },
    { key: "entry", head: "Entry", cell: entryCell },
    {
      key: "match",
      head: "Match",
      cell: ({ kind, picture }) =>
        isFiniteNumber(picture?.match?.score) ? (
          <MatchStrength score={picture.match.score} />
        ) : picture?.match || kind === "pair" ? (
          "Chosen by you"
        ) : (
          "No match"
        ),
    },
    { key: "status", head: "Status", cell: statusCell },
    {
      key: "release",
      head: "Release",
      cell: (row) =>
        row.kind === "pair"
          ? row.pair.status === "left-out"
            ? "Left out"
            : "Ships"
          : row.picture.status === "rejected"
            ? "Not included"
            : "After approval",
    },
    {
      key: "actions",
      head: "",
      number: true,
      cell: (row) => <span className="studio-buttons">{buttonsOf(row)}</span>,
    },
  ];
  return (
    <div className="studio-stack" {...drop}>
      <div className="studio-drop">
        <div className="hvk-actions">
          Drop pictures here, or
          <Button
            disabled={work.isBusy}
            onClick={() => bringIn(() => bridge().artworkImportsChoose("files"))}
          >
            Choose pictures…
          </Button>
          <Button
            disabled={work.isBusy}
            onClick={() => bringIn(() => bridge().artworkImportsChoose("folder"))}
          >
            Choose folder…
          </Button>
        </div>
        <p className="hvk-note">
          PNG, JPG or WebP. Tavro suggests an entry for each by its file name; nothing ships until you approve
          it.
        </p>
      </div>
      <ReadProblem of={[imports, report]} />
      <WorkNotice work={work} />
      {(work.isBusy || (!report.value && !report.problem)) && (
        <div className="hvk-actions">
          <Spinner>
            {batch ? `${batch.verb} ${batch.done + 1} of ${batch.of}…` : "Looking at the artwork…"}
          </Spinner>
          {batch && batch.of > 1 && (
            <Button size="small" onClick={stop}>
              Stop
            </Button>
          )}
        </div>
      )}
      {report.value?.kind === "blocked" && (
        <SeverityNotice
          severity="info"
          actions={
            pack.entry_ids.length > 0 && (
              <Link to={studioPackRoute(packId, "validation")}>Open the validation</Link>
            )
          }
        >
          {report.value.message}
        </SeverityNotice>
      )}
      {rows.length > 0 && (
        <PortionedTable label="Artwork" rows={rows} rowKey={({ key }) => key} columns={columns} />
      )}
      {chosen.length > 0 && (
        <SelectionDock
          actions={[
            button(
              "Approve",
              () => approve(chosen),
              !chosen.some(mayBeApproved) && "Nothing here waits for approval",
            ),
            chosen.some((row) => row.kind === "pair" && row.pair.status !== "left-out") && leaveOut(chosen),
            chosen.some((row) => row.kind === "pair" && row.pair.status === "left-out") && ship(chosen),
            button("Clear", selection.clear),
          ]}
        >
          {counted(chosen.length, "picture")} selected
        </SelectionDock>
      )}
      {changed && (
        <AssignDialog
          picture={changed}
          candidates={candidates}
          pairs={pairs}
          nameOf={nameOf}
          onClose={() => setChanged(null)}
          onAssign={(match) => {
            setChanged(null);
            update(changed, { match });
          }}
        />
      )}
    </div>
  );
}
