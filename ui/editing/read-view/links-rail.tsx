/*
 * Draws two lists for the rail: the entries that this one links to, and those that mention it.
 * Both are worked out from the same kind of world, the reader joined with the schemas, and drawn
 * by LinkRows. Having no links is said in words, while having no mentions leaves out the section.
 */
import { Fragment, useMemo } from "react";

import { maskedExcerpt } from "../../entries/entry-excerpt.ts";
import { entryAddress } from "../../store/entry-address.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { linksOf, mentionsOf, type LinkedEntry, type LinkedWorld } from "./entry-links.ts";
import { HiddenEntry } from "./field-value.tsx";

function useLinkedWorld(): LinkedWorld {
  const reader = useReader();
  const schemas = useSchemasStore((state) => state.schemas);
  // A new object on each render would make the memos in both lists useless, since the world is one
  // of their dependencies.
  return useMemo(() => ({ ...reader, schemas }), [reader, schemas]);
}

export function LinksRail({ entry }: { entry: ShownEntry }) {
  const world = useLinkedWorld();
  const links = useMemo(() => linksOf(entry, world), [entry, world]);
  return (
    <section>
      <h2 className="hvk-eyebrow">Links</h2>
      {links.length === 0 ? <p className="hvk-note">No outgoing links.</p> : <LinkRows links={links} />}
    </section>
  );
}

export function MentionedIn({ entry }: { entry: ShownEntry }) {
  const world = useLinkedWorld();
  const backlinks = useWorldStore((state) => state.backlinks.get(entry.entry.id));
  // The empty list is made inside the memo: made outside, it would be a new dependency on each
  // render.
  const mentions = useMemo(() => mentionsOf(entry, backlinks ?? [], world), [entry, backlinks, world]);
  if (mentions.length === 0) return null;
  return (
    <section>
      <h2 className="hvk-eyebrow">Mentioned in</h2>
      <LinkRows links={mentions} />
    </section>
  );
}

/**
 * The key joins type and id, so "place|mill" and "event|mill" stay apart. A hidden entry shows
 * only the notice, without its name, address or passage. One without a type is addressed by its id
 * alone.
 */
function LinkRows({ links }: { links: readonly LinkedEntry[] }) {
  return links.map(({ id, type, name, hidden, passage }) =>
    hidden ? (
      <span key={`${type}|${id}`} className="hvk-rail-link">
        <HiddenEntry />
      </span>
    ) : (
      <Fragment key={`${type}|${id}`}>
        <a
          className="hvk-rail-link"
          href={type ? `#${entryRoute(id, type)}` : `#${entryAddress(id)}`}
          data-entry-type={type ?? undefined}
        >
          <span className="hvk-dot" />
          <span className="hvk-clip" title={name}>
            {name}
          </span>
        </a>
        {passage && <Passage text={passage} />}
      </Fragment>
    ),
  );
}

function Passage({ text }: { text: string }) {
  return <p className="hvk-note read-mention">{maskedExcerpt(text, useReader())}</p>;
}
