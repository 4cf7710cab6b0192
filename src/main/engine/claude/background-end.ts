/** What became of the background work of one Claude turn, and what that makes of its answer. */
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { AgentEvent, EventOf } from "../agent-events.ts";
import type { UserStops } from "../stopping/agent-user-stops.ts";
import type { Shortfall } from "../turn/turn-result.ts";
import { claudeCutMessage, userStopMessage } from "./claude-texts.ts";

export class BackgroundWork {
  /** Tasks that began and have not ended. */
  readonly pendingTasks = new Set<string>();
  /**
   * A background task has ended, and the main agent has not read of it. It reads such news with the result of its next
   * tool, or else in a turn that it starts for that.
   */
  hasUnreadReport = false;
  /** The tasks that the main agent itself sent to the background. */
  readonly #launched = new Set<string>();
  readonly #userStops: UserStops;
  /** The names of the main agent's own subagents and of the work that they handed on, by task. */
  readonly #agentNames = new Map<string, string>();
  readonly #innerNames = new Map<string, string>();
  readonly #cutAgents = new Set<string>();
  readonly #cutWork = new Set<string>();
  readonly #userStopped = new Set<string>();
  #userStopUnanswered = false;

  constructor(userStops: UserStops) {
    this.#userStops = userStops;
  }

  see(event: AgentEvent, record: Fields): void {
    if (event.kind === "agent-task" && event.agentId) this.#began(event, record);
    else if (event.kind === "agent-result") this.#ended(event);
    else if (event.kind === "text" && event.text.trim()) this.#userStopUnanswered = false;
    else if (event.kind === "tool-result") this.#toolAnswered(event, record);
  }

  /**
   * `how` the turn came to its end, for the message. `gaveUp`: Claude said that it ended its background tasks itself.
   * What the user stopped is never a cut, so that nothing starts it again.
   */
  backgroundEnd(how: "exited" | "ended the turn", { gaveUp = false } = {}): Shortfall {
    const agentsStoppedByUser = [...this.#userStopped];
    const byUser = agentsStoppedByUser.length > 0;
    // Work inside an agent that the user stopped ends with that agent.
    const workCut = this.#cutAgents.size === 0 && this.#cutWork.size > 0 && !byUser;
    const agentsCut = [...(workCut ? this.#cutWork : this.#cutAgents)];
    const facts = { agentsCut, workCut, agentsStoppedByUser };

    if (agentsCut.length > 0 || (gaveUp && !byUser)) {
      return {
        ...facts,
        resumable: "background-cut",
        message: claudeCutMessage(agentsCut, { work: workCut }),
      };
    }
    if (this.pendingTasks.size > 0) {
      const message = `The CLI ${how} with unresolved background tasks. Their completion is unverified. Inspect the existing work before retrying; use managed jobs for long commands.`;
      return { ...facts, resumable: "background-unresolved", message };
    }
    // The main agent's last words may promise answers that will never come.
    if (this.#userStopUnanswered) {
      return {
        ...facts,
        resumable: "background-user-stopped",
        message: userStopMessage(agentsStoppedByUser),
      };
    }
    return facts;
  }

  #toolAnswered({ launched }: EventOf<"tool-result">, record: Fields): void {
    const task = launched && textOf(fieldsOf(record.tool_use_result).backgroundTaskId);
    this.hasUnreadReport = false;
    if (!task) return;
    this.pendingTasks.add(task);
    this.#launched.add(task);
  }

  #began({ agentId, name, background }: EventOf<"agent-task">, record: Fields): void {
    this.pendingTasks.add(agentId);
    if (background && !record.owned_by_subagent) this.#launched.add(agentId);
    if (record.owned_by_subagent) this.#innerNames.set(agentId, name || "work");
    else if (record.task_type === "local_agent") this.#agentNames.set(agentId, name || "agent");
  }

  #ended({ agentId, status }: EventOf<"agent-result">): void {
    this.pendingTasks.delete(agentId);
    if (status !== "stopped") {
      this.hasUnreadReport ||= this.#launched.has(agentId);
      return;
    }
    const agent = this.#agentNames.get(agentId);
    const work = this.#innerNames.get(agentId);
    if (!this.#userStops.wasUserStop(agentId)) {
      if (agent) this.#cutAgents.add(agent);
      if (work) this.#cutWork.add(work);
    } else if (agent) {
      this.#userStopped.add(agent);
      this.#userStopUnanswered = true;
    }
  }
}
