/*
 * Lists the announcements for the owner and opens one dialog for both writing a new one and
 * editing an old one. WithOverview loads the shared overview from the store and hands its rows to
 * the table. A click on a title, or on the hero's button, puts a draft in local state, and a draft
 * there is what mounts the dialog. EditorDialog then keeps its own copy, turns it into a save
 * request through toRequest, and clears the local state once the save resolves or the owner
 * dismisses it.
 */
import { useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Table } from "../../widgets/table.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { type Draft, NEW_ANNOUNCEMENT, shortNameToSend } from "../model/community-forms.ts";
import type { AnnouncementRow } from "../model/community-rows.ts";
import { useOwnerCommunityStore } from "../model/community-store.ts";
import {
  EditorDialog,
  HeadFields,
  OpenButton,
  saveOrPublish,
  StateChip,
  WithOverview,
} from "./community-parts.tsx";

export function OwnerCommunityComms() {
  // Null means that no dialog is open. EditorDialog reads its initial draft only when it mounts,
  // so the state goes back to null between two edits, and the next row starts from its own values.
  const [edited, setEdited] = useState<Draft<AnnouncementRow> | null>(null);
  // Read from the store here, as the hero's button and the dialog stand outside WithOverview's
  // render function. It is undefined until the overview has arrived, and the button stays disabled
  // that long, so a new short name is not chosen before the names in use are known.
  const taken = useOwnerCommunityStore((state) => state.overview)?.announcements.map(
    ({ announcementUid }) => announcementUid,
  );
  return (
    <>
      <RouteHero
        title="Announcements"
        subtitle="What you publish, everybody sees, signed in or not."
        actions={
          <Button look="primary" disabled={!taken} onClick={() => setEdited(NEW_ANNOUNCEMENT)}>
            New announcement
          </Button>
        }
      />
      <WithOverview>
        {({ announcements }) =>
          announcements.length === 0 ? (
            <EmptyState
              icon="megaphone"
              title="No announcements yet"
              body="A new one stays a draft until you publish it."
            />
          ) : (
            <Table
              label="Announcements"
              rows={announcements}
              rowKey={(row) => row.announcementUid}
              columns={[
                {
                  key: "title",
                  head: "Title",
                  // The row is copied with isNew false, which makes the short name read-only and
                  // gives the dialog its "Edit" title.
                  cell: (row) => (
                    <OpenButton onClick={() => setEdited({ ...row, isNew: false })}>{row.title}</OpenButton>
                  ),
                },
                { key: "tag", head: "Tag", cell: (row) => `${row.category}${row.pinned ? " · pinned" : ""}` },
                { key: "state", head: "State", cell: (row) => <StateChip state={row.state} /> },
              ]}
            />
          )
        }
      </WithOverview>
      {edited && (
        <EditorDialog
          title={edited.isNew ? "New announcement" : "Edit announcement"}
          initial={edited}
          actLabel={saveOrPublish}
          toRequest={(draft) => ({
            ...draft,
            op: "community-save-announcement",
            announcementUid: shortNameToSend(draft.announcementUid, draft, taken ?? []),
          })}
          onClose={() => setEdited(null)}
        >
          {({ draft, edit }) => (
            <>
              <HeadFields
                draft={draft}
                edit={edit}
                shortName={draft.announcementUid}
                onShortName={(announcementUid) => edit({ announcementUid })}
              />
              <TextAreaField
                label="Text"
                rows={7}
                hint="Plain text. An empty line begins a new paragraph."
                value={draft.body}
                onChange={(body) => edit({ body })}
              />
              <TextField label="Tag" value={draft.category} onChange={(category) => edit({ category })} />
              <TickBox checked={draft.pinned} onChange={(pinned) => edit({ pinned })}>
                Pinned
              </TickBox>
            </>
          )}
        </EditorDialog>
      )}
    </>
  );
}
