/*
 * Draws an entry that the assistant proposed, from its check to its saving. The useProposal hook
 * holds the state and the actions, and the card picks what to draw from it: a proposal already
 * saved shows just where it went, one that failed its check lists the problems, and one that
 * passed gets a name field, its facts and the save button. A problem or notice from the hook
 * appears below in each of these states, the problem taking precedence.
 */
import { Fragment } from "react";

import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { Button } from "../../widgets/button.tsx";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { useTypeName } from "../type-name.ts";
import { MarkdownPreview } from "../wiki-linked-text.tsx";
import type { CheckedProposal } from "./proposal-check.ts";
import { type StoredProposal, useProposal } from "./use-proposal.ts";

/** A character, an item or a place that the assistant proposed. Nothing of it is in the world until it is saved. */
export function ProposalCard({ messageId, proposal }: { messageId: string; proposal: StoredProposal }) {
  // Name, rolling, saving and messages all come from this one object, so the field and both
  // buttons work on the same state.
  const card = useProposal(messageId, proposal);
  const typeName = useTypeName();
  // A saved proposal outranks its check, so neither problems nor the form appear once it is saved.
  // The check can also be absent, and the card then shows only its heading and any message from
  // the hook.
  const { check, saved } = card;
  return (
    <section className="hvk-message__part ask-stack" data-testid="halvek-proposal">
      <EntryTypeLabel type={proposal.type} label={`Proposed ${typeName(proposal.type).toLowerCase()}`} />
      {saved && (
        <SeverityNotice severity="ok" variant="plain" live data-testid="halvek-proposal-saved">
          {saved.isHere ? (
            <>
              Saved as <LinkToEntry id={saved.id} types={[proposal.type]} />.
            </>
          ) : (
            "Saved as an entry that has since been renamed or removed, or is in another world."
          )}
        </SeverityNotice>
      )}
      {!saved &&
        check?.ok === false &&
        check.problems.map(({ message, to }) => (
          <SeverityNotice
            key={message}
            severity="warn"
            variant="plain"
            actions={
              to && (
                <LinkButton size="small" href={`#${to}`}>
                  Go there
                </LinkButton>
              )
            }
          >
            {message}
          </SeverityNotice>
        ))}
      {!saved && check?.ok && (
        <>
          <div className="ask-line">
            <TextInput aria-label="Name" placeholder="Its name" value={card.name} onChange={card.setName} />
            {check.sources.some(({ list }) => list?.values.length) && (
              <Button look="quiet" icon="dices" onClick={card.roll}>
                Another name
              </Button>
            )}
          </div>
          <ProposedFacts check={check} />
          <div className="hvk-actions">
            <span className="hvk-note">Nothing is written until you save.</span>
            <Button
              className="hvk-end"
              busy={card.isSaving}
              busyLabel="Saving…"
              onClick={() => void card.save()}
            >
              Save as an entry
            </Button>
          </div>
        </>
      )}
      {(card.problem ?? card.notice) && (
        <SeverityNotice severity={card.problem ? "danger" : "warn"} live>
          {card.problem ?? card.notice}
        </SeverityNotice>
      )}
    </section>
  );
}

/**
 * Takes a check that has passed, so it is rendered only in the branch where check.ok holds; a
 * failed check carries problems instead of a description and links.
 */
function ProposedFacts({ check: { description, links } }: { check: CheckedProposal }) {
  // Turns ids of one type into links with a comma before each but the first, so three ids read as
  // “A, B, C”. The id is the React key, which asks that no id occur twice within one list.
  const named = (ids: readonly string[], type: string) =>
    ids.map((id, place) => (
      <Fragment key={id}>
        {place > 0 && ", "}
        <LinkToEntry id={id} types={[type]} />
      </Fragment>
    ));
  // An empty description leaves out its paragraph altogether. Each link group becomes one fact,
  // its label paired with the entries it names, and its target serves as the type under which
  // those ids are looked up.
  return (
    <>
      {description !== "" && (
        <p className="hvk-message__text">
          <MarkdownPreview compact value={description} />
        </p>
      )}
      <Facts facts={links.map(({ label, ids, target }) => [label, named(ids, target)])} />
    </>
  );
}
