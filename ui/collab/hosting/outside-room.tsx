import { useNavigate } from "react-router";

import { EmptyState } from "../../widgets/empty-state.tsx";
import { tabRoute } from "../vodeziz-eviz-route.ts";

/** In the place of what only the people in a room have. */
export function OutsideRoom() {
  const navigate = useNavigate();
  return (
    <EmptyState
      icon="users-round"
      title="You are not in a room for this world"
      body="Host it, or accept an invitation from whoever does."
      action={{ label: "Host or join", onClick: () => void navigate(tabRoute("room")) }}
    />
  );
}
