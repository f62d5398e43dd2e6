/*
 * Draws one beat of the planner as a node on the canvas, with a handle above for incoming lines
 * and one below for outgoing ones. The card takes its content from the node's data, and the memo
 * compares props by depth, so equal data in new objects causes no redraw. The picture looks up its
 * asset in the store by itself and can therefore change without the card's props changing.
 */
import { Handle, Position, type NodeProps } from "@xyflow/react";
import { dequal } from "dequal";
import { memo, useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { slashedPath } from "../../editing/assets/asset-entries.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useEntry } from "../../store/world-store.ts";
import { Chip } from "../../widgets/chip.tsx";
import { BeatRefChip, BeatReference } from "./beat-ref-chip.tsx";
import type { BeatNode } from "./planner-canvas.ts";
import { BEAT_SIZE } from "./planner-edits.ts";
import { referencedId } from "./planner-stats.ts";

/** Every key reads the whole planner anew; only the card that it changed is drawn again. */
export const BeatCard = memo(Card, dequal);

/**
 * A collapsed card keeps its title, its handles and the "needs work" chip. The picture is keyed by
 * its asset, so that another picture starts without the failure of the last.
 */
function Card({ data, selected, isConnectable }: NodeProps<BeatNode>) {
  const { title, hasBody, bodyPreview, image_asset, entry_refs, note, needs_work, collapsed } = data;
  // The width is turned from pixels into rem at 16 to one, so 320 would become 20rem and grow with
  // the root font size.
  return (
    <div
      className="hvk-node planner-beat"
      style={{ width: `${BEAT_SIZE.width / 16}rem` }}
      data-entry-type="narrative-planner"
      data-selected={selected || undefined}
    >
      <Handle type="target" position={Position.Top} className="graph-handle" isConnectable={isConnectable} />
      {!collapsed && image_asset && <BeatPicture key={image_asset} id={referencedId(image_asset)} />}
      <p className="planner-beat__title">{title.trim() || <i>Untitled beat</i>}</p>
      {!collapsed && hasBody && <p className="planner-beat__text">{bodyPreview}</p>}
      {!collapsed && note && <p className="planner-beat__note">{note}</p>}
      {!collapsed && entry_refs && (
        <div className="planner-beat__refs">
          {entry_refs.map((reference, index) => (
            <BeatReference key={`${index} ${reference}`} id={referencedId(reference)} />
          ))}
        </div>
      )}
      {needs_work && <Chip tone="warn">needs work</Chip>}
      <Handle
        type="source"
        position={Position.Bottom}
        className="graph-handle"
        isConnectable={isConnectable}
      />
    </div>
  );
}

function BeatPicture({ id }: { id: string }) {
  const asset = useEntry(id, "asset");
  const threshold = useSpoilerThreshold();
  const [hasFailed, setFailed] = useState(false);
  // A hidden asset leaves nothing at all, not even a chip that would give away its name.
  if (asset && isEntryHidden(asset, threshold)) return null;
  const path = slashedPath(asset?.entry["file_path"]);
  const name = asset?.entry.name || id;
  // Without a path, or after the image failed to load, a chip with the name takes its place.
  if (path === "" || hasFailed) return <BeatRefChip src={null} name={name} />;
  return (
    <img
      className="planner-beat__picture"
      src={worldAssetUrlFor(path)}
      alt={name}
      draggable={false}
      onError={() => setFailed(true)}
    />
  );
}
