/** A culture: who they are and where, how they live, and what they call their children. */
import { useEnumListsStore } from "../store/enum-lists-store.ts";
import { useLoaded } from "../store/world-data.ts";
import { CultureNamesFields } from "../views/random/culture-names.tsx";
import { CULTURE_NAMES_KEY } from "../views/random/random-name.ts";
import { editorOf } from "./frame/dedicated-editor.tsx";
import { useDraftKey } from "./frame/editor-context.ts";
import { aroundText } from "./frame/editor-layout.ts";
import { namedElsewhere } from "./frame/named-elsewhere.tsx";

/**
 * NameLists is used here above its definition, which works because function declarations are
 * hoisted. As a const it would not be set yet when this call runs at module load, and the import
 * would throw. The Names section has a Content of its own and no fields, and its keys entry names
 * the draft key that this Content edits.
 */
export const CultureEditor = editorOf({
  tabs: [
    aroundText(
      "Culture",
      { title: "Who and where", fields: ["primary_species", "region", "primary_language", "parent_culture"] },
      { title: "How they live", fields: ["government", "religion", "cultural_values", "hero_image"] },
      {
        title: "Its people",
        fields: ["other_species", "notable_members"],
        Content: namedElsewhere(
          { label: "Characters", type: "character", field: "cultures" },
          { label: "Factions", type: "faction", field: "culture" },
          { label: "Descended from it", type: "culture", field: "parent_culture" },
        ),
      },
      { title: "Names", Content: NameLists, keys: [CULTURE_NAMES_KEY] },
    ),
  ],
});

function NameLists() {
  useLoaded(useEnumListsStore);
  const lists = useEnumListsStore((state) => state.lists);
  // This must be the same constant as in the keys of the Names section above. The stored value
  // goes to the fields as it is, and their changes go straight back through setStored.
  const [stored, setStored] = useDraftKey(CULTURE_NAMES_KEY);
  return (
    <>
      <p className="hvk-note">
        Give each kind of name a pick list, and <a href="#/random-names">Random names</a> can make names of
        this culture.
      </p>
      <CultureNamesFields stored={stored} lists={lists} onChange={setStored} />
    </>
  );
}
