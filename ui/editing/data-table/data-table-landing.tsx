/*
 * Lets the person pick an entry type before a table is laid out. The schemas in the store decide
 * which cards appear and in what order, while the shown entries supply just the number on each
 * card, so a type without entries still has its card. Choosing is plain link navigation: the
 * caller's `addressOf` turns a schema id into a route, and nothing about the choice is kept here.
 */
import { useMemo } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { ENTRY_TYPE_ICON_NAMES } from "../../widgets/brand-art.ts";
import { BrandIcon } from "../../widgets/brand-icon.tsx";
import { entryTypeIcon } from "../../widgets/entry-types.ts";
import { Icon } from "../../widgets/icon.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { pluralNameOf } from "./table-fields.ts";

/** Asks which kind of entry to lay out. */
export function DataTableLanding({ addressOf }: { addressOf: (type: string) => string }) {
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useShownEntries();
  // Counts come from the index grouped by type, looked up by schema id. A type that has no entries
  // has no list there, so `undefined?.length ?? 0` gives 0 instead of failing.
  const types = useMemo(() => {
    const { byType } = entryIndexOf(entries);
    return schemas.map((schema) => ({ schema, count: byType.get(schema.id)?.length ?? 0 }));
  }, [schemas, entries]);
  return (
    <Page className="data-table-landing">
      <RouteHero
        eyebrow="Data table"
        title="What would you like to lay out?"
        subtitle="Choose a kind of entry to see them all in one table. A change you make here is saved to the entry."
      />
      {types.length === 0 ? (
        <p className="hvk-text">No entry types loaded yet.</p>
      ) : (
        <div className="data-table-landing__types">
          {types.map(({ schema, count }) => (
            <TypeCard key={schema.id} schema={schema} count={count} href={`#${addressOf(schema.id)}`} />
          ))}
        </div>
      )}
    </Page>
  );
}

function TypeCard({ schema, count, href }: { schema: Schema; count: number; href: string }) {
  return (
    <a
      className="data-table-type"
      href={href}
      data-entry-type={schema.id}
      data-testid={`data-table-type-${schema.id}`}
    >
      <span className="data-table-type__icon">
        <TypeIcon schema={schema} />
      </span>
      <span className="data-table-type__name">
        <span className="hvk-clip">{pluralNameOf(schema)}</span>
        {schema.custom && <span className="hvk-chip">Custom</span>}
      </span>
      <span className="hvk-count">{count.toLocaleString("en-GB")}</span>
      {schema.description && <span className="hvk-note data-table-type__about">{schema.description}</span>}
    </a>
  );
}

function TypeIcon({ schema: { id, icon } }: { schema: Schema }) {
  // An own-property check, because ids can come from custom schemas: with a plain `in`, an id such
  // as `toString` would match what objects inherit. A listed id wins over the schema's `icon`,
  // which below is tested for presence only.
  if (Object.hasOwn(ENTRY_TYPE_ICON_NAMES, id)) return <BrandIcon type={id} size={28} tinted />;
  // Files of other programs name an emoji, which not every computer can draw; the type's own drawing stands for it.
  return icon ? <Icon name={entryTypeIcon(id)} size={22} /> : <span aria-hidden>▦</span>;
}
