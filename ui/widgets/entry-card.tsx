import { useState, type ComponentPropsWithRef } from "react";

import { cardPictureAddress } from "../../common/asset-url.ts";
import { classNames } from "./class-names.ts";
import { entryTypeIcon } from "./entry-types.ts";
import { Icon } from "./icon.tsx";

export interface EntryCardProps extends Pick<
  ComponentPropsWithRef<"a">,
  "onContextMenu" | "onClick" | "onPointerDown" | "className" | "style" | "tabIndex"
> {
  type: string;
  /** The type's name as people read it. */
  typeLabel: string;
  name: string;
  excerpt?: string | undefined;
  /** The address of its picture. The initial stands there when there is none, or when it does not load. */
  picture?: string | null | undefined;
  /** A few words at the right of the type: dates, a state. */
  note?: string | undefined;
  href: string;
  /** Once some cards are being chosen, a press ticks a card instead of opening it. */
  selection?: { checked: boolean; onChange: (checked: boolean) => void } | undefined;
  /** Rises into place. For the first cards of a page only. */
  arrive?: boolean | undefined;
  /** Tells the card from its neighbours, for the grid around it. */
  "data-key"?: string | undefined;
  "data-testid"?: string | undefined;
}

/** More than any card has room for. All of a longer text would be laid out. */
const LONGEST_EXCERPT = 500;

/** An index card: always the same height, whatever is written on it. */
export function EntryCard(props: EntryCardProps) {
  const { type, typeLabel, name, excerpt: text, picture, note, href, selection, arrive, ...others } = props;
  const excerpt = text?.slice(0, LONGEST_EXCERPT);
  const { className, tabIndex, ...rest } = others;
  const dress = {
    ...rest,
    className: classNames("hvk-card", arrive && "hvk-arrive", className),
    "data-entry-type": type,
  };
  const content = (
    <>
      <CardFace key={picture} picture={picture} name={name} />
      <span className="hvk-card__body">
        <span className="hvk-card__kind">
          <Icon name={entryTypeIcon(type)} />
          <span>{typeLabel}</span> {note && <span>{note}</span>}
        </span>{" "}
        <span className="hvk-card__text">
          <b>{name}</b> {excerpt}
        </span>
      </span>
    </>
  );
  if (!selection) {
    // A screen reader finds nothing inside a card that is out of view, and lists its link all the same. The words
    // keep their order, so that whoever opens it by voice can say what they read.
    const words = [typeLabel, note, name, excerpt].filter(Boolean).join(", ");
    return (
      <a {...dress} href={href} tabIndex={tabIndex} aria-label={words}>
        {content}
      </a>
    );
  }
  return (
    <label {...(dress as ComponentPropsWithRef<"label">)}>
      <input
        type="checkbox"
        className="hvk-hidden"
        tabIndex={tabIndex}
        aria-label={name}
        checked={selection.checked}
        onChange={(event) => selection.onChange(event.target.checked)}
      />
      {content}
    </label>
  );
}

function CardFace({ picture, name }: { picture: string | null | undefined; name: string }) {
  const [broken, setBroken] = useState(false);
  if (picture && !broken) {
    return (
      <img
        className="hvk-card__face"
        src={cardPictureAddress(picture)}
        alt=""
        loading="lazy"
        decoding="async"
        draggable={false}
        onError={() => setBroken(true)}
      />
    );
  }
  return <span className="hvk-card__face" data-initial={initialOf(name)} aria-hidden />;
}

/** "The Chalk Office" is filed under C. */
function initialOf(name: string): string {
  const sorted = name.trim().replace(/^(the|an?)\s+(?=\S)/i, "");
  const letter = /[\p{L}\p{N}]/u.exec(sorted) ?? /./u.exec(sorted);
  return letter?.[0].toUpperCase() ?? "";
}
