/** What all viewers share: reading the file, the switch between its views, the Edit button and the reader's place. */
import "./viewers.css";
import type { PreviewFile } from "../../../../common/contract/records/preview.ts";
import { baseName, kindForPath } from "../../../../common/rules/preview/file-kinds.ts";
import { NOT_UTF8 } from "../../../../common/rules/preview/text-form.ts";
import { h } from "../../../design/elements.ts";
import { segmented } from "../../../design/segmented.ts";
import { guarded } from "../../../shared/guarded.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { here } from "../../../shared/platform-words.ts";
import { flashNote } from "../model/notes.ts";
import { redrawPreview } from "../model/preview/column.ts";
import { failure, textButton } from "../model/preview/controls.ts";
import type {
  OpenSettings,
  PreviewTab,
  TabKind,
  TabStatus,
  TabView,
  UnsavedEdit,
} from "../model/preview/tabs.ts";

export interface Viewer {
  /** The labels of the file's views by their names, the first view first. The view "diff" shows its changes. */
  views?(file: PreviewFile): Record<string, string>;
  /** Runs once for a version of the file and a view, and not at every drawing of the column. */
  draw(open: OpenFile): TabView | Promise<TabView>;
  /** What is said while the first version is drawn. Any later one is drawn behind the last. */
  drawing?(open: OpenFile): Omit<TabStatus, "kind">;
  /** Starts the editor. */
  edit?(open: OpenFile): void;
}

/** A tab's file, and what is shown of it. */
export class OpenFile {
  readonly tab: PreviewTab;
  file!: PreviewFile;
  view = "";
  /** The line to scroll to, until a view with lines has done so. */
  line = 0;
  /** Takes the place of every view while the user edits. */
  editor: TabView | undefined;
  /** The editor goes on with what was typed before the page was loaded. */
  isResumed = false;
  readonly #viewer: Viewer;
  #drawn: TabView;
  #switch: Node | undefined;
  #reading: unknown;
  /** What is drawn next is the file's new version, and belongs where the reader is. */
  #keepsPlace = false;

  constructor(tab: PreviewTab, viewer: Viewer) {
    this.tab = tab;
    this.#viewer = viewer;
    this.#drawn = { body: { kind: "loading", title: "Opening preview", text: tab.label } };
  }

  get shown(): TabView {
    return this.editor ?? this.#drawn;
  }

  /** Reads the file, and draws it if it has changed. Returns false if it can't be shown. */
  async read({ preferDiff, line = 0, view: asked }: OpenSettings = {}): Promise<boolean> {
    const reading = answerOf(window.zpAgent.previewReadFile({ path: this.tab.path! }));
    this.#reading = reading;
    const answer = await reading;
    if (reading !== this.#reading) return false;
    this.#reading = undefined;
    this.tab.version = "version" in answer ? answer.version : undefined;
    if (!answer.ok || answer.kind === "unsupported") {
      const isTooLarge = "code" in answer && answer.code === "too_large";
      const [title, text] = answer.ok
        ? ["No preview for this file type", here("Find the file in Finder instead.")]
        : [isTooLarge ? "File is too large to preview" : "Preview unavailable", answer.error];
      this.show({ body: failure(this.tab, title, text || "This file could not be read.") });
      return false;
    }
    const isSame = this.#drawn.body instanceof Node && versionOf(this.file) === versionOf(answer);
    const views = Object.keys(this.#viewer.views?.(answer) ?? {});
    const before = asked || this.view;
    const wantsDiff = answer.diff !== "" && (preferDiff || answer.missing || before === "diff");
    // A viewer that names no views, as that of a workbook, has a view for each of its sheets.
    const kept = before !== "diff" && (views.length === 0 || views.includes(before)) ? before : "";
    const view = wantsDiff ? "diff" : kept || views.find((name) => name !== "diff") || "";
    if (isSame && view === this.view && !line) return true;
    Object.assign(this, { file: answer, line });
    this.setView(view);
    return true;
  }

  /** Shows the file's new version, where the reader is. */
  async refresh(): Promise<void> {
    if (this.editor || this.#reading) return;
    const before = this.file;
    this.#keepsPlace = true;
    await this.read();
    if (this.file === before) this.#keepsPlace = false;
  }

  /**
   * Opens the editor on an unsaved edit. Reads no file: that may be gone, but what was typed must be there.
   */
  resume({ text, size, mtimeMs }: UnsavedEdit): void {
    const { path = "" } = this.tab;
    const [name, kind] = [baseName(path), kindForPath(path)];
    this.file = { path, name, kind, missing: false, size, mtimeMs, diff: "", content: text };
    this.isResumed = true;
    this.#viewer.edit?.(this);
  }

  setView(view: string): void {
    const views = Object.entries(this.#viewer.views?.(this.file) ?? {});
    const options = views.map(([value, label]) => ({ value, label }));
    this.view = view;
    this.#switch =
      options.length > 1
        ? segmented(h("div", { class: "t-seg--sm", "aria-label": "View" }), {
            options,
            value: view,
            onChange: (value) => this.#draw(value),
          }).el
        : undefined;
    this.#draw(view);
  }

  show(drawn: TabView): void {
    const [last, fresh] = [scrollerOf(this.#drawn), scrollerOf(drawn)];
    if (this.#keepsPlace && last && fresh && fresh !== last) {
      const place = { left: last.scrollLeft, top: last.scrollTop };
      whenShown(fresh, () => fresh.scrollTo(place));
    }
    this.#keepsPlace = false;
    // Otherwise its keys would no longer scroll, and what is typed over it would not reach the message box. Whoever has
    // pressed something else by then stays there.
    if (fresh && fresh !== last && last?.contains(document.activeElement))
      whenShown(fresh, () => document.activeElement?.contains(fresh) && fresh.focus({ preventScroll: true }));
    // A view that has changed in place, such as that of a log, goes on where it is.
    const isSame = drawn.body === this.#drawn.body;
    this.#drawn = isSame ? { ...drawn, entered: this.#drawn.entered } : keepingPlace(drawn);
    redrawPreview();
  }

  /**
   * A button that starts the editor. The file is read again first, so the editor gets it as it is on disk.
   */
  editButton(tip: string, start: () => void, label = "Edit"): HTMLElement {
    const button = textButton(
      label,
      async () => {
        if (!(await this.read()) || this.editor) return;
        if (this.file.missing) flashNote("That file no longer exists.", "error");
        else if (this.file.notUtf8) flashNote(NOT_UTF8, "error");
        else start();
      },
      "ghost",
    );
    button.dataset.tip = tip;
    button.hidden = this.file.missing;
    return button;
  }

  #draw(view: string): void {
    const { file, tab } = this;
    this.view = view;
    tab.view = view;
    const failed = () => ({ body: failure(tab, "Preview unavailable", "This file could not be drawn.") });
    const drawn = guarded(() => this.#viewer.draw(this)) ?? failed();
    if (!(drawn instanceof Promise)) {
      this.#showWithSwitch(drawn);
      return;
    }
    const { body } = this.#drawn;
    const status = this.#viewer.drawing?.(this);
    if (status && !(body instanceof Node) && body !== "page")
      this.show({ body: { kind: "loading", ...status } });
    void drawn.catch(failed).then((done) => this.file === file && this.#showWithSwitch(done));
  }

  /** The switch stays in its place, so that it keeps the focus. */
  #showWithSwitch(drawn: TabView): void {
    const holder = this.#switch?.parentElement ?? h("div", { class: "agent-viewer-tools" }, this.#switch);
    while (holder.lastChild && holder.lastChild !== this.#switch) holder.lastChild.remove();
    if (drawn.tools) holder.append(drawn.tools);
    this.show({ ...drawn, tools: holder });
  }
}

export function fileKind(viewer: Viewer): TabKind {
  const files = new WeakMap<PreviewTab, OpenFile>();
  function fileOf(tab: PreviewTab): OpenFile {
    if (!files.has(tab)) files.set(tab, new OpenFile(tab, viewer));
    return files.get(tab)!;
  }
  return {
    open(tab, settings) {
      if (settings.unsaved) fileOf(tab).resume(settings.unsaved);
      else void fileOf(tab).read(settings);
    },
    refresh: (tab) => void files.get(tab)?.refresh(),
    view: (tab) => fileOf(tab).shown,
  };
}

export const metaLine = (...pieces: (string | false)[]) => pieces.filter(Boolean).join("  |  ");

/** An element forgets how far it was scrolled when its tab goes behind another. */
export function keepingPlace(view: TabView): TabView {
  const places = new Map<Element, { left: number; top: number }>();
  const note = ({ target }: Event) =>
    target instanceof Element && places.set(target, { left: target.scrollLeft, top: target.scrollTop });
  if (view.body instanceof Node) view.body.addEventListener("scroll", note, { capture: true, passive: true });
  return {
    ...view,
    entered(byUser) {
      for (const [element, place] of places)
        if (!element.scrollTop && !element.scrollLeft) element.scrollTo(place);
      view.entered?.(byUser);
    },
  };
}

/** The area in which a view scrolls, which the keyboard can reach. */
export function scrollArea(label: string, ...content: Node[]): HTMLElement {
  return h("div", { class: "agent-viewer", role: "group", tabindex: 0, "aria-label": label }, ...content);
}

export function scrollerOf({ body }: TabView): HTMLElement | null {
  if (!(body instanceof HTMLElement)) return null;
  return body.matches(".agent-viewer") ? body : body.querySelector(".agent-viewer");
}

/** A node that a viewer returns is in the page one frame later, once the column has been drawn. */
export function whenShown(node: Element, run: () => void): void {
  const observer = new ResizeObserver(() => {
    if (!node.clientHeight) return;
    observer.disconnect();
    run();
  });
  observer.observe(node);
}

const versionOf = (file: PreviewFile | undefined) =>
  `${file?.path}:${file?.size}:${file?.mtimeMs}:${file?.diff}`;
