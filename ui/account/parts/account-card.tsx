/*
 * Draws the common frame of the account panels: an optional header, the body and an optional foot
 * for actions.
 */
import type { ReactNode } from "react";

interface AccountCardProps {
  eyebrow?: string;
  title?: string;
  meta?: string;
  /**
   * May also be false, as when a caller writes a condition before its button; the foot is then
   * left out altogether.
   */
  foot?: ReactNode;
  tone?: "danger";
  children: ReactNode;
}

export function AccountCard({ eyebrow, title, meta, foot, tone, children }: AccountCardProps) {
  // Without a title or tone, React leaves out the matching attribute, so the section has no label
  // of its own.
  return (
    <section className="account-card" data-card-tone={tone} aria-label={title}>
      {(eyebrow ?? title ?? meta) && (
        <header>
          {eyebrow && <p className="hvk-eyebrow">{eyebrow}</p>}
          {title && <h2 className="hvk-heading">{title}</h2>}
          {meta && <p className="hvk-note">{meta}</p>}
        </header>
      )}
      <div className="account-card__body">{children}</div>
      {foot && <div className="hvk-actions account-card__foot">{foot}</div>}
    </section>
  );
}
