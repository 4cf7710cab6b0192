/** The Workspaces screen: all of them on the left, the current one on the right. It only talks to the view's store. */
import "./workspaces.css";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { glide } from "../../design/glide.ts";
import { iconElement } from "../../design/icons.ts";
import { type MenuItem, menu } from "../../design/menu.ts";
import { countLabel } from "../../shared/formats.ts";
import { here } from "../../shared/platform-words.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import {
  askNewWorkspace,
  askWorkspaceName,
  projectNamesIn,
  state,
  type Workspace,
  workspaceLetter,
} from "../agents/index.ts";

const NAMED_PROJECTS = 3;

export const createScreen: CreateScreen = (place, dashboard) => {
  const { workspaces } = state;
  const rows = new Map<string, HTMLElement>();
  const list = h("div", { id: "workspaceNav", class: "t-list" });
  const heading = h("h2", { class: "t-page-title", tabindex: -1 });
  const summary = h("p", { class: "t-page-sub" });
  const status = h("p", { class: "workspaces-status", role: "status" });
  const projects = h("div", { class: "t-group" });
  const more: HTMLElement = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn t-icon-btn--outline",
      "aria-haspopup": "menu",
      "data-tip": "More",
      click: ({ detail }: MouseEvent) =>
        menu.toggle(more, () =>
          menu.open({ anchor: more, items: moreItems(), placement: "bottom-end", keyboard: detail === 0 }),
        ),
    },
    iconElement("more"),
  );
  const create = () => askNewWorkspace(({ name }) => say(`${name} created.`));
  const openAgents = () => dashboard.showView("agents");

  place.classList.add("workspaces");
  place.append(
    h(
      "nav",
      { class: "workspaces-side", "aria-label": "Workspaces" },
      h(
        "button",
        { type: "button", class: "t-row", click: create },
        h("span", { class: "t-row__icon" }, iconElement("plus")),
        "New workspace",
      ),
      h("div", { class: "t-group-label" }, "Your workspaces"),
      list,
    ),
    h(
      "div",
      { id: "workspacePageBody", class: "page page--beside-list" },
      h(
        "header",
        {},
        h("div", {}, heading, summary),
        h("button", { type: "button", class: "t-btn", click: openAgents }, "Open in Agents"),
        more,
      ),
      status,
      h("h3", {}, "Projects"),
      projects,
    ),
  );
  const marker = glide(list);
  workspaces.onChange(() => place.checkVisibility() && paint());

  function say(text: string, { isError = false } = {}): void {
    status.textContent = text;
    status.classList.toggle("is-error", isError);
  }

  function moreItems(): MenuItem[] {
    const workspace = workspaces.current();
    const rename = () => askWorkspaceName(workspace, () => say("Workspace renamed."));
    function remove(): void {
      const answer = workspaces.remove(workspace.id);
      say(answer.ok ? `${workspace.name} deleted.` : answer.error, { isError: !answer.ok });
    }
    return [
      { label: "Rename…", icon: "pencil", act: rename },
      "-",
      { label: "Delete workspace…", icon: "trash", danger: true, act: () => askToDelete(workspace, remove) },
    ];
  }

  /** Draws a workspace's row. The element stays the same, and so keeps the focus. */
  function paintRow({ id, name }: Workspace): void {
    function click(): void {
      say("");
      workspaces.select(id);
    }
    const row = rows.get(id) ?? list.appendChild(h("button", { type: "button", class: "t-row", click }));
    rows.set(id, row);
    const isCurrent = id === workspaces.current().id;
    row.classList.toggle("is-selected", isCurrent);
    row.ariaCurrent = isCurrent ? "page" : null;
    row.replaceChildren(
      h("span", {
        class: "agent-workspace-tile",
        "data-initial": workspaceLetter(name),
        "aria-hidden": "true",
      }),
      h("span", { class: "t-row__name" }, name),
      h("span", { class: "t-row__meta" }, String(projectNamesIn(id).length)),
    );
  }

  function paint({ isFirst = false } = {}): void {
    for (const [id, row] of rows) if (!workspaces.find(id) && rows.delete(id)) row.remove();
    for (const workspace of workspaces.list()) paintRow(workspace);
    marker.place(isFirst);

    const { id, name } = workspaces.current();
    const names = projectNamesIn(id);
    heading.textContent = name;
    summary.textContent = here(`${countLabel(names.length, "project")}. Only on this Mac.`);
    more.ariaLabel = `More for ${name}`;
    const none = `No projects yet. Switch to ${name} in Agents and add one, or right-click a project in another workspace and choose Move to workspace.`;
    projects.replaceChildren(
      ...names.map((project) => h("div", { class: "t-set-row" }, iconElement("folder"), project)),
      ...(names.length > 0 ? [] : [h("p", { class: "t-set-row" }, none)]),
    );
  }

  return {
    show({ tab }) {
      paint({ isFirst: true });
      // Only the switcher in the sidebar opens this screen with a tab. Its menu is gone, and the focus with
      // it.
      if (!tab) return;
      say("");
      heading.focus({ preventScroll: true });
    },
  };
};

/** Return and Escape both keep the workspace. */
function askToDelete({ id, name }: Workspace, remove: () => void): void {
  const heir = state.workspaces.list().find((other) => other.id !== id);
  const keep = { primary: true, default: true, cancel: true };
  dialog.open({
    kind: "alert",
    icon: "trash",
    ...(heir
      ? {
          title: `Delete “${name}”?`,
          text: `${whatMoves(projectNamesIn(id), heir.name)} No folders or chats are deleted.`,
          buttons: [
            { label: "Delete workspace", danger: true, act: remove },
            { label: "Cancel", ...keep },
          ],
        }
      : {
          title: "Keep one workspace",
          text: "Tamsel needs at least one workspace. Make another one first, or rename this one.",
          buttons: [{ label: "OK", ...keep }],
        }),
  });
}

function whatMoves(names: string[], target: string): string {
  if (names.length === 0) return "It has no projects.";
  if (names.length === 1) return `Its project ${names[0]} moves to ${target}.`;
  const first =
    names.slice(0, NAMED_PROJECTS).join(", ") + (names.length > NAMED_PROJECTS ? ", and more" : "");
  return `Its ${countLabel(names.length, "project")} (${first}) move to ${target}.`;
}
