/** Installs run one at a time, in the order asked for. Onboarding and Settings see the same rows. */

import type { InstallRow, InstallState } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Unlock } from "../../base/programs/process-lock.ts";
import { type InstallParts, type InstallResult, installOne } from "./install-one.ts";
import { guideAddress, hostOf, manualCommand, scriptAddress } from "./recipes.ts";
import { takeUpdateLock } from "./update-lock.ts";

type Without<Row, Field extends string> = Row extends unknown ? Omit<Row, Field> : never;

const LOCK_WAIT_MS = 15 * 60_000;
const LOCK_POLL_MS = 2_000;
const BUSY: InstallResult = {
  status: "failed",
  kind: "busy",
  detail: "Another Tamsel window kept updating agents for 15 minutes.",
};

export class InstallQueue {
  readonly #parts: InstallParts;
  readonly #onChange: (state: InstallState) => void;
  readonly #rows: InstallState["rows"] = {};
  #waiting: AgentCli[] = [];
  #current: { cli: AgentCli; cancel: AbortController } | undefined;
  #working: Promise<void> | undefined;

  constructor(parts: InstallParts, onChange: (state: InstallState) => void) {
    this.#parts = parts;
    this.#onChange = onChange;
  }

  state(): InstallState {
    const { env } = this.#parts;
    const guides = AGENT_CLIS.map((cli) => [cli, guideAddress(cli, env)]).filter(([, address]) => address);
    return {
      supported: true,
      running: this.#current !== undefined,
      manual: AGENT_CLIS.filter((cli) => !scriptAddress(cli, this.#parts)),
      guides: Object.fromEntries(guides),
      rows: structuredClone(this.#rows),
    };
  }

  enqueue(clis: readonly AgentCli[]): InstallState {
    for (const cli of clis) {
      if (this.#current?.cli === cli || this.#waiting.includes(cli) || !hostOf(cli, this.#parts.env))
        continue;
      this.#waiting.push(cli);
      this.#move(cli, { status: "queued" });
    }
    if (!this.#current) this.#working = this.#work();
    return this.state();
  }

  cancel(cli: AgentCli): InstallState {
    if (this.#current?.cli === cli) this.#current.cancel.abort();
    if (this.#waiting.includes(cli)) {
      this.#waiting = this.#waiting.filter((other) => other !== cli);
      this.#move(cli, { status: "cancelled" });
    }
    return this.state();
  }

  /** Resolves when no installer runs any more. */
  async cancelAll(): Promise<void> {
    for (const cli of AGENT_CLIS) this.cancel(cli);
    await this.#working;
  }

  async #work(): Promise<void> {
    for (let cli = this.#waiting.shift(); cli; cli = this.#waiting.shift()) {
      this.#current = { cli, cancel: new AbortController() };
      const result = await this.#install(cli, this.#current.cancel.signal);
      if (this.#waiting.length === 0) this.#current = undefined;
      this.#move(
        cli,
        result.status === "failed" ? { ...result, command: manualCommand(cli, this.#parts) } : result,
      );
    }
  }

  async #install(cli: AgentCli, cancelled: AbortSignal): Promise<InstallResult> {
    const unlock = await this.#waitForLock(cli, cancelled);
    try {
      if (cancelled.aborted) return { status: "cancelled" };
      if (!unlock) return BUSY;
      const shown = { status: "installing", done: "", step: "" } as const;
      this.#move(cli, shown);
      const { analytics, clock } = this.#parts;
      const startedAt = clock.now();
      analytics.track("agent_cli_install_started", { cli, trigger: "user" });
      const result = await installOne(cli, this.#parts, {
        cancelled,
        onProgress: (progress) => this.#move(cli, Object.assign(shown, progress)),
        onChecking: () => this.#move(cli, { status: "checking" }),
      });
      const counted = { cli, duration_ms: clock.now() - startedAt, stage: "install" };
      if (result.status === "installed")
        analytics.track("agent_cli_install_completed", { ...counted, version_to: result.version });
      else
        analytics.track("agent_cli_install_failed", {
          ...counted,
          error_code: result.status === "cancelled" ? "cancelled" : "provider",
        });
      return result;
    } finally {
      unlock?.();
    }
  }

  async #waitForLock(cli: AgentCli, cancelled: AbortSignal): Promise<Unlock | null> {
    const { clock, home } = this.#parts;
    const lastTry = clock.steady() + LOCK_WAIT_MS;
    for (;;) {
      const unlock = await takeUpdateLock(home);
      if (unlock || cancelled.aborted || clock.steady() > lastTry) return unlock;
      this.#move(cli, { status: "waiting-lock" });
      const { promise, resolve } = Promise.withResolvers<unknown>();
      const cancelPause = clock.after(LOCK_POLL_MS, () => resolve(null));
      cancelled.addEventListener("abort", resolve);
      await promise;
      cancelPause();
      cancelled.removeEventListener("abort", resolve);
    }
  }

  #move(cli: AgentCli, to: Without<InstallRow, "id" | "label">): void {
    const row = { id: cli, label: CLI_FACTS[cli].label, ...to };
    if (JSON.stringify(row) === JSON.stringify(this.#rows[cli])) return;
    this.#rows[cli] = row;
    this.#onChange(this.state());
  }
}
