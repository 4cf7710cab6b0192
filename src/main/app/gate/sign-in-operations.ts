/** Signing in and out, as the pages ask for it. */

import type { Answer } from "../../../common/contract/answers.ts";
import { zpDash } from "../../../common/contract/app.ts";
import { zp } from "../../../common/contract/onboarding.ts";
import type { AccountUser, AuthStatus } from "../../../common/contract/records/app.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Backend } from "../../backend/index.ts";
import { messageOf, type PageRegistry } from "../../base/page-registry.ts";
import type { Cloud } from "../../cloud/index.ts";
import { type AccountChangeParts, afterSignIn, type SignInMethod, signOutAccount } from "./account-change.ts";

export interface SignInParts extends AccountChangeParts {
  backend: AccountChangeParts["backend"] & Pick<Backend, "activity">;
  cloud: Pick<Cloud, "account" | "auth" | "resetCaches">;
}

export function registerSignInOperations(registry: PageRegistry, parts: SignInParts): void {
  const { auth, account } = parts.cloud;

  async function authStatus(): Promise<AuthStatus> {
    return { authenticated: await account.isSignedIn(), user: auth.currentUser() };
  }

  async function enter(user: AccountUser | null, signIn: SignInMethod, reason: string) {
    await afterSignIn(parts, signIn, reason);
    return { user };
  }

  registry.handle(zp.members.authStatus, authStatus);
  registry.handle(zpDash.members.authStatus, authStatus);

  registry.handle(zp.members.signupEmail, (_, sent) =>
    answer(sent, async ({ email, password, name }) => {
      const code = await auth.signupEmail(email, password, name);
      parts.analytics.track("signup_code_sent", { method: "email" });
      return { pending: true as const, code };
    }),
  );

  registry.handle(zp.members.verifyEmail, (_, sent) =>
    answer(sent, async ({ email, code }) => {
      const user = await auth.verifyEmail(email, code);
      return enter(user, { method: "email", mode: "signup", is_new_account: true }, "auth-verify-email");
    }),
  );

  registry.handle(zp.members.loginEmail, (_, sent) =>
    answer(sent, async ({ email, password }) => {
      const user = await auth.loginEmail(email, password);
      return enter(user, { method: "email", mode: "login" }, "auth-login-email");
    }),
  );

  registry.handle(zp.members.forgotPassword, (_, sent) =>
    answer(sent, async ({ email }) => {
      await auth.forgotPassword(email);
      return {};
    }),
  );

  registry.handle(zp.members.resetPassword, (_, sent) =>
    answer(sent, async ({ email, code, password }) => {
      const user = await auth.resetPassword(email, code, password);
      return enter(user, { method: "email", mode: "reset" }, "auth-reset");
    }),
  );

  registry.handle(zp.members.signInGoogle, () =>
    answer({}, async () => {
      const user = await auth.signInGoogle();
      const mode = user?.isNewAccount ? "signup" : "login";
      return enter(
        user,
        { method: "google", mode, is_new_account: user?.isNewAccount === true },
        "auth-google",
      );
    }),
  );

  registry.handle(zp.members.cancelGoogleSignIn, () => {
    auth.cancelGoogleSignIn();
    return { ok: true };
  });

  registry.handle(zpDash.members.signOut, async () => {
    // Each account has its own backend, so the rest of the call would be lost.
    if (parts.backend.activity().meetingRecordingId !== null)
      return { ok: false, error: "Stop the current recording first." };
    await signOutAccount(parts);
    return { ok: true };
  });
}

type Typed = Record<"email" | "password" | "name" | "code", string>;

async function answer<Facts extends object>(
  sent: unknown,
  work: (typed: Typed) => Promise<Facts>,
): Promise<Answer<Facts>> {
  const { email, password, name, code } = fieldsOf(sent);
  const typed = { email: textOf(email), password: textOf(password), name: textOf(name), code: textOf(code) };
  try {
    return { ok: true, ...(await work(typed)) };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
