/*
 * Draws a small card about the entry that a slug points to. The entries come from one store and
 * the spoiler threshold from another, and `linkedEntry` weighs both to decide which card appears.
 * Any outcome but "shown" returns early with a notice, so what follows can rely on `linked.row`.
 * The same two values also go into the text of the tag, which may itself name an entry.
 */
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { classNames } from "../../widgets/class-names.ts";
import { EntryTypeChip } from "../../widgets/entry-type-chip.tsx";
import { entryTypeName } from "../../widgets/entry-types.ts";
import { linkedEntry } from "./wiki-link-chip.ts";

/** What a link leads to, in a few lines; nothing of an entry that the person chose not to see. */
export function EntryPreviewCard({ slug }: { slug: string }) {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  const linked = linkedEntry(entries, slug, threshold);
  // "broken" prints the slug, so the person can tell which target has no entry. Any other kind
  // mentions the filter alone and gives away neither slug nor name.
  if (linked.kind !== "shown") {
    const isBroken = linked.kind === "broken";
    return (
      <div
        className={classNames("hvk-menu hvk-preview", isBroken && "hvk-preview--broken")}
        data-testid="entry-preview-card"
      >
        <p className="hvk-heading--small">{isBroken ? "Broken link" : "Link hidden"}</p>
        <p className="hvk-note">
          {isBroken ? (
            <>
              target <span className="hvk-code">{slug}</span> not in doverodiz yet
            </>
          ) : (
            "spoiler filter"
          )}
        </p>
      </div>
    );
  }
  const { type, entry } = linked.row;
  // Just the first tag is drawn; without one `tag` is undefined and its span falls away.
  const [tag] = wordsIn(entry["tags"]);
  // An empty level counts as "public", and that one is not drawn: an entry with neither tag nor
  // level gets no line of facts.
  const level = textOrEmpty(entry["spoiler_level"]) || "public";
  return (
    <div className="hvk-menu hvk-preview" data-entry-type={type} data-testid="entry-preview-card">
      <EntryTypeChip type={type} label={entryTypeName(type)} />
      <p className="hvk-preview__name">{entry.name || slug}</p>
      {(tag || level !== "public") && (
        <p className="hvk-note hvk-preview__facts">
          {tag && <span>#{withHiddenUnnamed(tag, { entries, threshold })}</span>}
          {level !== "public" && <span>spoiler: {level}</span>}
        </p>
      )}
    </div>
  );
}
