/** What the longer account flows show of where they stand. */
import { type ReactNode, useId, useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";

/**
 * The role "img" makes a screen reader say the label in place of the symbol, so the label has to
 * carry the meaning on its own.
 */
export function StatusGlyph({
  kind,
  label,
  glyph,
}: {
  kind: "dead" | "warn" | "ok";
  label: string;
  glyph: string;
}) {
  return (
    <span className="account-glyph" data-kind={kind} role="img" aria-label={label}>
      {glyph}
    </span>
  );
}

interface BlockingStateProps {
  glyph: string;
  title: string;
  text: string;
  actions?: ReactNode;
}

/**
 * Fills a window with one message and, if given, the ways out of it. The glyph is hidden from
 * screen readers because the title says the same in words. It returns a fragment, so the spacing
 * between the parts comes from the caller's container.
 */
export function BlockingState({ glyph, title, text, actions }: BlockingStateProps) {
  return (
    <>
      <span className="account-glyph" data-kind="dead" aria-hidden>
        {glyph}
      </span>
      <header className="account-heading">
        <h1 className="hvk-title">{title}</h1>
        <p className="hvk-text">{text}</p>
      </header>
      {actions && <div className="hvk-actions">{actions}</div>}
    </>
  );
}

interface StandingBannerProps {
  tone: "bad" | "warn";
  glyph: string;
  heading: string;
  text: string;
  facts?: readonly { key: string; value: string }[];
  actions?: ReactNode;
}

/**
 * Unlike BlockingState this stands among other content, hence the second-level heading. Without
 * facts the list is left out entirely rather than rendered empty.
 */
export function StandingBanner({ tone, glyph, heading, text, facts = [], actions }: StandingBannerProps) {
  return (
    <SeverityNotice
      severity={tone === "bad" ? "danger" : "warn"}
      glyph={<span aria-hidden>{glyph}</span>}
      className="account-alert"
      live
    >
      <h2>{heading}</h2>
      <p>{text}</p>
      {facts.length > 0 && <Facts facts={facts.map(({ key, value }) => [key, value])} />}
      {actions && <div className="hvk-actions">{actions}</div>}
    </SeverityNotice>
  );
}

export interface SummaryRow {
  k: string;
  v: string;
  mono?: boolean;
}

/**
 * Turns rows into the pairs that Facts takes, wrapping a value in a monospace span only where the
 * row asks for it. The k of a row also serves as React key for that span, so it should be unique
 * among the rows.
 */
export function ResolvedSummary({ rows, note }: { rows: readonly SummaryRow[]; note?: string }) {
  return (
    <div>
      <Facts
        facts={rows.map(({ k, v, mono }) => [
          k,
          mono ? (
            <span key={k} className="account-mono">
              {v}
            </span>
          ) : (
            v
          ),
        ])}
      />
      {note && <p className="hvk-note">{note}</p>}
    </div>
  );
}

/**
 * Keeps the details in the page and only hides them while closed, so aria-controls points at an
 * element that exists in both states. The caller has to hold the time steady: a fresh Date on each
 * render would change what is shown and quoted.
 */
export function DetailsDisclosure({ operation, time }: { operation: string; time: Date }) {
  const [isOpen, setOpen] = useState(false);
  const id = useId();
  return (
    <div className="account-details">
      <Button look="link" aria-expanded={isOpen} aria-controls={id} onClick={() => setOpen(!isOpen)}>
        {isOpen ? "Hide details" : "Show details"}
      </Button>
      <div id={id} hidden={!isOpen}>
        <ResolvedSummary
          rows={[
            { k: "What we were doing", v: operation },
            { k: "When", v: time.toLocaleString(), mono: true },
          ]}
          note="That is everything we can usefully tell you here. If you write to us, quoting the time and what you were doing is enough for us to find it."
        />
      </div>
    </div>
  );
}

interface StepProgressProps {
  steps: readonly string[];
  /**
   * Counts from 0. A value equal to the number of steps marks all of them as done.
   */
  active: number;
  /**
   * Adds a line that names the active step, so active must be a valid index while this is true.
   */
  stalled?: boolean;
}

/**
 * Shows steps in order with their state. The labels double as React keys, so no two steps may
 * share one.
 */
export function StepProgress({ steps, active, stalled = false }: StepProgressProps) {
  return (
    <div>
      <ol className="account-marks account-marks--steps">
        {steps.map((label, place) => {
          const state = place < active ? "done" : place === active ? "now" : "todo";
          return (
            <li key={label} data-state={state} aria-current={state === "now" ? "step" : undefined}>
              <span aria-hidden>{{ done: "✓", now: "◷", todo: "○" }[state]}</span>
              {label}
            </li>
          );
        })}
      </ol>
      {stalled && (
        <p className="hvk-note" role="status">
          {steps[active]} is taking longer than usual. Nothing is wrong with your account, and your worlds are
          unaffected.
        </p>
      )}
    </div>
  );
}

/**
 * Each entry pairs the visible symbol with the words a screen reader gets in its place. AddressRow
 * takes its states from these keys, so a state added here is accepted there too.
 */
const ADDRESS_STATES = { waiting: ["◷", "waiting for its code"], confirmed: ["✓", "confirmed"] } as const;

export interface AddressRow {
  label: string;
  address: string;
  state: "plain" | keyof typeof ADDRESS_STATES;
}

export function AddressPair({ rows }: { rows: readonly AddressRow[] }) {
  // "plain" has no entry in ADDRESS_STATES, so the check must come before the lookup; it also
  // narrows the type enough for the lookup to compile.
  const shown = ({ address, state }: AddressRow) => (
    <span className="account-address" data-state={state}>
      {address}
      {state !== "plain" && (
        <>
          <span aria-hidden>{ADDRESS_STATES[state][0]}</span>
          <span className="hvk-hidden">, {ADDRESS_STATES[state][1]}</span>
        </>
      )}
    </span>
  );
  return <Facts facts={rows.map((row) => [row.label, shown(row)])} />;
}
