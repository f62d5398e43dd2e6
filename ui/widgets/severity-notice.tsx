import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { Icon, type IconName } from "./icon.tsx";

export type Severity = "info" | "warn" | "danger" | "ok";

const glyphs: Record<Severity, IconName> = {
  info: "info",
  warn: "triangle-alert",
  danger: "octagon-alert",
  ok: "circle-check",
};

export interface SeverityNoticeProps {
  severity: Severity;
  /**
   * `row` stands beside what it concerns; `banner` crosses the page and speaks for the whole world;
   * `badge` is a chip; `plain` is a row without a ground, for lists of findings.
   */
  variant?: "row" | "banner" | "badge" | "plain" | undefined;
  /** In place of the severity's own drawing; an empty text draws none. */
  glyph?: ReactNode;
  /** Shown under the pointer. */
  title?: string | undefined;
  /** Buttons at the right. */
  actions?: ReactNode;
  /** Spoken when it appears. Leave it out for what is there from the start. */
  live?: boolean | undefined;
  className?: string | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

export function SeverityNotice(props: SeverityNoticeProps) {
  const { severity, variant = "row", title, actions, live, className, children } = props;
  const { glyph = <Icon name={glyphs[severity]} /> } = props;
  const common = { title, "data-tone": severity, "data-testid": props["data-testid"] };
  if (variant === "badge") {
    return (
      <span {...common} className={classNames("hvk-chip", className)}>
        {glyph} {children}
      </span>
    );
  }
  return (
    <div
      {...common}
      ref={live ? showInDialog : undefined}
      role={live ? (severity === "danger" ? "alert" : "status") : undefined}
      className={classNames(
        "hvk-notice",
        variant === "banner" && "hvk-notice--banner",
        variant === "plain" && "hvk-notice--row",
        className,
      )}
    >
      {glyph}
      <div className="hvk-notice__text">{children}</div>
      {actions && <div className="hvk-actions">{actions}</div>}
    </div>
  );
}

/** With large letters it can appear below the edge of a dialog. */
function showInDialog(notice: HTMLElement | null): void {
  if (notice?.closest(".hvk-dialog")) notice.scrollIntoView?.({ block: "nearest" });
}
