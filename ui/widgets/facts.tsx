import { Fragment, type ReactNode } from "react";

/** Names and values: the infobox of an entry, account rows, build information. */
export function Facts({ facts }: { facts: readonly (readonly [name: ReactNode, value: ReactNode])[] }) {
  return (
    <dl className="hvk-facts">
      {facts.map(([name, value], position) => (
        <Fragment key={position}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
