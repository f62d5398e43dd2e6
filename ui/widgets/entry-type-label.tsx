import { entryTypeIcon } from "./entry-types.ts";
import { Icon } from "./icon.tsx";

/** The type above an entry's title: colour, drawing and word. */
export function EntryTypeLabel({ type, label }: { type: string; label: string }) {
  return (
    <p className="hvk-eyebrow" data-entry-type={type}>
      <Icon name={entryTypeIcon(type)} />
      {label}
    </p>
  );
}
