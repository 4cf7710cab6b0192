/**
 * Claude begins a turn to report on its work in the background, and goes on with what that was for. The user may have chosen
 * since that the chat may do less. What works there from before keeps what it was started with.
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
   * The agents of a process with full access that may do less, and by what their calls are judged. The main one has no id.
   * Beside them stand the ids of those calls, by which it is known who has started an agent.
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
    // Only now, so that nothing at full access waits for an answer.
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
    // The mode is that of the whole process, so Claude now also asks for the others.
    if (!asksToUseTool(record) || limited.has(request.agent_id) || asksAtFullAccess(request)) return record;
    entry.respond(record, { behavior: "allow", updatedInput: request.input });
    return undefined;
  }

  /** Claude's own settings may allow more than the chat may do. */
  async function answer(record: Fields, { input, tool_use_id }: Fields): Promise<void> {
    const call = fieldsOf(input);
    const by = limited.get(call.agent_id);
    if (by) limited.set(tool_use_id, by);
    // Whom it writes to gets its work from there.
    if (by && call.tool_name === "SendMessage") limited.set(fieldsOf(call.tool_input).to, by);
    entry.respond(record, by ? await decisionOn(call, by) : {});
  }
}

function modeFor(options: Access): string {
  const { planning, full, asking } = accessOf(options);
  return planning ? "plan" : full ? FULL : asking === "auto" ? "auto" : "default";
}
