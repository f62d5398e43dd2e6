/*
 * Supplies the controls of a tree's bar, driven by one table that ties each tree to its entry
 * type, path and title. The switcher finds its own title there and turns the rows into menu lines
 * that navigate; the tools hold no state and hand finds and resets to the view's callbacks.
 */
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { useNavigate } from "react-router";
import { Icon } from "../../widgets/icon.tsx";
import type { TreeType } from "./use-tree-layout.ts";

/**
 * `type` names the tree and `entryType` the entries in it. They are not always the same word: the
 * tree "family" is made of entries of type "character".
 */
export const TREES: readonly { type: TreeType; entryType: string; path: string; title: string }[] = [
  { type: "family", entryType: "character", path: "/family-tree", title: "Family tree" },
  { type: "faction", entryType: "faction", path: "/faction-tree", title: "Faction tree" },
  { type: "place", entryType: "place", path: "/place-tree", title: "Place tree" },
  { type: "culture", entryType: "culture", path: "/culture-tree", title: "Culture tree" },
  { type: "species", entryType: "species", path: "/species-tree", title: "Species tree" },
];

/** The tree's name, which leads to the other trees. */
export function TreeSwitcher({ type }: { type: TreeType }) {
  const navigate = useNavigate();
  const current = TREES.find((tree) => tree.type === type);
  return (
    <Menu
      trigger={
        <Button look="quiet" data-testid="tree-switcher">
          {current?.title}
          <Icon name="chevron-down" size={14} />
        </Button>
      }
      lines={TREES.map(({ type: other, entryType, path, title }) => ({
        label: title,
        entryType,
        disabled: other === type,
        onSelect: () => void navigate(path),
      }))}
    />
  );
}

export interface TreeToolsProps {
  entryType: string;
  selectedId: string | null;
  /** Goes to an entry, whether the view shows it or not. */
  onFind: (id: string) => void;
  /**
   * Without it the button is not drawn. `useFactionChart`, for one, gives an undefined `reset`
   * while no card has been moved.
   */
  onReset?: (() => void) | undefined;
}

/** The same at the right end of every tree's bar. */
export function TreeTools({ entryType, selectedId, onFind, onReset }: TreeToolsProps) {
  // Clearing the picker does nothing, as `onFind` is called only when there is an entry.
  return (
    <>
      {onReset && (
        <Button look="quiet" size="small" onClick={onReset} data-testid="tree-reset">
          Reset layout
        </Button>
      )}
      <div className="tree-bar__find">
        <LinkPicker
          label="Find in this tree"
          inline
          types={[entryType]}
          value={selectedId}
          onChange={(entry) => entry && onFind(entry.id)}
          data-testid="tree-find"
        />
      </div>
    </>
  );
}
