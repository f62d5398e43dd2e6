/*
 * Lets a person pick a world entry and translates between the entry id and type that the link
 * picker uses and the object uid that a campaign keeps. The uid in `value` is looked up to show
 * the present choice, and `choose` goes the other way when the picker changes.
 */
import { type ReactNode, useState } from "react";

import { entryLinkTargets } from "../entries/link-targets.ts";
import { findEntryById } from "../store/entry-index.ts";
import { LinkPicker } from "../widgets/link-picker.tsx";
import { type EntryReference, LinkTargetsProvider } from "../widgets/link-targets.ts";
import { objectUidOf, useCampaignWorld } from "./campaign-world.ts";

interface EntryChooserProps {
  label: string;
  /** An object uid. */
  value: string | null | undefined;
  /** Gets the empty text when the choice is cleared. */
  onChoose: (objectUid: string) => void;
  /**
   * Left out, entries of every type are offered.
   */
  type?: string | undefined;
  placeholder?: string | undefined;
  hint?: string | undefined;
}

/** An older world may have hundreds of entries without one. */
export function GiveAllIdentities() {
  return (
    <>
      To give every entry one at once, see Object identities in{" "}
      <a href="#/settings?topic=world&part=world-identity">this world’s settings</a>.
    </>
  );
}

/** Picks an entry of the world the way a campaign names one: by its permanent identity. */
export function EntryChooser({ label, value, onChoose, type, placeholder, hint }: EntryChooserProps) {
  const { facts, rowsByUid } = useCampaignWorld();
  const [problem, setProblem] = useState<ReactNode>();
  // An empty or unknown uid finds no row, and the picker then shows nothing chosen.
  const chosen = rowsByUid.get(value ?? "");

  function choose(entry: EntryReference | null): void {
    const row = entry && findEntryById(facts.rows, entry.id, entry.type);
    const objectUid = row ? objectUidOf(row) : "";
    // A cleared choice and an entry without an identity both give the empty text, so `entry` has
    // to tell them apart. Clearing is passed on; an entry without an identity only shows the
    // problem, and the caller keeps its earlier value.
    const lacksIdentity = entry !== null && objectUid === "";
    setProblem(
      lacksIdentity && (
        <>
          “{entry.name}” has no permanent identity yet. <GiveAllIdentities />
        </>
      ),
    );
    if (!lacksIdentity) onChoose(objectUid);
  }

  return (
    <LinkTargetsProvider value={entryLinkTargets(facts.rows, "all")}>
      <LinkPicker
        label={label}
        value={chosen?.entry.id}
        valueType={chosen?.type}
        onChange={choose}
        types={type === undefined ? undefined : [type]}
        placeholder={placeholder}
        hint={hint}
        error={problem}
      />
    </LinkTargetsProvider>
  );
}
