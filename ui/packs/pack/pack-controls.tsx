/** The buttons that act on one pack, wherever it is shown. */
import type { ReactNode } from "react";

import { semverCompare } from "../../../common/packs/vocabulary.ts";
import { Button, type ButtonDress } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { packBrowserPath } from "../../widgets/routes.ts";
import { cachedVersionsOf, type MarketplacePack, versionKey } from "../model/marketplace-model.ts";
import { useMarketplaceStore } from "../model/marketplace-store.ts";

/**
 * Only the uid and the version are needed, so `InstalledControls` can pass a bare pair for a
 * version other than the one that `pack` offers.
 */
interface ControlProps extends ButtonDress {
  pack: Pick<MarketplacePack, "packUid" | "version">;
}

export function DownloadButton(props: ControlProps & { label?: string }) {
  const { pack, label = "⤓ Download", size = "large", look } = props;
  // Downloads need the real catalogue. With any other origin the button stays visible but
  // disabled, and without its title.
  const isLive = useMarketplaceStore(({ origin }) => origin === "catalogue");
  // Holds the key of the one download under way, or null. Any running download disables every one
  // of these buttons, but only the button whose own key matches looks busy.
  const downloading = useMarketplaceStore((state) => state.downloading);
  const downloadPack = useMarketplaceStore((state) => state.downloadPack);
  return (
    <Button
      look={look}
      size={size}
      disabled={!isLive || downloading !== null}
      busy={downloading === versionKey(pack.packUid, pack.version)}
      busyLabel="Downloading…"
      title={isLive ? "Downloads this pack version to this computer" : undefined}
      data-testid="marketplace-download-pack"
      onClick={() => void downloadPack(pack.packUid, pack.version)}
    >
      {label}
    </Button>
  );
}

/** A downloaded version installs without the store. Where the install stops to ask, `PackNews` and `PackDialogs` take over. */
export function InstallButton({ pack: { packUid, version }, size = "large", look }: ControlProps) {
  // Asks for this exact version: an older download of the same pack does not make the button
  // usable.
  const isHere = useMarketplaceStore(({ cached }) => cachedVersionsOf(cached, packUid).includes(version));
  const installing = useMarketplaceStore((state) => state.installing);
  // Compares the version too, so a warning about another version of the same pack leaves this
  // button in place.
  const isWarned = useMarketplaceStore(
    ({ installSystemWarning: warning }) => warning?.packUid === packUid && warning.version === version,
  );
  const installPack = useMarketplaceStore((state) => state.installPack);
  // While the question about the game system is open, `InstallNews` offers "Install anyway", and a
  // second install button would bypass it. The return has to stay below the hooks, which React
  // needs in the same order on each render.
  if (isWarned) return null;
  // The disabled button stays on screen with a note, so that the reader sees which step comes
  // first.
  if (!isHere) {
    return (
      <>
        <Button size={size} disabled>
          Install into current world
        </Button>
        <span className="hvk-note">Download this pack first</span>
      </>
    );
  }
  return (
    <Button
      look={look}
      size={size}
      disabled={installing !== null}
      busy={installing === versionKey(packUid, version)}
      busyLabel="Installing…"
      title="Installs the downloaded pack into the current world"
      data-testid="marketplace-install-pack"
      onClick={() => void installPack(packUid, version)}
    >
      Install into current world
    </Button>
  );
}

interface InstalledControlsProps {
  pack: MarketplacePack;
  installedVersion: string;
  /** The pack has the screen to itself, so its main button is the screen's. */
  isAlone?: boolean;
}

/**
 * Two versions are in play: `version` is the one the pack offers, `installedVersion` the one in
 * this world. The update buttons act on the first, and the repeated download fetches the second
 * when it is no longer in the cache.
 */
export function InstalledControls({ pack, installedVersion, isAlone }: InstalledControlsProps): ReactNode {
  const { packUid, version, state } = pack;
  const cached = useMarketplaceStore((store) => store.cached);
  // The actions are read once without a subscription. Only a change of `cached` makes this
  // component render again by itself.
  const { previewUpdate, previewRollback, startUninstall } = useMarketplaceStore.getState();
  const versions = cachedVersionsOf(cached, packUid);
  // The first cached version in list order that is below the installed one. With 1.1.0 installed
  // and 1.0.0 in the cache, the comparison is negative and "Roll back to v1.0.0…" appears; with
  // only 1.1.0 cached there is no such button.
  const earlier = versions.find((other) => semverCompare(other, installedVersion) < 0);
  const size = isAlone ? "standard" : "small";
  // `as const` keeps the literal types, which the `look` and `size` props would otherwise not
  // accept from a spread object.
  const main = { size, look: isAlone ? "primary" : "plain" } as const;
  return (
    <>
      {state.updateAvailable && state.download === "not-downloaded" && (
        <DownloadButton {...main} pack={pack} label="⤓ Download update" />
      )}
      {state.updateAvailable && state.download === "downloaded" && (
        <Button {...main} onClick={() => void previewUpdate(packUid, version)}>
          Review update…
        </Button>
      )}
      {!versions.includes(installedVersion) && (
        <DownloadButton
          size={size}
          pack={{ packUid, version: installedVersion }}
          label={`⤓ Download v${installedVersion}`}
        />
      )}
      <LinkButton size={size} href={`#${packBrowserPath(packUid)}`}>
        Show its entries
      </LinkButton>
      {earlier && (
        <Button size={size} look="quiet" onClick={() => void previewRollback(packUid)}>
          {`Roll back to v${earlier}…`}
        </Button>
      )}
      <Button size={size} look="danger" onClick={() => void startUninstall(packUid)}>
        Uninstall…
      </Button>
    </>
  );
}
