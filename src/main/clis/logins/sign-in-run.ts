/**
 * One sign-in, which is always the CLI's own, in a pseudo-terminal: through a pipe some give up at once. How the CLI
 * exits says little, since most exit with 0 when the user walked away. What counts is what the login's status says.
 */
import { stripVTControlCharacters } from "node:util";
import type { Done } from "../../../common/contract/answers.ts";
import type { LoginAddress } from "../../../common/contract/clis.ts";
import type { AgentCli, SignInOutput } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { SIGN_IN_SCREEN } from "../../../common/rules/clis/sign-in-output.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import { openTerminal, type PseudoTerminal } from "../../base/programs/pseudo-terminal.ts";
import type { AgentShell, Variables } from "../launch/index.ts";
import { locate, statusFor } from "./agent-auth.ts";
import { isProviderId } from "./opencode-providers.ts";

export interface SignInParts {
  shell: AgentShell;
  clock: Clock;
  tell(output: SignInOutput): void;
  /** Called before the pages are told. */
  onSignedIn(account: string): void;
}

const LOGIN_ARGS: Record<AgentCli, string[]> = {
  claude: ["auth", "login"],
  codex: ["login"],
  // agy signs in when it is started, and then stays open.
  agy: [],
  grok: ["login"],
  muse: ["login"],
  // Without a region, a new login folder would sign in to the one that the install came from.
  kimi: ["login", "--region", "global"],
  opencode: ["auth", "login"],
  cursor: ["login"],
};

const POLL_MS = 3_000;
/** A page that was closed or reloaded never cancels, and the status would be asked for ever. */
const LONGEST_MS = 30 * 60_000;
const ENDED: Done = { ok: false, error: "The sign-in has ended. Try again." };

export class SignInRun {
  readonly address: LoginAddress;
  readonly #parts: SignInParts;
  readonly #login: Variables;
  #terminal: PseudoTerminal | undefined;
  #stopPolling: CancelTimer | undefined;
  #isOver = false;
  #hasExited = false;
  #isAsking = false;
  /**
   * What has to happen before "signed in" can be believed. A login that has expired still reads as signed in, and so
   * does an OpenCode that has another provider.
   */
  #waitsFor: "nothing" | "exit" | "confirmation" = "nothing";
  #tail = "";

  constructor(parts: SignInParts, address: LoginAddress, login: Variables) {
    this.address = address;
    this.#parts = parts;
    this.#login = login;
  }

  get isOver(): boolean {
    return this.#isOver;
  }

  async start(provider: string): Promise<Done> {
    const started = await this.#open(provider).catch(
      (error): Done => ({ ok: false, error: messageOf(error) }),
    );
    if (!started.ok) void this.end();
    return started;
  }

  /** `raw` is for the keys of OpenCode's menus, which take no Enter after them. */
  type(text: string, raw: boolean): Done {
    if (raw && this.address.cli !== "opencode")
      return { ok: false, error: "This sign-in does not accept menu input." };
    if (!this.#terminal || this.#hasExited) return ENDED;
    this.#terminal.write(raw ? text : `${text}\r`);
    return { ok: true };
  }

  /**
   * Resolves when the CLI's process is gone. The pages are told nothing from now on, since they could take it
   * for news of the next sign-in.
   */
  async end(): Promise<void> {
    this.#isOver = true;
    this.#stopPolling?.();
    await this.#terminal?.end();
  }

  async #open(provider: string): Promise<Done> {
    const { shell, clock } = this.#parts;
    const { cli } = this.address;
    const choice = cli === "opencode" && provider ? ["--provider", provider] : [];
    if (choice.length > 0 && !isProviderId(provider))
      return { ok: false, error: "Choose a provider from the list." };
    if (cli === "cursor" && !(await locate(shell, cli)).installed) {
      const error = "Install Cursor in Settings, Agents before signing in. The command found is not Cursor.";
      return { ok: false, error };
    }
    const launch = shell.launchFor(CLI_FACTS[cli].command, [...LOGIN_ARGS[cli], ...choice], this.#login);
    if (!launch.ok) return launch;

    if (cli === "opencode") this.#waitsFor = "confirmation";
    else if (cli !== "agy" && (await this.#status()).loggedIn) this.#waitsFor = "exit";
    if (this.#isOver) return ENDED;

    const onData = (text: string) => this.#printed(text);
    this.#terminal = await openTerminal({ ...launch, cwd: shell.home }, { ...SIGN_IN_SCREEN, clock, onData });
    if (this.#isOver) return ENDED;
    void this.#terminal.exited.then(({ code }) => this.#exited(code));
    const lastPoll = clock.steady() + LONGEST_MS;
    this.#stopPolling = clock.every(POLL_MS, () =>
      clock.steady() > lastPoll ? this.#giveUp() : this.#poll(),
    );
    return { ok: true };
  }

  #printed(text: string): void {
    if (this.#isOver) return;
    this.#parts.tell({ ...this.address, text });
    if (this.#waitsFor !== "confirmation") return;
    const recent = stripVTControlCharacters(this.#tail + text);
    this.#tail = (this.#tail + text).slice(-2048);
    if (/\bLogin successful\b/i.test(recent)) this.#waitsFor = "nothing";
    // After an API key OpenCode says only "Done". A square marks a failure.
    else if (/^└ +Done\b/m.test(recent) && !/^■/m.test(recent)) this.#waitsFor = "exit";
  }

  async #poll(): Promise<void> {
    if (this.#waitsFor !== "nothing" || this.#isAsking) return;
    this.#isAsking = true;
    const { loggedIn, account } = await this.#status();
    this.#isAsking = false;
    if (loggedIn) this.#finish({ loggedIn, account });
  }

  async #exited(exitCode: number): Promise<void> {
    this.#hasExited = true;
    this.#stopPolling?.();
    if (this.#isOver) return;
    const text = `\n[the sign-in finished with code ${exitCode}]\n`;
    this.#parts.tell({ ...this.address, exited: true, exitCode, text });

    if (this.#waitsFor === "nothing" || (this.#waitsFor === "exit" && exitCode === 0)) {
      const first = await this.#status();
      const { loggedIn, account } = first.loggedIn === null && !this.#isOver ? await this.#status() : first;
      if (loggedIn) this.#finish({ loggedIn, account });
    }
    this.#giveUp();
  }

  #giveUp(): void {
    const error =
      this.address.cli === "opencode"
        ? "This sign-in ended before it was completed. Press Try again to start a new sign-in."
        : "This sign-in stopped before your browser finished. Press Try again, then finish in the new browser tab.";
    this.#finish({ loggedIn: false, error });
  }

  /** Only the first result counts. */
  #finish(result: { loggedIn: true; account: string } | { loggedIn: false; error: string }): void {
    if (this.#isOver) return;
    void this.end();
    if (result.loggedIn) this.#parts.onSignedIn(result.account);
    this.#parts.tell({ ...this.address, done: true, ...result });
  }

  #status() {
    return statusFor(this.#parts.shell, this.address.cli, this.#login);
  }
}
