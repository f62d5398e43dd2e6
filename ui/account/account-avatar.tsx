import { Avatar } from "../widgets/avatar.tsx";
import { LinkButton } from "../widgets/link-button.tsx";
import { Tooltip } from "../widgets/tooltip.tsx";
import { Icon } from "../widgets/icon.tsx";
import { ACCOUNT_ROUTES } from "./account-routes.ts";
import { useAccountStore } from "./account-store.ts";

/** The top bar's way to the account. It never shows the address: the window may be on a stream or a shared screen. */
export function AccountAvatar() {
  const isSignedIn = useAccountStore((account) => account.identity !== null);
  const name = useAccountStore(({ profile }) => profile?.displayName ?? profile?.handle);
  const label = isSignedIn ? "Your account" : "Account";
  return (
    <Tooltip text={label}>
      <LinkButton
        look="quiet"
        className="hvk-button--icon"
        href={`#${ACCOUNT_ROUTES.home}`}
        aria-label={label}
      >
        {name ? (
          <Avatar name={name} />
        ) : (
          <span className={isSignedIn ? "hvk-avatar" : "account-avatar--nobody"}>
            <Icon name="user-round" />
          </span>
        )}
      </LinkButton>
    </Tooltip>
  );
}
