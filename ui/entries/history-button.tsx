import { useNavigate } from "react-router";

import { Button } from "../widgets/button.tsx";
import { historyRoute } from "./history-route.ts";

/** Stands with an entry's other actions. Unsaved work is asked about on the way, as for any other screen. */
export function HistoryButton({ id, type }: { id: string; type: string }) {
  const navigate = useNavigate();
  return (
    <Button
      look="quiet"
      icon="history"
      onClick={() => void navigate(historyRoute(id, type))}
      data-testid="entry-history-open"
    >
      History…
    </Button>
  );
}
