/*
 * Grants one entry to one audience in two steps: choosing the entry, then confirming in a dialog.
 * The chosen `objectUid` drives it all, since the dialog's head, the entry's fields and the
 * notices are worked out from it at each drawing. Confirming hands the change to `act`, and both
 * confirming and dismissing go through close(), which puts the choice back to its start.
 */
import { useState } from "react";

import { type Audience, CAPABILITIES, type Capability } from "../../../common/campaign/audiences.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { CAPABILITY_LABELS, grantDialogHead } from "../audience/grants.ts";
import { recordsFamily } from "../audience/kin-links.ts";
import { viewerOf } from "../audience/object-reach.ts";
import { spoilerVisible } from "../../../common/spoiler-levels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { sourceInputOf, useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { useCampaign } from "../held-campaign.ts";
import { type Act, grantNow } from "./roster-actions.ts";

/**
 * Follows CAPABILITIES, so a new capability appears in the dialog once it has a label.
 */
const CHOICES = CAPABILITIES.map((value) => ({ value, label: CAPABILITY_LABELS[value] }));

/** Asks once more before it grants: at a live table the entry is on its way a moment later. */
export function GrantControl({ audience, act }: { audience: Audience; act: Act }) {
  const campaign = useCampaign();
  const { objectNames, rowsByUid } = useCampaignWorld();
  const [objectUid, setObjectUid] = useState("");
  const [capability, setCapability] = useState<Capability>("view");
  // Decides whether the dialog stands at all: while there is no head for the chosen uid, only the
  // chooser is drawn.
  const head = grantDialogHead(campaign, audience, objectUid, objectNames);
  // The audience as a reader. Its spoiler threshold and its view of the family decide which
  // notices warn before the grant is made.
  const viewer = viewerOf(campaign, audience);
  // Undefined when the uid has no row. The family notice then stays away, and the spoiler check is
  // asked about an undefined level.
  const fields = rowsByUid.get(objectUid)?.entry;
  // Going back to "view" matters as much as clearing the entry: otherwise the next grant would
  // open with the capability picked for this one.
  function close(): void {
    setObjectUid("");
    setCapability("view");
  }
  // The spoiler level comes from the entry's row and is undefined if there is none. The grant is
  // made on the campaign that `act` passes in, not on the one the dialog was drawn from.
  function give(): void {
    const row = rowsByUid.get(objectUid);
    const { spoilerLevel } = row ? sourceInputOf(row) : {};
    act((current) =>
      grantNow(current, { audience, objectUid, capability, known: objectNames, spoilerLevel }),
    );
    // Runs once `act` has returned, so if it throws, the choice is still there.
    close();
  }
  return (
    <>
      <EntryChooser label="Grant an entry" value={null} onChoose={setObjectUid} />
      {head && (
        <FormDialog
          title={head.heading}
          text={head.reaches}
          actLabel="Give it"
          busyLabel="Giving…"
          onAct={give}
          onDismiss={close}
          testId="campaign-grant"
        >
          <RadioList label="What they may do" value={capability} onChange={setCapability} options={CHOICES} />
          {head.holdsSentence && <p className="hvk-note">{head.holdsSentence}</p>}
          {fields && recordsFamily(fields, viewer) && (
            <SeverityNotice severity="info">
              They also learn its parents, children, spouse and siblings, as far as they know those people. To
              keep that back, edit the entry first and hide its Family from readers.
            </SeverityNotice>
          )}
          {!spoilerVisible(fields?.["spoiler_level"], viewer.threshold) && (
            <SeverityNotice severity="info">
              This entry is above the spoiler level they are read at. They receive it only once you raise that
              in Who sees what.
            </SeverityNotice>
          )}
        </FormDialog>
      )}
    </>
  );
}
