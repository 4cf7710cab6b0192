/**
 * agy tells only that a helper began. What that one does stands in its own transcript, which ends with its message to
 * the main agent.
 */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { fileURLToPath } from "node:url";
import {
  type Fields,
  fieldsOf,
  isFields,
  numberOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../../common/rules/loose-json.ts";
import type { CancelTimer } from "../../../base/clock.ts";
import { attempt } from "../../../base/thrown.ts";
import type { Follow } from "../follower.ts";

const POLL_MS = 3000;
const TAIL_BYTES = 65_536;

export const followAgy: Follow = ({ table, clock, onChange }) => {
  const transcripts = new Map<string, string>();
  /** The main agent's conversation. */
  let parent = "";
  let cancelPoll: CancelTimer | undefined;

  function look(): void {
    for (const { taskId } of table.running) {
      const found = readAgyTranscript(transcripts.get(taskId) ?? "", parent);
      if (!found) continue;
      const { activity, tools, tokens } = found;
      const before = table.helpers.get(taskId)!;
      if (activity !== before.activity || tools > before.tools || tokens > before.tokens)
        table.progress(taskId, { activity, tools, tokens });
      if (found.reported) table.end(taskId, "completed", { reporter: "none" });
    }
  }

  function poll(): void {
    const { revision } = table;
    look();
    if (table.revision !== revision) onChange();
    if (table.running.length === 0) stopPolling();
  }

  function stopPolling(): void {
    cancelPoll?.();
    cancelPoll = undefined;
  }

  return {
    read({ event, conversation_id, step_update }) {
      if (event === "init") parent = textOf(conversation_id);
      if (event !== "step_update") return;
      const step = fieldsOf(step_update);
      parent ||= textOf(step.conversation_id);
      if (step.step_type !== "subagent" || step.state !== "DONE") return;
      for (const helper of recordsOf(fieldsOf(step.subagent_info).subagents)) {
        const id = textOf(helper.conversation_id);
        if (!id || table.helpers.has(id)) continue;
        table.start(id, { name: textOf(helper.role || helper.type_name), foreground: true });
        transcripts.set(id, pathOf(textOf(helper.log_uri)));
        cancelPoll ??= clock.every(POLL_MS, poll);
      }
    },
    turnEnds() {
      look();
      stopPolling();
    },
    lost: stopPolling,
    cannotStop: "Tamsel cannot stop a single helper of agy yet.",
  };
};

/** Undefined when it can't be read. A long one is read from its end, so its counts may be too low. */
function readAgyTranscript(file: string, parent: string) {
  const found = { activity: "", tools: 0, tokens: 0, reported: false };
  const text = tailOf(file);
  if (text === undefined) return undefined;
  for (const step of text.split("\n").map(parseJson).filter(isFields)) {
    found.tokens += numberOf(step.input_tokens) + numberOf(step.output_tokens);
    for (const { name, args } of recordsOf(step.tool_calls)) {
      const { toolAction, toolSummary, Recipient: recipient }: Fields = fieldsOf(args);
      found.tools++;
      found.activity = plainArg(toolAction) || plainArg(toolSummary) || found.activity;
      found.reported ||= name === "send_message" && (!parent || plainArg(recipient) === parent);
    }
  }
  return found;
}

function tailOf(file: string): string | undefined {
  if (!file) return undefined;
  let descriptor: number | undefined;
  try {
    descriptor = openSync(file, "r");
    const { size } = fstatSync(descriptor);
    const tail = Buffer.alloc(Math.min(size, TAIL_BYTES));
    const length = readSync(descriptor, tail, 0, tail.length, size - tail.length);
    return tail.toString("utf8", 0, length);
  } catch {
    return undefined;
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

function pathOf(uri: string): string {
  return (uri.startsWith("file://") && attempt(() => fileURLToPath(uri))) || "";
}

/** agy puts its texts in quotes. */
function plainArg(value: unknown): string {
  const text = textOf(value).trim();
  if (!/^".*"$/s.test(text)) return text;
  const plain = parseJson(text);
  return typeof plain === "string" ? plain : text.slice(1, -1);
}
