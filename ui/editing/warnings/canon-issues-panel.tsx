import { Fragment, type ReactNode } from "react";

import { findEntryById } from "../../store/entry-index.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { extractWikiLinks } from "../../store/wiki-links.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { Chip } from "../../widgets/chip.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { LinkToEntry } from "../read-view/field-value.tsx";

export interface CanonIssuesPanelProps {
  entryId: string;
  entryType: string;
}

const none: readonly EntryWarning[] = [];

/** What the rules have found about an entry; nothing when all is well. */
export function CanonIssuesPanel({ entryId, entryType }: CanonIssuesPanelProps) {
  const found = useDoverodizStore((world) => world.report?.warningsByEntryId.get(entryId)) ?? none;
  const isStub = useDoverodizStore(
    (world) => findEntryById(world.entries, entryId, entryType)?.entry["stub"] === true,
  );
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, entryType));
  // Entries of two types can share an id.
  const warnings = found.filter((warning) => warning.entryType === entryType);
  if (warnings.length === 0 && !isStub) return null;

  const notes = warnings.filter(({ severity }) => severity === "info").length;
  const problems = warnings.length - notes;
  const fieldLabel = (path: string): string => {
    const [key = path] = path.split(/[.[]/, 1);
    return schema?.fields.find(({ id }) => id === key)?.name ?? humanizeLabel(key);
  };
  return (
    <div className="canon-issues" data-testid="canon-issues">
      <CollapsibleSection
        title="Canon issues"
        description="Background checks against this entry"
        aside={
          <span className="canon-issues__counts">
            {isStub && <Chip tone="warn">needs fleshing out</Chip>}
            {problems > 0 && (
              <Chip tone="warn" title={problems === 1 ? "1 warning" : `${problems} warnings`}>
                {problems}
              </Chip>
            )}
            {notes > 0 && (
              <Chip tone="info" title={notes === 1 ? "1 remark" : `${notes} remarks`}>
                {notes}
              </Chip>
            )}
          </span>
        }
      >
        {isStub && (
          <SeverityNotice severity="warn" variant="plain">
            This is a placeholder entry; add participants / places / factions / items or write into the body
            and save. The flag clears automatically.
          </SeverityNotice>
        )}
        {warnings.map(({ rule, field, message, severity }, index) => (
          <SeverityNotice key={index} severity={severity === "info" ? "info" : "warn"} variant="plain">
            <Chip>{humanizeLabel(rule)}</Chip>{" "}
            {field && <span className="hvk-note">{fieldLabel(field)}</span>}
            <p>{withEntryNames(message)}</p>
          </SeverityNotice>
        ))}
      </CollapsibleSection>
    </div>
  );
}

/** The sentences name entries as links do; a reader knows them by their names. */
function withEntryNames(message: string): ReactNode {
  const links = extractWikiLinks(message);
  if (links.length === 0) return message;
  let end = 0;
  const pieces = links.map((link) => {
    const before = message.slice(end, link.start);
    end = link.end;
    return (
      <Fragment key={link.start}>
        {before}
        <LinkToEntry id={link.id} label={link.display} />
      </Fragment>
    );
  });
  return [...pieces, message.slice(end)];
}
