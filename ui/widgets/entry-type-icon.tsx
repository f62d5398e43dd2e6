import { entryTypeIcon } from "./entry-types.ts";
import { Icon } from "./icon.tsx";

/** The line drawing of an entry type in the type's colour. Put the type's name beside it, or give it a label. */
export function EntryTypeIcon({ type, size, label }: { type: string; size?: number; label?: string }) {
  return (
    <span
      className="hvk-type-icon"
      data-entry-type={type}
      {...(label ? { role: "img", "aria-label": label, title: label } : {})}
    >
      <Icon name={entryTypeIcon(type)} size={size} />
    </span>
  );
}
