import type { EnumList } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { bridge } from "../bridge/devadidov.ts";
import { draftFor, expectedTokenFor, type EditDraft } from "./edit-drafts.ts";
import { saveInWorld } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

interface EnumListsData {
  lists: readonly EnumList[];
  tokens: Readonly<Record<string, ByteToken>>;
}

interface EnumListsActions {
  /** A list to edit, with the draft that its save has to present; null when the world has no such list. */
  openDraft(id: string): { list: EnumList; draft: EditDraft } | null;
  /** Saves over the version the draft was made from; throws the refusal. */
  upsert(list: EnumList, draft: EditDraft): Promise<readonly EnumList[]>;
}

/** The open world's pick lists. */
export const useEnumListsStore = createWorldData<EnumListsData, EnumListsActions>({
  empty: { lists: [], tokens: {} },
  async read() {
    const { items, tokens } = await bridge().oneFileListWithTokens("enum_list");
    return { lists: items as EnumList[], tokens };
  },
  actions: ({ get }) => ({
    openDraft(id) {
      const { lists, tokens } = get();
      const list = lists.find((one) => one.id === id);
      return list ? { list, draft: draftFor(id, tokens[id]) } : null;
    },
    async upsert(list, draft) {
      const saved = await saveInWorld([`_enums/${list.id}.yaml`], `Save pick list ${list.name}`, (core) =>
        core.enumListsSave(list, expectedTokenFor(draft, list.id)),
      );
      await get().refresh();
      return saved;
    },
  }),
});
