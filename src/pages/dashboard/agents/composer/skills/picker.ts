/** The list that a slash opens over one message box, the tint behind known names, and the note under the box. */
import "./picker.css";
import type { AgentCli, Skill } from "../../../../../common/contract/records/clis.ts";
import { AGENT_CLIS, isAgentCli } from "../../../../../common/rules/clis/agent-clis.ts";
import { rank, slashWordAt } from "../../../../../common/rules/composer/skill-match.ts";
import {
  isNative,
  skillFile,
  slashNames,
  usableBy,
} from "../../../../../common/rules/composer/skill-names.ts";
import { listOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { h } from "../../../../design/elements.ts";
import { belongsToInputMethod, hasCommandKey } from "../../../../shared/key-presses.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { readStoredJson, writeStoredJson } from "../../../../shared/page-store.ts";
import { switches } from "../../../../shared/switches.ts";
import { editDraft } from "../../model/chats/draft-edits.ts";
import { spaceOfChat } from "../../model/chats/listed-chats.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { activeSpace, chatRecordOf } from "../../model/chats/selection.ts";
import { fillOnce } from "../../model/controls.ts";
import type { Pane } from "../../model/panes.ts";
import { composerCli } from "../../model/settings/approval-level.ts";
import { mirrorElement } from "../editing/mirror.ts";
import { commandIn, submitComposer } from "../submit-composer.ts";
import {
  footer,
  lookingMessage,
  noMatchMessage,
  noteContent,
  type Row,
  rowElements,
  tintedText,
} from "./picker-view.ts";

const RECENT_KEY = "tamsel_skill_recent";
const MAX_RECENT = 3;

const COMMANDS = (
  [
    ["build", "Switch this chat to Build mode.", "hammer", "Modes"],
    ["planner", "Switch this chat to Planner mode: plan first, no edits.", "planner", "Modes"],
    ["model", "Choose a model for this chat.", "sparkle", "Commands"],
    ["models", "Choose a model for this chat.", "sparkle", "Commands"],
  ] as const
).map(
  ([name, description, icon, group]): Row => ({
    name,
    description,
    icon,
    group,
    sources: ["tamsel"],
    paths: {},
    native: [...AGENT_CLIS],
  }),
);

export class SkillPicker {
  readonly #pane: Pane;
  readonly #box: HTMLTextAreaElement;
  readonly #popup = h("div", { class: "t-menu agent-slash", hidden: true });
  readonly #list = h("div", { role: "listbox", "aria-label": "Skills" });
  readonly #tint = mirrorElement();
  readonly #note = h("div", { class: "agent-slash-note", role: "status", hidden: true });
  #held: { repoPath: string; skills: Skill[]; isLoading: boolean } | undefined;
  #rows: Row[] = [];
  #active = 0;
  /** Where the word begins whose list was closed with Escape. */
  #dismissed: number | undefined;

  constructor(pane: Pane) {
    const box = messageBox(pane);
    this.#pane = pane;
    this.#box = box;
    box.before(this.#tint);
    box.after(this.#note, this.#popup);
    box.ariaAutoComplete = "list";

    box.addEventListener("input", () => this.onInput());
    box.addEventListener("keydown", (event) => this.#onKey(event), { capture: true });
    box.addEventListener(
      "keyup",
      ({ key }) => /^(ArrowLeft|ArrowRight|Home|End)$/.test(key) && this.#paintList(),
    );
    box.addEventListener("click", () => this.#paintList());
    box.addEventListener("blur", () => this.#close());
    box.addEventListener("scroll", () => this.#tint.scrollTo(0, box.scrollTop));
    this.#list.addEventListener("pointermove", (event) => this.#highlight(this.#rowUnder(event)));
    this.#list.addEventListener(
      "mousedown",
      (event) => event.button === 0 && this.#pick(this.#rowUnder(event)),
    );
  }

  onInput(): void {
    const word = this.#word();
    this.#active = 0;
    if (word?.start !== this.#dismissed) this.#dismissed = undefined;
    // Each fresh slash asks again, since a skill may have been written meanwhile.
    if (word?.query === "") void this.#load();
    this.#paintNames();
    this.#paintList();
  }

  /** Called when code has changed the text, the chat or the model. It never opens the list. */
  refresh(): void {
    this.#paintNames();
    if (!this.#popup.hidden) this.#paintList();
  }

  async #load(): Promise<void> {
    const repoPath = this.#repoPath();
    const held = this.#held?.repoPath === repoPath ? this.#held : { repoPath, skills: [], isLoading: false };
    this.#held = held;
    if (held.isLoading) return;
    held.isLoading = true;
    const answer = await answerOf(window.zpAgent.skillsList({ repoPath }));
    held.isLoading = false;
    if (answer.ok) held.skills = answer.skills;
    this.refresh();
  }

  /** The skills of the pane's project, as far as they have been read. */
  #skills(): Skill[] {
    if (this.#held?.repoPath !== this.#repoPath()) void this.#load();
    return this.#held!.skills;
  }

  #paintNames(): void {
    const text = this.#box.value;
    const cli = this.#cli();
    const words = slashNames(text);
    const rows = words.length > 0 ? [...activeCommands(), ...this.#skills()] : [];
    const rowNamed = (word: { name: string }) => rows.find(({ name }) => name === word.name);
    const known = words.filter(rowNamed);
    if (known.length > 0 || this.#tint.hasChildNodes())
      this.#tint.replaceChildren(...tintedText(text, known));
    if (known.length > 0) this.#tint.scrollTop = this.#box.scrollTop;

    const foreign = known.map(rowNamed).find((row) => row && !isNative(row, cli) && skillFile(row));
    this.#note.hidden = !foreign || !cli;
    if (foreign && cli) fillOnce(this.#note, `${foreign.name} ${cli}`, () => noteContent(foreign, cli));
  }

  #paintList(): void {
    const word = this.#word();
    if (!word || word.start === this.#dismissed || document.activeElement !== this.#box) {
      this.#close();
      return;
    }
    const { query, start } = word;
    const taste = { recent: recentNames(), cli: this.#cli() };
    // In a sentence, "/src" is mostly a folder. So there only names that hold these letters in a row are offered.
    const isInSentence = /\S/.test(this.#box.value.slice(0, start));
    const isMeant = ({ name }: Skill) => !isInSentence || name.toLowerCase().includes(query.toLowerCase());
    const skills = this.#skills().filter(isMeant);
    const ranking = rank(
      [...offeredCommands(query).filter(isMeant), ...skills.filter((skill) => usableBy(skill, taste.cli))],
      query,
      taste,
    );
    this.#rows = ranking.groups.flatMap(({ matches }) => matches.map(({ row }) => row));
    this.#list.replaceChildren(...rowElements(ranking));

    const isLooking = this.#held?.isLoading && this.#skills().length === 0;
    const withoutRows = () =>
      isLooking
        ? lookingMessage()
        : noMatchMessage(query, rank(skills, query, taste).groups[0]?.matches[0]?.row);
    const count = this.#rows.length;
    this.#popup.replaceChildren(count > 0 ? this.#list : withoutRows(), footer(ranking, count, query));
    this.#popup.hidden = false;
    this.#box.ariaControlsElements = count > 0 ? [this.#list] : null;
    this.#box.ariaActiveDescendantElement = null;
    this.#highlight(Math.min(this.#active, count - 1));
  }

  #highlight(index: number): void {
    const options = this.#options();
    if (!options[index]) return;
    this.#active = index;
    for (const [at, option] of options.entries()) option.ariaSelected = String(at === index);
    this.#box.ariaActiveDescendantElement = options[index];
  }

  #close(): void {
    this.#popup.hidden = true;
    this.#box.ariaControlsElements = null;
    this.#box.ariaActiveDescendantElement = null;
  }

  #onKey(event: KeyboardEvent): void {
    if (this.#popup.hidden || belongsToInputMethod(event) || hasCommandKey(event) || !this.#takes(event))
      return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  #takes({ key, shiftKey }: KeyboardEvent): boolean {
    const count = this.#rows.length;
    // A command that is typed out runs, also when a skill's name begins with it.
    const runsCommand = key === "Enter" && this.#active === 0 && commandIn(this.#box.value.trim());
    if (key === "Escape") {
      this.#dismissed = this.#word()?.start;
      this.#close();
    } else if (count === 0 || runsCommand) return false;
    else if (key === "ArrowDown" || key === "ArrowUp") {
      this.#highlight((this.#active + (key === "ArrowDown" ? 1 : count - 1)) % count);
      this.#options()[this.#active]?.scrollIntoView({ block: "nearest" });
    } else if ((key === "Enter" || key === "Tab") && !shiftKey) this.#pick(this.#active);
    else return false;
    return true;
  }

  #pick(index: number): void {
    const row = this.#rows[index];
    const word = this.#word();
    if (!row || !word) return;
    const end = word.end + (this.#box.value[word.end] === " " ? 1 : 0);
    editDraft(this.#pane, { insert: `/${row.name} `, range: [word.start, end] });
    if (!row.group)
      writeStoredJson(RECENT_KEY, [...new Set([row.name, ...recentNames()])].slice(0, MAX_RECENT));
    this.#close();
    if (row.group === "Commands" && commandIn(this.#box.value.trim())) submitComposer();
  }

  #options(): Element[] {
    return [...this.#list.querySelectorAll('[role="option"]')];
  }

  #rowUnder({ target }: Event): number {
    return this.#options().findIndex((option) => option.contains(target as Node));
  }

  #word() {
    return slashWordAt(this.#box.value, this.#box.selectionEnd);
  }

  #repoPath(): string {
    return (spaceOfChat(this.#pane.chatId ?? "") ?? activeSpace())?.path ?? "";
  }

  #cli(): AgentCli | "" {
    const cli = composerCli(chatRecordOf(this.#pane.chatId));
    return isAgentCli(cli) ? cli : "";
  }
}

function activeCommands(): Row[] {
  return COMMANDS.filter(({ group }) => group !== "Modes" || switches.agentModePicker);
}

/** One command has two spellings. The second is offered to those who have typed it. */
function offeredCommands(query: string): Row[] {
  return activeCommands().filter(({ name }) => name !== "models" || query.toLowerCase() === name);
}

function recentNames(): string[] {
  return listOf(readStoredJson(RECENT_KEY)).map(textOf).slice(0, MAX_RECENT);
}
