/** The dialog that signs one login in, or adds a login and signs it in. */
import "./sign-in-dialog.css";
import type { AgentCli, SignInProvider } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { after } from "../../design/motion.ts";
import { createFold } from "./fold.ts";
import { identityOf, type Login, type SignInCalls, SignInFlow } from "./sign-in-flow.ts";

export interface SignInRequest {
  calls: SignInCalls;
  cli: AgentCli;
  /** The login to sign in. Without it, one is added. */
  login?: Login;
  /**
   * For onboarding, which asks for nothing that can wait: the sign-in starts at once, and the dialog closes
   * after it.
   */
  isSetup?: boolean;
}

const CLOSE_AFTER_MS = 900;
const EXPIRED_LINK =
  ' If your browser says "localhost refused to connect", that link has expired. Come back here and start a new sign-in.';

/** Resolves when the dialog has closed and tidied up, with whether the login signed in. */
export function openSignInDialog({ calls, cli, login, isSetup = false }: SignInRequest): Promise<boolean> {
  const { promise: closed, resolve } = Promise.withResolvers<boolean>();
  const { label } = CLI_FACTS[cli];
  const flow = new SignInFlow(calls, cli, login, draw);
  const parts = buildParts(() => void flow.openPage());
  const { name, provider, choices, code } = parts;
  const api = dialog.open({
    title: label,
    body: parts.body,
    buttons: [
      { label: isSetup && login ? "Later" : "Cancel", cancel: true, act: close },
      { label: "Sign in", primary: true, default: true, act: press },
    ],
  });
  const [cancel, main] = api.buttons as [HTMLButtonElement, HTMLButtonElement];
  const title = api.el.querySelector<HTMLElement>(".t-dialog__title")!;
  const drawn = { providers: undefined as unknown, question: "", phase: "" };
  api.el.id = "agentLoginModal";
  title.tabIndex = -1;

  // Another dialog may take this one's place, and the sign-in must not go on unseen.
  const removal = new MutationObserver(() => api.scrim.isConnected || close());
  removal.observe(document.body, { childList: true });
  for (const field of [name, provider, choices, code]) {
    field.addEventListener("input", () => {
      field.ariaInvalid = null;
      flow.set({ error: "", ...(field === provider && { status: providerHint(chosenProvider()) }) });
    });
  }

  draw();
  if (cli === "opencode") void flow.loadProviders();
  else if (isSetup) void flow.start("");
  return closed;

  function close(): void {
    removal.disconnect();
    api.close();
    void flow.close().then(() => resolve(flow.phase === "done"));
  }

  function chosenProvider(): SignInProvider | undefined {
    return Array.isArray(flow.providers) ? flow.providers.find(({ id }) => id === provider.value) : undefined;
  }

  function refuse(field: HTMLElement, error: string): void {
    field.ariaInvalid = "true";
    flow.set({ error });
    field.focus();
  }

  function press(): false {
    if (main.ariaDisabled !== "true") mainAction()?.act?.();
    return false;
  }

  function start(): void {
    if (!flow.login && !isSetup && !name.value.trim()) refuse(name, "Give this account a name first.");
    else if (flow.providers && !chosenProvider()) refuse(provider, "Choose a provider first.");
    else void flow.start(name.value.trim(), chosenProvider()?.id);
  }

  function sendValue(): void {
    const value = code.value.trim();
    const missing =
      flow.question?.type === "text"
        ? "Enter the requested value first."
        : "Paste the code from your browser first.";
    if (!value) refuse(code, missing);
    else {
      code.value = "";
      void flow.answer(value);
    }
  }

  /** Without `act` the button only says what is going on. */
  function mainAction(): { label: string; act?(): void } | undefined {
    const { phase, question, isSending, providers } = flow;
    if (phase === "done") return { label: "Done", act: close };
    if (phase === "starting") return { label: "Starting..." };
    if (providers === "loading") return { label: "Sign in" };
    if (providers === "failed") return { label: "Try again", act: () => void flow.loadProviders() };
    if (phase !== "running") return { label: phase === "form" ? "Sign in" : "Try again", act: start };
    if (!question) return undefined;
    if (isSending) return { label: question.type === "choice" ? "Continuing..." : "Checking..." };
    if (question.type === "method")
      return { label: "Sign in with Google", act: () => void flow.acceptMethod() };
    if (question.type === "choice")
      return { label: "Continue", act: () => void flow.choose(choices.selectedIndex) };
    return { label: question.type === "code" ? "Complete sign-in" : "Continue", act: sendValue };
  }

  function titleText(): string {
    if (flow.phase === "done") return `${label} is signed in`;
    if (isSetup && !login) return `Add another ${label} account`;
    return flow.login ? `Sign in to ${label}` : `Add ${/^[AO]/.test(label) ? "an" : "a"} ${label} account`;
  }

  function helpText(): string {
    const isRunning = flow.phase === "running";
    const lead = isSetup && login ? `${label} is installed. ` : "";
    if (cli === "opencode") {
      if (!isRunning) return `${lead}Choose the provider you use with OpenCode, then sign in.`;
      if (flow.link && !flow.question) return "Approve access on the sign-in page, then return here.";
      return `Signing in to ${chosenProvider()?.name} through OpenCode.`;
    }
    const warning = cli === "claude" && flow.phase !== "form" ? EXPIRED_LINK : "";
    const then = cli === "agy" ? "paste the code it gives you below" : "come back to this window";
    if (isSetup) return `${lead}A browser window opens. Sign in there, then ${then}.${warning}`;
    if (flow.phase === "form") return "Sign in in your browser, then return here.";
    return `Finish signing in with ${label} in your browser, then return here.${warning}`;
  }

  function draw(): void {
    const { phase, question } = flow;
    const isDone = phase === "done";
    const isRunning = phase === "running";
    const action = mainAction();
    api.el.classList.toggle("is-done", isDone);
    setText(title, titleText());
    setText(parts.help, isDone ? "" : helpText());
    const whose = flow.login && !isSetup ? `Account: ${flow.login.label}` : "";
    setText(parts.login, isDone ? flow.account && `Signed in as ${flow.account}.` : whose);
    setText(parts.status, flow.status);
    setText(parts.error, flow.error);
    setText(main.firstChild, action?.label ?? "");
    // `aria-disabled` and not `disabled`, which would take the focus out of the dialog.
    main.ariaDisabled = String(!action?.act);
    main.hidden = !action;
    cancel.hidden = isDone;

    parts.doneMark.hidden = !isDone;
    parts.nameStep.hidden = isSetup || flow.login !== undefined;
    parts.providerStep.hidden = !flow.providers || isRunning || isDone;
    parts.choiceStep.hidden = question?.type !== "choice";
    parts.codeStep.hidden = question?.type !== "code" && question?.type !== "text";
    parts.browserStep.hidden =
      !isRunning || (cli === "opencode" ? !flow.link || question !== null : question?.type === "method");
    parts.openPage.hidden = !flow.link;
    parts.openPage.classList.toggle("t-btn--primary", !question);
    parts.details.element.hidden = isDone || cli === "opencode" || !flow.shown;
    code.readOnly = flow.isSending;
    if (parts.output.textContent !== flow.shown) {
      parts.output.textContent = flow.shown;
      parts.output.scrollTop = parts.output.scrollHeight;
    }

    drawProviders();
    drawQuestion();
    if (isDone && drawn.phase !== phase) {
      main.focus();
      if (isSetup) after(CLOSE_AFTER_MS, close);
    }
    drawn.phase = phase;
    keepFocusInside();
  }

  function drawProviders(): void {
    const { providers } = flow;
    if (drawn.providers === providers) return;
    drawn.providers = providers;
    const list = Array.isArray(providers) ? providers : [];
    const waiting = providers === "loading" ? "Loading providers..." : "Providers could not be loaded";
    provider.replaceChildren(
      new Option(list.length > 0 ? "Choose a provider" : waiting, ""),
      ...list.map((each) => new Option(`${each.name} (${providerKind(each)})`, each.id)),
    );
    provider.disabled = list.length === 0;
    if (parts.nameStep.hidden) provider.focus();
  }

  function drawQuestion(): void {
    const { question } = flow;
    if (drawn.question === identityOf(question)) return;
    drawn.question = identityOf(question);
    if (question?.type === "choice") {
      setText(parts.choiceLabel, question.title);
      choices.replaceChildren(
        ...question.choices.map((each) => new Option(each.label, "", false, each.selected)),
      );
      choices.focus();
    } else if (question?.type === "method") main.focus();
    else if (question) {
      const asked = question.type === "text" ? question : undefined;
      const advice = asked?.secret
        ? "Sent directly to OpenCode to save this sign-in."
        : "Enter the value requested to continue.";
      setText(parts.codeLabel, asked?.title ?? "Paste the authorization code");
      setText(parts.codeHelp, asked ? advice : "Copy the code shown after you sign in.");
      Object.assign(code, {
        value: "",
        type: asked?.secret ? "password" : "text",
        placeholder: asked ? "" : "Paste code here",
      });
      code.focus();
    }
  }

  /** When the focused control has gone, the focus must not go to Cancel, or Enter would press it. */
  function keepFocusInside(): void {
    const focused = document.activeElement;
    if (focused !== title && api.el.contains(focused) && focused?.checkVisibility()) return;
    ([name, parts.openPage, main].find((control) => control.checkVisibility()) ?? title).focus();
  }
}

function buildParts(openPage: () => void) {
  const line = (kind: string, more = {}) => h("p", { class: `agent-sign-in__${kind}`, ...more });
  const labelFor = (id: string, text = "") => h("label", { class: "t-label", for: id }, text);
  const typed = { class: "t-field", autocomplete: "off", spellcheck: "false" };
  const controls = {
    name: h("input", { id: "agentLoginName", placeholder: "Work or Personal", maxlength: 60, ...typed }),
    provider: h("select", { id: "agentLoginProvider", class: "t-field" }),
    choices: h("select", { id: "agentLoginChoices", class: "t-field" }),
    code: h("input", { id: "agentLoginCode", "aria-describedby": "agentLoginCodeHelp", ...typed }),
    openPage: h("button", { type: "button", class: "t-btn", click: openPage }, "Open sign-in page"),
    output: h("pre", {
      class: "agent-setup-output",
      tabindex: 0,
      role: "group",
      "aria-label": "Sign-in output",
    }),
    choiceLabel: labelFor("agentLoginChoices"),
    codeLabel: labelFor("agentLoginCode"),
    codeHelp: h("p", { id: "agentLoginCodeHelp", class: "t-field-msg" }),
  };
  const nameAdvice = "Give this account a name you will recognise later, like Work or Personal.";
  const blocks = {
    doneMark: h("div", { class: "agent-sign-in__done" }, iconElement("check", 24)),
    login: line("login"),
    help: line("help"),
    nameStep: h(
      "div",
      {},
      labelFor("agentLoginName", "Account name"),
      controls.name,
      h("p", { class: "t-field-msg" }, nameAdvice),
    ),
    providerStep: h("div", {}, labelFor("agentLoginProvider", "Provider"), controls.provider),
    choiceStep: h("div", {}, controls.choiceLabel, controls.choices),
    browserStep: h(
      "div",
      { class: "agent-sign-in__browser" },
      h(
        "div",
        {},
        h("strong", {}, "Continue in your browser"),
        h("p", {}, "Use your account to approve access."),
      ),
      controls.openPage,
    ),
    codeStep: h("div", {}, controls.codeLabel, controls.code, controls.codeHelp),
    status: line("status", { id: "agentLoginStatus", role: "status" }),
    error: line("error", { id: "agentLoginError", role: "alert" }),
  };
  const details = createFold("Sign-in details", controls.output);
  const body = h("div", { class: "agent-sign-in" }, ...Object.values(blocks), details.element);
  return { ...controls, ...blocks, details, body };
}

function providerKind({ browser, key }: SignInProvider): string {
  if (browser) return key ? "browser or API key" : "browser";
  return "API key";
}

function providerHint(provider: SignInProvider | undefined): string {
  if (!provider) return "Each provider shows how it signs in.";
  const { name, browser, key } = provider;
  if (browser && key) return `${name} offers browser sign-in or an API key. You choose on the next step.`;
  return browser
    ? `${name} signs in through your browser.`
    : `${name} signs in with an API key. Have your key ready.`;
}
