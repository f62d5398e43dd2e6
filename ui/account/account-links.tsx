import { LinkButton } from "../widgets/link-button.tsx";
import { ACCOUNT_ROUTES } from "./account-routes.ts";

interface AccountLinkProps {
  "data-testid"?: string | undefined;
}

/** For a notice that says somebody must sign in. Afterwards they are brought back to it. */
export function SignInLink(props: AccountLinkProps) {
  return <OpenAccountLink {...props} label="Sign in" />;
}

export function OpenAccountLink({
  label = "Open your account",
  ...rest
}: AccountLinkProps & { label?: string }) {
  return (
    <LinkButton {...rest} size="small" href={`#${ACCOUNT_ROUTES.home}`}>
      {label}
    </LinkButton>
  );
}
