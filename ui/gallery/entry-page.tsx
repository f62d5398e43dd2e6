/*
 * Shows an entry's editing screen with made-up content, inside the same frame as the library page.
 * The name, aliases, body and ruler sit in local state, so those fields can be edited, while the
 * others get fixed values. Nothing is loaded or stored: the state starts anew whenever the page is
 * mounted, and the buttons in the foot have no handlers.
 */
import { useState } from "react";
import { Button } from "../widgets/button.tsx";
import { ChipListField } from "../widgets/chip-list-field.tsx";
import { IconButton } from "../widgets/icon-button.tsx";
import { Page, SplitPage } from "../widgets/page.tsx";
import { SelectField } from "../widgets/select-field.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { TextAreaField } from "../widgets/text-area-field.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { BackButton } from "../widgets/top-bar.tsx";
import { EntryTypeLabel } from "../widgets/entry-type-label.tsx";
import { LinkPicker } from "../widgets/link-picker.tsx";
import { linkTargetsOf, LinkTargetsProvider } from "../widgets/link-targets.ts";
import { GalleryFrame } from "./gallery-frame.tsx";

/**
 * Passed where a handler is wanted but the page keeps no state. Region, Founded and People get the
 * same value at every render, so what is typed there never reaches the page.
 */
const nothing = () => undefined;
/**
 * Made once for the module, so the provider gets the same object at every render and its readers
 * need not render again for a new one.
 */
const targets = linkTargetsOf(
  [
    { id: "chalk-office", type: "faction", name: "The Chalk Office" },
    { id: "ropewardens", type: "faction", name: "The Ropewardens" },
    { id: "hesper-sallow", type: "character", name: "Hesper Sallow" },
    { id: "the-flats", type: "place", name: "The flats" },
  ],
  (text) => text.toLowerCase(),
);

export function EntryPage() {
  const [name, setName] = useState("Merrowhythe");
  const [aliases, setAliases] = useState(["Þornæy", "the Town on Ships"]);
  const [body, setBody] = useState(
    "The town stands on ships. Under every house in Merrowhythe lies a hull, filled with chalk and sunk where a street was wanted, so that the oldest quarter is also the oldest fleet.",
  );
  // Holds the id of a target, not its name; "chalk-office" is one of the four in targets. When the
  // picker hands over no entry, `entry?.id ?? null` makes this null. The second picker is given
  // "old-office", which is not among the four, so it covers the case of a link without a target.
  const [ruler, setRuler] = useState<string | null>("chalk-office");
  const foot = (
    <>
      <Button look="primary">Save</Button>
      <Button look="quiet">Duplicate</Button>
      <Button look="quiet">Cancel</Button>
      <Button look="danger">Move to Bin</Button>
      <span className="hvk-note hvk-end">Unsaved changes</span>
    </>
  );
  // The notice here and the warning at the Founded field tell the same thing: the entry has 612
  // and its colony 598, fourteen years earlier. Both are fixed text, so a change to one has to be
  // made in the other too.
  const rail = (
    <>
      <div className="hvk-actions">
        <Button icon="book-open">Read</Button>
        <IconButton icon="lock-open" label="Lock the entry" />
        <IconButton icon="ellipsis" label="More" />
      </div>
      <section>
        <h2 className="hvk-eyebrow">Canon issues</h2>
        <SeverityNotice severity="warn" variant="plain">
          Founded after its own colony, Sundry Gate.
        </SeverityNotice>
      </section>
    </>
  );
  return (
    <GalleryFrame start={<BackButton to="Library" onClick={nothing} />}>
      <Page foot={foot}>
        <SplitPage rail={rail}>
          <EntryTypeLabel type="place" label="Place" />
          <input
            className="hvk-input hvk-input--title"
            aria-label="Name"
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
          <div className="hvk-fields" style={{ marginTop: 20 }}>
            <ChipListField label="Aliases" values={aliases} onChange={setAliases} />
            <SelectField label="Region" optional value="" onChange={nothing} options={["The flats"]} />
            <LinkTargetsProvider value={targets}>
              <LinkPicker
                label="Ruled by"
                optional
                value={ruler}
                onChange={(entry) => setRuler(entry?.id ?? null)}
              />
              <LinkPicker label="Founded by" optional value="old-office" onChange={nothing} />
            </LinkTargetsProvider>
            <TextField
              label="Founded"
              optional
              value="612"
              onChange={nothing}
              warning="Sundry Gate, its colony, was founded in 598."
            />
            <TextField label="People" value="4,100" onChange={nothing} />
            <TextAreaField label="Body" prose rows={8} value={body} onChange={setBody} />
          </div>
        </SplitPage>
      </Page>
    </GalleryFrame>
  );
}
