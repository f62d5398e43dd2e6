import { useState, type ReactNode } from "react";

import { Button } from "../widgets/button.tsx";

const AT_FIRST = 8;

/** A list that may be as long as the world is large; it begins with its first few. */
export function Findings({ items }: { items: readonly ReactNode[] }) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? items : items.slice(0, AT_FIRST);
  return (
    <>
      <ul className="history-findings">
        {shown.map((item, place) => (
          <li key={place}>{item}</li>
        ))}
      </ul>
      {shown.length < items.length && (
        <Button size="small" look="link" className="hvk-button--flush" onClick={() => setWhole(true)}>
          Show all {items.length.toLocaleString("en-GB")}
        </Button>
      )}
    </>
  );
}

/** Whether the world's git history took a migration in. That it did not undoes nothing. */
export function SnapshotLine({ git }: { git: { committed: boolean; commitHash?: string; reason?: string } }) {
  return (
    <p className="hvk-note">
      History snapshot{" "}
      {git.committed ? (
        `created · ${git.commitHash}`
      ) : (
        <>
          not created ({git.reason}). <span className="history-success">Your update still succeeded.</span>
        </>
      )}
    </p>
  );
}
