/** The campaign's Scenes in their sections, and the ways to make more. */
import { useMemo, useState } from "react";
import { counted } from "../../../common/display-words.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { confirmDialog, promptDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu, type MenuLine } from "../../widgets/menu.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { closeLeftPane } from "../campaign-tabs.ts";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { patched, removeFrom, replaceIn, withOptional } from "../store/lists.ts";
import type { CampaignScene, SceneSection, SceneTemplate } from "../store/scene-deck.ts";
import { newScene } from "../store/scene-pieces.ts";
import { mintUid } from "../store/uids.ts";
import { addScene, movedInList, removeSection, sceneFromTemplate, starterTemplates } from "./deck-edits.ts";
import { sceneDeckView, type DeckRow } from "./deck-view.ts";
import { chooseItem, editDeck } from "./use-scene.ts";

/**
 * Blank Scenes and those made from a template both enter the deck here. The Scene is handed to the
 * deck before chooseItem names one of its pieces, so the choice does not run ahead of the piece it
 * points at.
 */
function start(scene: CampaignScene): void {
  closeLeftPane();
  editDeck((deck) => {
    // The new Scene is filed beside the selected one: with a Scene of section "a" selected, it
    // gets "a" too. When nothing is selected, or the selected Scene is unfiled, this is undefined
    // and no section is named. It must be read before addScene, from the deck as it was.
    const sectionUid = deck.scenes.find(({ scene_uid }) => scene_uid === deck.selectedSceneUid)?.sectionUid;
    return addScene(deck, withOptional(scene, "sectionUid", sectionUid));
  });
  // "Words to read aloud" wants its words next.
  const unwritten = scene.items.find((item) => item.kind === "text" && item.text === "");
  // Just the first empty text piece is chosen, however many a template brings.
  if (unwritten) chooseItem(unwritten.uid);
}

/**
 * The empty title makes the editor put the cursor in its title field.
 */
export const startBlankScene = (): void => start(newScene({ title: "" }));

/**
 * One dialog serves two jobs: null asks for a new section, a section asks for its new name. A
 * rename keeps the uid, because Scenes point at their section by uid and would otherwise lose it.
 */
async function nameSection(section: SceneSection | null): Promise<void> {
  const label = await promptDialog({
    title: section ? "Rename section" : "New section",
    label: "Name",
    initialText: section?.label,
    okLabel: section ? "Rename" : "Add section",
    cancelLabel: "Not now",
    validate: (text) => (hasText(text) ? null : "A section needs a name."),
  });
  // Null means that the dialog was called off, so the deck is left alone.
  if (label === null) return;
  const named = { section_uid: section?.section_uid ?? mintUid(), label: label.trim() };
  // A renamed section keeps its place in the list, and a new one goes last. The whole record is
  // swapped for `named`, so the uid and the label are all that a rename carries over.
  editDeck((deck) => ({
    ...deck,
    sections: section
      ? replaceIn(
          deck.sections,
          (one) => one.section_uid === named.section_uid,
          () => named,
        )
      : [...deck.sections, named],
  }));
}

async function deleteTemplate({ name, template_uid }: SceneTemplate): Promise<void> {
  const options = {
    title: `Delete the template “${name}”?`,
    okLabel: "Delete template",
    cancelLabel: "Keep",
    danger: true,
  };
  if (!(await confirmDialog("Scenes that were made from it stay as they are.", options))) return;
  // Templates lie on the campaign beside the deck, not in it, so this goes through changeCampaign
  // where sections use editDeck. A campaign without the list counts as having an empty one.
  changeCampaign((campaign) => ({
    ...campaign,
    sceneTemplates: removeFrom(campaign.sceneTemplates ?? [], (one) => one.template_uid === template_uid),
  }));
}

export function RunningOrder() {
  const { sceneDeck: deck, sceneTemplates = [] } = useCampaign();
  const [filter, setFilter] = useState("");
  const { sections, total, emptyReason } = sceneDeckView(deck, filter);
  // Built once for each mount, so the starters keep the same objects, and the same uids as React
  // keys, from one render to the next.
  const starters = useMemo(() => starterTemplates(), []);
  const templates = [...sceneTemplates, ...starters];
  // Starters can be used but not deleted, as the delete lines come from sceneTemplates alone. Two
  // templates of the campaign's own give two delete lines, however many starters there are.
  const lines: MenuLine[] = [
    { label: "Blank Scene", onSelect: startBlankScene },
    { kind: "heading", label: "From a template" },
    ...templates.map((template) => ({
      label: template.name,
      // The Scene is made at the press, not while the menu is drawn, so choosing the same template
      // twice calls sceneFromTemplate twice.
      onSelect: () => start(sceneFromTemplate(template)),
    })),
    { kind: "rule" },
    { label: "New section…", onSelect: () => void nameSection(null) },
    ...sceneTemplates.map((template) => ({
      label: `Delete the template “${template.name}”…`,
      danger: true,
      onSelect: () => void deleteTemplate(template),
    })),
  ];
  // The search field also stays while a filter is typed, or it could vanish with no way left to
  // clear the text. Unfiled Scenes come as a group whose section is null, which is why the key
  // falls back to an empty string and that group gets no menu.
  return (
    <>
      <CampaignSection
        title="Running order"
        actions={
          <Menu
            lines={lines}
            trigger={
              <Button look="quiet" size="small" icon="plus">
                New Scene
              </Button>
            }
          />
        }
      >
        {(total > 1 || filter !== "") && (
          <SearchInput
            label="Search Scenes"
            placeholder={`Search ${counted(total, "Scene")}`}
            value={filter}
            onChange={setFilter}
          />
        )}
        {emptyReason && <p className="hvk-note">{emptyReason}</p>}
        {total === 0 &&
          templates.map((template) => (
            <Button key={template.template_uid} onClick={() => start(sceneFromTemplate(template))}>
              {template.name}
            </Button>
          ))}
      </CampaignSection>
      {sections.map(({ section, rows }) => (
        <div key={section?.section_uid ?? ""} className="hvk-stack hvk-stack--tight">
          {deck.sections.length > 0 && (
            <div className="hvk-pane__head">
              <h3 className="hvk-eyebrow">{section?.label ?? "Unfiled"}</h3>
              {section && <SectionMenu section={section} />}
            </div>
          )}
          {rows.length === 0 && <p className="hvk-note">File a Scene here from its own settings.</p>}
          {rows.map((row) => (
            <SceneCue key={row.sceneUid} row={row} isCurrent={row.sceneUid === deck.selectedSceneUid} />
          ))}
        </div>
      ))}
    </>
  );
}

function SceneCue({
  row: { sceneUid, title, note, isDraft },
  isCurrent,
}: {
  row: DeckRow;
  isCurrent: boolean;
}) {
  function choose(): void {
    editDeck((deck) => patched(deck, { selectedSceneUid: sceneUid }));
    closeLeftPane();
  }
  // `false` becomes undefined so that the attribute is left out for the Scenes that are not
  // current, instead of being written as "false".
  return (
    <button type="button" className="hvk-cue" aria-current={isCurrent || undefined} onClick={choose}>
      <span className="hvk-cue__text">
        <b className="hvk-clip">{title}</b>
        <span className="hvk-note">{note}</span>
      </span>
      {isDraft && <Chip>Draft</Chip>}
    </button>
  );
}

function SectionMenu({ section }: { section: SceneSection }) {
  const move = (direction: -1 | 1) =>
    editDeck((deck) => patched(deck, { sections: movedInList(deck.sections, section, direction) }));
  const lines: MenuLine[] = [
    { label: "Rename…", onSelect: () => void nameSection(section) },
    { label: "Move earlier", onSelect: () => move(-1) },
    { label: "Move later", onSelect: () => move(1) },
    { kind: "rule" },
    {
      label: "Remove, and keep its Scenes",
      danger: true,
      // This goes through at once with no question first, unlike the deletion of a template.
      onSelect: () => editDeck((deck) => removeSection(deck, section.section_uid)),
    },
  ];
  return (
    <Menu
      lines={lines}
      trigger={<IconButton small look="quiet" icon="ellipsis" label={`More for ${section.label}`} />}
    />
  );
}
