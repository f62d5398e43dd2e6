import type { ComponentPropsWithRef } from "react";
import { classNames } from "./class-names.ts";

/** Lays cards out in as many columns as fit. */
export function CardGrid({ className, ...rest }: ComponentPropsWithRef<"div">) {
  return <div {...rest} className={classNames("hvk-grid", className)} />;
}
