import { NavCount } from "../../widgets/sidebar-frame.tsx";
import { useWorldFindings } from "./use-world-findings.ts";

/** How many findings the list of warnings has; nothing until the world has been checked. */
export function WarningsCount() {
  const findings = useWorldFindings();
  return findings && <NavCount count={findings.open.length} />;
}
