/*
 * Reads a pack's prepared archive and its entry facts together and shows the entries as cards.
 * InstalledPreview deals with the loading, failed and empty cases and hands on only an archive
 * that exists, so ArchiveCards needs no null case. ArchiveCards has buildPreviewModel sort and
 * label the entries, then filters them by type and cuts them to a limit at each render.
 */
import { counted } from "../../../common/display-words.ts";
import "./preview.css";
import { useEffect, useMemo, useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { type EntryFacts, factFor } from "../../../common/studio/entry-facts.ts";
import type { InstalledArchivePreview } from "../../../common/studio/publishing.ts";
import { entryFactsKey } from "../../../common/studio/registry.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { ENTRY_TYPE_ICON_NAMES, entryTypeIconPath } from "../../widgets/brand-art.ts";
import { Button } from "../../widgets/button.tsx";
import { CardGrid } from "../../widgets/card-grid.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { buildPreviewModel } from "./preview-model.ts";

/**
 * A read whose archive is null is still a success: nothing has been prepared yet. It gets the
 * empty state, not the error notice.
 */
type Loading =
  | { kind: "loading" }
  | { kind: "failed"; message: string }
  | { kind: "read"; archive: InstalledArchivePreview | null; facts: EntryFacts };

const CARDS_AT_ONCE = 120;

/** Shows the archive that the publishing checks last prepared, not the entries as they are now. */
export function InstalledPreview({ packId }: { packId: string }) {
  const [loading, setLoading] = useState<Loading>({ kind: "loading" });
  useEffect(() => {
    // Belongs to this one run of the effect. When packId changes or the component goes away, the
    // cleanup turns it off, so a late answer for the former pack cannot overwrite the newer one.
    let isShown = true;
    // Both reads must succeed: one rejection gives the failed state for the whole preview, even if
    // the other answer arrived.
    void Promise.all([bridge().packExportInstalledPreview(packId), bridge().entryFactsRead(packId)])
      .then(
        ([archive, facts]): Loading => ({ kind: "read", archive, facts }),
        (error: unknown): Loading => ({ kind: "failed", message: messageOf(error) }),
      )
      .then((outcome) => isShown && setLoading(outcome));
    return () => {
      isShown = false;
    };
  }, [packId]);

  if (loading.kind === "loading") return <Skeleton />;
  if (loading.kind === "failed")
    return (
      <SeverityNotice severity="danger">The preview could not be read. {loading.message}</SeverityNotice>
    );
  if (!loading.archive) {
    return (
      <EmptyState
        icon="eye"
        title="Nothing to preview yet"
        body="Run the checks on the pack’s Publishing tab. Once they pass, you see here what a customer would get."
      />
    );
  }
  return <ArchiveCards archive={loading.archive} facts={loading.facts} />;
}

function ArchiveCards({ archive, facts }: { archive: InstalledArchivePreview; facts: EntryFacts }) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Memoized so that filtering and Show more do not rebuild the model. The category from the facts
  // becomes the card's line; where it is null or undefined, the model falls back to the name of
  // the type.
  const { cards, types } = useMemo(
    () => buildPreviewModel(archive.entries, schemas, (key) => factFor(facts, key).category),
    [archive, schemas, facts],
  );
  // undefined stands for all types; pressing the active type's button brings that back.
  const [only, setOnly] = useState<string>();
  // Grows by CARDS_AT_ONCE at each press: of 300 cards 120 show, then 240, then all, and the
  // button goes once the limit is 360.
  const [limit, setLimit] = useState(CARDS_AT_ONCE);
  // The line at the top counts cards and not shown, so the filter does not change it.
  const shown = cards.filter(({ type }) => only === undefined || type === only);

  return (
    <div className="pack-preview">
      <p className="pack-preview__line">
        {counted(cards.length, "entry", "entries")}, as they were when the publishing checks last passed.
        Later changes are not in here.
      </p>
      <div className="pack-preview__types" role="group" aria-label="Entry types">
        {types.map(({ type, label, count }) => (
          <Button
            key={type}
            className="pack-preview__type"
            pressed={only === type}
            onClick={() => setOnly(only === type ? undefined : type)}
          >
            {Object.hasOwn(ENTRY_TYPE_ICON_NAMES, type) ? (
              <img
                className="pack-preview__icon"
                src={entryTypeIconPath(type)}
                width={34}
                height={34}
                alt=""
              />
            ) : (
              <span className="pack-preview__glyph" aria-hidden="true">
                {schemas.find(({ id }) => id === type)?.icon || "◆"}
              </span>
            )}
            {label} <span className="pack-preview__line">{count}</span>
          </Button>
        ))}
      </div>
      <CardGrid>
        {shown.slice(0, limit).map((card) => (
          <article key={entryFactsKey(card)} className="pack-preview__card">
            {card.image !== null && <img src={worldAssetUrlFor(card.image)} alt="" loading="lazy" />}
            <h3>{card.name}</h3>
            <p className="pack-preview__line">{card.line}</p>
          </article>
        ))}
      </CardGrid>
      {shown.length > limit && (
        <div>
          <Button onClick={() => setLimit(limit + CARDS_AT_ONCE)}>Show more</Button>
        </div>
      )}
    </div>
  );
}
