/** What a finding is drawn of, beside its entry and in the list of them all. */
import { Fragment, useState, type ReactNode } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { Schema } from "../../../common/schemas.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Menu } from "../../widgets/menu.tsx";
import { LinkToEntry } from "../read-view/field-value.tsx";
import {
  canBeIgnored,
  setKindIgnored,
  setWarningIgnored,
  useIsKindIgnored,
  type IgnoreChoice,
} from "./entry-issues.ts";

/** The front-matter key that the path of a finding begins with. */
export const fieldKeyOf = (path: string): string => path.split(/[.[]/, 1)[0] ?? path;

export function fieldLabelOf(path: string, schema: Schema | undefined): string {
  const key = fieldKeyOf(path);
  return schema?.fields.find(({ id }) => id === key)?.name ?? humanizeLabel(key);
}

/** For changes of what the checks ignore. Answers whether it went through. */
export function useIgnoring() {
  const [isBusy, setBusy] = useState(false);
  async function change(work: () => Promise<void>): Promise<boolean> {
    setBusy(true);
    try {
      await work();
      return true;
    } catch (error) {
      await alertDialog(withReason("Nothing was changed:", error));
      return false;
    } finally {
      setBusy(false);
    }
  }
  return { isBusy, change };
}

interface IgnoreButtonProps {
  warning: EntryWarning;
  isIgnored: boolean;
  /** With these words, a link to nothing can also be ignored in some entries only. */
  places?: { typeLabel: string; fieldLabel: string };
  onPress?: () => void;
}

/** Nothing for a finding that can only be mended. */
export function IgnoreButton({ warning, isIgnored, places, onPress }: IgnoreButtonProps) {
  const { isBusy, change } = useIgnoring();
  const { rule } = warning;
  const isOfIgnoredKind = useIsKindIgnored(rule);
  if (!isOfIgnoredKind && !canBeIgnored(warning)) return null;
  const isLink = rule === "broken-link";
  const press = (within?: IgnoreChoice["within"]) => {
    onPress?.();
    void change(() =>
      isOfIgnoredKind
        ? setKindIgnored(rule, false)
        : setWarningIgnored(warning, { ignored: !isIgnored, ...(within && { within }) }),
    );
  };
  return (
    <>
      <Button
        look="link"
        className="finding-ignore"
        title={isLink ? "In every entry of this world" : undefined}
        busy={isBusy}
        onClick={() => press()}
      >
        {isOfIgnoredKind ? "Stop ignoring this kind" : isIgnored ? "Stop ignoring" : "Ignore"}
      </Button>
      {places && isLink && !isIgnored && (
        <Menu
          trigger={
            <Button look="link" className="finding-ignore" disabled={isBusy}>
              Ignore only in…
            </Button>
          }
          lines={[
            { label: `Entries of the type ${places.typeLabel}`, onSelect: () => press("type") },
            { label: `Their field ${places.fieldLabel}`, onSelect: () => press("field") },
          ]}
        />
      )}
    </>
  );
}

/** The sentences name entries as links do; a reader knows them by their names. */
export function withEntryNames(message: string): ReactNode {
  const links = extractWikiLinks(message);
  if (links.length === 0) return message;
  let end = 0;
  const pieces = links.map((link) => {
    const before = message.slice(end, link.start);
    end = link.end;
    return (
      <Fragment key={link.start}>
        {before}
        <LinkToEntry id={link.id} label={link.display} />
      </Fragment>
    );
  });
  return [...pieces, message.slice(end)];
}
