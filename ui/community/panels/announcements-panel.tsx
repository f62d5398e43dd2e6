/*
 * Lists the announcements under a heading, in the order in which the reading gives them. A reading
 * that is empty gets a notice of its own, apart from the text for a service that can't be reached,
 * so that no news is not taken for a failure.
 */
import type { CommunityAnnouncement } from "../../../common/community/polls.ts";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { useCommunityAnnouncementsStore, useReading } from "../model/readings.ts";
import { longDate } from "../../widgets/written-dates.ts";
import { Absence, PanelHead } from "./parts.tsx";

export function AnnouncementsPanel() {
  const announcements = useReading(useCommunityAnnouncementsStore);
  return (
    <div className="community-stack community-column">
      <PanelHead eyebrow="From Fernhollow Games" title="Announcements">
        <p className="hvk-note">One-way: replies live on Discord</p>
      </PanelHead>
      <Absence
        of={announcements}
        what="announcements"
        title="Announcements can’t be reached"
        text="Tavro couldn’t reach the announcements service just now. Your worlds and everything local are unaffected. Check back later, or find us on Discord once it opens."
      />
      {announcements.availability === "empty" && (
        <EmptyState
          icon="megaphone"
          title="Nothing posted yet"
          body="When Fernhollow Games has news (releases, roadmap results, scheduled maintenance), it will be published here."
        />
      )}
      <div>
        {announcements.value?.map((announcement) => (
          <AnnouncementItem key={announcement.announcementUid} {...announcement} />
        ))}
      </div>
    </div>
  );
}

/**
 * The body is plain text, cut into paragraphs wherever blank lines stand, even when those hold
 * spaces: "a", two blank lines and "b" give two paragraphs. A single line break stays inside its
 * paragraph. Trimming comes first, or blank lines at either end would add empty paragraphs. The
 * place can serve as key because paragraphs have no identity of their own.
 */
export function AnnouncementItem({ title, body, category, pinned, publishedAt }: CommunityAnnouncement) {
  return (
    <article className="community-row">
      <p className="hvk-actions">
        <span className="hvk-note">{longDate(publishedAt)}</span>
        <Chip>{category}</Chip>
        {pinned && <span className="community-mark">⚑ Pinned</span>}
      </p>
      <h3 className="community-name">{title}</h3>
      {body
        .trim()
        .split(/\n\s*\n/)
        .map((paragraph, place) => (
          <p key={place} className="hvk-text community-lines">
            {paragraph}
          </p>
        ))}
    </article>
  );
}
