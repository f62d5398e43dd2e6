import type { ReactNode } from "react";

/** Turns while work of unknown length is under way. With words it is a line of its own, and is spoken. */
export function Spinner({ children }: { children?: ReactNode }) {
  const wheel = <span className="hvk-spinner" aria-hidden />;
  if (!children) return wheel;
  return (
    <span className="hvk-waiting" role="status">
      {wheel}
      {children}
    </span>
  );
}
