import type { ReactNode } from "react";
import { Icon } from "./icon.tsx";
import { KeyHint } from "./key-hint.tsx";

export interface TopBarProps {
  /** Where you are: a few words, or the Back button. */
  start: ReactNode;
  /** Jump to, notices, account. */
  children?: ReactNode;
}

export function TopBar({ start, children }: TopBarProps) {
  return (
    <header className="hvk-topbar">
      {typeof start === "string" ? <span className="hvk-topbar__here hvk-clip">{start}</span> : start}
      <div className="hvk-topbar__end">{children}</div>
    </header>
  );
}

/** Opens the command palette. */
export function JumpButton({ onClick, keys = "Ctrl K" }: { onClick: () => void; keys?: string }) {
  return (
    <button type="button" className="hvk-jump" onClick={onClick}>
      <Icon name="search" />
      Jump to
      <KeyHint keys={keys} />
    </button>
  );
}

/** Goes back to where the person came from, and says where that is. */
export function BackButton({ to, onClick }: { to?: string | undefined; onClick: () => void }) {
  return (
    <button
      type="button"
      className="hvk-button hvk-button--quiet hvk-topbar__back"
      title={to ? `Back to ${to}` : undefined}
      onClick={onClick}
    >
      <Icon name="arrow-left" />
      Back
    </button>
  );
}
