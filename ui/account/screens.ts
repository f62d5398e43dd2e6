/*
 * Lists the screens of the account area with their routes, and brings in the stylesheet they
 * share. The home screen has an icon and tabs of its own, while the steps of the longer flows are
 * built by one helper. Each screen's module is imported only when its load function runs.
 */
import "./account.css";
import type { Screen } from "../services/screen.ts";
import { ACCOUNT_ROUTES } from "./account-routes.ts";

/**
 * For screens that are stages of a flow: they share one title and are marked as unlisted.
 */
const step = (path: string, load: Screen["load"]): Screen => ({
  path,
  title: "Account",
  unlisted: true,
  load,
});

export const ACCOUNT_SCREENS: readonly Screen[] = [
  {
    path: ACCOUNT_ROUTES.home,
    title: "Account",
    icon: "user-round",
    tabs: { security: "Security", data: "Your data" },
    // The import stays inside the function; a static import at the top would pull the screen into
    // the first bundle.
    load: async () => (await import("./account-screen.tsx")).AccountScreen,
  },
  step(ACCOUNT_ROUTES.create, async () => (await import("./sign-in/create-screen.tsx")).CreateAccountScreen),
  step(ACCOUNT_ROUTES.code, async () => (await import("./sign-in/mailed-code-screens.tsx")).SignInCodeScreen),
  step(
    ACCOUNT_ROUTES.forgot,
    async () => (await import("./sign-in/mailed-code-screens.tsx")).ForgotPasswordScreen,
  ),
  step(
    ACCOUNT_ROUTES.newPassword,
    async () => (await import("./sign-in/new-password-screen.tsx")).NewPasswordScreen,
  ),
  step(
    ACCOUNT_ROUTES.finishing,
    async () => (await import("./sign-in/finishing-screen.tsx")).FinishingScreen,
  ),
  step(ACCOUNT_ROUTES.signOut, async () => (await import("./sign-in/sign-out-page.tsx")).SignOutPage),
  step(ACCOUNT_ROUTES.delete, async () => (await import("./page/delete-screen.tsx")).DeleteAccountScreen),
];
