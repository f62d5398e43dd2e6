/*
 * Draws a programme as a card and offers the button that starts a week. The card takes its look
 * from the category and lists the challenges in order, with a warning below when some of them do
 * not count yet. What a caller passes as children goes at the foot of the card. The start controls
 * hold only the question of whether the owner has confirmed, and leave the start itself to the
 * caller.
 */
import { type ReactNode, useState } from "react";

import { Emblem } from "../../community/panels/parts.tsx";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { actionLabel, categoryLook } from "../model/community-forms.ts";
import type { ChallengeRow, Programmes } from "../model/community-rows.ts";

interface ProgrammeThemeCardProps {
  of: { title: string; category: string; challenges: readonly ChallengeRow[] };
  actions: Programmes["actions"];
  /**
   * Placed after the list and the warning, so whatever acts on the programme comes after what the
   * owner should have read.
   */
  children: ReactNode;
}

export function ProgrammeThemeCard({
  of: { title, category, challenges },
  actions,
  children,
}: ProgrammeThemeCardProps) {
  // Looked up once and used twice: for the emblem and for the category's name under the title.
  const look = categoryLook(category);
  return (
    <section className="community-card">
      <Emblem of={look}>
        <h2 className="hvk-heading">{title}</h2>
        <p className="hvk-note">{look.label}</p>
      </Emblem>
      <ChallengeList challenges={challenges} actions={actions} />
      <NotCountingNote challenges={challenges} />
      {children}
    </section>
  );
}

/**
 * The place in the array gives both the number shown and the React key, so the order of the
 * challenges is the order people see. Actions are keyed by their own name, which needs each to
 * appear once in a challenge.
 */
function ChallengeList({
  challenges,
  actions,
}: {
  challenges: readonly ChallengeRow[];
  actions: Programmes["actions"];
}) {
  // A null count of completions shows nothing, while 0 is a real count and reads "0 finished".
  return (
    <ol>
      {challenges.map(
        ({ title, description, glyph, eventTypes, target, scorePoints, counting, completions }, place) => (
          <li key={place} className="community-row">
            <h3 className="community-name">
              <span aria-hidden>{glyph} </span>
              {place + 1}. {title}
            </h3>
            <p className="hvk-text">{description}</p>
            <p className="hvk-actions">
              {eventTypes.map((action) => (
                <Tag key={action}>{actionLabel(action, actions)}</Tag>
              ))}
              <Tag>target {target}</Tag>
              <span className="community-mark">+{scorePoints}</span>
              {counting === false && <Chip tone="warn">Not counting yet</Chip>}
              {completions !== null && <span className="hvk-note">{completions} finished</span>}
            </p>
          </li>
        ),
      )}
    </ol>
  );
}

function NotCountingNote({ challenges }: { challenges: readonly ChallengeRow[] }) {
  // An empty list passes this test too, so a programme without challenges gets no warning.
  if (challenges.every(({ counting }) => counting === true)) return null;
  return (
    <SeverityNotice severity="warn" glyph={<span aria-hidden>!</span>}>
      <strong className="hvk-line">Some of this week cannot be completed yet</strong>
      A challenge marked "Not counting yet" uses an action Tavro does not report yet. It will show, but nobody
      can finish it until that action is built.
    </SeverityNotice>
  );
}

interface StartWeekControlsProps {
  title: string;
  isStarting: boolean;
  disabled: boolean;
  onStart: () => void;
}

export function StartWeekControls({ title, isStarting, disabled, onStart }: StartWeekControlsProps) {
  // Starting takes two presses of the same button. The first only sets this and brings up the
  // warning and Cancel, and the second calls onStart. Cancel takes it back to the first step
  // without calling the parent.
  const [isConfirming, setConfirming] = useState(false);
  return (
    <>
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={disabled}
          busy={isStarting}
          busyLabel="Starting…"
          onClick={isConfirming ? onStart : () => setConfirming(true)}
        >
          Start {title}
          {isConfirming && " now"}
        </Button>
        {isConfirming && (
          <Button look="quiet" onClick={() => setConfirming(false)}>
            Cancel
          </Button>
        )}
      </div>
      {isConfirming && (
        <p className="hvk-note">It goes live for everyone at once and stays live until you end it.</p>
      )}
    </>
  );
}
