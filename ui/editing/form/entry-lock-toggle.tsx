import { useEditingLockStore } from "../../store/editing-stores.ts";
import { IconButton } from "../../widgets/icon-button.tsx";

/** Guards against changes made by accident: while locked, entries are shown in their forms but cannot be changed. */
export function EntryLockToggle({ testId }: { testId?: string | undefined }) {
  const locked = useEditingLockStore((state) => state.locked);
  const toggleLocked = useEditingLockStore((state) => state.toggleLocked);
  return (
    <IconButton
      icon={locked ? "lock" : "lock-open"}
      label={locked ? "Unlock editing" : "Lock editing"}
      pressed={locked}
      onClick={toggleLocked}
      data-testid={testId}
    />
  );
}
