/** What can be done with one artifact. */
import type { Point } from "../../../../../common/contract/records/geometry.ts";
import type {
  ArtifactFolder,
  ArtifactIcon,
  ArtifactItem,
} from "../../../../../common/contract/records/outputs.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import type { IconName } from "../../../../design/icons.ts";
import { type MenuItem, menu } from "../../../../design/menu.ts";
import { copyText } from "../../../../shared/clipboard.ts";
import { monthDay } from "../../../../shared/formats.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { here } from "../../../../shared/platform-words.ts";
import { addressOf } from "../../model/chats/listed-chats.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { chatBodyOf } from "../../model/chats/selection.ts";
import { flashNote } from "../../model/notes.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { revealFile, textButton } from "../../model/preview/controls.ts";
import { announce } from "../../model/view-events.ts";
import { copyButton } from "../../turns/copy-button.ts";
import { renderMarkdown } from "../../turns/markdown/blocks.ts";
import { applySavedAnswers, setAnswerSaved } from "../../turns/save-answer.ts";

const COPY_LABELS = { answer: "Copy this answer", table: "Copy table", chart: "Copy chart data" };
const MAX_NAME_CHARS = 120;
const MAX_FILE_NAME_CHARS = 80;

export const ICONS: Record<ArtifactIcon, IconName> = {
  answer: "bookmark",
  pdf: "file",
  file: "file",
  markdown: "note",
  browser: "globe",
  slides: "window",
  spreadsheet: "table",
  csv: "table",
  table: "table",
  image: "image",
  chart: "image",
  folder: "folder",
};

/** An artifact that exists only inside the chat's answers, and has no file. */
export type InChat = Extract<ArtifactItem, { source: string }>;
export type Item = ArtifactItem | ArtifactFolder["items"][number];

export const isInChat = (item: Item): item is InChat => "source" in item;

export function artifactContent(chatId: string, { kind, source }: InChat): HTMLElement {
  const markdown = kind === "chart" ? `\`\`\`chart\n${source}\n\`\`\`` : source;
  return h("div", { class: "agent-msg-text" }, renderMarkdown(markdown, chatBodyOf(chatId)?.cwd ?? ""));
}

export async function openInTab(chatId: string, item: Item): Promise<void> {
  const column = await previewColumn();
  if (!isInChat(item)) return void (await column.openPath(item.path, { label: item.name }));
  const { id, name, type, at, kind, icon, source } = item;
  const head = h(
    "div",
    { class: "agent-artifact-doc-head" },
    h(
      "div",
      { class: "agent-artifact-words" },
      h("b", {}, name),
      h("span", {}, [type, ago(at)].filter(Boolean).join("  ·  ")),
    ),
    textButton("Show in chat", () => showInChat(chatId, item)),
    copyButton(COPY_LABELS[kind], () => source),
  );
  const node = h("article", { class: "agent-artifact-doc" }, head, artifactContent(chatId, item));
  column.openCustom({
    id: `artifact:${chatId}:${id}`,
    label: name,
    icon: ICONS[icon],
    render: () => node,
  });
}

export async function showInChat(chatId: string, { userId }: InChat): Promise<void> {
  await openChat(chatId);
  announce({ kind: "turn-asked", chatId, userId });
}

export function openArtifactMenu(
  chatId: string,
  item: Item,
  open: () => unknown,
  spot: { point: Point; keyboard: boolean },
): void {
  const entry = (label: string, id: string, act: () => unknown) => ({
    label,
    act,
    analyticsId: `artifacts_menu_${id}`,
  });
  const items: MenuItem[] = [
    item.kind === "folder"
      ? entry("Open", "open_folder", open)
      : entry("Open in a new tab", "open_tab", open),
  ];
  if (isInChat(item)) {
    items.push(
      entry("Show in chat", "show_in_chat", () => showInChat(chatId, item)),
      entry(COPY_LABELS[item.kind], "copy", () => copy(item.source, "Copied.")),
    );
    const answer = { id: item.messageId, text: "", model: "", userId: "", at: 0 };
    if (item.kind === "answer")
      items.push(
        entry("Save as a Markdown file…", "save_file", () => saveAnswerFile(item)),
        entry("Rename…", "rename", () => renameSavedAnswer(chatId, item)),
        "-",
        {
          ...entry("Remove from Artifacts", "remove", () => setAnswerSaved(chatId, answer, false)),
          danger: true,
        },
      );
  } else {
    if (item.kind === "file")
      items.push(entry("Open in its own app", "open_app", () => openInApp(item.path)));
    items.push(
      entry(here("Show in Finder"), "reveal", () => revealFile(item.path)),
      "-",
      entry("Copy path", "copy_path", () => copy(item.path, "Path copied.")),
    );
  }
  menu.open({ ...spot, items });
}

/** "now", "4m", "3h", "2d", "Oct 3" */
export function ago(at: number, now = Date.now()): string {
  if (!at) return "";
  const seconds = Math.round((now - at) / 1000);
  const minutes = Math.round(seconds / 60);
  const hours = Math.round(minutes / 60);
  const days = Math.round(hours / 24);
  if (seconds < 60) return "now";
  if (minutes < 60) return `${minutes}m`;
  if (hours < 24) return `${hours}h`;
  return days < 7 ? `${days}d` : monthDay(at);
}

async function copy(text: string, confirmation: string): Promise<void> {
  if (await copyText(text)) flashNote(confirmation);
  else flashNote("Could not copy. Try again.", "error");
}

async function openInApp(path: string): Promise<void> {
  const answer = await answerOf(window.zpAgent.openPath(path));
  if (!answer.ok) flashNote(answer.error || "That file is gone.", "error");
}

async function saveAnswerFile({ name, source }: InChat): Promise<void> {
  const stem = name
    .replaceAll(/[^\p{L}\p{M}\p{N}._ -]/gu, "-")
    .replaceAll(/ +/g, " ")
    .trim()
    .slice(0, MAX_FILE_NAME_CHARS);
  const answer = await answerOf(
    window.zpAgent.chatSaveExport({ filename: `${stem || "answer"}.md`, text: source, title: "Save answer" }),
  );
  if (answer.ok) flashNote(here("Saved. It is shown in Finder."));
  else if (!("canceled" in answer && answer.canceled))
    flashNote(answer.error || "The file could not be saved.", "error");
}

function renameSavedAnswer(chatId: string, { name, messageId: id }: InChat): void {
  const field = h("input", {
    class: "t-field",
    "aria-label": "Name",
    maxlength: MAX_NAME_CHARS,
    value: name,
  });
  async function rename(): Promise<boolean> {
    const address = addressOf(chatId);
    const answer =
      address &&
      (await answerOf(
        window.zpAgent.chatSavedAnswer({ ...address, action: "rename", id, title: field.value }),
      ));
    if (answer?.ok) applySavedAnswers(chatId, answer.savedAnswers);
    else flashNote(answer?.error || "It could not be renamed.", "error");
    return answer?.ok === true;
  }
  dialog.open({
    title: "Rename saved answer",
    text: "The name shown in Artifacts. The answer itself stays as it is.",
    body: field,
    buttons: [
      { label: "Cancel", cancel: true, analyticsId: "artifacts_rename_cancel" },
      { label: "Rename", primary: true, default: true, analyticsId: "artifacts_rename_save", act: rename },
    ],
    onOpen({ buttons: [, button] }) {
      field.select();
      field.addEventListener("input", () => button!.toggleAttribute("disabled", !field.value.trim()));
    },
  });
}
