/** What the account screens say when something did not work. What a person cannot mend alone gets a reference code. */
import type { AuthErrorCode, AuthFailure } from "../../common/account/auth-errors.ts";

export type NoticeTone = "info" | "warning" | "error";

export interface NoticeText {
  tone: NoticeTone;
  title: string;
  body: string;
}

export interface SignInProblem {
  title: string;
  body: string;
  reference: string;
}

const NO_CONNECTION: SignInProblem = {
  title: "Tavro can’t connect to sign you in",
  body: "Check your internet connection, then try again. If it keeps happening, contact support.",
  reference: "SIGNIN-NETWORK",
};

const PROBLEMS: Partial<Record<AuthErrorCode, SignInProblem>> = {
  "network-unavailable": NO_CONNECTION,
  "configuration-missing": {
    title: "Tavro can’t start sign-in",
    body: "Something in this installation is stopping sign-in. It is not anything you did. Try again, and if it keeps happening, contact support and we will sort it out.",
    reference: "SIGNIN-SETUP",
  },
  "secure-storage-unavailable": {
    title: "Tavro can’t keep you signed in safely on this computer",
    body: "Your computer’s secure storage is not available, so Tavro will not save a sign-in. Restart your computer and try again. If it keeps happening, contact support.",
    reference: "SIGNIN-STORAGE",
  },
  "server-error": {
    title: "Tavro’s sign-in isn’t answering",
    body: "This is on our side, not yours. Try again in a few minutes. If it keeps happening, contact support.",
    reference: "SIGNIN-SERVER",
  },
};

/** Signing in is how a password is confirmed: the forms that change an account have no field for the present one. */
export function refusalText({ code, message }: AuthFailure): string {
  return code === "reauthentication-required"
    ? `${message} To confirm it, sign out and sign in again.`
    : message;
}

/** The failure has nothing to do with what was typed. */
export function isSignInProblem(code: AuthErrorCode): boolean {
  return code in PROBLEMS;
}

export function signInProblemText(code: AuthErrorCode): SignInProblem {
  return PROBLEMS[code] ?? NO_CONNECTION;
}

export function codeCheckFailureText(code: AuthErrorCode): NoticeText {
  const problem = PROBLEMS[code];
  if (problem) {
    const body = `${problem.body} Nothing has changed. Reference ${problem.reference}.`;
    return { tone: "warning", title: problem.title, body };
  }
  if (code === "rate-limited") {
    return { tone: "warning", title: "Too many attempts", body: "Please wait a little, then try again." };
  }
  return {
    tone: "error",
    title: "That code did not work",
    body: "It may be mistyped or out of date. Check it, or send yourself a new one.",
  };
}
