/*
 * Draws a screenplay on the screen for reading, as one continuous text without page breaks. The
 * source is parsed into title fields and elements, and speeches that belong side by side are
 * grouped into two columns. Every text, title and author included, goes line by line through the
 * same renderer as the body of an entry, with its links and emphasis still unread.
 */
import { Fragment, useMemo } from "react";

import { EntryBodyLine } from "../../entries/entry-body.tsx";
import { classNames } from "../../widgets/class-names.ts";
import { centredText, groupDualDialogue, type PlacedElement } from "./elements.ts";
import { parseScript } from "./read-script.ts";
import { titlePageFields, titleValue } from "./title-page.ts";

/** A screenplay to read, with live links. */
export function ScriptReadView({ source }: { source: string }) {
  // Parsing depends on the source alone, so a render with the same source uses the earlier result.
  const { title, author, groups } = useMemo(() => {
    const { titlePage, elements } = parseScript(source);
    const fields = titlePageFields(titlePage);
    return {
      title: titleValue(fields, "Title"),
      author: titleValue(fields, "Author"),
      groups: groupDualDialogue(elements),
    };
  }, [source]);
  return (
    <div className="script-page script-read" data-testid="script-read-body">
      {(title || author) && (
        <div className="script-read-title" data-testid="script-read-title">
          {title && (
            <p className="script-read-title-name">
              <Lines text={title} />
            </p>
          )}
          {author && (
            <p>
              Written by <Lines text={author} />
            </p>
          )}
        </div>
      )}
      {groups.map((group) =>
        group.kind === "element" ? (
          drawElement(group.item)
        ) : (
          <div key={group.left[0]!.index} className="script-dual" data-testid="script-read-dual">
            <div className="script-dual-col">{group.left.map(drawElement)}</div>
            <div className="script-dual-col">{group.right.map(drawElement)}</div>
          </div>
        ),
      )}
    </div>
  );
}

/**
 * The key is the element's place in the script. A dual group takes that of its first left element,
 * so keys beside each other never clash.
 */
function drawElement({ element: { type, text }, index }: PlacedElement) {
  // Only action can be centred. Where it has several lines, the marks between them go as well:
  // "ONE <", then "> TWO" becomes "ONE" over "TWO".
  const centred = type === "action" ? centredText(text) : null;
  return (
    <p
      key={index}
      data-script={type}
      className={classNames(
        "script-el",
        `script-${type.replace("_", "-")}`,
        centred !== null && "script-centred",
      )}
    >
      {/* Each of several centred lines has marks of its own. */}
      <Lines text={centred?.replace(/(?<![ \t])[ \t]*<\n\s*>[ \t]*/g, "\n") ?? text} />
    </p>
  );
}

/**
 * A break comes before every line but the first, so three lines get two breaks.
 */
function Lines({ text }: { text: string }) {
  return text.split("\n").map((line, index) => (
    <Fragment key={index}>
      {index > 0 && <br />}
      <EntryBodyLine text={line} />
    </Fragment>
  ));
}
