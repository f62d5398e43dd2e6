/*
 * Shows a panel that offers guided worldbuilding for one particular world, the one whose path the
 * offer store holds. It appears only while that world is the open one and the tutorial is
 * completed. Both buttons call the store's dismiss, and the one that begins also moves to the
 * World Builder page.
 */
import { useNavigate } from "react-router";

import { useNewWorldOfferStore } from "../store/new-world-offer-store.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { WORLD_BUILDER_ROUTE } from "./route.ts";

export function NewWorldOffer() {
  const { path, dismiss } = useNewWorldOfferStore();
  // The null check keeps an empty offer from matching a world store whose own path is null.
  const isThatWorld = useWorldStore((world) => path !== null && world.path === path);
  // One guide at a time: the offer waits for the tour.
  const isTourOver = useSettingsStore((settings) => settings.tutorialCompleted);
  const navigate = useNavigate();
  // This return has to stay below the hooks, because React needs the same hooks called in the same
  // order on each render.
  if (!isThatWorld || !isTourOver) return null;
  function begin() {
    dismiss();
    void navigate(WORLD_BUILDER_ROUTE);
  }
  return (
    <section
      className="wb-panel wb-offer"
      aria-labelledby="wb-new-world-offer-title"
      data-testid="wb-new-world-offer"
    >
      <div>
        <h2 className="hvk-heading" id="wb-new-world-offer-title">
          Your world is ready
        </h2>
        <p className="hvk-text">
          World Builder can help you shape it, one question at a time. You can also start writing straight
          away, and open World Builder from the sidebar whenever you like.
        </p>
      </div>
      <div className="hvk-actions">
        <Button look="quiet" onClick={dismiss} data-testid="wb-new-world-not-now">
          Not now
        </Button>
        <Button icon="compass" onClick={begin} data-testid="wb-new-world-begin">
          Begin guided worldbuilding
        </Button>
      </div>
    </section>
  );
}
