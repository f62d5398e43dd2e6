/** Small pieces that several of the studio's screens draw. */
import { type ReactNode, useCallback, useEffect, useState } from "react";
import { Link } from "react-router";

import type { Schema } from "../../../common/schemas.ts";
import type { WritingStatus } from "../../../common/studio/entry-facts.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { Page } from "../../widgets/page.tsx";
import { usePortion } from "../../widgets/portion.tsx";
import { Table, type TableProps } from "../../widgets/table.tsx";
import { STUDIO_ROUTE, studioPackRoute } from "../studio-routes.ts";

export function StudioSection(props: {
  title: string;
  about?: string;
  actions?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <section className="studio-section" aria-label={props.title}>
      <header className="studio-row">
        <div>
          <h2 className="hvk-heading hvk-heading--small">{props.title}</h2>
          {props.about && <p className="hvk-note">{props.about}</p>}
        </div>
        <div className="hvk-actions">{props.actions}</div>
      </header>
      {props.children}
    </section>
  );
}

/**
 * The portion of rows must come after the spread, or the full list in `props` would replace it.
 */
export function PortionedTable<Row>(props: TableProps<Row>) {
  const { visible, more } = usePortion(props.rows);
  return (
    <>
      <Table {...props} rows={visible} />
      {more}
    </>
  );
}

/**
 * `set` adds or removes several keys in one go and stays the same function between renders, so
 * effects may depend on it; `clear` is a new function each time.
 */
export function useKeySet() {
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  const set = useCallback((changed: readonly string[], isIn: boolean) => {
    // Working from `before` keeps calls that follow each other in one render from losing keys, and
    // React needs a new Set to notice a change.
    setKeys((before) => {
      const after = new Set(before);
      for (const key of changed) after[isIn ? "add" : "delete"](key);
      return after;
    });
  }, []);
  return { keys, set, clear: () => setKeys(new Set()) };
}

export const WRITING_WORDS: Record<WritingStatus, { label: string; tone: ChipTone }> = {
  empty: { label: "Empty", tone: "neutral" },
  draft: { label: "AI draft", tone: "warn" },
  written: { label: "Written", tone: "info" },
  reviewed: { label: "Reviewed", tone: "ok" },
};

export const WritingChip = ({ status }: { status: WritingStatus }) => (
  <Chip tone={WRITING_WORDS[status].tone}>{WRITING_WORDS[status].label}</Chip>
);

export const typeChoices = (types: readonly Schema[]) =>
  types.map(({ id, name }) => ({ value: id, label: name }));

/** The studio's packs, read afresh when a screen opens. */
export function useStudioPacks() {
  // The store may still hold packs from an earlier read, so each screen tracks for itself whether
  // its own first read has ended. It stays true during later reads.
  const [isRead, setRead] = useState(false);
  const { packs, error, refresh } = usePackRegistryStore();
  const world = useWorldStore((state) => state.loadGeneration);
  // `void` matters here: an effect may return only a cleanup function, not a promise. A newly
  // loaded world raises the generation and so causes another read.
  useEffect(() => void refresh().then(() => setRead(true)), [refresh, world]);
  return { packs, isRead, problem: error, reload: () => void refresh() };
}

/** A read that fails later empties the list, and must not take the screen away with what was typed on it. */
export function useStudioPack(packId: string | undefined) {
  const { packs, isRead } = useStudioPacks();
  // In any other status an empty list proves nothing about the pack, so the last one seen is kept.
  const isSettled = usePackRegistryStore(({ status }) => status === "ready" || status === "idle");
  const listed = packs.find((one) => one.pack_id === packId);
  const [last, setLast] = useState(listed);
  // Set during the render, which React repeats at once; the comparison ends the repetition. Once a
  // settled read no longer lists the pack, `last` becomes undefined too, so a deleted pack does go
  // away.
  if (isSettled && last !== listed) setLast(listed);
  // The id is compared because `last` may still be the pack of the previous address.
  return { pack: listed ?? (last?.pack_id === packId ? last : undefined), isRead };
}

/**
 * With a `packId` the pack is there and only the entry is missing, so the way back leads to that
 * pack's contents.
 */
export function NotInStudio({ packId }: { packId?: string | undefined }) {
  return (
    <Page narrow>
      <div role="alert" className="studio-stack" data-testid="cs-entry-missing">
        <h1 className="hvk-heading">
          {packId ? "This entry is not in the pack" : "This pack is not in the studio world"}
        </h1>
        <Link to={packId ? studioPackRoute(packId, "contents") : STUDIO_ROUTE}>
          {packId ? "Back to contents" : "Back to Roviviz Arezor"}
        </Link>
      </div>
    </Page>
  );
}
