/** One row of the Tasks list: a job, a background task, or a helper agent. */
import type { BackgroundTask, HelperAgentView } from "../../../../common/contract/records/chat-work.ts";
import { h } from "../../../design/elements.ts";
import { ownState } from "../model/own-state.ts";
import { previewColumn } from "../model/preview/column.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import { announce } from "../model/view-events.ts";
import type { PanelDrawing } from "./panel-drawing.ts";
import { actOn, TASKS, taskList } from "./task-list.ts";
import { hasFailed, plural, type TaskItem } from "./task-rules.ts";
import { statusLine, tokensLabel } from "./task-words.ts";

const LOG_LINES = 40;

/** The logs that are open, each as it was when it was opened. */
export const logs = ownState(() => ({ byTask: new Map<string, string>() }));

export function itemRow(draw: PanelDrawing, item: TaskItem): HTMLElement {
  const pieces = item.kind === "agent" ? agentPieces(draw, item) : taskPieces(draw, item);
  const row = draw.box(item.id, "agent-task", ...pieces);
  row.dataset.tone = item.running ? "running" : hasFailed(item) ? "failed" : "none";
  return row;
}

function taskPieces(draw: PanelDrawing, task: BackgroundTask): HTMLElement[] {
  const { id, running, command, cwd } = task;
  const isJob = task.kind === "job";
  const name = isJob ? task.label : command;
  const url = running ? task.url : "";
  const open = async () => (await previewColumn()).openUrl(url);
  const isStarting = taskList.pending.get(id) === "again";
  const log = logs.byTask.get(id);

  const head = draw.box(
    id,
    "agent-task-head",
    draw.text(
      id,
      isJob ? "agent-task-name" : "agent-task-name is-command",
      name,
      cwd ? `${name}\nin ${cwd}` : name,
    ),
    url && draw.button(`${id} open`, { text: "Open", name: "tasks_open", icon: "external", run: open }),
    running && stopButton(draw, task, `Stop ${name}`),
    !running &&
      !isJob &&
      draw.button(`${id} again`, {
        text: isStarting ? "Starting" : "Start again",
        name: "tasks_start_again",
        icon: "retry",
        spoken: `Start ${command} again`,
        busy: isStarting,
        run: () => actOn([task], "again"),
      }),
  );
  const facts = draw.box(
    id,
    "agent-task-facts",
    draw.text(id, "agent-task-status", statusLine(task, draw.now)),
    url &&
      draw.button(`${id} link`, {
        text: url.replace(/^\w+:\/\/|\/$/g, ""),
        name: "tasks_open_link",
        look: "link",
        run: open,
      }),
    draw.button(`${id} log`, {
      ...(log ? { text: "Hide log", name: "tasks_log_hide" } : { text: "Log", name: "tasks_log_show" }),
      look: "link",
      expanded: log !== undefined,
      run: () => toggleLog(id),
    }),
  );
  return [head, facts, ...(log ? [draw.rows.keep(`${id} output`, [log], () => logBox(log))] : [])];
}

function agentPieces(draw: PanelDrawing, agent: HelperAgentView): (HTMLElement | false)[] {
  const { id, name, running, tools, tokens, activity } = agent;
  const work = [
    tools > 0 && plural(tools, "step"),
    tokens > 0 && tokensLabel(tokens, agent.tokenBasis),
  ].filter(Boolean);
  const canStop = running && agent.canStop && !agent.foreground;
  const { chatId, messageId } = agent;
  const canWatch = messageId !== "" && chatId === state.activeChatId;
  return [
    draw.box(
      id,
      "agent-task-head",
      draw.text(id, "agent-task-name", name, name),
      canWatch &&
        draw.button(`${id} watch`, {
          text: "Watch",
          name: "tasks_watch_agent",
          spoken: `Watch the agent ${name}`,
          run: () => announce({ kind: "helper-asked", chatId, messageId }),
        }),
      canStop && stopButton(draw, agent, `Stop the ${agent.shell ? "command" : "agent"} ${name}`),
    ),
    draw.box(
      id,
      "agent-task-facts",
      draw.text(id, "agent-task-status", statusLine(agent, draw.now)),
      work.length > 0 && draw.text(id, "agent-task-work", work.join(" · ")),
    ),
    running && activity !== "" && draw.text(id, "agent-task-activity", activity),
  ];
}

function stopButton(draw: PanelDrawing, item: TaskItem, spoken: string): HTMLElement {
  const busy = taskList.pending.get(item.id) === "stop";
  const name = item.kind === "agent" ? "tasks_stop_agent" : "tasks_stop";
  const run = () => actOn([item], "stop");
  const button = draw.button(`${item.id} stop`, {
    text: busy ? "Stopping" : "Stop",
    icon: "stop",
    name,
    spoken,
    busy,
    run,
  });
  button.classList.add("agent-task-stop");
  return button;
}

function logBox(text: string): HTMLElement {
  const box = h("pre", { class: "agent-task-log", tabindex: 0, role: "group", "aria-label": "Log" }, text);
  requestAnimationFrame(() => box.scrollTo(0, box.scrollHeight));
  return box;
}

async function toggleLog(id: string): Promise<void> {
  redraw.topic(TASKS);
  if (logs.byTask.delete(id)) return;
  logs.byTask.set(id, "Reading the log");
  const answer = await window.zpAgent.backgroundTaskLog(id).catch(() => null);
  const text = answer?.ok
    ? answer.text.trimEnd().split("\n").slice(-LOG_LINES).join("\n") || "Nothing written yet."
    : answer?.error || "That did not work.";
  if (logs.byTask.has(id)) logs.byTask.set(id, text);
  redraw.topic(TASKS);
}
