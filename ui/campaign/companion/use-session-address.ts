import { useSearchParams } from "react-router";

import { isHandle } from "../../../common/campaign/hosted/wire-values.ts";

/** The table that the address names, and the address of another page at that table. */
export function useSessionAddress() {
  const [query] = useSearchParams();
  const named = query.get("session");
  const sessionUid = isHandle(named) ? named.toLowerCase() : null;
  const pageAt = (path: string, more?: Record<string, string>) =>
    `${path}?${new URLSearchParams({ session: sessionUid ?? "", ...more })}`;
  return { sessionUid, pageAt, query };
}
