/*
 * Shows the artwork rows as a table and builds the buttons that act on them. A row is either a
 * pair, meaning a picture tied to an entry, or an import that still awaits a decision, and the
 * cells and buttons branch on that kind. Nothing is stored here: ticks go to the selection,
 * changes go to the methods of the shared artwork object, and a wish for another entry goes up
 * through onChange. The button builders are exported so that the selection dock offers the same
 * actions for many rows.
 */
import type { ReactNode } from "react";

import { cardPictureAddress, worldAssetUrlFor } from "../../../common/asset-url.ts";
import {
  approvalKey,
  type ArtworkImportStatus,
  type ArtworkImportView,
  type ArtworkPair,
} from "../../../common/studio/artwork.ts";
import { isFiniteNumber } from "../../../common/unknown-values.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import type { TableColumn } from "../../widgets/table.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { PortionedTable } from "../shared/studio-parts.tsx";
import type { ArtworkRow } from "./artwork-actions.ts";
import { explainMatch } from "./artwork-match.ts";
import { MatchStrength } from "./assign-dialog.tsx";
import type { Artwork } from "./use-artwork.ts";

const ROLES = { hero: "Primary image", inline: "In the text", gallery: "Gallery image" };

/**
 * Covers the statuses of pairs and imports in one record, so the type checker asks for a label
 * when either union grows. The "ok" tone is more than a colour: statusCell takes it as the sign to
 * look for an approval time.
 */
const STATES: Record<ArtworkPair["status"] | ArtworkImportStatus, [string, ChipTone]> = {
  approved: ["Approved", "ok"],
  "not-approved": ["Not approved", "warn"],
  "stale-image": ["Picture changed", "warn"],
  "stale-entry": ["Entry changed", "warn"],
  "left-out": ["Left out", "neutral"],
  pending: ["Waiting", "info"],
  rejected: ["Rejected", "neutral"],
};

interface ArtworkTableProps {
  artwork: Artwork;
  /** Asks for another entry. */
  onChange: (picture: ArtworkImportView) => void;
}

export function ArtworkTable({ artwork, onChange }: ArtworkTableProps) {
  const { rows, chosen, selection } = artwork;
  // Works on keys alone. One row is passed as a list of one, so the header box and the row boxes
  // share this path.
  const select = (of: readonly ArtworkRow[], on: boolean) =>
    selection.set(
      of.map(({ key }) => key),
      on,
    );
  const columns: TableColumn<ArtworkRow>[] = [
    {
      key: "select",
      width: "2rem",
      head: (
        <TickBox
          aria-label="Select all"
          checked={chosen.length === rows.length}
          onChange={(on) => select(rows, on)}
        />
      ),
      cell: (row) => (
        <TickBox
          aria-label={`Select ${row.file}`}
          checked={selection.keys.has(row.key)}
          onChange={(on) => select([row], on)}
        />
      ),
    },
    {
      key: "picture",
      head: "Picture",
      // The alt text is empty because the file name stands right beside the picture.
      cell: ({ path, file }) => (
        <span className="studio-thumb">
          <img alt="" loading="lazy" src={cardPictureAddress(worldAssetUrlFor(path))} />
          {file}
        </span>
      ),
    },
    { key: "entry", head: "Entry", cell: (row) => entryCell(row, artwork) },
    { key: "match", head: "Match", cell: matchCell },
    { key: "status", head: "Status", cell: (row) => statusCell(row, artwork) },
    { key: "release", head: "Release", cell: releaseCell },
    {
      key: "actions",
      head: "",
      number: true,
      cell: (row) => <span className="studio-buttons">{buttonsOf(row, artwork, onChange)}</span>,
    },
  ];
  return <PortionedTable label="Artwork" rows={rows} rowKey={({ key }) => key} columns={columns} />;
}

/**
 * A pair shows its entry name and role. An import shows the suggestion, with the reason for it as
 * a tooltip.
 */
function entryCell(row: ArtworkRow, { nameOf }: Artwork): ReactNode {
  if (row.kind === "pair")
    return (
      <>
        {row.pair.entry_name}
        <p className="hvk-note">{ROLES[row.pair.role]}</p>
      </>
    );
  // Other candidates are named while the import is pending, and two at most. Once it is rejected
  // they disappear.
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

function matchCell({ kind, picture }: ArtworkRow): ReactNode {
  // The score decides first, so an alternative picked by hand keeps its percentage. An entry found
  // by search has a null score and falls through to "Chosen by you".
  if (isFiniteNumber(picture?.match?.score)) return <MatchStrength score={picture.match.score} />;
  // A pair without a score counts as chosen even when it carries no picture, so "No match" is left
  // for imports that have no entry.
  return picture?.match || kind === "pair" ? "Chosen by you" : "No match";
}

function statusCell(row: ArtworkRow, { approvals }: Artwork): ReactNode {
  const [label, tone] = STATES[row.kind === "pair" ? row.pair.status : row.picture.status];
  // Finding the time relies on the key of a pair row being equal to approvalKey of its approval.
  // If none is found, the chip stands alone.
  const when = tone === "ok" && approvals?.find((one) => approvalKey(one) === row.key)?.approved_at;
  return (
    <>
      <Chip tone={tone}>{label}</Chip>
      {when && <p className="hvk-note">{relativeTimeText(when)}</p>}
    </>
  );
}

/**
 * Every pair that is not left out reads "Ships", whatever its approval status.
 */
function releaseCell(row: ArtworkRow): string {
  if (row.kind === "pair") return row.pair.status === "left-out" ? "Left out" : "Ships";
  return row.picture.status === "rejected" ? "Not included" : "After approval";
}

/**
 * The status picks the buttons. A rejected import can just be restored and a left-out pair just be
 * shipped, so each must leave that state before other actions return.
 */
function buttonsOf(row: ArtworkRow, artwork: Artwork, onChange: ArtworkTableProps["onChange"]): ReactNode {
  const button = artworkButton(artwork);
  const { approve, update, makePrimary, undoApproval } = artwork;
  if (row.kind === "import") {
    const { picture } = row;
    if (picture.status === "rejected") return button("Restore", () => update(picture, { status: "pending" }));
    // Without a match there is no entry to approve the picture for, so the button is disabled and
    // its tooltip says why.
    return [
      button("Approve", () => approve([row]), !picture.match && "Choose an entry first"),
      button("Change", () => onChange(picture)),
      button("Reject", () => update(picture, { status: "rejected" })),
    ];
  }
  const { pair } = row;
  if (pair.status === "left-out") return shipButton(artwork, [row]);
  // A false item renders nothing, which is how "Make primary" stays limited to gallery images.
  return [
    pair.role === "gallery" && button("Make primary", () => makePrimary(pair)),
    pair.status === "approved"
      ? button("Undo approval", () => undoApproval(pair))
      : button("Approve", () => approve([row])),
    leaveOutButton(artwork, [row]),
  ];
}

/**
 * Takes the artwork first, so a caller can bind it once and make several buttons. The label is
 * also the React key, so labels within one list must differ. A text in whyNot disables the button
 * and becomes its tooltip, while false or nothing leaves it enabled unless work is running.
 */
export const artworkButton =
  ({ work }: Artwork) =>
  (label: string, onClick: () => void, whyNot?: string | false) => (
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

/**
 * This and shipButton set the same flag in opposite directions, for one row or for a whole
 * selection.
 */
export const leaveOutButton = (artwork: Artwork, rows: readonly ArtworkRow[]) =>
  artworkButton(artwork)("Leave out", () => artwork.setLeftOut(rows, true));

export const shipButton = (artwork: Artwork, rows: readonly ArtworkRow[]) =>
  artworkButton(artwork)("Ship with release", () => artwork.setLeftOut(rows, false));
