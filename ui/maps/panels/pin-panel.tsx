/*
 * Edits a single pin: its label, links, colour, icon or picture, and notes. Each change is made by
 * changePin on the pins that the editor holds at that moment. Fields that change while one types
 * or drags use editor.replace, so that a run of them can count as one step, while an imported
 * picture is committed at once.
 */
import type { MapPin } from "../../store/rules/map-pins.ts";
import { Button } from "../../widgets/button.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { INKS } from "../drawing/new-items.ts";
import { importMapPicture } from "../files/import-picture.ts";
import { deleteSelection } from "../maker/selection-edits.ts";
import { useMapEditor } from "../maker/session-context.ts";
import { changePin, type PinChange } from "../pins/pin-edits.ts";
import { PinIconPicker } from "../pins/pin-marker.tsx";
import { LinkedEntries } from "./linked-entries.tsx";
import { ColourField, PanelHead } from "./panel-fields.tsx";

export function PinPanel({ pin }: { pin: MapPin }) {
  const editor = useMapEditor();
  // Read without subscribing, as both serve only the autofocus, which matters when the field
  // mounts.
  const { tool, isChosen } = editor.get();
  const change = (part: PinChange) => editor.replace({ pins: changePin(editor.get().pins, pin.id, part) });
  // The pins are read after the picture has arrived, so edits made during the wait are kept. If no
  // picture is taken, nothing changes.
  async function choosePicture(): Promise<void> {
    const taken = await importMapPicture();
    if (!taken) return;
    editor.commit({ pins: changePin(editor.get().pins, pin.id, { icon_image: taken.picture.path }) });
  }
  // Linking an entry fills the label only if it is empty; a pin called "Harbour" keeps that name.
  // Choosing an icon clears the picture, so the two do not compete.
  return (
    <>
      <PanelHead title="Pin">
        <Button look="danger" size="small" onClick={() => deleteSelection(editor)}>
          Delete
        </Button>
      </PanelHead>
      <TextField
        label="Label"
        value={pin.label}
        autoFocus={tool === "pin" && isChosen && !pin.label}
        onChange={(label) => change({ label })}
      />
      <LinkedEntries
        linked={pin}
        label={pin.label}
        onChange={(links, name = "") => change({ ...links, label: pin.label || name })}
      />
      <ColourField label="Colour" value={pin.color} swatches={INKS} onChange={(color) => change({ color })} />
      <PinIconPicker value={pin.icon} onChange={(icon) => change({ icon, icon_image: undefined })} />
      <Button size="small" icon="image" onClick={() => void choosePicture()}>
        Show a picture in the pin…
      </Button>
      <TextAreaField
        label="Notes"
        rows={3}
        value={pin.notes ?? ""}
        onChange={(notes) => change({ notes: notes || undefined })}
      />
    </>
  );
}
