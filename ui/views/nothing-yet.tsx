import { useChosenWorld } from "../store/use-visible-entries.ts";
import { EmptyState, type EmptyStateProps } from "../widgets/empty-state.tsx";

/** What a view of the whole world shows when it has nothing to draw. That may only be hidden by a choice of long ago. */
export function NothingYet(props: EmptyStateProps) {
  const chosen = useChosenWorld();
  if (chosen === undefined) return <EmptyState {...props} />;
  return (
    <EmptyState
      icon={props.icon}
      title={`“${chosen}” has nothing to show here`}
      body={
        <>
          Only its entries are shown. You can change that in the{" "}
          <a href="#/settings?topic=world&part=spoilers">settings</a>.
        </>
      }
    />
  );
}
