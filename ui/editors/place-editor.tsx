/** A place: where it lies, and who lives there. */
import { Fragment } from "react";

import { useEditController } from "../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../editing/read-view/field-value.tsx";
import { findEntryById } from "../store/entry-index.ts";
import { wikiLinkTarget } from "../store/rules/wiki-links.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Icon } from "../widgets/icon.tsx";
import { editorOf } from "./frame/dedicated-editor.tsx";
import { useDraftKey } from "./frame/editor-context.ts";
import { aroundText } from "./frame/editor-layout.ts";
import { namedElsewhere } from "./frame/named-elsewhere.tsx";

/**
 * The types and fields given to `namedElsewhere` belong to other entries, such as a character's
 * `current_location`, while `fields` are the place's own. Renaming one of them in its schema needs
 * the same change here.
 */
export const PlaceEditor = editorOf({
  tabs: [
    aroundText(
      "Place",
      { title: "Where it lies", fields: ["type", "parent_place"], Content: WayDown },
      {
        title: "Who lives there",
        fields: ["inhabitant_species", "inhabitant_cultures", "notable_residents"],
        Content: namedElsewhere(
          { label: "Here now", type: "character", field: "current_location" },
          { label: "Born here", type: "character", field: "birthplace" },
          { label: "Seat of", type: "faction", field: "base_of_operations" },
        ),
      },
      {
        title: "What is there",
        fields: ["places_of_note", "coordinates", "description", "hero_image"],
        Content: namedElsewhere(
          { label: "Places within", type: "place", field: "parent_place" },
          { label: "Items kept here", type: "artifact", field: "current_location" },
        ),
      },
      {
        title: "Its time",
        fields: ["founded", "destroyed"],
        Content: namedElsewhere({ label: "Happened here", type: "event", field: "location" }),
      },
    ),
  ],
});

/** From the widest place down to the one that contains this one. */
function WayDown() {
  const { id } = useEditController();
  // The first step comes from the draft, so the way follows a parent that was just chosen; the
  // steps above it come from the stored entries.
  const [parent] = useDraftKey("parent_place");
  const entries = useWorldStore((world) => world.entries);
  const way: string[] = [];
  let above = wikiLinkTarget(parent);
  // The climb ends at a place without a parent, at this place itself, or at one already passed.
  // With B inside C and C inside B, a place in B gets C, B and stops there, where it would
  // otherwise loop forever.
  while (above !== null && above !== id && !way.includes(above)) {
    way.unshift(above);
    // The id was added before this lookup, so a parent without an entry still appears as a step.
    above = wikiLinkTarget(findEntryById(entries, above, "place")?.entry["parent_place"]);
  }
  // One step would only repeat the parent that the field already shows.
  if (way.length < 2) return null;
  return (
    <p className="editors-way">
      {way.map((step, position) => (
        <Fragment key={step}>
          {position > 0 && <Icon name="chevron-right" size={12} />}
          <LinkToEntry id={step} types={["place"]} />
        </Fragment>
      ))}
    </p>
  );
}
