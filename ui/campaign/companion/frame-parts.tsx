/** The pieces that the player's and the Co-DM's pages are both made of. */
import { type CSSProperties, type ReactNode, useEffect, useId, useState } from "react";
import { NavLink } from "react-router";
import { useStore } from "zustand";

import { Button } from "../../widgets/button.tsx";
import { Icon, type IconName } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextInput, type TextInputProps } from "../../widgets/text-input.tsx";
import type { Closing } from "../../../common/campaign/hosted/wire-types.ts";
import { closingNotice } from "./table/closing-notice.ts";
import type { OutcomeNotice } from "./table/outcome-notices.ts";
import { phaseBanner } from "./table/player-state.ts";
import { useTable } from "./table/table-context.ts";
import { useSessionAddress } from "./use-session-address.ts";

interface LoneScreenProps {
  /** Without one, a spinner turns. */
  icon?: IconName;
  heading: string;
  /**
   * Goes onto the root element as `data-phase`, so a screen can be told apart without reading its
   * words.
   */
  phase: string;
  /**
   * The heading's id is derived from it: `player-sign-in` gives `player-sign-in-heading`.
   */
  testId: string;
  children?: ReactNode;
}

/** Joining, waiting and the end: one column without tabs. */
export function LoneScreen({ icon, heading, phase, testId, children }: LoneScreenProps) {
  // The heading is a polite live region: if it changes while the screen stays mounted, a screen
  // reader says so without the focus moving.
  return (
    <div className="hvk-companion companion-lone" data-phase={phase} data-testid={testId}>
      <main>
        <div className="hvk-empty">
          {icon ? <Icon name={icon} /> : <Spinner />}
          <h1 className="hvk-title" aria-live="polite" data-testid={`${testId}-heading`}>
            {heading}
          </h1>
          {children}
        </div>
      </main>
    </div>
  );
}

/** A labelled line without the desktop field's help and dictation, whose code would double what a phone must load. */
export function TypedLine({ label, ...input }: TextInputProps & { label: string }) {
  // Unique to each instance, so two lines on a page cannot claim each other's label. It is set
  // after the spread props, so an `id` from the caller cannot break the tie.
  const id = useId();
  return (
    <div className="hvk-field">
      <label className="hvk-field__label" htmlFor={id}>
        {label}
      </label>
      <TextInput {...input} id={id} />
    </div>
  );
}

/**
 * Keyed by the tone of an `OutcomeNotice`. A new tone without an entry here fails the type check
 * where `OutcomeLine` looks it up.
 */
const SEVERITIES = { sent: "ok", settled: "danger", unknown: "warn", notsent: "warn" } as const;

export function OutcomeLine({ notice, testId }: { notice: OutcomeNotice | null; testId: string }) {
  if (!notice) return null;
  return (
    <SeverityNotice severity={SEVERITIES[notice.tone]} live data-testid={testId}>
      {notice.text}
    </SeverityNotice>
  );
}

/**
 * Follows the table's model, so it appears and goes by itself with the `reconnecting` phase; in
 * other phases it renders nothing.
 */
export function ConnectionNotice() {
  const { state } = useStore(useTable().model);
  if (state.phase !== "reconnecting") return null;
  return (
    <SeverityNotice severity="warn" glyph={<Spinner />} live data-testid="player-phase-banner">
      {phaseBanner(state).text}
    </SeverityNotice>
  );
}

/**
 * `Countdown` is mounted only while the table has a closing, so its timer does not tick otherwise,
 * and a later closing starts without an old failure message.
 */
export function ClosingStrip() {
  const { closing } = useStore(useTable().model);
  return closing && <Countdown closing={closing} />;
}

/**
 * Each second `now` is set anew, and `closingNotice` decides afresh from it and `closing` what to
 * show. `asking` covers just the request under way from this device; that it was asked at all is
 * read from the notice.
 */
function Countdown({ closing }: { closing: Closing }) {
  const { client, refresh } = useTable();
  const [now, setNow] = useState(Date.now);
  const [asking, setAsking] = useState<"not" | "under-way" | "failed">("not");
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);

  // The refresh is awaited before the button is released. Otherwise it could be pressed again
  // between the answer and the table's new state. An outcome other than “ok” counts as failed and
  // leaves the button for another try.
  async function ask(): Promise<void> {
    setAsking("under-way");
    const wasAsked = (await client.askKeepOpen()).outcome === "ok";
    if (wasAsked) await refresh();
    setAsking(wasAsked ? "not" : "failed");
  }

  const notice = closingNotice(now, closing);
  if (notice.kind === "kept")
    return (
      <SeverityNotice severity="ok" live data-testid="player-closing">
        Your GM is keeping the table open.
      </SeverityNotice>
    );
  // A hidden notice has no countdown, and nothing is rendered. What remains is `closing`, with the
  // button, or `asked`, with a sentence in its place; the failure line depends on the button and
  // goes with it.
  if (!("countdown" in notice)) return null;
  const button = notice.kind === "closing" && (
    <Button busy={asking === "under-way"} onClick={() => void ask()}>
      Ask to keep it open
    </Button>
  );
  return (
    <SeverityNotice
      severity="warn"
      glyph={<Icon name="clock" />}
      actions={button}
      data-testid="player-closing"
    >
      {/* Spoken once a minute, not once a second. */}
      <span className="hvk-hidden" role="status">
        {notice.announcement}
      </span>
      <span aria-hidden>
        The table closes in <b>{notice.countdown}</b>
        {notice.kind === "asked" && ". You asked your GM to keep it open."}
      </span>
      {asking === "failed" && button && (
        <span className="hvk-line" role="status">
          Your request may not have arrived.
        </span>
      )}
    </SeverityNotice>
  );
}

export interface Tab {
  /**
   * The last part of the address, such as `scene`. It is also the React key and part of the test
   * ids, so it must be unique within a bar.
   */
  to: string;
  label: string;
  icon: IconName;
  /**
   * `text` is what is handed over for display; `spoken` is joined to the label for screen readers,
   * since the badge itself is hidden from them.
   */
  badge?: { text: string; spoken: string } | null;
}

export function TabBar({
  area,
  label,
  tabs,
}: {
  area: "player" | "codm";
  label: string;
  tabs: readonly Tab[];
}) {
  // The player's pages lie under `/play` and not under the area's own name: `scene` leads to
  // `/play/scene`, while a Co-DM's `stage` leads to `/codm/stage`.
  const { pageAt } = useSessionAddress();
  return (
    <nav
      className="hvk-tabbar"
      aria-label={label}
      style={{ "--tc-cols": tabs.length } as CSSProperties}
      data-crowded={tabs.length > 5 ? "yes" : undefined}
      data-testid={`${area}-tabbar`}
    >
      {tabs.map(({ to, label: words, icon, badge }) => (
        <NavLink
          key={to}
          to={pageAt(`/${area === "player" ? "play" : area}/${to}`)}
          aria-label={badge ? `${words}, ${badge.spoken}` : undefined}
          data-testid={`${area}-tab-${to}`}
        >
          <Icon name={icon} />
          {badge && (
            <span
              className="hvk-tabbar__badge"
              aria-hidden
              data-badge={badge.text}
              data-testid={`${area}-tab-badge-${to}`}
            />
          )}
          {words}
        </NavLink>
      ))}
    </nav>
  );
}

export function PageSection({
  title,
  testId,
  children,
}: {
  title: string;
  testId?: string;
  children: ReactNode;
}) {
  // The title serves twice, as the visible heading and as the name of the region for screen
  // readers.
  return (
    <section className="hvk-stack" aria-label={title} data-testid={testId}>
      <h2 className="hvk-eyebrow">{title}</h2>
      {children}
    </section>
  );
}

/**
 * The browser keeps the open state, so no React state is needed. The children stay mounted while
 * it is closed, and text typed into a form inside survives folding.
 */
export function Fold({ summary, children }: { summary: string; children: ReactNode }) {
  return (
    <details className="hvk-fold">
      <summary>
        <Icon name="chevron-right" className="hvk-chevron" />
        {summary}
      </summary>
      {children}
    </details>
  );
}
