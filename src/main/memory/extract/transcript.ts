/** A conversation as the memory pass reads it. A terminal's is read from its CLI's log; tool results never are. */

import { editedPaths } from "../../../common/rules/chats/edited-paths.ts";
import { type Fields, fieldsOf, isFields, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import type { Redactor } from "../../../common/rules/redactor.ts";
import { JsonlFollower } from "../../base/cli-logs/jsonl-follower.ts";
import { findClaudeSession, findCodexRollout } from "../../base/cli-logs/session-logs.ts";
import type { Environment } from "../../base/system.ts";
import { stepText, type WorkStep } from "../../chats/index.ts";
import { counted, lines, uniqueList } from "../store/texts.ts";

const MAX_RENDERED = 60;
/** The fields by which the log is read. They aren't masked, because a secret may happen to be such a word. */
const LOG_FIELDS = new Set(["type", "name"]);

/** A run of tool calls is one line, so that a long turn doesn't push the user's words out. */
export function renderTurns(steps: readonly WorkStep[]): string {
  const merged: WorkStep[] = [];
  for (const step of steps) {
    const last = merged.at(-1);
    if (last && !last.text && !step.text) last.toolCalls += step.toolCalls;
    else merged.push({ ...step });
  }
  return paragraphs(
    ...merged
      .slice(-MAX_RENDERED)
      .map(
        ({ role, text, toolCalls }) =>
          `${role === "user" ? "User" : "Agent"}: ${text || `[ran ${counted(toolCalls, "tool call")}]`}`,
      ),
  );
}

interface Session {
  cli: string;
  cwd: string;
  /** With the login's variables. */
  env: Environment;
  /** A log of Codex's from before this time belongs to another session. */
  notBefore: number;
}

export class TranscriptReader {
  readonly #session: Session;
  readonly #seen = new Set<unknown>();
  #log: JsonlFollower | undefined;

  constructor(session: Session) {
    this.#session = session;
  }

  /** What was added since the last call. A CLI writes its log only some time after its start. */
  poll(redact: Redactor): WorkStep[] {
    this.#log ??= this.#findLog();
    // A secret is no longer recognised once its text is cut or put on one line.
    const records = redact.deep(recordsOf(this.#log?.read()), LOG_FIELDS);
    const steps = records.map((record) =>
      this.#session.cli === "codex" ? codexStep(record) : this.#claudeStep(record),
    );
    return steps.flatMap((step) => (step && (step.text || step.toolCalls > 0) ? step : []));
  }

  #findLog(): JsonlFollower | undefined {
    const { cli, cwd } = this.#session;
    const file =
      (cli === "claude" && findClaudeSession(cwd, this.#session)?.transcriptPath) ||
      (cli === "codex" && findCodexRollout(cwd, this.#session));
    return file ? new JsonlFollower(file) : undefined;
  }

  /** Each block of a message is a record of its own, and the tool calls come in the later ones. */
  #claudeStep({ type: role, message, requestId, uuid }: Fields): WorkStep | undefined {
    if (role !== "user" && role !== "assistant") return undefined;
    const { id, content } = fieldsOf(message);
    const key = role === "assistant" && (id ?? requestId ?? uuid);
    const text = key && this.#seen.has(key) ? "" : wordsOf(content);
    // A record of thinking comes before the one with the words.
    if (key && text) this.#seen.add(key);
    const calls = recordsOf(content).filter(({ type }) => type === "tool_use");
    const files = calls.flatMap(({ name, input }) => {
      const { file_path, notebook_path } = fieldsOf(input);
      return editedPaths({ name: textOf(name), text: textOf(file_path || notebook_path) });
    });
    return { role, text, toolCalls: calls.length, files };
  }
}

function codexStep({ payload }: Fields): WorkStep | undefined {
  const { type, item } = fieldsOf(payload);
  if (type !== "item_completed") return undefined;
  const { type: kind, content, changes } = fieldsOf(item);
  if (kind === "AgentMessage" || kind === "UserMessage")
    return { role: kind === "UserMessage" ? "user" : "assistant", text: wordsOf(content), toolCalls: 0 };
  if (kind !== "FileChange" && kind !== "CommandExecution" && kind !== "McpToolCall") return undefined;
  const paths = isFields(changes) ? Object.keys(changes) : recordsOf(changes).map(({ path }) => path);
  return { role: "assistant", text: "", toolCalls: 1, files: uniqueList(paths) };
}

function wordsOf(content: unknown): string {
  if (typeof content === "string") return stepText(content);
  const blocks = recordsOf(content).filter(({ type }) => textOf(type).toLowerCase() === "text");
  return stepText(lines(...blocks.map(({ text }) => textOf(text))));
}
