/** The pieces that the community's panels and the console share. */
import type { ReactNode } from "react";

import type { BadgeAccent } from "../../../common/community/badges.ts";
import type { SupportMessage } from "../../../common/community/support.ts";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import type { Availability, Reading } from "../model/readings.ts";
import { dateAndTime } from "../../widgets/written-dates.ts";

/**
 * "ready" and "empty" are left out on purpose of the lookup: they give undefined, and callers add
 * their own sentence with ??. An empty string here would defeat that, since ?? replaces only null
 * and undefined.
 */
export const AVAILABILITY_SENTENCES: Readonly<Partial<Record<Availability, string>>> = {
  loading: "Fetching your progress…",
  "signed-out": "Sign in to see your progress.",
  "session-invalid": "Your session has expired. Sign in again to see your progress.",
  unavailable: "Your progress can’t be reached just now.",
};

interface AbsenceProps {
  /**
   * Asks for no "show", so a caller can pass a spread reading with another reload, as the hub and
   * the profile do to retry several readings at once.
   */
  of: Omit<Reading<unknown>, "show">;
  /** "your reports" */
  what: string;
  /** Take the place of the usual sentences for a service that is away. */
  title?: string;
  text?: string;
  /**
   * Replaces the sentence for "signed-out" only. An expired session keeps its own wording, built
   * from "what".
   */
  signIn?: string;
}

/** Why there is nothing to show. Draws nothing once there is an answer. */
export function Absence({
  of: { availability, isConfigured, reload },
  what,
  title,
  text,
  signIn,
}: AbsenceProps) {
  // The order of these checks matters: each return narrows what is left, and the last part can
  // count on "unavailable".
  if (availability === "ready" || availability === "empty") return null;
  if (availability === "loading") return <Spinner>Fetching {what}…</Spinner>;
  // What arrives here is "signed-out" or "session-invalid". An availability added later would also
  // land here and be told that the session has expired, unless it gets a branch of its own.
  if (availability !== "unavailable") {
    const expired = `Your session has expired. Sign in again to see ${what}.`;
    return (
      <ServiceNotice why="signed-out">
        {availability === "signed-out" ? (signIn ?? `Sign in to see ${what}.`) : expired}
      </ServiceNotice>
    );
  }
  const usual = isConfigured
    ? "Tavro could not reach the Community service."
    : "The Community is not set up in this copy of Tavro.";
  // A title is added above the text, but a given text replaces the whole usual message, including
  // the sentence about worlds.
  return (
    <ServiceNotice why={isConfigured ? "unreachable" : "not-configured"} onRetry={reload}>
      {title && <strong className="hvk-line">{title}</strong>}
      {text ?? `${usual} Your worlds work as before.`}
    </ServiceNotice>
  );
}

export function Refusal({ children }: { children: ReactNode }) {
  return (
    <SeverityNotice severity="danger" live>
      {children}
    </SeverityNotice>
  );
}

export function PanelHead({
  eyebrow,
  title,
  children,
}: {
  eyebrow?: string;
  title: string;
  children?: ReactNode;
}) {
  return (
    <header className="community-ends">
      <div>
        {eyebrow && <p className="hvk-eyebrow">{eyebrow}</p>}
        <h2 className="hvk-heading">{title}</h2>
      </div>
      {children}
    </header>
  );
}

/**
 * Hidden from screen readers, so whatever the medal stands for has to be named in words beside it.
 */
export function Medal({ glyph, accent }: { glyph: string; accent: BadgeAccent }) {
  return (
    <span className="community-medal" data-accent={accent} aria-hidden>
      {glyph}
    </span>
  );
}

/** A medal with words beside it. */
export function Emblem({
  of,
  children,
}: {
  /**
   * Asks for just these two properties, so badges, achievements and challenges can all be passed
   * as they are.
   */
  of: { glyph: string; accent: BadgeAccent };
  children: ReactNode;
}) {
  return (
    <div className="community-emblem">
      <Medal glyph={of.glyph} accent={of.accent} />
      <div>{children}</div>
    </div>
  );
}

interface MessagesProps {
  messages: readonly SupportMessage[];
  /**
   * Needs a name for every possible author, so the lookup for a message cannot come up empty.
   */
  names: Record<SupportMessage["author"], string>;
  /** Whose screen this is. */
  side: SupportMessage["author"];
}

/**
 * Draws the messages in the order given, without sorting. A message counts as own when its author
 * equals side, so the same list can be shown from either end of the conversation by changing side
 * and names.
 */
export function Messages({ messages, names, side }: MessagesProps) {
  return (
    <ol className="community-stack" aria-label="Messages">
      {messages.map(({ messageUid, author, body, createdAt }) => (
        <li key={messageUid} className="community-message" data-author={author} data-own={author === side}>
          <p className="community-ends">
            <strong>{names[author]}</strong>
            <span className="hvk-note">{dateAndTime(createdAt)}</span>
          </p>
          <p className="hvk-text community-lines">{body}</p>
        </li>
      ))}
    </ol>
  );
}

/** Too long a text is never cut: it stays as typed, and the field says by how much. */
export function overLimit(length: number, most: number): string | undefined {
  // Exactly the limit is still allowed: with a limit of 1,200, a length of 1200 gives undefined
  // and 1201 gives "1,201 characters; 1,200 at most." The caller decides how to count; the
  // feedback form passes string length, the support forms the result of codePoints.
  return length > most
    ? `${length.toLocaleString("en-GB")} characters; ${most.toLocaleString("en-GB")} at most.`
    : undefined;
}
