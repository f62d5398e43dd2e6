import { Fragment, useMemo } from "react";

import { maskedExcerpt } from "../../entries/entry-excerpt.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { linksOf, mentionsOf, type LinkedEntry } from "./entry-links.ts";
import { entryAddress, HiddenEntry } from "./field-value.tsx";

export function LinksRail({ entry }: { entry: LoadedEntry }) {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  const links = useMemo(() => linksOf(entry, entries, threshold), [entry, entries, threshold]);
  return (
    <section>
      <h2 className="hvk-eyebrow">Links</h2>
      {links.length === 0 ? <p className="hvk-note">No outgoing links.</p> : <LinkRows links={links} />}
    </section>
  );
}

export function MentionedIn({ entry }: { entry: LoadedEntry }) {
  const entries = useWorldStore((world) => world.entries);
  const backlinks = useWorldStore((world) => world.backlinks.get(entry.entry.id));
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  const mentions = useMemo(
    () => mentionsOf(entry.entry.id, backlinks ?? [], entries, threshold),
    [entry.entry.id, backlinks, entries, threshold],
  );
  if (mentions.length === 0) return null;
  return (
    <section>
      <h2 className="hvk-eyebrow">Mentioned in</h2>
      <LinkRows links={mentions} isTyped />
    </section>
  );
}

/** `isTyped`: the type goes into the address, because another entry may have the same id. */
function LinkRows({ links, isTyped }: { links: readonly LinkedEntry[]; isTyped?: boolean }) {
  return links.map(({ id, type, name, hidden, passage }) =>
    hidden ? (
      <span key={`${type}|${id}`} className="hvk-rail-link">
        <HiddenEntry />
      </span>
    ) : (
      <Fragment key={`${type}|${id}`}>
        <a
          className="hvk-rail-link"
          href={isTyped && type ? `${entryAddress(id)}?type=${encodeURIComponent(type)}` : entryAddress(id)}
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
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  const words = useWorldStore(({ entries }) => maskedExcerpt(text, { entries, threshold }));
  return <p className="hvk-note read-mention">{words}</p>;
}
