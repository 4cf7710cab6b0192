/** The two views in which a code is entered: for a new account, and for a new password. */
import { h } from "../design/elements.ts";
import {
  authForm,
  codeField,
  emailField,
  field,
  link,
  localServiceNote,
  messageLine,
  passwordField,
} from "./form-parts.ts";
import type { Panel } from "./panel.ts";
import { onMac } from "./rewording.ts";
import { prettyAuthError, prettyResetError } from "./sign-in-checks.ts";

export interface SignUp {
  email: string;
  password: string;
  name: string;
}

interface ViewParts {
  panel: Panel;
  proceedAfterSignIn(): Promise<string>;
  back(): void;
}

/** Asks for the code that was sent to the address of a new account. */
export function openVerifyView(signUp: SignUp, { panel, proceedAfterSignIn, back }: ViewParts): void {
  const { zp } = window;
  const message = messageLine();
  const code = codeField("verifyCode");
  const resendLink = link("Resend code", resend);
  const form = authForm({
    fields: [code],
    labels: () => ["Verify and create account", "Verifying…"],
    message,
    async send() {
      const answer = await zp.verifyEmail(signUp.email, code.input.value.trim());
      return answer.ok ? proceedAfterSignIn() : prettyResetError(answer.error);
    },
  });

  async function resend(): Promise<void> {
    message.say("");
    resendLink.textContent = "Sending…";
    const answer = await zp.signupEmail(signUp.email, signUp.password, signUp.name).catch(() => null);
    resendLink.textContent = "Resend code";
    if (!answer) return message.say("Could not resend the code. Try again.");
    if (!answer.ok) return message.say(prettyAuthError(answer.error));
    message.say("New code sent. Check your email.", "news");
    code.input.value = "";
    code.input.focus();
  }

  const view = h(
    "div",
    { class: "auth-view" },
    form.element,
    message.element,
    h(
      "p",
      { class: "auth-foot auth-foot--apart" },
      h("span", {}, "Didn't get it? ", resendLink),
      link("Back", back),
    ),
  );
  const subtitle = `We sent a code to ${signUp.email}. Enter the 6-digit code we emailed you. It expires in 5 minutes.`;
  panel.present(view, { title: "Verify your email", subtitle }, code.input);
}

/** The view for a forgotten password. Returns the function that opens it with the address typed so far. */
export function createResetView({ panel, proceedAfterSignIn, back }: ViewParts): (email: string) => void {
  const { zp } = window;
  const message = messageLine();
  const email = emailField("resetEmail");
  const code = codeField("resetCode");
  const password = passwordField("resetPassword", "New password");
  const confirmation = field({
    id: "resetConfirm",
    label: "Confirm new password",
    check: (typed) => (typed === password.input.value ? "" : "Passwords do not match."),
    attributes: { type: "password", placeholder: "Type it again", autocomplete: "new-password" },
  });
  let resetForEmail = "";

  const askForm = authForm({
    fields: [email],
    labels: () => ["Send code", "Sending…"],
    message,
    async send() {
      resetForEmail = email.input.value.trim();
      const answer = await zp.forgotPassword(resetForEmail).catch(() => null);
      if (!answer?.ok) return "Could not send the code. Try again.";
      // Unless the user has gone back meanwhile.
      if (view.isConnected) showCodeStep();
      return "";
    },
  });
  const codeForm = authForm({
    fields: [code, password, confirmation],
    labels: () => ["Reset password", "Resetting…"],
    message,
    async send() {
      const answer = await zp.resetPassword(resetForEmail, code.input.value.trim(), password.input.value);
      return answer.ok ? proceedAfterSignIn() : prettyResetError(answer.error);
    },
  });
  const step = h("div");
  const foot = h("p", { class: "auth-foot" }, link("Back to sign in", back));
  const view = h("div", { class: "auth-view" }, step, message.element, foot);

  function showCodeStep(): void {
    const note = localServiceNote(
      "If this address has an account, its code is in the terminal where you started Tamsel. ",
      // Tamsel may have been opened at login, or its terminal may be closed.
      `No terminal? Quit with ${onMac() ? "⌘Q" : "Ctrl+Q"}, run npm start in one, and ask for a new code.`,
    );
    step.replaceChildren(note || "", codeForm.element);
    const subtitle = `Enter the code${note ? "" : " we emailed you"} and choose a new password.`;
    panel.present(view, { title: "Enter your code", subtitle }, code.input);
  }

  return (typed) => {
    message.say("");
    email.input.value = typed;
    step.replaceChildren(askForm.element);
    const request = zp.cloudIsLocal ? "Enter your email for" : "Enter your email and we'll send you";
    const subtitle = `${request} a 6-digit code to reset your password.`;
    panel.present(view, { title: "Forgot password?", subtitle }, email.input);
  };
}
