/*
 * Lists the layers of the drawing as rows and turns their controls into edits on the map editor.
 * Changes to the layers go out through editor.commit as a whole new drawing, while the active
 * layer, the selection and the pen draft are set with editor.set. Rows are built in array order,
 * so that an index means a place in the array, and are turned round only for display: the last
 * layer stands at the head of the list.
 */
import { promptDialog } from "../../services/dialogs.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { changeLayer, findItem, newTag } from "../drawing/drawing-edits.ts";
import { emptyLayer, type MapLayer } from "../drawing/drawing.ts";
import { activeLayerOf } from "../maker/map-editor.ts";
import { useMapEditor, useMapMakerStore } from "../maker/session-context.ts";
import { PanelHead } from "./panel-fields.tsx";

export function LayersPanel() {
  const editor = useMapEditor();
  const layers = useMapMakerStore((state) => state.drawing.layers);
  const active = useMapMakerStore(activeLayerOf);
  // The drawing is read when the edit happens, so its other parts are taken as they are then; only
  // the layers are swapped.
  const setLayers = (next: readonly MapLayer[]) =>
    editor.commit({ drawing: { ...editor.get().drawing, layers: next } });

  // Items are looked up in the drawing read before the commit, which is enough because a change of
  // this kind moves no item to another layer. Selected items of other layers stay selected.
  function change(layer: MapLayer, part: Partial<MapLayer>): void {
    const { drawing, selection } = editor.get();
    editor.commit({ drawing: changeLayer(drawing, layer.id, part) });
    // What is locked or out of sight must not stay within reach of the keys.
    editor.set({ selection: selection.filter((tag) => findItem(drawing, tag)?.layer.id !== layer.id) });
  }
  // The new layer goes to the end of the array, which is the head of the list, and becomes the
  // active one. Its name only counts: with three layers it is "Layer 4". Names may repeat after a
  // deletion, since layers are told apart by id.
  function add(): void {
    const layer = emptyLayer(newTag(editor.get().drawing, "layer"), `Layer ${layers.length + 1}`);
    setLayers([...layers, layer]);
    editor.set({ activeLayer: layer.id });
  }
  // A cancelled prompt and a name of nothing but spaces both leave the layer as it was.
  async function rename(layer: MapLayer): Promise<void> {
    const name = await promptDialog({
      title: "Rename the layer",
      label: "Name",
      initialText: layer.name,
      okLabel: "Rename",
    });
    if (name?.trim()) change(layer, { name: name.trim() });
  }
  // Selection and pen draft are dropped before the layer goes, so that neither can point at
  // something that went with it.
  function remove(place: number): void {
    editor.set({ selection: [], penDraft: null });
    setLayers(layers.toSpliced(place, 1));
  }

  const rows = layers.map((layer, place) => {
    // The target counts in the array without the moved layer. From [A, B, C], moving A to 1 first
    // leaves [B, C] and then gives [B, A, C].
    const moveTo = (target: number) => setLayers(layers.toSpliced(place, 1).toSpliced(target, 0, layer));
    return (
      <div key={layer.id} className="hvk-layer">
        <button
          type="button"
          className="hvk-clip"
          aria-current={layer === active || undefined}
          onClick={() => editor.set({ activeLayer: layer.id, refusal: null })}
          onDoubleClick={() => void rename(layer)}
        >
          {layer.name}
        </button>
        <Menu
          align="end"
          trigger={<IconButton icon="ellipsis" look="quiet" small label={`More for ${layer.name}`} />}
          lines={[
            { label: "Rename…", onSelect: () => void rename(layer) },
            { label: "Move up", disabled: place === layers.length - 1, onSelect: () => moveTo(place + 1) },
            { label: "Move down", disabled: place === 0, onSelect: () => moveTo(place - 1) },
            {
              label: layer.opacity < 1 ? "Show in full" : "Show faintly",
              // Any opacity below 1 counts as faint and goes back to 1; a full layer goes to 0.4.
              onSelect: () => change(layer, { opacity: layer.opacity < 1 ? 1 : 0.4 }),
            },
            {
              label: "Delete",
              danger: true,
              disabled: layers.length === 1 || layer.locked,
              // The last remaining layer cannot be deleted here, and a locked one has to be
              // unlocked first.
              onSelect: () => remove(place),
            },
          ]}
        />
        <IconButton
          icon={layer.locked ? "lock" : "lock-open"}
          look="quiet"
          small
          data-on={layer.locked || undefined}
          label={`${layer.locked ? "Unlock" : "Lock"} ${layer.name}`}
          onClick={() => change(layer, { locked: !layer.locked })}
        />
        <IconButton
          icon={layer.visible ? "eye" : "eye-off"}
          look="quiet"
          small
          data-on={!layer.visible || undefined}
          label={`${layer.visible ? "Hide" : "Show"} ${layer.name}`}
          onClick={() => change(layer, { visible: !layer.visible })}
        />
      </div>
    );
  });
  return (
    <section className="hvk-map__layers" aria-label="Layers">
      <PanelHead title="Layers">
        <IconButton icon="plus" look="quiet" small label="Add a layer" onClick={add} />
      </PanelHead>
      {rows.toReversed()}
    </section>
  );
}
