/** The facts of a project or a row, its description, and what its chats have used. */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { rowPlaceKey } from "../../../../../common/rules/projects/agent-place.ts";
import { slashPath } from "../../../../../common/rules/projects/folder-path.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { clockTime, countLabel, fullDate } from "../../../../shared/formats.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { here } from "../../../../shared/platform-words.ts";
import { kindOfRow } from "../../model/actions/project-rows.ts";
import { chatsForSpace, chatWorktreeId } from "../../model/chats/listed-chats.ts";
import { flashNote } from "../../model/notes.ts";
import { descriptionOf, MAX_DESCRIPTION, setDescription } from "../../model/projects/project-details.ts";
import { spaceIcon } from "../../model/projects/project-icons.ts";
import { childSpaces, findSpace, worktreesOf } from "../../model/projects/project-tree.ts";
import { workspaceOf } from "../../model/projects/shown-projects.ts";
import { askAboutSettings } from "../../model/sending/folder-settings.ts";
import { state } from "../../model/state.ts";
import { drawSpaceTile, spaceTile } from "../projects/project-tile.ts";
import { openSpaceIconSheet } from "./icon-sheet.ts";
import { closeButton, errorLine, smallButton } from "./sheet-parts.ts";
import { usageBlock } from "./usage-block.ts";

const SAVE_AFTER_MS = 400;
const WHOLE_PATH_CHARS = 34;
const NOT_RECORDED = "Not recorded";
const ICON_WORDS = { emoji: "Emoji", letter: "Letters", image: "Picture" };

export function openProjectProperties(space: ProjectSpace, row: WorktreeRow | null): void {
  const { id, name, path } = row ?? space;
  const kind = row ? kindOfRow(row) : "project";
  const chats = chatsForSpace(space.id).filter((chat) => !row || chatWorktreeId(chat) === row.id);
  const icon = spaceIcon(space.id);
  const changeIcon = () => openSpaceIconSheet(space, () => openProjectProperties(space, null));
  function tile(className?: string): HTMLElement {
    const made = spaceTile(className);
    drawSpaceTile(made, name, icon);
    return made;
  }

  const facts = h(
    "dl",
    { class: "agent-props-facts" },
    !row &&
      fact(
        "Icon",
        tile(),
        value(icon ? ICON_WORDS[icon.kind] : "First letter"),
        smallButton("Change...", changeIcon),
      ),
    fact("Created", value(createdText(id))),
    fact(
      "Folder",
      value(shortPath(path), path),
      path && smallButton(here("Show in Finder"), () => reveal(path)),
    ),
    !row && fact("Inside", value(insideText(space))),
    kind === "worktree" && fact("Branch", value(row?.branchSlug || NOT_RECORDED)),
  );
  void showSettings(facts, space.path, path, () => openProjectProperties(space, row));
  const description = descriptionField(row ? rowPlaceKey(space.id, row.id) : space.id, kind);
  const opened = dialog.open({
    title: name,
    text: whereText(space, row),
    body: h("div", { class: "agent-sheet-form" }, description, facts, usageBlock(space, chats, kind)),
    // In the description, a key that was meant for something else would change it.
    firstFocus: () => close,
  });

  const close = closeButton(`Close ${kind} properties`, opened.close);
  opened.el.classList.add("agent-props");
  opened.el.removeAttribute("aria-labelledby");
  opened.el.ariaLabel = `Properties of ${name}`;
  opened.el.prepend(
    row
      ? h("span", { class: "agent-props-mark" }, iconElement(kind === "folder" ? "folder" : "branch", 24))
      : h(
          "button",
          {
            type: "button",
            class: "agent-props-mark",
            "aria-label": "Change icon",
            "data-tip": "Change icon",
            click: changeIcon,
          },
          tile("is-large"),
        ),
    close,
  );
}

/** If the folder brings settings for agents, says whether they are used, and lets the user change that. */
async function showSettings(facts: Node, repoPath: string, cwd: string, reopen: () => void): Promise<void> {
  const brought = await answerOf(window.zpAgent.settingsBrought({ repoPath, cwd }));
  if (!brought.ok || brought.files.length === 0) return;
  const change = async () => {
    await askAboutSettings(brought);
    reopen();
  };
  const state = value(brought.areUsed ? "Used" : "Left out", brought.files.join(", "));
  facts.appendChild(fact("Agent settings", state, smallButton("Change...", change)));
}

/**
 * Saves while the user types. Every way out of the sheet takes the focus from the field, which saves at once.
 */
function descriptionField(key: string, kind: string): HTMLElement {
  const error = errorLine("agentPropsError");
  let timer = 0;
  function save(): void {
    if (!timer) return;
    clearTimeout(timer);
    const isSaved = setDescription(key, field.value);
    if (isSaved) timer = 0;
    error.textContent = isSaved ? "" : "Could not save the description.";
  }
  const field = h(
    "textarea",
    {
      id: "agentPropsDescription",
      class: "t-field",
      rows: 1,
      maxlength: MAX_DESCRIPTION,
      placeholder: `What this ${kind} is for`,
      blur: save,
      input() {
        clearTimeout(timer);
        timer = window.setTimeout(save, SAVE_AFTER_MS);
      },
    },
    descriptionOf(key),
  );
  return h("div", {}, h("label", { class: "t-label", for: field.id }, "Description"), field, error);
}

function fact(name: string, ...content: (Node | string)[]): HTMLElement {
  return h("div", {}, h("dt", {}, name), h("dd", {}, ...content));
}

function value(text: string, title = text): HTMLElement {
  return h("span", { class: "agent-props-value", title }, text);
}

function whereText(space: ProjectSpace, row: WorktreeRow | null): string {
  if (row) return `${kindOfRow(row) === "folder" ? "Folder" : "Worktree"} inside ${space.name}`;
  const parent = findSpace(space.parentId);
  if (parent) return `Project inside ${parent.name}`;
  const { workspaces } = state;
  return workspaces.list().length > 1 ? `Project in ${workspaces.find(workspaceOf(space))?.name}` : "Project";
}

/** The id carries the time of making. */
function createdText(id: string): string {
  const made = Number(/^(?:space|wt|folder)-(\d{12,})-/.exec(id)?.[1]);
  return made ? `${fullDate(made)}, ${clockTime(made)}` : NOT_RECORDED;
}

function shortPath(path: string): string {
  const fromHome = slashPath(path).replace(/^\/(?:Users|home)\/[^/]+/, "~");
  const parts = fromHome.split("/");
  if (fromHome.length <= WHOLE_PATH_CHARS || parts.length <= 4) return fromHome || "No folder chosen";
  return [parts[0], "...", ...parts.slice(-2)].join("/");
}

function insideText(space: ProjectSpace): string {
  const kinds = [...worktreesOf(space).map(kindOfRow), ...childSpaces(space.id).map(() => "nested project")];
  const counted = ["folder", "worktree", "nested project"].flatMap((noun) => {
    const count = kinds.filter((kind) => kind === noun).length;
    return count > 0 ? countLabel(count, noun) : [];
  });
  return counted.join(", ") || "No folders or worktrees";
}

async function reveal(path: string): Promise<void> {
  const { ok } = await answerOf(window.zpAgent.revealInFinder(path));
  if (!ok) flashNote(here("Could not show the folder in Finder."), "error");
}
