/** A model that not every account may use is offered only once the user's own Claude has run it. */
import { join } from "node:path";
import type { ModelCheck } from "../../../../common/contract/records/clis.ts";
import type { Clock } from "../../../base/clock.ts";
import type { Log, ReportError } from "../../../base/reporting.ts";
import { isInstalled, type ShellRunner } from "../../install/index.ts";
import type { AgentShell } from "../../launch/index.ts";
import { fileCache } from "../lists/list-rules.ts";
import type { LiveLists } from "../lists/live-lists.ts";
import type { ModelLists } from "../model-lists.ts";
import { type CheckRequest, createCheckSchedule } from "./check-schedule.ts";
import { PROBE_TIMEOUT_MS, probeArgs, readProbe } from "./claude-answers.ts";
import { createClaudeVerdicts, type ProbeOptions } from "./claude-verdicts.ts";

export interface ClaudeCheckParts {
  shell: AgentShell;
  runner: ShellRunner;
  models: ModelLists;
  lists: LiveLists;
  dataDir: string;
  clock: Clock;
  log: Log;
  reportError: ReportError;
  record(entry: object): void;
  onChecked(settled: { model: string; accepted: boolean }[], checks: ModelCheck[]): void;
}

export function createClaudeCheck(parts: ClaudeCheckParts) {
  const { shell, runner, models, lists, clock, record } = parts;
  const cache = fileCache(join(parts.dataDir, "claude-model-acceptance.json"), parts.log);
  const verdicts = createClaudeVerdicts({ models, cache, clock });
  const run = (options: ProbeOptions) =>
    check(options).catch((error) => parts.reportError("model-check", error));
  const schedule = createCheckSchedule({
    clock,
    run,
    record,
    undecided: () => (isInstalled(shell, "claude") ? verdicts.undecided() : []),
  });

  async function check(options: ProbeOptions): Promise<void> {
    // First, because a model that Claude reports by itself needs no probe.
    await lists.readCliCatalog("claude");
    const version = await runner.versionOf("claude");
    const change = verdicts.alignWith(version);
    if (change.dropped.length > 0)
      record({
        event: "retest",
        cli: "claude",
        ...change,
        reason: 'Claude changed, so every "no" is asked again',
      });

    const settled = await verdicts.probeAll(async (model) => {
      const verdict = readProbe(
        model,
        await runner.runShell(["claude", ...probeArgs(model)], PROBE_TIMEOUT_MS),
      );
      record({
        event: "probe",
        cli: "claude",
        model,
        accepted: verdict.accepted,
        reason: verdict.reason,
        version,
        path: shell.resolveExecutable("claude"),
      });
      return verdict;
    }, options);
    parts.onChecked(settled, verdicts.modelChecks());
  }

  return {
    loadSaved: verdicts.loadSaved,
    modelChecks: verdicts.modelChecks,
    hasUndecided: () => verdicts.undecided().length > 0,
    close: schedule.close,
    /** Without a Claude there is nothing to ask, and nothing is tried again. Never rejects. */
    async request(asked: CheckRequest): Promise<void> {
      await shell.warmLoginPath();
      if (isInstalled(shell, "claude")) await schedule.request(asked);
    },
  };
}
