/*
 * Shows what is selected on the timeline in a side panel: either one event with its dates, outcome
 * and a link to its entry, or the list of a bundle, from which one event can be picked. Neither
 * panel keeps state. Closing and choosing are handed to the caller, which changes the selection
 * and thereby the panel.
 */
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { Chip } from "../../widgets/chip.tsx";
import { EntryBodyLine } from "../../entries/entry-body.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { CanvasInspector } from "./canvas-inspector.tsx";
import type { TimelineEvent } from "./timeline-events.ts";

interface EventInspectorProps {
  event: TimelineEvent;
  /**
   * Undefined for an event without a type or with one that has gone. The mark then gets no colours
   * of its own and the label reads "Unspecified".
   */
  type: EventTypeConfig | undefined;
  onClose: () => void;
}

/**
 * The link needs the # in front of the route because it is a plain address; the screen's navigate
 * takes the same route without it. An empty detail leaves no paragraph behind.
 */
export function EventInspector({ event, type, onClose }: EventInspectorProps) {
  return (
    <CanvasInspector
      label={event.name}
      onClose={onClose}
      head={
        <>
          <i className="hvk-event-mark" style={type && { background: type.fill, borderColor: type.stroke }} />
          <span className="hvk-note hvk-clip">{type?.name ?? "Unspecified"}</span>
          {event.stub && <Chip>Stub</Chip>}
        </>
      }
    >
      <h2 className="hvk-heading">{event.name}</h2>
      <p className="hvk-text">{event.when}</p>
      {event.detail && (
        <p className="hvk-text">
          <EntryBodyLine text={event.detail} />
        </p>
      )}
      <LinkButton icon="arrow-right" href={`#${entryRoute(event.entryId, "event")}`}>
        Open the event
      </LinkButton>
    </CanvasInspector>
  );
}

interface BundleInspectorProps {
  events: readonly TimelineEvent[];
  typesById: ReadonlyMap<string, EventTypeConfig>;
  onChoose: (event: TimelineEvent) => void;
  onClose: () => void;
}

/** The events that are too close together to be drawn one by one. */
export function BundleInspector({ events, typesById, onChoose, onClose }: BundleInspectorProps) {
  return (
    <CanvasInspector
      label="Events close together"
      onClose={onClose}
      head={<span className="hvk-note">{events.length.toLocaleString("en-GB")} events close together</span>}
    >
      <div className="canvas-list">
        {events.map((event) => {
          // Looked up for each event, as a bundle is formed by closeness in time and may mix
          // types.
          const type = typesById.get(event.type);
          return (
            <button key={event.id} type="button" onClick={() => onChoose(event)}>
              <span className="hvk-clip">{event.name}</span>
              <i
                className="hvk-event-mark"
                style={type && { background: type.fill, borderColor: type.stroke }}
              />
            </button>
          );
        })}
      </div>
    </CanvasInspector>
  );
}
