/** One sign-in as a page follows it: what the CLI prints becomes things to do, and the user's answers go back to it. */
import type { Done } from "../../../common/contract/answers.ts";
import type { AgentCli, SignInOutput, SignInProvider } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import {
  cleanOutput,
  countCodeRequests,
  deviceCodeAdvice,
  keysToChoose,
  promptOn,
  type SignInPrompt,
  signInLink,
} from "../../../common/rules/clis/sign-in-output.ts";
import { answerOf } from "../main-answers.ts";
import type { EmulatedScreen } from "./emulated-screen.ts";

/**
 * The calls of a sign-in, as the dashboard's bridge names them. Onboarding gives its own under these names.
 */
export type SignInCalls = Pick<
  Window["zpAgent"],
  "profileAdd" | "profileRemove" | "authLogin" | "authInput" | "authCancel" | "onAuthOutput" | "openUrl"
> & { authProviders: Window["zp"]["agentLoginProviders"] };

export interface Login {
  id: string;
  label: string;
}

export class SignInFlow {
  readonly cli: AgentCli;
  /** Undefined until a new login has been made. */
  login: Login | undefined;
  /** At "ended" the CLI is gone, and the main process still asks whether it signed in. */
  phase: "form" | "starting" | "running" | "ended" | "failed" | "done" = "form";
  status = "";
  error = "";
  /** The providers that the user can choose from. Only OpenCode has any. */
  providers: SignInProvider[] | "loading" | "failed" | undefined;
  /** What the CLI waits for: a pasted code, a yes to its way of signing in, or an answer on OpenCode's screen. */
  question: { type: "code" | "method" } | SignInPrompt | null = null;
  isSending = false;
  link = "";
  /** The CLI's output for the user to read, with secrets hidden. */
  shown = "";
  account = "";

  readonly #calls: SignInCalls;
  readonly #onChange: () => void;
  #isNewLogin = false;
  #isClosed = false;
  #attempt = newAttempt();

  constructor(calls: SignInCalls, cli: AgentCli, login: Login | undefined, onChange: () => void) {
    this.#calls = calls;
    this.cli = cli;
    this.login = login;
    this.#onChange = onChange;
  }

  async loadProviders(): Promise<void> {
    this.set({ providers: "loading", error: "", status: "Loading the providers OpenCode supports..." });
    const answer = await answerOf(
      this.#calls.authProviders({ cli: this.cli, profileId: this.login?.id ?? "" }),
    );
    if (answer.ok && answer.providers.length > 0)
      return this.set({ providers: answer.providers, status: "Each provider shows how it signs in." });
    const error = (!answer.ok && answer.error) || "OpenCode could not list its providers. Try again.";
    this.set({ providers: "failed", status: "", error });
  }

  /** `name` is given to the new login, if one has to be made. */
  async start(name: string, provider?: string): Promise<void> {
    const { cli } = this;
    this.#stopListening();
    const attempt = newAttempt();
    this.#attempt = attempt;
    this.set({ phase: "starting", error: "", status: "Starting the sign-in…", link: "", shown: "" });
    const login = this.login ?? (await this.#addLogin(name));
    if (login && cli === "opencode") {
      const screens = await import("./emulated-screen.ts").catch(() => null);
      if (!screens) return this.#fail("The sign-in could not be started.");
      if (!this.#isClosed) attempt.screen = screens.openScreen((lines) => this.#screenChanged(lines));
    }
    if (!login || this.#isClosed) return;

    attempt.unsubscribe = this.#calls.onAuthOutput((output) => {
      if (output.cli === cli && output.profileId === login.id) this.#heard(output);
    });
    const status = attempt.screen
      ? "Loading sign-in options..."
      : "Waiting for you to sign in in your browser.";
    this.set({ phase: "running", status, isSending: false });
    attempt.isStarted = true;
    const answer = await answerOf(
      this.#calls.authLogin({ cli, profileId: login.id, ...(provider && { provider }) }),
    );
    if (!answer.ok) this.#fail(answer.error || "The sign-in could not be started.");
  }

  async choose(index: number): Promise<void> {
    if (this.question?.type !== "choice") return;
    const keys = { text: keysToChoose(this.question, index), raw: true };
    await this.#send(keys, "Continuing sign-in...", "The choice could not be sent.");
  }

  async answer(text: string): Promise<void> {
    if (this.question?.type !== "text" || this.question.secret) this.#attempt.secrets.push(text);
    await this.#send({ text }, "Waiting for sign-in confirmation.", "The code could not be sent.");
  }

  /** Chooses Google's sign-in in the CLI's list. It comes first, so Enter takes it. */
  async acceptMethod(): Promise<void> {
    const sent = await this.#send(
      { text: "" },
      "Opening the Google sign-in…",
      "The choice could not be sent.",
    );
    if (sent && this.question?.type === "method") this.set({ question: null, isSending: false });
  }

  async openPage(): Promise<void> {
    const { ok } = await answerOf(this.#calls.openUrl(this.link));
    if (this.phase === "running")
      this.set({ error: ok ? "" : "The sign-in page could not be opened. Try again." });
  }

  /** Ends the sign-in. If it made a login that never signed in, that login is removed. */
  async close(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#stopListening();
    if (this.#attempt.isStarted && this.phase !== "done") await answerOf(this.#calls.authCancel());
    await this.#discardLogin();
  }

  set(changes: Partial<SignInFlow>): void {
    if (this.#isClosed) return;
    Object.assign(this, changes);
    this.#onChange();
  }

  async #addLogin(label: string): Promise<Login | undefined> {
    const answer = await answerOf(this.#calls.profileAdd({ cli: this.cli, label }));
    if (!answer.ok) return void this.#fail(answer.error || "The login could not be created.");
    this.login = answer.profile;
    this.#isNewLogin = true;
    if (this.#isClosed) await this.#discardLogin();
    return this.login;
  }

  async #discardLogin(): Promise<void> {
    if (this.login && this.#isNewLogin && this.phase !== "done")
      await answerOf(this.#calls.profileRemove({ cli: this.cli, id: this.login.id }));
  }

  async #send(input: { text: string; raw?: boolean }, status: string, failure: string): Promise<boolean> {
    const attempt = this.#attempt;
    attempt.answered = identityOf(this.question);
    this.set({ isSending: true, status, error: "" });
    const answer: Done = await answerOf(this.#calls.authInput(input));
    if (answer.ok || attempt !== this.#attempt || this.phase !== "running") return answer.ok;
    attempt.answered = "";
    this.set({ isSending: false, status: "", error: answer.error || failure });
    return false;
  }

  #heard(output: SignInOutput): void {
    if (output.done && !output.loggedIn) this.#fail(output.error || "Sign-in did not finish. Try again.");
    else if (output.done) {
      this.#stopListening();
      this.set({ phase: "done", account: output.account, question: null, status: "", error: "" });
    } else if (output.exited) {
      this.#attempt.screen?.close();
      const error = output.exitCode === 0 ? "" : "The sign-in process stopped before finishing. Try again.";
      this.set({
        phase: "ended",
        question: null,
        error,
        status: "The sign-in process ended. Checking your account.",
      });
    } else this.#printed(output.text);
  }

  #printed(text: string): void {
    const attempt = this.#attempt;
    attempt.output += text;
    attempt.screen?.write(text);
    const clean = cleanOutput(attempt.output);
    const shown = attempt.secrets.reduce((rest, secret) => rest.replaceAll(secret, "[hidden]"), clean);
    // A link that is printed before the method is chosen doesn't lead to the sign-in page.
    const asksMethod = !attempt.screen && !attempt.methodAskedAt && /select login method/i.test(clean);
    if (asksMethod) attempt.methodAskedAt = attempt.output.length;
    const link = signInLink(attempt.output.slice(attempt.methodAskedAt));
    const changes: Partial<SignInFlow> = { shown, link };

    if (asksMethod)
      Object.assign(changes, {
        question: { type: "method" },
        status: `${CLI_FACTS[this.cli].label} signs in with your Google account.`,
      });
    const advice = deviceCodeAdvice(clean);
    if (advice !== attempt.advice) changes.status = attempt.advice = advice;
    const requests = attempt.screen ? 0 : countCodeRequests(clean);
    if (requests > attempt.codeRequests) {
      // The CLI asks for a code again, so it has refused the last one.
      const error = this.isSending ? "That code was not accepted. Copy all of it and try again." : this.error;
      const status = "Waiting for your authorization code.";
      Object.assign(changes, { question: { type: "code" }, isSending: false, status, error });
    }
    attempt.codeRequests = requests;
    this.set(changes);
  }

  #screenChanged(lines: string[]): void {
    const attempt = this.#attempt;
    const prompt = promptOn(lines);
    if (!prompt) {
      const code = /\benter code: *([a-z0-9-]{4,20})/i.exec(lines.join("\n"))?.[1];
      const waiting = code
        ? `Enter the code ${code} on the sign-in page.`
        : "Waiting for you to finish on the sign-in page.";
      const status = this.link ? attempt.advice || waiting : "Preparing the next sign-in step...";
      this.set({ question: null, isSending: false, status });
      return;
    }
    // The screen still shows a question for a moment after its answer. A refused answer is marked with a triangle.
    const isRefused = lines.some((line) => /^\s*▲/.test(line));
    if (identityOf(prompt) === attempt.answered && !isRefused) return;
    attempt.answered = "";
    const choosing = /login method/i.test(prompt.title)
      ? "Choose how to sign in."
      : "Choose an option to continue.";
    this.set({ question: prompt, isSending: false, status: prompt.type === "choice" ? choosing : "" });
  }

  #fail(error: string): void {
    this.#stopListening();
    this.set({
      phase: "failed",
      question: null,
      isSending: false,
      error,
      status: "Sign-in was not completed.",
    });
  }

  #stopListening(): void {
    this.#attempt.unsubscribe?.();
    this.#attempt.screen?.close();
  }
}

/** What belongs to one start of the CLI. */
function newAttempt() {
  return {
    isStarted: false,
    unsubscribe: undefined as (() => void) | undefined,
    screen: undefined as EmulatedScreen | undefined,
    output: "",
    secrets: [] as string[],
    codeRequests: 0,
    methodAskedAt: 0,
    advice: "",
    answered: "",
  };
}

/** Identifies a question. It stays the same question when another choice is highlighted. */
export function identityOf(question: SignInFlow["question"]): string {
  return question ? JSON.stringify(question, ["type", "title", "choices", "label"]) : "";
}
