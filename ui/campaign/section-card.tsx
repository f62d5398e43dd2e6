/** The frames and marks that every part of the campaign screen is drawn with. */
import { type ComponentProps, type ComponentPropsWithRef, type ReactNode, useId } from "react";

import { hasEndlessWord } from "../widgets/endless-words.ts";
import { Icon } from "../widgets/icon.tsx";
import { type Severity, SeverityNotice } from "../widgets/severity-notice.tsx";
import { closeLeftPane, useLeftPane } from "./campaign-tabs.ts";

interface SectionProps extends ComponentPropsWithRef<"section"> {
  title: string;
  eyebrow?: string | undefined;
  actions?: ReactNode;
}

/**
 * The heading's id names the section for screen readers. `rest` is spread last, so a `className`
 * passed in replaces the section's own classes and does not add to them.
 */
export function CampaignSection({ title, eyebrow, actions, children, ...rest }: SectionProps) {
  const id = useId();
  return (
    <section className="hvk-stack campaign-section" aria-labelledby={id} {...rest}>
      {eyebrow && <span className="hvk-eyebrow">{eyebrow}</span>}
      <div className="hvk-pane__head">
        <h2 id={id} className="hvk-heading hvk-heading--small">
          {title}
        </h2>
        {actions}
      </div>
      {children}
    </section>
  );
}

interface NoticeProps {
  headline: string;
  detail: ReactNode;
  tone?: Severity | undefined;
  actions?: ReactNode;
}

/**
 * A tone of undefined counts as "info" too, so callers can pass an optional one straight on.
 */
export function CampaignNotice({ headline, detail, tone = "info", actions }: NoticeProps) {
  return (
    <SeverityNotice severity={tone} actions={actions} live>
      <b>{headline}</b> {detail}
    </SeverityNotice>
  );
}

/** Says whether players get to see something, in an icon and in words. */
export function Seen({ by, children }: { by: "players" | "gm"; children: ReactNode }) {
  // The icon and `data-seen` follow `by`, but the words are the caller's and have to agree with
  // it.
  return (
    <span className="hvk-seen" data-seen={by}>
      <Icon name={by === "players" ? "eye" : "eye-off"} />
      {children}
    </span>
  );
}

/**
 * Whether the pane is open lives in a shared store, so a `Cue` inside can close it without being
 * handed a callback.
 */
export function LeftPane({ label, children }: { label: string; children: ReactNode }) {
  const isOpen = useLeftPane((pane) => pane.isOpen);
  return (
    <aside
      className="hvk-pane campaign-left"
      aria-label={label}
      data-open={isOpen ? "" : undefined}
      onBlur={({ currentTarget: pane, relatedTarget: next }) => {
        // React's blur event bubbles, so moves between the pane's own children arrive here too.
        // Nothing happens when focus goes nowhere, stays in the pane, or leaves the pane's parent.
        // Otherwise the pane closes if it covers the newly focused element: with its right edge at
        // 300, an element starting at 120 closes it, and one starting at 320 does not.
        if (!next || pane.contains(next) || !pane.parentElement?.contains(next)) return;
        // Only the keyboard gets to what lies under it.
        if (next.getBoundingClientRect().left < pane.getBoundingClientRect().right) closeLeftPane();
      }}
    >
      {children}
    </aside>
  );
}

interface CueProps {
  title: string;
  note?: string | undefined;
  isCurrent: boolean;
  onChoose: () => void;
}

/** One row of a left pane's list. */
export function Cue({ title, note, isCurrent, onChoose }: CueProps) {
  // Closes the pane even when the row chosen is already the current one.
  function choose(): void {
    onChoose();
    closeLeftPane();
  }
  // React would write `aria-current="false"` for false; undefined leaves the attribute out.
  return (
    <button type="button" className="hvk-cue" aria-current={isCurrent || undefined} onClick={choose}>
      <span className="hvk-cue__text">
        <b className="hvk-clip">{title}</b>
        {note && <span className="hvk-note hvk-clip">{note}</span>}
      </span>
    </button>
  );
}

/** What the last action did. The region is always there, so that a screen reader tells of each new sentence. */
export function Said({ sentence }: { sentence: string | null | undefined }) {
  // Null leaves the paragraph empty but in place. The same sentence twice in a row changes nothing
  // in the page, so a screen reader has nothing new to tell.
  return (
    <p className="campaign-said" role="status">
      {sentence}
    </p>
  );
}

/**
 * `about` ends the field's accessible name, which tells several such fields on one screen apart.
 * The visible words are the same in each.
 */
export function SecretNotes({
  about,
  value,
  onChange,
}: {
  about: string;
  value: string;
  onChange: (text: string) => void;
}) {
  return (
    <div className="hvk-secret" data-seen="gm">
      <Seen by="gm">Your notes. They never leave this screen.</Seen>
      <SecretText aria-label={`Your notes on ${about}`} value={value} onChange={onChange} />
    </div>
  );
}

/**
 * Label and autofocus are the only attributes that callers can pass on to the field.
 */
interface SecretTextProps extends Pick<ComponentProps<"textarea">, "aria-label" | "autoFocus"> {
  value: string;
  onChange: (text: string) => void;
}

/** The field in a box of the game master's own. */
export function SecretText({ value, onChange, ...rest }: SecretTextProps) {
  // `value` and `onChange` come after the spread, so `rest` cannot replace them. Callers get the
  // text, not the event.
  return (
    <textarea
      {...rest}
      value={value}
      data-endless-word={hasEndlessWord(value) || undefined}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}
