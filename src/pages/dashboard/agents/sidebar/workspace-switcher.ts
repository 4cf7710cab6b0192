/** The head of the sidebar: which workspace it shows, and the way to the others. */
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { type MenuItem, menu } from "../../../design/menu.ts";
import { keepingKeys } from "../../../shared/typed-meanwhile.ts";
import { element } from "../model/frame.ts";
import { flashNote } from "../model/notes.ts";
import { showScreen } from "../model/other-screens.ts";
import { workspaceLetter } from "../model/projects/workspace-rules.ts";
import { state } from "../model/state.ts";

export function buildWorkspaceSwitcher(): HTMLElement {
  const name = h("span", { id: "agentWorkspaceName" });
  const anchor: HTMLElement = h(
    "button",
    {
      id: "agentWorkspaceBtn",
      type: "button",
      class: "agent-nav-item",
      "aria-haspopup": "menu",
      click: ({ detail }: MouseEvent) =>
        menu.toggle(anchor, () => menu.open({ anchor, items: switcherItems(), keyboard: detail === 0 })),
      // The sidebar may have been resized at any time.
      pointerenter() {
        anchor.title = name.scrollWidth > name.clientWidth ? name.textContent : "";
      },
    },
    h("span", { id: "agentWorkspaceTile", class: "agent-workspace-tile", "aria-hidden": "true" }),
    name,
    iconElement("chevron-updown", 12),
  );
  return anchor;
}

export function renderWorkspaceSwitcher(): void {
  const { name } = state.workspaces.current();
  if (element("agentWorkspaceName")!.textContent === name) return;
  setText(element("agentWorkspaceName"), name);
  element("agentWorkspaceTile")!.dataset.initial = workspaceLetter(name);
  element("agentWorkspaceBtn")!.ariaLabel = `Workspace: ${name}. Switch workspace`;
}

function switcherItems(): MenuItem[] {
  const { workspaces } = state;
  return [
    ...workspaces.list().map(({ id, name }) => ({
      label: name,
      checked: id === workspaces.current().id,
      act: () => workspaces.select(id),
    })),
    "-",
    { label: "New workspace…", icon: "plus", act: createWorkspace },
    { label: "Manage workspaces", icon: "settings", act: () => showScreen("workspaces", "current") },
  ];
}

async function createWorkspace(): Promise<void> {
  const { askNewWorkspace } = await keepingKeys(() => import("../dialogs/workspace-name.ts"));
  askNewWorkspace(({ name }) => flashNote(`${name} created.`));
}
