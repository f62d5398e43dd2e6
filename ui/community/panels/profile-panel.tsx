/*
 * Draws the reader's profile: a card with name, score and shown badges, and beside it a picker for
 * choosing those badges. Three sources meet here, the account store for name and handle, and the
 * readings for badges and score, so each can be missing while the others are drawn. The card and
 * the picker both derive the shown badges from the same reading through shownBadges, which keeps
 * them in step. Name and handle are changed in a dialog, the choice of badges directly by pressing
 * a tile.
 */
import { useState } from "react";

import { type AccountProfile, formatMemberSince, profileInitials } from "../../../common/account/profile.ts";
import { type EarnedBadge, SHOWCASE_MAX } from "../../../common/community/badges.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { saveProfile, useCommunityProfileStore } from "../model/profile-store.ts";
import { shownBadges } from "../model/progress-rules.ts";
import { useBadgesStore, useReading, useScoreStore } from "../model/readings.ts";
import { badgeRefusalText, profileRefusalText } from "../model/refusal-texts.ts";
import { useIsSignedIn } from "../model/session-reset.ts";
import { Absence, Medal, PanelHead, Refusal } from "./parts.tsx";

export function ProfilePanel() {
  const badges = useReading(useBadgesStore);
  // Takes just the reload function from the score store; the score itself is read further down, in
  // CommunityScore.
  const reloadScore = useScoreStore((state) => state.reload);
  const isSignedIn = useIsSignedIn();
  // The badges may be read before the window has heard of the sign-in.
  if (!isSignedIn && !badges.value) return <Absence of={badges} what="your profile" />;
  const reload = async () => {
    // One retry covers badges and score, because CommunityScore hides its own retry button while
    // the badges are missing.
    await Promise.all([badges.reload(), reloadScore()]);
  };
  // The card gets only the badges picked for showing, the picker the full list. The picker is
  // mounted on "ready" alone, so it is not drawn for an empty list.
  return (
    <div className="community-beside">
      <CommunityProfileCard badges={shownBadges(badges.value ?? [])} />
      <section className="community-stack">
        <PanelHead title="Your badges" />
        <Absence of={{ ...badges, reload }} what="your badges" />
        {badges.availability === "empty" && (
          <p className="hvk-text">No badges yet. Your first new entry earns one.</p>
        )}
        {badges.availability === "ready" && <BadgePicker badges={badges.value ?? []} />}
      </section>
    </div>
  );
}

function CommunityProfileCard({ badges }: { badges: readonly EarnedBadge[] }) {
  const { profile, snapshotStatus, load } = useAccountStore();
  // The dialog needs this flag and a profile, so it also disappears if the profile goes away while
  // it is open.
  const [isEditing, setEditing] = useState(false);
  const since = formatMemberSince(profile?.memberSince ?? null);
  // Without a profile there is no edit button, and the notice with its retry waits until
  // snapshotStatus is "ready". Before that, neither is drawn. Badges are passed without onToggle,
  // which makes their tiles plain and not pressable.
  return (
    <section className="community-card" aria-label="Your profile">
      <Medal glyph={profileInitials(profile)} accent="gilt" />
      <div>
        {profile?.displayName && <h2 className="hvk-heading">{profile.displayName}</h2>}
        {profile?.handle && <p>@{profile.handle}</p>}
        {since && <p className="hvk-note">Member since {since}</p>}
      </div>
      <div>
        {/* Without the stored profile, a save would wipe what could not be read. */}
        {profile && (
          <Button size="small" onClick={() => setEditing(true)}>
            Edit profile
          </Button>
        )}
        {!profile && snapshotStatus === "ready" && (
          <ServiceNotice why="unreachable" onRetry={load}>
            Tavro could not read your profile.
          </ServiceNotice>
        )}
      </div>
      <CommunityScore />
      {badges.map((badge) => (
        <BadgeTile key={badge.badgeUid} badge={badge} />
      ))}
      {isEditing && profile && <ProfileDialog profile={profile} onClose={() => setEditing(false)} />}
    </section>
  );
}

function CommunityScore() {
  const { availability, value, reload } = useReading(useScoreStore);
  // The notice about the badges tries both again.
  const isAlone = useBadgesStore(({ availability }) => availability === "ready" || availability === "empty");
  // Says nothing when the reader has to sign in, since the panel's own notice about the badges
  // covers that case.
  if (availability === "signed-out" || availability === "session-invalid") return null;
  if (availability === "loading") return <p className="hvk-note">Fetching your Worldbuilder Score…</p>;
  // Compares with null and not for truthiness, because a score of 0 is a real score and must be
  // shown as 0. The retry button appears only when the badges did arrive; otherwise there would be
  // two buttons for one problem.
  if (value === null)
    return (
      <div>
        <p className="hvk-note">
          Your Worldbuilder Score can’t be reached just now. Everything else here is unaffected.
        </p>
        {isAlone && <RetryButton className="hvk-button--small" onRetry={reload} />}
      </div>
    );
  return (
    <div className="community-emblem community-score">
      <p className="hvk-title">{value.toLocaleString("en-GB")}</p>
      <div>
        <p className="hvk-eyebrow">Worldbuilder Score</p>
        <p className="hvk-note">Earned through learning and taking part.</p>
      </div>
    </div>
  );
}

/**
 * One tile for two uses: with onToggle it is a button that can be pressed, without it a plain
 * block. The selected mark is drawn in the first case only.
 */
function BadgeTile({
  badge,
  selected,
  onToggle,
}: {
  badge: EarnedBadge;
  selected?: boolean;
  onToggle?: () => void;
}) {
  const face = (
    <>
      <Medal glyph={badge.glyph} accent={badge.accent} />
      <span>
        <span className="community-name hvk-line">{badge.name}</span>
        <span className="hvk-note">{badge.description}</span>
      </span>
    </>
  );
  if (!onToggle) return <div className="community-emblem">{face}</div>;
  // aria-pressed already tells a screen reader whether the badge is chosen, so the visible tick is
  // hidden from it to avoid saying it twice.
  return (
    <button
      type="button"
      className="community-emblem community-choice"
      aria-pressed={selected}
      onClick={onToggle}
    >
      {face}
      {selected && (
        <span className="community-mark" aria-hidden>
          ✓
        </span>
      )}
    </button>
  );
}

function BadgePicker({ badges }: { badges: readonly EarnedBadge[] }) {
  const { showcaseFlash: flash, saveShowcase } = useCommunityProfileStore();
  // Worked out anew from the badges on each render, with no local copy of the choice. A tile's
  // mark therefore changes when the badges passed in change, not at the moment of the press.
  const chosen = shownBadges(badges).map(({ badgeUid }) => badgeUid);
  // Saves the complete new list, not the one change. With a and b chosen, pressing b saves [a],
  // and pressing c saves [a, b, c]; a new choice goes to the end.
  const toggle = (uid: string) =>
    void saveShowcase(chosen.includes(uid) ? chosen.filter((other) => other !== uid) : [...chosen, uid]);
  return (
    <>
      <p className="hvk-note" role="status">
        Choose up to {SHOWCASE_MAX} to show on your profile.{flash.kind === "saving" && " Saving…"}
        {flash.kind === "saved" && " Saved."}
      </p>
      {flash.kind === "refused" && <Refusal>{badgeRefusalText(flash.refusal)}</Refusal>}
      <div className="community-cards">
        {badges.map((badge) => (
          <BadgeTile
            key={badge.badgeUid}
            badge={badge}
            selected={chosen.includes(badge.badgeUid)}
            onToggle={() => toggle(badge.badgeUid)}
          />
        ))}
      </div>
    </>
  );
}

function ProfileDialog({ profile, onClose }: { profile: AccountProfile; onClose: () => void }) {
  // The profile is read into these fields once, when the dialog mounts, so a later change to it
  // does not overwrite what is being typed. A missing name becomes an empty string, which the text
  // field needs as its value.
  const [displayName, setDisplayName] = useState(profile.displayName ?? "");
  const [handle, setHandle] = useState(profile.handle ?? "");
  async function save(): Promise<void> {
    // Both fields are sent, including one that was not touched, which is why the dialog has to
    // start from the stored profile.
    const refusal = await saveProfile(displayName, handle);
    // The throw skips onClose, so a refused save leaves the dialog and the typed text in place,
    // and FormDialog receives the reason as the rejection of onAct.
    if (refusal) throw new Error(profileRefusalText(refusal));
    onClose();
  }
  return (
    <FormDialog
      title="Edit profile"
      actLabel="Save profile"
      busyLabel="Saving…"
      onAct={save}
      onDismiss={onClose}
      testId="profile"
    >
      <TextField label="Display name" optional autoFocus value={displayName} onChange={setDisplayName} />
      <TextField
        label="Handle"
        optional
        voice={false}
        hint="3 to 24 letters, numbers, hyphens or underscores."
        value={handle}
        onChange={setHandle}
      />
    </FormDialog>
  );
}
