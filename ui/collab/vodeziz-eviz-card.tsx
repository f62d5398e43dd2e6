/*
 * Draws the card frame and the markers for the two sides that the collaboration screens share. A
 * card leaves out its header and footer when they have nothing to hold. The markers carry their
 * side in a `data-side` attribute, and the legend is built from two of them.
 */
import type { ReactNode } from "react";

import { Avatar } from "../widgets/avatar.tsx";
import { classNames } from "../widgets/class-names.ts";

export interface VodezizEvizCardProps {
  eyebrow?: ReactNode;
  /**
   * Any one of `eyebrow`, `title` and `meta` is enough to bring up the header.
   */
  title?: ReactNode;
  meta?: ReactNode;
  foot?: ReactNode;
  className?: string | undefined;
  children?: ReactNode;
  "data-testid"?: string | undefined;
}

export function VodezizEvizCard(props: VodezizEvizCardProps) {
  // `data-testid` is no valid variable name, so it stays behind in `props` and is read from there
  // by its quoted name.
  const { eyebrow, title, meta, foot, className, children } = props;
  return (
    <section className={classNames("wr-card", className)} data-testid={props["data-testid"]}>
      {Boolean(eyebrow || title || meta) && (
        <header>
          <div>
            {eyebrow && <p className="wr-eyebrow hvk-eyebrow">{eyebrow}</p>}
            {title && <h3 className="wr-h hvk-heading">{title}</h3>}
          </div>
          {meta && <p className="wr-note wr-card-meta hvk-note">{meta}</p>}
        </header>
      )}
      {children}
      {foot && <footer className="wr-foot hvk-actions">{foot}</footer>}
    </section>
  );
}

/** The two colours that mark the owner's side and the hosted side on all these screens. */
export function VodezizEvizLegend() {
  return (
    <p className="hvk-legend hvk-note" data-testid="vodeziz-eviz-legend">
      <Side side="local" name="Your copy">
        : the world on your disk, and the canon
      </Side>
      <Side side="host" name="Vodeziz’ Eviz">
        : where collaborators send you changes
      </Side>
    </p>
  );
}

/**
 * The children follow the bold name without a space, which is why the legend's texts begin with
 * their own colon: "Your copy: the world on your disk".
 */
export function Side({
  side,
  name,
  children,
}: {
  side: "local" | "host";
  name: string;
  children?: ReactNode;
}) {
  return (
    <span className="hvk-side" data-side={side}>
      <span className="hvk-dot" />
      <span>
        <b>{name}</b>
        {children}
      </span>
    </span>
  );
}

/** `Avatar` gives each person a colour of their own. Here the colour says on which side they stand. */
export function SideAvatar({ name, side }: { name: string; side: "local" | "host" }) {
  return (
    <span className="wr-avatar" data-side={side}>
      <Avatar name={name} />
    </span>
  );
}
