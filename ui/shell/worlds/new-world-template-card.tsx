import { inWords } from "../../../common/display-words.ts";
import type { NamedType, TemplateSummary } from "../../../common/schemas.ts";
import { entryTypePlatePath } from "../../widgets/brand-art.ts";

export interface TemplateCardProps {
  template: TemplateSummary;
  selected: boolean;
  /** Of all cards in a group only one is reached with Tab, the others with the arrows. */
  reachable?: boolean | undefined;
  onPick: () => void;
}

/** A game-system template to choose. Stands in an element with the role "radiogroup". */
export function TemplateCard({ template, selected, reachable = selected, onPick }: TemplateCardProps) {
  const licence = templateLicenceLine(template);
  return (
    <button
      type="button"
      role="radio"
      aria-checked={selected}
      tabIndex={reachable ? 0 : -1}
      className={selected ? "nw-card is-on" : "nw-card"}
      data-testid={`template-card-${template.id}`}
      onClick={onPick}
    >
      <span
        aria-hidden
        className="nw-card__plate"
        style={{ backgroundImage: `url("${templatePlatePath(template)}")` }}
      />
      <span className="nw-card__words">
        <span className="nw-card__name">
          <span className="nw-card__mark" aria-hidden />
          {template.name}
        </span>
        <span>{template.description ?? AUDIENCE}</span>
        <span>{templateAdditionsLine(template)}</span>
        {licence && <span className="hvk-note">{licence}</span>}
      </span>
    </button>
  );
}

const AUDIENCE = "For stories, settings and games of any kind.";

/** What a template adds to the entry types that every world has. */
export function templateAdditionsLine({
  added_types,
  replaced_types,
}: Pick<TemplateSummary, "added_types" | "replaced_types">): string {
  const parts = [
    added_types.length > 0 && `Adds ${readableList(added_types)}`,
    replaced_types.length > 0 && `${readableList(replaced_types)} gain game statistics`,
  ].filter((part) => part !== false);
  return parts.length > 0
    ? `${parts.join("; ")}.`
    : "Character, Place, Faction, Event, Spell and the rest of Tavro’s own types. No game statistics.";
}

const readableList = (types: readonly NamedType[]): string => inWords(types.map(({ name }) => name));

/** Null when the template has no outside licence. */
export function templateLicenceLine({ licence, attribution_line }: TemplateSummary): string | null {
  return attribution_line ?? (licence === "none" ? null : `Licence: ${licence}`);
}

/** The banner of the first type it changes that has one, so that templates can be told apart. */
export function templatePlatePath({ added_types, replaced_types }: TemplateSummary): string {
  const own = [...added_types, ...replaced_types].map(({ id }) => entryTypePlatePath(id));
  return own.find((path) => path !== null) ?? "./brand/plates/all.webp";
}
