/** Asks the CLIs which models they have, each on its default login. A CLI that gives no list keeps the one in use. */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { type AgentCli, CLI_FACTS } from "../../../../common/rules/clis/agent-clis.ts";
import { type Fields, fieldsOf } from "../../../../common/rules/loose-json.ts";
import { readCodexConfig } from "../../../base/cli-logs/codex-config.ts";
import { runGuarded } from "../../../base/programs/orphan-guard.ts";
import type { RunLimits } from "../../../base/programs/run-program.ts";
import type { Log } from "../../../base/reporting.ts";
import type { AgentShell } from "../../launch/index.ts";
import type { ModelRow } from "../built-in-models.ts";
import {
  CLAUDE_LIST_QUESTION,
  cleanClaudeCliModels,
  parseClaudeInitModels,
} from "../claude/claude-answers.ts";
import type { ModelLists } from "../model-lists.ts";
import * as parsers from "./list-parsers.ts";
import { fileCache } from "./list-rules.ts";

export interface LiveListParts {
  shell: AgentShell;
  models: ModelLists;
  dataDir: string;
  log: Log;
  /** Ends the reads that are under way. */
  closing?: AbortSignal;
}

export interface LiveLists {
  /** Takes the lists that the last run saved, so that a turn before the first read runs on real ids. */
  loadSaved(): void;
  /** Answers whether the CLI gave a list in time. Those who ask meanwhile share the read. Never rejects. */
  readCliCatalog(cli: AgentCli, timeoutMs?: number): Promise<boolean>;
}

const LIST_TIMEOUT_MS = 15_000;

export function createLiveLists({ shell, models, dataDir, log, closing }: LiveListParts): LiveLists {
  const cache = (name: string) => fileCache(join(dataDir, name), log);
  const saved = {
    claude: cache("claude-cli-models.json"),
    codex: cache("codex-model-catalog.json"),
    agy: cache("agy-model-catalog.json"),
    // OpenCode has no built-in list. Without a saved one, a start may say for seconds that there is no agent.
    opencode: cache("opencode-model-catalog.json"),
  };
  const reading = new Map<AgentCli, Promise<boolean>>();

  /** A command that fails may still have printed its list. */
  async function printed(cli: AgentCli, args: readonly string[], limits: RunLimits): Promise<string> {
    const launch = shell.launchFor(CLI_FACTS[cli].command, args);
    if (!launch.ok || closing?.aborted) return "";
    const program = { ...launch, cwd: shell.home };
    return (await runGuarded(program, { signal: closing, ...limits })).stdout;
  }

  function folderOf(variable: string, ...inHome: string[]): string {
    return shell.runEnv()[variable]?.trim() || join(shell.home, ...inHome);
  }

  async function opencodeFiles(): Promise<Fields[]> {
    const { parse } = await import("jsonc-parser");
    const config = join(folderOf("XDG_CONFIG_HOME", ".config"), "opencode");
    const state = join(folderOf("XDG_STATE_HOME", ".local", "state"), "opencode");
    const texts = await Promise.all([
      textIn(config, "opencode.json"),
      textIn(config, "opencode.jsonc"),
      textIn(state, "model.json"),
    ]);
    return texts.map((text) => fieldsOf(parse(text, [], { allowTrailingComma: true })));
  }

  async function rowsOf(cli: Exclude<AgentCli, "claude">, timeoutMs: number): Promise<ModelRow[]> {
    switch (cli) {
      case "codex":
        return parsers.parseCodexCatalog(
          await printed(cli, ["debug", "models"], { timeoutMs }),
          await readCodexConfig(shell.runEnv(), shell.home),
        );
      case "agy":
        return parsers.parseAgyCatalog(await printed(cli, ["models"], { timeoutMs }));
      case "opencode":
        return parsers.parseOpencodeCatalog(
          await printed(cli, ["models"], { timeoutMs }),
          await opencodeFiles(),
        );
      case "cursor":
        return parsers.parseCursorCatalog(await printed(cli, ["models"], { timeoutMs }));
      case "grok":
        return parsers.parseGrokCatalog(await textIn(folderOf("GROK_HOME", ".grok"), "models_cache.json"));
      case "kimi":
        return parsers.parseKimiCatalog(
          await textIn(folderOf("KIMI_CODE_HOME", ".kimi-code"), "config.toml"),
        );
      case "muse":
        return museRows(join(folderOf("XDG_DATA_HOME", ".local", "share"), "muse", "model-catalog"));
    }
  }

  async function read(cli: AgentCli, timeoutMs: number): Promise<boolean> {
    if (cli === "claude") {
      const { args, ...limits } = CLAUDE_LIST_QUESTION;
      const reported = parseClaudeInitModels(await printed(cli, args, limits));
      if (reported.length > 0) saved.claude.writeCache(reported);
      return models.useClaudeReport(reported);
    }
    const rows = await rowsOf(cli, timeoutMs);
    if (rows.length > 0 && cli in saved) saved[cli as keyof typeof saved].writeCache(rows);
    return models.useList(cli, rows);
  }

  return {
    loadSaved() {
      models.useClaudeReport(cleanClaudeCliModels(saved.claude.readCache()));
      models.useList("codex", parsers.codexRows(saved.codex.readCache()));
      models.useList("agy", parsers.agyRows(saved.agy.readCache()));
      models.useList("opencode", parsers.opencodeRows(saved.opencode.readCache()));
    },
    readCliCatalog(cli, timeoutMs = LIST_TIMEOUT_MS) {
      const answer =
        reading.get(cli) ??
        read(cli, timeoutMs).then((answered) => {
          reading.delete(cli);
          models.noteCliCheck(cli, answered);
          return answered;
        });
      reading.set(cli, answer);
      return answer;
    },
  };
}

async function museRows(folder: string): Promise<ModelRow[]> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((each) => each.endsWith(".json")).sort()) {
    const rows = parsers.parseMuseCatalog(await textIn(folder, name));
    if (rows.length > 0) return rows;
  }
  return [];
}

function textIn(folder: string, name: string): Promise<string> {
  return readFile(join(folder, name), "utf8").catch(() => "");
}
