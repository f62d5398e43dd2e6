import { useAccountStore } from "./account-store.ts";
import { AccountPage } from "./page/account-page.tsx";
import { SignInScreen } from "./sign-in/sign-in-screen.tsx";

export function AccountScreen() {
  const identity = useAccountStore((account) => account.identity);
  // Nothing typed for one account stays in the forms of the next.
  return identity ? <AccountPage key={identity.userId} identity={identity} /> : <SignInScreen />;
}
