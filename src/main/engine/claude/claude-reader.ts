import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { AgentEvent, EventOf } from "../agent-events.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import type { StreamReader } from "../turn/turn-reader.ts";
import { BackgroundWork } from "./background-end.ts";
import { readClaudeEvent, usageEvent } from "./claude-stream-reader.ts";
import { claudeErrorText } from "./claude-texts.ts";

/** Claude exits with success after this line. */
const CLAUDE_BG_CUT = /Background tasks still running after \S+; terminating/;

const ANSWERS = new Set<AgentEvent["kind"]>(["delta", "text", "thinking", "tool", "agent-start"]);

/** Reads the records of one turn, and follows its background work meanwhile. */
export function claudeReader({
  choice,
  settings,
  services,
}: TurnSetup): StreamReader & { work: BackgroundWork } {
  const work = new BackgroundWork(services.userStops);
  const onceAnswered = backupOnceAnswered(settings.fallbackModel ?? "");
  const requests: EventOf<"usage">[] = [];
  /** By message, which comes in several records. */
  const subagentRequests = new Map<unknown, EventOf<"usage">>();
  const options = {
    cwd: settings.cwd,
    home: services.shell.home,
    model: choice.model,
    maskSecrets: settings.maskSecrets,
    now: () => services.clock.now(),
  };
  return {
    work,
    read(record) {
      const events = readClaudeEvent(record, options);
      const { id, usage } = fieldsOf(record.message);
      if (record.parent_tool_use_id && usage) subagentRequests.set(id, usageEvent(usage));
      for (const event of events) {
        work.see(event, record);
        if (event.kind === "usage-live") requests.push(usageEvent(fieldsOf(record.event).usage));
        if (event.kind === "error") event.message = claudeErrorText(event.message, choice.label);
      }
      return events.flatMap(onceAnswered);
    },
    // A process that was killed gives no closing totals. Of its subagents' output, only a placeholder is known.
    rest: () => [...requests, ...subagentRequests.values()],
    shortfall: (stderr) => work.backgroundEnd("exited", { gaveUp: CLAUDE_BG_CUT.test(stderr) }),
  };
}

/** Claude announces the switch to its backup model before it has asked that one, which may be overloaded as well. */
function backupOnceAnswered(backup: string): (event: AgentEvent) => AgentEvent[] {
  let announced: EventOf<"model-fallback">[] = [];
  return (event) => {
    if (event.kind !== "model-fallback")
      return ANSWERS.has(event.kind) ? [...announced.splice(0), event] : [event];
    // Claude reports the model without its context-window suffix, but the catalog knows it only with the suffix.
    const named = backup.startsWith(`${event.model}[`) ? { ...event, model: backup } : event;
    // A switch without a trigger was read from the turn's closing figures, so the backup has answered.
    if (named.trigger === undefined) return [named];
    announced = [named];
    return [];
  };
}
