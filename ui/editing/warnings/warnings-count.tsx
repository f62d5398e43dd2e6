import { counted } from "../../../common/display-words.ts";
import { Icon } from "../../widgets/icon.tsx";
import { NavCount } from "../../widgets/sidebar-frame.tsx";
import { useWorldFindings } from "./use-world-findings.ts";

/** How many findings the list of warnings has; nothing until the world has been checked. */
export function WarningsCount({ isFolded }: { isFolded: boolean }) {
  const count = useWorldFindings()?.open.length ?? 0;
  if (!isFolded) return <NavCount count={count} />;
  return (
    count > 0 && (
      <span className="hvk-nav-warnings" title={counted(count, "warning")}>
        <Icon name="triangle-alert" />
        <NavCount count={count} />
      </span>
    )
  );
}
