/** A spell: what it does, and who can cast it. */
import { editorOf } from "./frame/dedicated-editor.tsx";

/**
 * `effect` is given by its id alone, while `caster_type` is an object because it brings its own
 * placeholder and hint. The parts are listed with the body after the fields.
 */
export const SpellEditor = editorOf({
  tabs: [
    {
      value: "about",
      label: "Spell",
      parts: [
        "identity",
        {
          title: "Spell details",
          fields: [
            "effect",
            {
              id: "caster_type",
              placeholder: "e.g. [[alfar]], adults only",
              hint: "Free text; can include links",
            },
          ],
        },
        "other-fields",
        "universal",
        "body",
        "stranded",
      ],
    },
  ],
});
