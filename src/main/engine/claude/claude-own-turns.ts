/**
 * Limits the turns that Claude begins by itself, to report on its background work and to go on with its task.
 * The user may have lowered the chat's access since that work began. Agents that are already at work keep
 * what they were started with.
 */
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Access } from "../agent-options.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { askBeforeCalls, decisionOn } from "./claude-gate.ts";
import { asksAtFullAccess, asksToUseTool, control } from "./claude-protocol.ts";

const FULL = "bypassPermissions";

export function limitOwnTurns(entry: KeptProcess, setup: TurnSetup): void {
  const { settings } = setup;
  const before = modeFor(settings);
  /**
   * In a process with full access: the agents that may do less, each with the settings by which its calls are
   * judged. The main agent's id is undefined. The ids of their calls are keys too, because a new agent is
   * known by the call that started it.
   */
  const limited = new Map<unknown, TurnSetup>();

  entry.onOwnTurn = () => {
    const present = { ...setup, settings: { ...settings, ...settings.accessNow?.() } };
    const now = modeFor(present.settings);
    if (now === before || now === FULL) return;
    setMode(now);
    entry.endLimit = () => {
      entry.endLimit = undefined;
      limited.delete(undefined);
      setMode(before);
    };
    if (before !== FULL) return;
    limited.set(undefined, present);
    // Only from now on, so that no call at full access has to wait for an answer.
    if (!entry.gate) void askBeforeCalls(entry);
    entry.gate = gate;
  };

  entry.isUnlimited = (agentId) => before === FULL && !limited.has(agentId);

  function setMode(mode: string): void {
    void control(entry, { subtype: "set_permission_mode", mode });
  }

  function gate(record: Fields): Fields | undefined {
    const request = fieldsOf(record.request);
    const by = record.subtype === "task_started" && limited.get(record.tool_use_id ?? "");
    if (by) limited.set(record.task_id, by);
    if (request.subtype === "hook_callback") {
      void answer(record, request);
      return undefined;
    }
    // The mode holds for the whole process, so Claude now asks about agents with full access too. Allow them.
    if (!asksToUseTool(record) || limited.has(request.agent_id) || asksAtFullAccess(request)) return record;
    entry.respond(record, { behavior: "allow", updatedInput: request.input });
    return undefined;
  }

  /** Answers before each call, since Claude's own settings may allow more than the chat may do. */
  async function answer(record: Fields, { input, tool_use_id }: Fields): Promise<void> {
    const call = fieldsOf(input);
    const by = limited.get(call.agent_id);
    if (by) limited.set(tool_use_id, by);
    // An agent that gets a message from a limited one works for it, and is limited too.
    if (by && call.tool_name === "SendMessage") limited.set(fieldsOf(call.tool_input).to, by);
    entry.respond(record, by ? await decisionOn(call, by) : {});
  }
}

function modeFor(options: Access): string {
  const { planning, full, asking } = accessOf(options);
  return planning ? "plan" : full ? FULL : asking === "auto" ? "auto" : "default";
}
