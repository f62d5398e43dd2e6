import type { ReactNode } from "react";
import { Icon } from "./icon.tsx";

export interface TagProps {
  children: ReactNode;
  /** Where the tag leads. */
  href?: string | undefined;
  onRemove?: (() => void) | undefined;
  /** What is removed, in words; the children when those are plain text. */
  removeLabel?: string | undefined;
  className?: string | undefined;
  removeClassName?: string | undefined;
  removeIcon?: ReactNode;
}

/** One value of a list that the person edits, or a tag that leads somewhere. */
export function Tag(props: TagProps) {
  const { children, href, onRemove, removeLabel, className = "hvk-tag", removeClassName, removeIcon } = props;
  if (href !== undefined) {
    return (
      <a className={className} href={href}>
        {children}
      </a>
    );
  }
  const value = removeLabel ?? (typeof children === "string" ? children : "this");
  return (
    <span className={className}>
      {children}
      {onRemove && (
        <button type="button" className={removeClassName} aria-label={`Remove ${value}`} onClick={onRemove}>
          {removeIcon ?? <Icon name="x" />}
        </button>
      )}
    </span>
  );
}
