/** Underlines the names that the naming check has something to say about. */
import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { ListedNamingIssue } from "../../store/naming-issues-store.ts";
import { phraseSearch } from "./phrase-search.ts";

/**
 * Both are functions, so that the plugin can ask for the present state at each redraw without
 * being built again.
 */
export interface NamingIssueOptions {
  getIssues: () => readonly ListedNamingIssue[];
  /** The entry whose text was checked, as it was saved. */
  getOwner: () => LoadedEntry | undefined;
}

/** One issue for each phrase that the check found in the saved body. */
function issuesByPhrase({ getIssues, getOwner }: NamingIssueOptions): Map<string, ListedNamingIssue> {
  const byPhrase = new Map<string, ListedNamingIssue>();
  const owner = getOwner();
  // Without an owner or a saved body the map stays empty, and nothing is underlined.
  if (!owner?.body) return byPhrase;
  for (const issue of getIssues()) {
    const { entry_type, entry_id, field, position } = issue.source;
    if (entry_id !== owner.entry.id || entry_type !== owner.type) continue;
    if (field !== "body" || !position || issue.ignored) continue;
    // The positions count in the saved body, not in the editor's document, which has its own and
    // may have been edited since. So only the words are taken from there, and the document is
    // searched for them: in "Old Tom came", 4 to 7 gives "Tom".
    const phrase = owner.body.slice(position.start, position.end);
    // The first issue wins when several share a phrase, and every place where the phrase is found
    // then carries that issue's id.
    if (phrase.trim() !== "" && !byPhrase.has(phrase)) byPhrase.set(phrase, issue);
  }
  return byPhrase;
}

export const namingIssueDecorations = Extension.create<NamingIssueOptions>({
  name: "namingIssueDecorations",
  addOptions: () => ({ getIssues: () => [], getOwner: () => undefined }),
  addProseMirrorPlugins() {
    // Kept for each editor between redraws. Null makes the first redraw build the map and the
    // search.
    let seen: { issues: unknown; owner: unknown } | null = null;
    let byPhrase = new Map<string, ListedNamingIssue>();
    let search = phraseSearch([]);
    return [
      new Plugin({
        props: {
          decorations: ({ doc }) => {
            const now = { issues: this.options.getIssues(), owner: this.options.getOwner() };
            // Compared by identity: the getters have to return a new object when something
            // changes, since a list altered in place would go unnoticed. While seen is null the
            // first comparison is already true, so seen.owner is not read.
            if (now.issues !== seen?.issues || now.owner !== seen.owner) {
              seen = now;
              byPhrase = issuesByPhrase(this.options);
              search = phraseSearch([...byPhrase.keys()]);
            }
            if (byPhrase.size === 0) return null;
            const marks = search(doc).map(({ phrase, from, to }) => {
              // The search was built from the keys of this very map, so the two must be replaced
              // together.
              const { id, type } = byPhrase.get(phrase)!;
              const attributes = { "data-naming-issue": id, "data-naming-issue-type": type };
              return Decoration.inline(from, to, { class: "hvk-editor__issue", ...attributes });
            });
            return DecorationSet.create(doc, marks);
          },
        },
      }),
    ];
  },
});
