/** A rule is read like a law: its wording first, then whom it binds and how firmly; the commentary comes last. */
import { editorOf } from "./frame/dedicated-editor.tsx";

export const RuleEditor = editorOf({
  tabs: [
    {
      value: "about",
      label: "Rule",
      parts: [
        "identity",
        {
          title: "The rule",
          fields: [
            { id: "maxim", placeholder: "No iron crosses the threshold." },
            "applies_to",
            "constraint",
            "consequence",
            "scope",
          ],
        },
        { title: "Its standing", fields: ["status", "severity", "authority", "established"] },
        "body",
        "other-fields",
        "universal",
        "stranded",
      ],
    },
  ],
});
