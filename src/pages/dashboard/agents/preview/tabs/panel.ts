/** The upper half of the column: the strip, the toolbar, and the tab in front as its kind wants it drawn. */
import "./panel.css";
import type { Point } from "../../../../../common/contract/records/geometry.ts";
import { isSelectionKey } from "../../../../../common/rules/preview/selection.ts";
import { pathFrom } from "../../../../../common/rules/projects/folder-path.ts";
import { describe, h, setText } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import { createAgentStrip } from "../../../../shared/agent-strip.ts";
import { here } from "../../../../shared/platform-words.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { fillOnce } from "../../model/controls.ts";
import { copySelectionIn } from "../../model/copy-selection.ts";
import { emptyState, revealFile, statusNode, textButton } from "../../model/preview/controls.ts";
import type { PreviewTab, TabStatus, TabView } from "../../model/preview/tabs.ts";
import { followDrag, holdOnly, oncePerFrame } from "../column/controls.ts";
import { columnLayout } from "../column/layout.ts";
import { ENTER_EASE } from "../column/motion.ts";
import { column, isCoveringChat, isOnScreen, setOpen, toggleExpanded } from "../column-state.ts";
import { changeHands } from "./agent-tabs.ts";
import { loadPending, openExternal } from "./file-tabs.ts";
import { kindOf } from "./kinds.ts";
import { createPageBox } from "./page-box.ts";
import { activeTab, places } from "./places.ts";
import { createStrip } from "./strip.ts";
import { newBrowser } from "./web-tabs.ts";

const WINDOW_DRAG_START = 3;
const FADE_MS = 160;

export function createPanel() {
  const layout = columnLayout();
  const pane = layout.paneOf("preview");
  const strip = createStrip();
  const agentStrip = createAgentStrip(changeHands);
  const pageBox = createPageBox();
  const fileTools = createFileTools();
  const expand = iconButton("expand", "Expand preview", toggleExpanded, "agentPreviewExpand");
  const toolbar = h("div", { id: "agentPreviewToolbar", pointerdown: dragWindow });
  const content = h("div", { id: "agentPreviewDom", tabindex: -1 });
  const status = h("div", { id: "agentPreviewStatus" });
  const meta = h("div", { id: "agentPreviewMeta", hidden: true });
  const empty = emptyState(
    iconElement("globe", 28),
    "No tabs here yet",
    "Each project and worktree has its own. Those of your other chats stay open.",
    textButton("New tab", newBrowser),
  );
  const head = h(
    "div",
    {
      class: "agent-column-head",
      pointerdown: dragWindow,
      dblclick: (event: Event) => isOnBareRow(event) && toggleExpanded(),
    },
    ...strip.nodes,
    iconButton("plus", "New browser tab", newBrowser, "agentPreviewNewBrowser"),
    h("div", { class: "agent-column-room" }),
    expand,
    iconButton("x", "Close preview", () => setOpen("preview", false), "agentPreviewClose"),
  );
  pane.append(head, toolbar, agentStrip.element, content, pageBox.element, meta);
  content.addEventListener("mouseup", (event) => copySelectionIn(content, event));
  document.addEventListener("keyup", (event) => isSelectionKey(event) && copySelectionIn(content, event));
  content.addEventListener("scroll", noteScroll, { capture: true, passive: true });
  /** How far each tab's content is scrolled, which it forgets behind another tab. */
  const scrolled = new WeakMap<Node, { left: number; top: number }>();
  let shownTab: PreviewTab | undefined;
  let followed = "";

  function draw(): void {
    layout.apply();
    const tab = activeTab();
    followFile(isOnScreen("preview") ? tab : undefined);
    if (isOnScreen("preview")) {
      const hadFocus = pane.contains(document.activeElement);
      const isSameTab = tab === shownTab;
      if (tab) drawTab(tab);
      else drawEmpty();
      const keepsFocus = pane.contains(document.activeElement) && document.activeElement?.checkVisibility();
      // A button of the tab may have made way for the page that it asked for.
      if (hadFocus && !keepsFocus && isSameTab && !pageBox.element.hidden) pageBox.focus();
      // The keys of the pane must go on working when the element that had the focus has gone with its tab.
      else if (hadFocus && !keepsFocus) pane.focus({ preventScroll: true });
    } else if (!layout.isDrawn("preview")) {
      shownTab = undefined;
      pageBox.show(null);
    }
    column.unseenAgentTabs = places.strip.tabs.filter(({ unseen }) => unseen).map(({ id }) => id);
  }

  /** The main process says when the file on show is written. That of a tab behind it is compared when it comes in front. */
  function followFile({ path = "", version }: Partial<PreviewTab> = {}): void {
    const file = version ? { path, version } : null;
    if (followed === JSON.stringify(file)) return;
    followed = JSON.stringify(file);
    window.zpAgent.previewFollowFile(file);
  }

  function drawTab(tab: PreviewTab): void {
    tab.unseen = false;
    void loadPending(tab);
    strip.draw();
    agentStrip.draw(tab.agent);
    markExpandButton(expand);
    const view = tab.isOpening ? opening(tab) : kindOf(tab)?.view(tab);
    if (!view) return;
    const { body } = view;
    holdOnly(toolbar, view.toolbar ?? fileTools.drawnFor(tab, view.tools));
    pageBox.show(body === "page" ? tab : null);
    content.hidden = body === "page";
    if (body === "page") holdOnly(content, undefined);
    else fill(nodeOf(body, tab));
    meta.hidden = !view.meta;
    setText(meta, view.meta ?? "");

    if (tab !== shownTab && shownTab && body !== "page" && !layout.isMoving && !reducedMotion())
      content.animate({ opacity: [0, 1] }, { duration: FADE_MS * motionScale(), easing: ENTER_EASE });
    if (tab !== shownTab || places.wasAskedFor) view.entered?.(places.wasAskedFor);
    if (tab.wantsKeys && body === "page") pageBox.focus();
    else if (tab.wantsKeys && !pane.contains(document.activeElement)) pane.focus({ preventScroll: true });
    tab.wantsKeys = false;
    shownTab = tab;
    places.wasAskedFor = false;
  }

  /** Long content scrolls in the pane, unless it does so itself. */
  function fill(node: Node): void {
    if (content.firstChild === node) return;
    holdOnly(content, node);
    const place = scrolled.get(node) ?? { left: 0, top: 0 };
    for (const area of [content, node]) if (area instanceof Element) area.scrollTo(place);
  }

  function noteScroll({ target }: Event): void {
    const node = content.firstChild;
    if (!node || !(target instanceof Element) || ![content, node].includes(target)) return;
    scrolled.set(node, { left: target.scrollLeft, top: target.scrollTop });
  }

  function drawEmpty(): void {
    strip.draw();
    agentStrip.draw(undefined);
    markExpandButton(expand);
    holdOnly(toolbar, undefined);
    pageBox.show(null);
    content.hidden = false;
    holdOnly(content, empty);
    meta.hidden = true;
    shownTab = undefined;
  }

  function nodeOf(body: Node | TabStatus, tab: PreviewTab): Node {
    if (body instanceof Node) return body;
    status.className = `is-${body.kind}`;
    fillOnce(status, [tab.id, body.title, body.text].join("\n"), () => [statusNode(body)]);
    return status;
  }

  return { draw };
}

function opening({ label }: PreviewTab): TabView {
  return { body: { kind: "loading", title: "Opening preview", text: label } };
}

function createFileTools() {
  const words = h("bdi");
  // A path that is too long loses its start, so that the file's name stays.
  const path = h("span", { id: "agentPreviewPath", dir: "rtl" }, words);
  const extra = h("div", { class: "agent-preview-extra" });
  const buttons = [
    iconButton(
      "folder-open",
      here("Show in Finder"),
      () => revealFile(activeTab()!.path!),
      "agentPreviewReveal",
    ),
    iconButton("external", "Open in app", () => openExternal(activeTab()!), "agentPreviewOpenExternal"),
  ];
  const element = h("div", { id: "agentPreviewFileTools" }, path, extra, ...buttons);

  return {
    drawnFor(tab: PreviewTab, tools: Node | undefined): HTMLElement {
      path.dataset.tip = tab.path || tab.title || tab.label;
      setText(words, pathFrom(workFolder()?.cwd ?? "", path.dataset.tip));
      holdOnly(extra, tools);
      for (const button of buttons) button.hidden = !tab.path;
      return element;
    },
  };
}

function markExpandButton(button: HTMLElement): void {
  const isCovering = isCoveringChat();
  const icon = isCovering ? "collapse" : "expand";
  fillOnce(button, icon, () => [iconElement(icon, 14)]);
  button.ariaPressed = String(isCovering);
  button.classList.toggle("has-reply", column.unseenReply);
  if (column.unseenReply) describe(button, "Show chat, new reply", "Show chat. The agent replied.");
  else describe(button, isCovering ? "Show chat" : "Expand preview");
}

function isOnBareRow({ target }: Event): boolean {
  return !(target as Element).closest("button, form, .agent-column-tab, #agentPreviewPath");
}

/** The bare parts of the two top rows move the window, as a title bar does. */
function dragWindow(press: PointerEvent): void {
  if (press.button !== 0 || !isOnBareRow(press)) return;
  const { zpDash } = window;
  const moves = oncePerFrame((at: Point) => zpDash.winDragMove(at));
  zpDash.winDragStart({ x: press.screenX, y: press.screenY });
  followDrag(press, {
    threshold: WINDOW_DRAG_START,
    move: ({ screenX, screenY }) => moves.ask({ x: screenX, y: screenY }),
    end() {
      moves.flush();
      zpDash.winDragEnd();
    },
  });
}
