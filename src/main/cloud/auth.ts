/** Signing up, in and out. A failure is thrown, and its message is a sentence for the user. */
import type { AccountUser } from "../../common/contract/records/app.ts";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { UNREACHABLE } from "./auth-requests.ts";
import { collectGoogleTokens, type GoogleParts } from "./google-sign-in.ts";
import type { SessionKeeper } from "./session.ts";

type SignedIn = Promise<AccountUser | null>;

export interface Auth
  extends Pick<SessionKeeper, "getValidSession" | "refreshSession" | "isAuthenticated" | "currentUser"> {
  /**
   * Only has a code sent. The account exists once `verifyEmail` has taken that code. Answers the code itself
   * when the service can't send mail, else an empty text.
   */
  signupEmail(email: string, password: string, name: string): Promise<string>;
  verifyEmail(email: string, code: string): SignedIn;
  loginEmail(email: string, password: string): SignedIn;
  /** Succeeds whether or not such an account exists. */
  forgotPassword(email: string): Promise<void>;
  resetPassword(email: string, code: string, password: string): SignedIn;
  /** Ends a Google sign-in that still waits. */
  signInGoogle(): SignedIn;
  cancelGoogleSignIn(): void;
  signOut(): void;
}

export function createAuth(parts: GoogleParts & { session: SessionKeeper }): Auth {
  const { apiPost, session } = parts;
  let google: AbortController | undefined;
  // Sign-ins and sign-outs are numbered as the user asks for them. The last one asked for wins, not the last answered.
  let lastAsked = 0;
  let lastSettled = 0;

  async function signIn(fetchTokens: () => Promise<Fields>): SignedIn {
    const number = ++lastAsked;
    const tokens = await fetchTokens();
    if (number < lastSettled) throw new Error("Sign-in cancelled");
    if (!tokens.accessToken) throw new Error(UNREACHABLE);
    settle(number);
    session.begin(tokens);
    return session.currentUser();
  }

  function settle(number: number): void {
    lastSettled = number;
    cancelGoogleSignIn();
  }

  function cancelGoogleSignIn(): void {
    google?.abort(new Error("Google sign-in cancelled"));
  }

  return {
    getValidSession: session.getValidSession,
    refreshSession: session.refreshSession,
    isAuthenticated: session.isAuthenticated,
    currentUser: session.currentUser,

    async signupEmail(email, password, name) {
      const { pending, code } = await apiPost("/auth/signup", { email, password, name });
      if (!pending) throw new Error(UNREACHABLE);
      return textOf(code);
    },
    verifyEmail: (email, code) => signIn(() => apiPost("/auth/verify", { email, code })),
    loginEmail: (email, password) => signIn(() => apiPost("/auth/login", { email, password })),
    async forgotPassword(email) {
      await apiPost("/auth/forgot", { email });
    },
    resetPassword: (email, code, password) => signIn(() => apiPost("/auth/reset", { email, code, password })),

    signInGoogle() {
      cancelGoogleSignIn();
      google = new AbortController();
      const { signal } = google;
      return signIn(() => collectGoogleTokens(parts, signal));
    },
    cancelGoogleSignIn,

    signOut() {
      settle(++lastAsked);
      session.end();
    },
  };
}
