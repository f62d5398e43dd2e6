/*
 * Shows the identity of the open world in the settings and offers the steps that its state allows.
 * WorldIdentityCard reads the resolution from the world manifest store, and IdentityState turns
 * each state into a button, a notice or the facts. The buttons call the store's own actions, and
 * the outcome comes back as a new resolution or an error in that store. Once there is a manifest,
 * ObjectIdentities follows below.
 */
import type { WorldIdentityResolution } from "../../common/world.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { manifestOf, manifestProblemOf, useWorldManifestStore } from "../store/world-identity-store.ts";
import { Button } from "../widgets/button.tsx";
import { Facts } from "../widgets/facts.tsx";
import { SettingRow } from "../widgets/setting-row.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { ObjectIdentities } from "./object-identities.tsx";

/**
 * Reads the store at the moment of the call and does not subscribe, so handlers get current values
 * even after a wait. What must redraw a component goes through the hook instead.
 */
const actions = () => useWorldManifestStore.getState();

/** Who the open world is, and what the person can do when it has no identity or shares one. */
export function WorldIdentityCard() {
  const resolution = useWorldManifestStore((state) => state.resolution);
  const error = useWorldManifestStore((state) => state.error);
  const manifest = manifestOf(resolution);
  // The error is drawn apart from the resolution, so a failed action leaves the present state and
  // its buttons in view.
  return (
    <section id="world-identity" className="settings__part" data-testid="world-identity-card">
      <h2 className="hvk-heading">World identity</h2>
      <p className="hvk-note">
        By its identity Tavro knows this world again under another name or on another computer. Syncing,
        hosting and campaigns need one.
      </p>
      {resolution && <IdentityState resolution={resolution} />}
      {error && (
        <SeverityNotice severity="danger" live data-testid="world-identity-error">
          {error}
        </SeverityNotice>
      )}
      {manifest && <ObjectIdentities manifest={manifest} />}
    </section>
  );
}

/**
 * The two states without a usable manifest return early. That leaves states in which
 * resolution.path and resolution.manifest can be read, so a new state without a manifest needs its
 * own return above the facts.
 */
function IdentityState({ resolution }: { resolution: WorldIdentityResolution }) {
  const isBusy = useWorldManifestStore((state) => state.busy);
  if (resolution.state === "no-manifest") {
    return (
      <SettingRow
        title="This world has no identity yet"
        note="Adds one small file. Nothing you wrote changes."
      >
        <Button disabled={isBusy} onClick={() => void actions().adopt()} data-testid="world-identity-adopt">
          Give it an identity
        </Button>
      </SettingRow>
    );
  }
  if (resolution.state === "manifest-problem") {
    return (
      <SeverityNotice
        severity="danger"
        actions={
          <Button size="small" onClick={() => void actions().reload()}>
            Look again
          </Button>
        }
      >
        <p>{manifestProblemOf(resolution)}</p>
        <p>The file is _world/world.yaml in this world’s folder. Tavro leaves it as it is.</p>
      </SeverityNotice>
    );
  }
  // The facts are shown for every state that gets this far. A move adds a notice, a second
  // location adds the choice in CopiedWorld, and any other state adds nothing.
  return (
    <>
      <Facts
        facts={[
          ["Folder", resolution.path],
          [
            "Identity",
            <span key="uid" className="history-file">
              {resolution.manifest.world_uid}
            </span>,
          ],
        ]}
      />
      {resolution.state === "relocated" && (
        <SeverityNotice severity="info">
          This world has moved here from {resolution.previousPath}. It keeps its identity.
        </SeverityNotice>
      )}
      {resolution.state === "duplicate-location" && (
        <CopiedWorld otherPath={resolution.otherPath} isBusy={isBusy} />
      )}
    </>
  );
}

/**
 * Offers the two answers to a world found in two folders: keep the identity here, or take a new
 * one. The first acts at once; the second asks for confirmation.
 */
function CopiedWorld({ otherPath, isBusy }: { otherPath: string; isBusy: boolean }) {
  async function makeNew(): Promise<void> {
    // The path is remembered before the dialog opens, as the world can change while the question
    // stands.
    const { resolvedPath } = actions();
    const isWanted = await confirmDialog(
      "This folder gets an identity of its own and keeps all that is in it. Whatever was synced or shared under the present identity stays with the other folder.",
      {
        title: "Make this a new world?",
        okLabel: "Make it a new world",
        cancelLabel: "Not now",
        defaultFocus: "cancel",
      },
    );
    // The path is read afresh from the store and compared with the remembered one. If another
    // world was opened meanwhile, the yes was not meant for it, and nothing is cloned.
    if (isWanted && actions().resolvedPath === resolvedPath) await actions().cloneAsNew();
  }
  return (
    <>
      <SeverityNotice severity="warn" data-testid="world-identity-copied">
        <b>Another folder claims to be this world</b>
        <p className="history-file">{otherPath}</p>
      </SeverityNotice>
      <SettingRow title="This is the world" note="The other folder is an old copy. Neither of them changes.">
        <Button disabled={isBusy} onClick={() => void actions().useThisLocation()}>
          Use this location
        </Button>
      </SettingRow>
      <SettingRow
        title="This is a world of its own"
        note="It began as a copy, and goes its own way from here."
      >
        <Button disabled={isBusy} onClick={() => void makeNew()}>
          Clone as a new world…
        </Button>
      </SettingRow>
    </>
  );
}
