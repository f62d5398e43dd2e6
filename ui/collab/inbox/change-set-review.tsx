/*
 * Shows one change set in full: who sent it and how much is decided, then its entries, its files
 * and the line about the decision. Deciding is left to `EntryChange`; this component only works
 * out which entry comes next and what the reader's filter holds back.
 */
import { useMemo } from "react";

import { counted } from "../../../common/display-words.ts";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { SideAvatar } from "../vodeziz-eviz-card.tsx";
import { EntryChange } from "./entry-change.tsx";
import type { SetRow } from "./inbox-rows.ts";
import { asHeading } from "./long-text.ts";
import { ProposedFiles } from "./proposed-files.tsx";
import type { ChangeReader } from "./shown-changes.ts";

/** One proposal may change 500 entries. */
const ENTRIES_AT_A_TIME = 10;

export function ChangeSetReview({
  row,
  reader,
  isLocked,
}: {
  row: SetRow;
  reader: ChangeReader;
  isLocked: boolean;
}) {
  const { set, authorName, entries, decisionLine } = row;
  // Built from `set.objects` but read by the place of an entry in `entries`, so both must have the
  // same order and length. The memo spares showing every change anew on each render.
  const shown = useMemo(() => set.objects.map((change) => reader.show(change, set.binaries)), [set, reader]);
  const [drawn, edge] = useDrawnRows(entries.length, ENTRIES_AT_A_TIME);
  const decided = entries.filter(({ isRuled }) => isRuled).length;
  // The first entry with something left to accept. Its Accept gets the primary look, so at most
  // one entry in the set has it.
  const next = entries.find(({ offerable }) => offerable.length > 0);
  const facts = [
    authorName,
    relativeTimeText(set.timestamp),
    set.aiAssisted && "written with the help of AI",
    `${decided} of ${counted(entries.length, "entry", "entries")} decided`,
  ];
  // The note and the files may tell what the filter hides.
  const hidesSomething = reader.hidesPartOf(set);
  const title = reader.titleOf(set);
  // If shortening changed the title, the full one is repeated below the header.
  const heading = asHeading(title);
  return (
    <article className="hvk-room__work hvk-review" data-testid="change-set-review">
      <header>
        <SideAvatar name={authorName} side="host" />
        <div>
          <h1 className="hvk-heading">{heading}</h1>
          <p className="hvk-note">{facts.filter(Boolean).join(" · ")}</p>
        </div>
      </header>
      {heading !== title && <p className="hvk-text wr-sent-note">{title}</p>}
      {set.note && !hidesSomething && <p className="hvk-text wr-sent-note">{set.note}</p>}
      {entries.slice(0, drawn).map((entry, place) => (
        <EntryChange
          key={entry.key}
          row={row}
          entry={entry}
          shown={shown[place]!}
          labelOf={reader.labelOf}
          isLocked={isLocked}
          isNext={entry === next}
        />
      ))}
      {drawn < entries.length && <div ref={edge} />}
      {set.binaries && !hidesSomething && (
        <ProposedFiles changesetUid={set.changeset_uid} files={set.binaries} />
      )}
      {decisionLine && (
        <p className="hvk-note wr-sent-note" role="status" data-testid="change-decision-line">
          {decisionLine}
        </p>
      )}
    </article>
  );
}
