import type { ComponentPropsWithRef } from "react";
import { classNames } from "./class-names.ts";

export interface FilterButtonProps extends Omit<ComponentPropsWithRef<"button">, "aria-pressed"> {
  active: boolean;
  /** Gives the button its type's dot and colour. */
  entryType?: string | undefined;
  /** None is not written out: the button says what there could be. */
  count?: number | undefined;
}

/** A filter that is on or off. */
export function FilterButton(props: FilterButtonProps) {
  const { active, entryType, count, className, children, ...rest } = props;
  return (
    <button
      type="button"
      {...rest}
      className={classNames("hvk-filter", className)}
      aria-pressed={active}
      data-entry-type={entryType}
    >
      {entryType !== undefined && <span className="hvk-dot" />}
      {children}
      {count ? <span className="hvk-count">{count.toLocaleString("en-GB")}</span> : null}
    </button>
  );
}
