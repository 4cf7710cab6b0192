/** The first screen anybody sees: the sign-in panel, and beside it what Tamsel does. */
import { h, setText } from "../design/elements.ts";
import { buildCarousel } from "./carousel.ts";
import {
  authForm,
  emailField,
  field,
  link,
  localServiceNote,
  messageLine,
  passwordField,
} from "./form-parts.ts";
import { googleButton } from "./google-button.ts";
import { createPanel } from "./panel.ts";
import { createResetView, openVerifyView } from "./reset-and-verify.ts";
import { forTheseAccounts } from "./rewording.ts";
import { showcaseSlides } from "./showcase.ts";
import { checkName, prettyAuthError, prettyResetError } from "./sign-in-checks.ts";

const MODES = {
  login: {
    title: "Sign in to Tamsel",
    subtitle: "Use your Tamsel account to start on this Mac.",
    submit: "Sign in",
    waiting: "Signing in…",
    question: "New to Tamsel?",
    otherWay: "Create an account",
  },
  signup: {
    title: "Create your account",
    subtitle: "Create an account to start using Tamsel on this Mac.",
    submit: "Create account",
    waiting: "Sending code…",
    question: "Have an account?",
    otherWay: "Sign in",
  },
};

/** Shown before signing in, since logging out doesn't hide the projects from the next account. */
const SHARED = "Projects belong to this computer: every account here sees them.";

export type AuthMode = keyof typeof MODES;

/** `proceedAfterSignIn` opens what comes next. If it can't, it answers a sentence for the user. */
export function createSignInScreen({ proceedAfterSignIn }: { proceedAfterSignIn(): Promise<string> }) {
  const { zp } = window;
  let mode: AuthMode = "login";

  const panel = createPanel();
  const message = messageLine();
  const name = field({
    id: "authName",
    label: "Full name",
    check: checkName,
    attributes: { placeholder: "Sam Lee" },
  });
  const email = emailField("authEmail");
  const password = passwordField("authPassword", "Password");
  const openResetView = createResetView({ panel, proceedAfterSignIn, back: () => setAuthMode("login") });
  const forgot = link("Forgot password?", () => openResetView(email.input.value.trim()));
  // Last in its field, so that Tab goes from the address straight to the password.
  password.element.append(forgot);

  const form = authForm({
    fields: [name, email, password],
    labels: () => [MODES[mode].submit, forTheseAccounts(MODES[mode].waiting)],
    message,
    send: () => (mode === "login" ? logIn() : signUp()),
  });
  const foot = h("p", { class: "auth-foot" });
  const anyAddress = h("span");
  const view = h(
    "div",
    { class: "auth-view" },
    !zp.cloudIsLocal && googleButton(message, proceedAfterSignIn),
    !zp.cloudIsLocal && h("p", { class: "auth-or" }, "or use your email"),
    form.element,
    message.element,
    foot,
  );

  function setAuthMode(next: AuthMode): void {
    mode = next;
    const isLogin = mode === "login";
    const { question, otherWay } = MODES[mode];
    message.say("");
    for (const { input } of [name, email, password]) input.ariaInvalid = null;
    if (isLogin) name.input.value = "";
    name.element.hidden = isLogin;
    forgot.hidden = !isLogin;
    setText(anyAddress, isLogin ? "" : ", so any address will do");
    password.input.autocomplete = isLogin ? "current-password" : "new-password";
    form.relabel();
    foot.replaceChildren(
      `${question} `,
      link(otherWay, () => setAuthMode(isLogin ? "signup" : "login")),
    );
    panel.present(view, MODES[mode], (isLogin ? email : name).input);
  }

  async function logIn(): Promise<string> {
    const answer = await zp.loginEmail(email.input.value.trim(), password.input.value);
    return answer.ok ? proceedAfterSignIn() : prettyAuthError(answer.error);
  }

  async function signUp(): Promise<string> {
    const typed = {
      email: email.input.value.trim(),
      password: password.input.value,
      name: name.input.value.trim(),
    };
    const answer = await zp.signupEmail(typed.email, typed.password, typed.name);
    if (!answer.ok) return prettyAuthError(answer.error);
    if (zp.cloudIsLocal) {
      const verified = await zp.verifyEmail(typed.email, answer.code);
      return verified.ok ? proceedAfterSignIn() : prettyResetError(verified.error);
    }
    openVerifyView(typed, { panel, proceedAfterSignIn, back: () => setAuthMode("signup") });
    return "";
  }

  /** For a user who has signed in before and left the set-up unfinished. */
  async function maybeSkipSignIn(): Promise<void> {
    const { authenticated } = await zp.authStatus();
    if (authenticated) message.say(await proceedAfterSignIn());
  }

  return {
    // The panel comes first for the keyboard and for a screen reader; the sheet puts it on the right.
    element: h(
      "section",
      { id: "screen-signin", class: "wizard-screen" },
      h(
        "div",
        { class: "auth-side" },
        panel.element,
        localServiceNote("Accounts stay on this computer", anyAddress, ". ", SHARED) ||
          h("p", { class: "auth-local" }, SHARED),
      ),
      buildCarousel("What Tamsel does", showcaseSlides(zp)),
    ),
    enter(firstMode: AuthMode) {
      setAuthMode(firstMode);
      maybeSkipSignIn().catch(() => {});
    },
  };
}
