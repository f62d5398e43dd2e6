/** In the groups in which the bar shows them. */
export const TOOL_GROUPS = [
  [
    { id: "select", label: "Select", key: "V", icon: "mouse-pointer-2" },
    { id: "pan", label: "Pan", key: "H", icon: "hand" },
  ],
  [
    { id: "line", label: "Line pen", key: "P", icon: "pen-tool" },
    { id: "region", label: "Region pen", key: "G", icon: "lasso" },
    { id: "stamp", label: "Stamp", key: "S", icon: "stamp" },
    { id: "label", label: "Label", key: "T", icon: "type" },
    { id: "pin", label: "Pin", key: "N", icon: "map-pin" },
  ],
  [
    { id: "brush", label: "Brush", key: "B", icon: "brush" },
    { id: "eraser", label: "Eraser", key: "E", icon: "eraser" },
    { id: "rect", label: "Rectangle", key: "R", icon: "square" },
    { id: "ellipse", label: "Ellipse", key: "O", icon: "circle" },
  ],
  [{ id: "measure", label: "Measure", key: "M", icon: "ruler" }],
] as const;

/**
 * The union of the ids in the table, from "select" to "measure". It rests on `as const`, without
 * which each id would be a plain string and any text would pass. A tool added to a group joins the
 * type by itself.
 */
export type ToolId = (typeof TOOL_GROUPS)[number][number]["id"];
