/** Sound files turned into text on this computer: the list, and the way in for new ones. */

import { fieldsOf, listOf, recordsOf } from "../../../common/rules/loose-json.ts";
import { copyButtonElement, copyConfirm, writeClipboard } from "../../design/copy-button.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { menu } from "../../design/menu.ts";
import { apiSend } from "../../shared/backend-calls.ts";
import { countLabel, relTime } from "../../shared/formats.ts";
import { here } from "../../shared/platform-words.ts";
import { productEvent } from "../../shared/product-events.ts";
import { showToast } from "../../shared/toast.ts";
import { createListReader } from "./list-reader.ts";
import {
  confirmDeletion,
  type DictationList,
  emptyState,
  filterRows,
  rowAction,
  type ShowCount,
  searchText,
  whyNot,
} from "./page-parts.ts";
import { createSoundPlayer } from "./sound-player.ts";

interface Transcription {
  id: string;
  filename?: string;
  audio_path?: string;
  text?: string;
  duration_sec?: number;
  created_at?: string;
}

const EXTENSIONS = "mp3 m4a wav aac ogg opus flac caf aiff aif webm oga".split(" ");
/** An hour of speech takes minutes, and the answer comes only at its end. */
const TRANSCRIBE_MS = 4 * 60 * 60 * 1000;

export function createTranscription(showCount: ShowCount): DictationList {
  const player = createSoundPlayer();
  const dropZone = h(
    "button",
    {
      type: "button",
      class: "t-card dictation-drop",
      click: pick,
    },
    iconElement("music", 24),
    h("b", {}, "Drop audio files here"),
    h("span", {}, "MP3, M4A, WAV, AAC, FLAC, OGG, OPUS or CAF. Or click to choose files."),
  );
  const progressTitle = h("div", { class: "dictation-row__title" });
  const progress = h(
    "div",
    { class: "dictation-row", role: "status", hidden: true },
    spinnerElement("sm"),
    h(
      "div",
      { class: "dictation-row__text" },
      progressTitle,
      h("div", { class: "dictation-row__sub" }, here("On this Mac. You can keep working.")),
    ),
  );
  const list = h("div", { class: "dictation-rows" });
  const group = h("div", { class: "t-group" }, progress, list);
  const empty = emptyState("No transcriptions yet", "Drop an audio file above, or use Transcribe audio.");
  let query = "";
  /** Batches run one after another, since they share the line that shows the progress. */
  let lastBatch: Promise<void> = Promise.resolve();

  const { note, hasRead, read } = createListReader("/api/transcriptions", (answer) => {
    const rows = recordsOf(Array.isArray(answer) ? answer : listOf(fieldsOf(answer).transcriptions));
    list.replaceChildren(...(rows as unknown as Transcription[]).map(transcriptionRow));
    empty.hidden = rows.length > 0;
    showGroup();
    showCount("transcribe", rows.length);
    filterRows(list, query);
  });
  const element = h("div", {}, dropZone, group, empty, note);

  function showGroup(): void {
    group.hidden = progress.hidden && list.childElementCount === 0;
  }

  function transcriptionRow(one: Transcription): HTMLElement {
    const { id, filename, text = "" } = one;
    const name = filename || "Audio file";
    const copy = copyButtonElement({ tip: "Copy text" });
    const copyTo = (button: HTMLElement | null) => () => copyText(text, button);
    copy.addEventListener("click", copyTo(copy));
    const more = rowAction("more", "More", `More for ${name}`, ({ detail }) => {
      const items = [
        { label: "Copy text", icon: "copy" as const, act: copyTo(null) },
        "-" as const,
        {
          label: "Delete transcription…",
          icon: "trash" as const,
          danger: true,
          act: () => remove(id, filename || "this transcription"),
        },
      ];
      menu.toggle(more, () =>
        menu.open({ anchor: more, items, placement: "bottom-end", keyboard: detail === 0 }),
      );
    });
    return h(
      "div",
      { class: "dictation-row", "data-search": searchText(name, text) },
      player.buttonFor({ id, name, path: one.audio_path ?? "" }),
      h(
        "div",
        { class: "dictation-row__text" },
        h(
          "div",
          { class: "dictation-row__title" },
          h("span", { "data-tip": name }, name),
          h("small", {}, `${formatAudioDuration(one.duration_sec ?? 0)}, ${relTime(one.created_at ?? "")}`),
        ),
        h(
          "div",
          { class: "dictation-transcript", "data-tip": "Click to copy text", click: copyTo(copy) },
          text || "(empty transcription)",
        ),
      ),
      h("span", { class: "dictation-row__tools" }, copy, more),
    );
  }

  async function copyText(text: string, button: HTMLElement | null): Promise<void> {
    if (!text || !(await writeClipboard(text))) return;
    productEvent("file_transcription_action_completed", { operation: "copy", item_count: 1 });
    if (button) void copyConfirm(button);
    else showToast("Transcription copied to clipboard");
  }

  function remove(id: string, name: string): void {
    const text = "The text and its audio are removed from Tamsel. The file you picked stays where it was.";
    confirmDeletion(`Delete “${name}”?`, text, async () => {
      try {
        await apiSend("DELETE", `/api/transcriptions/${encodeURIComponent(id)}`);
        player.stop(id);
        await read();
      } catch {
        showToast("Could not delete the transcription. Try again.", "error");
      }
    });
  }

  async function pick(): Promise<void> {
    const answer = await window.zpAgent
      .pickFile({
        title: "Choose audio files to transcribe",
        properties: ["openFile", "multiSelections"],
        filters: [
          { name: "Audio files", extensions: EXTENSIONS },
          { name: "All files", extensions: ["*"] },
        ],
      })
      .catch(() => null);
    if (answer?.ok) transcribe(answer.paths ?? [answer.path]);
    else if (answer?.error) showToast(answer.error, "error");
  }

  function transcribe(paths: string[]): void {
    if (paths.length > 0) lastBatch = lastBatch.then(() => runBatch(paths));
  }

  async function runBatch(paths: string[]): Promise<void> {
    let done = 0;
    let hasLastFailed = false;
    progress.hidden = false;
    empty.hidden = true;
    showGroup();
    for (const [index, path] of paths.entries()) {
      const name = path.split(/[\\/]/).at(-1) || path;
      const place = paths.length > 1 ? ` (${index + 1} of ${paths.length})` : "";
      setText(progressTitle, `Transcribing “${name}”${place}`);
      try {
        await apiSend("POST", "/api/transcribe", { path }, TRANSCRIBE_MS);
        done++;
        hasLastFailed = false;
      } catch (error) {
        hasLastFailed = true;
        showToast(`Transcription failed for ${name}: ${whyNot(error, "no answer")}`, "error");
      }
      await read();
    }
    progress.hidden = true;
    showGroup();
    empty.hidden = !hasRead() || list.childElementCount > 0;
    // There is only one toast. Good news must not replace a failure that the user hasn't read yet.
    if (done > 0 && !hasLastFailed)
      showToast(
        paths.length > 1
          ? `${countLabel(done, "audio file")} transcribed successfully`
          : "Audio transcribed successfully",
      );
  }

  async function drop(files: File[]): Promise<void> {
    if (files.length === 0) return;
    const paths = (await Promise.all(files.map(pathOf))).filter(Boolean);
    if (paths.length > 0) transcribe(paths);
    else showToast("Could not read the dropped file path.", "error");
  }

  const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files") === true;
  element.addEventListener("dragover", (event) => {
    if (!holdsFiles(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = "copy";
    dropZone.classList.add("is-target");
  });
  element.addEventListener("dragleave", ({ relatedTarget }) => {
    if (!element.contains(relatedTarget as Node | null)) dropZone.classList.remove("is-target");
  });
  element.addEventListener("drop", (event) => {
    if (!holdsFiles(event)) return;
    event.preventDefault();
    dropZone.classList.remove("is-target");
    void drop([...(event.dataTransfer?.files ?? [])]);
  });
  window.zpBackend.onEvent(({ type }) => type === "transcription_complete" && void read());

  return {
    element,
    open: () => void read(),
    leave: () => player.stop(),
    search(next) {
      query = next;
      return filterRows(list, query);
    },
    add: () => void pick(),
  };
}

/**
 * The file's path. A file that was dragged from a web page has none, so it is saved first. Empty if that
 * fails.
 */
async function pathOf(file: File): Promise<string> {
  const own = window.zpAgent.filePath(file);
  if (own) return own;
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const saved = await window.zpAgent.saveDroppedFile({ name: file.name, bytes });
    return saved.ok ? saved.path : "";
  } catch {
    return "";
  }
}

/** "0s", "1m 5s" */
function formatAudioDuration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  return whole < 60 ? `${whole}s` : `${Math.floor(whole / 60)}m ${whole % 60}s`;
}
