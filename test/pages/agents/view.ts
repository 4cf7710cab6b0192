/** The whole Agents view on a scripted bridge. It is built once a file, and starts anew for every test. */
import "../../../src/pages/dashboard/dashboard.css";
import type { ChatRecord } from "../../../src/common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../src/common/contract/records/project.ts";
import { switchDefaults } from "../../../src/common/contract/switches.ts";
import { type AppTheme, getTheme } from "../../../src/common/rules/looks/agent-appearance.ts";
import { bindAgentsView } from "../../../src/pages/dashboard/agents/agent-dashboard.ts";
import { type PaneView, viewOf } from "../../../src/pages/dashboard/agents/conversation/pane-view.ts";
import { openChat } from "../../../src/pages/dashboard/agents/model/chats/open-chat.ts";
import { AGENTS_MODE, element } from "../../../src/pages/dashboard/agents/model/frame.ts";
import { resetOwnStates } from "../../../src/pages/dashboard/agents/model/own-state.ts";
import { focusedPane, paneSlots } from "../../../src/pages/dashboard/agents/model/panes.ts";
import { redraw } from "../../../src/pages/dashboard/agents/model/redraw.ts";
import { buildAgentsView } from "../../../src/pages/dashboard/agents/shell/assembly.ts";
import { h } from "../../../src/pages/design/elements.ts";
import { installDesign } from "../../../src/pages/design/ui.ts";
import { switches } from "../../../src/pages/shared/switches.ts";
import { frame } from "../harness.ts";
import { ScriptedBridge } from "./bridge.ts";

export interface Scene {
  /** The projects beside the Default one, which the view makes itself. The first of them is open. */
  projects?: ProjectSpace[];
  /** A chat without a `repoPath` lies in the first project. */
  chats?: (ChatRecord & { repoPath?: string })[];
  /** The chat to open. */
  open?: string;
  switches?: Partial<typeof switches>;
  /** Further entries of the page store. */
  stored?: Record<string, string>;
  /** Runs before the view starts. */
  prepare?(bridge: ScriptedBridge): void;
}

// Test files run side by side at one address, and would share its `localStorage`. Each window has a
// `sessionStorage` of its own.
Object.defineProperty(window, "localStorage", { value: sessionStorage });

export const bridge = new ScriptedBridge();

let built: { main: HTMLElement; fill(): Promise<void> } | undefined;

export async function openAgentsView(scene: Scene = {}): Promise<{ bridge: ScriptedBridge }> {
  const { projects = [], chats = [], stored = {} } = scene;
  // Lets the calls end that the test before has left under way. Otherwise they would be answered in the midst
  // of this one.
  await frame();
  await frame();
  bridge.chats.clear();
  bridge.turns.clear();
  bridge.reset();
  for (const chat of chats)
    bridge.chats.set(chat.id, { repoPath: projects[0]!.path, ...structuredClone(chat) });
  localStorage.clear();
  localStorage.setItem("tamsel_agent_spaces", JSON.stringify(projects));
  if (projects[0]) localStorage.setItem("tamsel_agent_active_space", projects[0].id);
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text);
  scene.prepare?.(bridge);
  await reloadAgentsView(scene.switches);
  if (scene.open) await openChat(scene.open);
  await frame();
  return { bridge };
}

/** Starts the view again on the same store and the same disk, as a page that loads again does. */
export async function reloadAgentsView(changed: Scene["switches"] = {}): Promise<void> {
  built ??= build();
  document.body.replaceChildren(built.main);
  document.body.classList.add(AGENTS_MODE);
  for (const pane of paneSlots.panes) if (!pane.isFocused) pane.remove();
  resetOwnStates();
  Object.assign(switches, switchDefaults(), changed);
  element<HTMLTextAreaElement>("agentComposerInput")!.value = "";
  redraw.all();
  redraw.now();
  await built.fill();
  redraw.now();
}

/** The focused pane's conversation. */
export function paneView(): PaneView {
  return viewOf(focusedPane());
}

export function setTheme(theme: AppTheme): void {
  Object.assign(document.documentElement.dataset, { agentTheme: theme, theme: getTheme(theme).tone });
}

/** What the page's toast said last. */
export function toastText(): string {
  return document.getElementById("toast")?.textContent ?? "";
}

function build() {
  const main = h("main", {}, buildAgentsView());
  document.body.append(main);
  setTheme("tamsel");
  installDesign(window);
  return { main, fill: bindAgentsView({ show() {}, setBusy() {} }) };
}
