/** The dialog that shows and edits the notes which all agents of the active project share. */
import "./shared-memory.css";
import type { MemoryUpdates } from "../../../../common/contract/memory.ts";
import type { BranchMemory, ProjectMemory } from "../../../../common/contract/records/project.ts";
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import { sanitizeSlug } from "../../../../common/rules/projects/branch-slug.ts";
import { dialog } from "../../../design/dialog.ts";
import { h } from "../../../design/elements.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { changeStoredFields, readStoredJson } from "../../../shared/page-store.ts";
import { activeSpace } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";

const FACTS_SHOWN = 12;
const SAVED = "Shared memory saved. Every agent picks it up on its next turn.";

/** What a line of each kind may look like. */
const EXAMPLES: Record<keyof MemoryUpdates, string> = {
  rules: "Ask before you change the database.",
  conventions: "Dates in files are written as 2026-10-08.",
  traps: "The tests fail while the dev server runs.",
  deadEnds: "Caching the whole table: it changes too often.",
  goal: "People can pay by invoice.",
};

type List = Exclude<keyof MemoryUpdates, "goal">;

/** What stood in a box, and what was typed over it. By the time that is saved, something else may be stored. */
interface Typed<Stored> {
  stored: Stored;
  text?: string;
}

/** A text area, and what it has to say at Save. */
interface Box {
  key: keyof MemoryUpdates;
  element: HTMLElement;
  collect(updates: MemoryUpdates, removed: MemoryUpdates): void;
  /** Called when what was collected has been stored. Returns whether more was typed meanwhile. */
  saved(): boolean;
  /** Undefined without changes. */
  unsaved(): Typed<string | string[]> | undefined;
}

/** Before a project's folder: what was typed there and not saved, which is kept also when the app ends. */
const UNSAVED_PREFIX = "tamsel_shared_memory_unsaved:";

export async function openMemoryModal(): Promise<void> {
  const repoPath = activeSpace()?.path;
  if (!repoPath) return flashNote("Open a project first to see its shared memory.");
  const read = await answerOf(window.zpAgent.readMemory({ repoPath }));
  if (read.ok) showDialog(repoPath, read);
  else flashNote(read.error || "Could not read the shared memory.", "error");
}

function showDialog(repoPath: string, first: ProjectMemory): void {
  let memory = first;
  /** The boxes of each scope, so that a look at another one loses nothing that was typed. */
  const boxes = new Map<string, Box[]>();
  let isClosed = false;
  const scope = h("select", { id: "agentMemoryScope", class: "t-field", change: renderFields });
  const fields = h("div", { id: "agentMemoryFields", input: () => keep(scope.value) });
  const error = h("p", { id: "agentMemoryError", role: "alert", hidden: true });
  const about = h(
    "p",
    {},
    "Every agent in this project is told what you write here. What agents note themselves, with the ",
    h("code", {}, "tamsel-memory"),
    " command, isn't listed: ask one of them.",
  );
  const opened = dialog.open({
    title: "Shared memory",
    dismissible: true,
    body: h("div", { class: "agent-memory-form" }, about, labelled("Scope", scope), fields, error),
    buttons: [
      { label: "Graduate", act: graduate },
      { spacer: true },
      { label: "Close", cancel: true },
      { label: "Save", primary: true, act: save },
    ],
    onClose() {
      isClosed = true;
      if ([...boxes.values()].flat().some((box) => box.unsaved()))
        flashNote("Not saved yet. What you typed is here when you open Shared memory again.");
    },
  });
  opened.scrim.id = "agentMemoryModal";
  for (const [at, name] of ["Graduate", "Close", "Save"].entries())
    opened.buttons[at]!.id = `agentMemory${name}`;
  renderScopes("");

  function keep(slug: string): void {
    const typed = boxes.get(slug)!.map((box) => [`${slug}/${box.key}`, box.unsaved()]);
    changeStoredFields(UNSAVED_PREFIX + repoPath, (all) => ({ ...all, ...Object.fromEntries(typed) }));
  }

  /** What a box of the scope on screen begins with. */
  function begin<Stored>(key: keyof MemoryUpdates, stored: Stored): Typed<Stored> {
    const kept = fieldsOf(readStoredJson(UNSAVED_PREFIX + repoPath))[`${scope.value}/${key}`];
    return (kept as Typed<Stored> | undefined) ?? { stored };
  }

  function renderScopes(chosen: string): void {
    scope.replaceChildren(
      h("option", { value: "" }, "Project-wide, every agent"),
      ...memory.branches.map((branch) => h("option", { value: branch.branch }, branchLabel(branch))),
    );
    scope.value = chosen;
    renderFields();
  }

  function renderFields(): void {
    const branch = memory.branches.find((record) => record.branch === scope.value);
    const { rules, conventions, traps, graduatedDecisions } = memory.global;
    const shown =
      boxes.get(scope.value) ??
      (branch
        ? [
            goalBox(begin("goal", branch.goal)),
            listBox("Dead ends", "deadEnds", begin("deadEnds", branch.deadEnds)),
          ]
        : [
            listBox("Rules", "rules", begin("rules", rules)),
            listBox("Conventions", "conventions", begin("conventions", conventions)),
            listBox("Traps", "traps", begin("traps", traps)),
          ]);
    boxes.set(scope.value, shown);
    const record = branch
      ? branchRecord(branch)
      : section(
          "Decisions already made",
          graduatedDecisions.map((line) => `- ${line}`),
        );
    fields.replaceChildren(
      ...shown.map(({ element }) => element),
      ...(record ? [h("p", { class: "agent-memory-readonly" }, record)] : []),
    );
    opened.buttons[0]!.hidden = !branch;
    setError("");
  }

  async function save(): Promise<false> {
    const branchSlug = scope.value;
    const [updates, removed] = [{}, {}];
    const sent = boxes.get(branchSlug) ?? [];
    for (const box of sent) box.collect(updates, removed);
    const answer = await answerOf(window.zpAgent.writeMemory({ repoPath, branchSlug, updates, removed }));
    if (!answer.ok) return setError(answer.error || "Could not save.");
    const isTyping = sent.filter((box) => box.saved()).length > 0;
    keep(branchSlug);
    if (!isTyping) boxes.delete(branchSlug);
    // If the user is still typing, here or in another scope, a new drawing would take the box from them.
    if (!isTyping && scope.value === branchSlug) return took(answer, branchSlug, SAVED);
    memory = answer;
    flashNote(SAVED);
    return setError("");
  }

  async function graduate(): Promise<false> {
    const answer = await answerOf(window.zpAgent.graduateMemory({ repoPath, branchSlug: scope.value }));
    if (!answer.ok) return setError(answer.error || "Could not graduate that branch.");
    // The button is about to be hidden.
    scope.focus();
    return took(answer, "", "Branch decisions moved into project memory.");
  }

  function took(answer: ProjectMemory, chosen: string, note: string): false {
    memory = answer;
    renderScopes(chosen);
    flashNote(note);
    return false;
  }

  function setError(text: string): false {
    if (isClosed && text) flashNote(text, "error");
    error.textContent = text;
    error.hidden = !text;
    return false;
  }
}

function goalBox({ stored, text = stored }: Typed<string>): Box {
  const area = textArea("goal", text);
  let sent = stored;
  return {
    key: "goal",
    element: labelled("Goal", area),
    collect(updates) {
      sent = area.value.trim();
      // An agent may have set another goal meanwhile.
      if (sent !== stored) updates.goal = sent;
    },
    saved() {
      stored = sent;
      return area.value.trim() !== sent;
    },
    unsaved: () => (area.value.trim() === stored ? undefined : { stored, text: area.value }),
  };
}

function listBox(label: string, key: List, { stored, text = stored.join("\n") }: Typed<string[]>): Box {
  const area = textArea(key, text);
  const linesNow = () =>
    area.value
      .split("\n")
      .map((line) => line.trim())
      .filter(Boolean);
  let sent = { text: "", lines: stored };
  return {
    key,
    element: labelled(`${label} (one per line)`, area),
    collect(updates, removed) {
      const lines = linesNow();
      sent = { text: area.value, lines };
      updates[key] = lines;
      removed[key] = stored.filter((line) => !lines.includes(line));
    },
    saved() {
      stored = sent.lines;
      return area.value !== sent.text;
    },
    unsaved: () => (linesNow().join("\n") === stored.join("\n") ? undefined : { stored, text: area.value }),
  };
}

function textArea(key: keyof MemoryUpdates, text: string): HTMLTextAreaElement {
  return h(
    "textarea",
    {
      class: "t-field agent-memory-field",
      "data-key": key,
      placeholder: `For example: ${EXAMPLES[key]}`,
      spellcheck: "false",
    },
    text,
  );
}

function labelled(label: string, field: HTMLElement): HTMLElement {
  return h("label", {}, h("span", { class: "t-label" }, label), field);
}

function branchLabel({ branch, agentName, archived }: BranchMemory): string {
  const name = agentName.trim();
  const isOwnName = sanitizeSlug(name) === branch;
  const label = name && !isOwnName ? `${name} (${branch})` : name || branch;
  return archived ? `${label} (graduated)` : label;
}

function branchRecord({ facts, activePlan, peerReviewFindings, filesTouched }: BranchMemory): string {
  const surest = facts
    .toSorted((a, b) => b.confidence - a.confidence || b.updatedAt - a.updatedAt)
    .slice(0, FACTS_SHOWN);
  const open = peerReviewFindings.filter(({ resolved }) => !resolved);
  const sections = [
    section(
      `Learned from sessions${facts.length > FACTS_SHOWN ? ` (${FACTS_SHOWN} of ${facts.length})` : ""}`,
      surest.map(({ category, content }) => `- [${category}] ${content}`),
    ),
    section(
      "Plan",
      activePlan.map(({ done, text }, at) => `${at + 1}. [${done ? "done" : "pending"}] ${text}`),
    ),
    section(
      "Open review findings",
      open.map(({ severity, file, issue }) => `- [${severity}] ${file || "no file"}: ${issue}`),
    ),
    section(
      "Files touched",
      filesTouched.map((path) => `- ${path}`),
    ),
  ];
  return sections.filter(Boolean).join("\n\n") || "No plan, findings or files recorded on this branch yet.";
}

function section(heading: string, lines: string[]): string {
  return lines.length > 0 ? [`${heading}:`, ...lines].join("\n") : "";
}
