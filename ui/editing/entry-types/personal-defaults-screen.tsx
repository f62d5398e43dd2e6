/*
 * Lists the stored personal defaults and lets one be moved to the Bin. Each read fetches the ids
 * and then the records, and ends as one value that holds either the defaults or a problem; the
 * page draws its notice, empty state or table from that value alone. A read starts on mount, when
 * the Bin's items change, and when the round counter goes up after a retry or a removal. Nothing
 * is taken out of the list locally: a removed row leaves with the next read.
 */
import { useEffect, useState } from "react";
import { useNavigate } from "react-router";

import { withReason } from "../../../common/display-words.ts";
import type { PersonalDefaultRecord } from "../../../common/schemas.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useBinStore } from "../../store/bin-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Table } from "../../widgets/table.tsx";
import { ENTRY_TYPES_ROUTE } from "./routes.ts";

/**
 * One of the two, never both: an empty `defaults` means that the read went well and found nothing,
 * which is not the same as a `problem`.
 */
type Read = { defaults: readonly PersonalDefaultRecord[] } | { problem: string };

/**
 * Failures come back as a value, so the effect that calls this needs no catch of its own.
 */
async function readDefaults(): Promise<Read> {
  try {
    const ids = await bridge().personalDefaultsList();
    // The records are fetched side by side and keep the order of the ids. One failed fetch turns
    // the whole read into a problem, while an id that answers null is merely left out.
    const defaults = await Promise.all(ids.map((id) => bridge().personalDefaultsGet(id)));
    return { defaults: defaults.filter((one) => one !== null) };
  } catch (error) {
    return { problem: messageOf(error) };
  }
}

/** The person's own versions of entry types, which every new world begins with. */
export function PersonalDefaultsScreen() {
  const navigate = useNavigate();
  // Null only until the first answer. Later reads leave the old answer on screen until the new one
  // replaces it, so the table does not flicker away.
  const [read, setRead] = useState<Read | null>(null);
  const [round, setRound] = useState(0);
  // The number itself means nothing; a changed value makes the effect run again.
  const readAgain = () => setRound((before) => before + 1);
  // What comes back from the Bin is in the list again.
  const inBin = useBinStore((bin) => bin.items);
  useEffect(() => {
    // Each run has its own flag, and the cleanup lowers it. If the Bin changes while a read is
    // under way, the older answer is dropped even when it arrives last.
    let isCurrent = true;
    void readDefaults().then((answer) => isCurrent && setRead(answer));
    return () => void (isCurrent = false);
  }, [inBin, round]);

  const remove = async (id: string) => {
    try {
      await bridge().personalDefaultsDelete(id);
    } catch (error) {
      await alertDialog(withReason("Nothing was moved to the Bin:", error), { title: "Personal defaults" });
    }
    // Runs after a failed removal too, so the table shows what is stored now.
    readAgain();
  };
  return (
    <Page narrow className="entry-types">
      <RouteHero
        eyebrow="Settings"
        title="Personal defaults"
        subtitle="New worlds get these types as you shaped them. Worlds that you already have stay as they are."
      />
      {read && "problem" in read && (
        <SeverityNotice severity="danger" actions={<RetryButton onRetry={readAgain} />}>
          Your personal defaults could not be read. {read.problem}
        </SeverityNotice>
      )}
      {read && "defaults" in read && read.defaults.length === 0 && (
        <EmptyState
          icon="shapes"
          title="No personal defaults yet"
          body="Open an entry type and choose “Use it in new worlds”."
          action={{ label: "Show all entry types", onClick: () => void navigate(ENTRY_TYPES_ROUTE) }}
        />
      )}
      {read && "defaults" in read && read.defaults.length > 0 && (
        <Table
          label="Personal defaults"
          rows={read.defaults}
          rowKey={({ schema }) => schema.id}
          columns={[
            {
              key: "name",
              head: "Type",
              cell: ({ schema }) => (
                <span className="entry-types__link">
                  <EntryTypeIcon type={schema.id} />
                  {schema.name}
                </span>
              ),
            },
            { key: "fields", head: "Fields", number: true, cell: ({ schema }) => schema.fields.length },
            {
              key: "tools",
              head: <span className="hvk-hidden">Actions</span>,
              width: "130px",
              cell: ({ schema }) => (
                <span className="hvk-rows__tools">
                  <Button size="small" look="quiet" onClick={() => void remove(schema.id)}>
                    Move to Bin
                  </Button>
                </span>
              ),
            },
          ]}
        />
      )}
    </Page>
  );
}
