import { h } from "../../../design/elements.ts";
import { type LiveTurn, liveTail } from "../shell/live-turn.ts";
import { pane, paneSlots } from "../shell/panes.ts";
import { replyRiseIn } from "../turns/entrances.ts";
import { renderMarkdown } from "../turns/markdown/blocks.ts";
import { fadeNewWords, settleFades } from "../turns/stream-fade.ts";
import { revealMore } from "./live-text-rules.ts";
import { settledLength } from "./settled-text.ts";

/**
 * The words after a running turn's newest step. Blocks that are finished are drawn once; each paint parses only what
 * comes after them, and changes only the nodes that differ, so a selection or a sideways scroll in it lasts.
 */
export class LiveNote {
  readonly node = h("div", { class: "agent-msg-text agent-note is-newest", id: "agentStreamingText" });
  readonly live: LiveTurn;
  #text = "";
  /** The beginning of the text that can't change its look any more, and how many blocks it made. */
  #prefix = "";
  #stable = 0;

  constructor(live: LiveTurn) {
    this.live = live;
  }

  /** Lets out more of the note. Answers whether words still wait. */
  paint(): boolean {
    const { live, node } = this;
    const note = liveTail(live).trimStart();
    live.revealed = revealMore(note, live.revealed);
    const text = note.slice(0, live.revealed);
    if (text !== this.#text) {
      const entering = !this.#text || !live.replyArrival;
      live.replyArrival ??= {};
      if (entering) replyRiseIn(node, live.replyArrival);
      this.#draw(text);
      // A fade repaints its pane in every frame, which holds up keys, and four of those cost the frame rate.
      const isWatched = pane() === paneSlots.focusedPane && performance.now() >= pane().view.typingUntil;
      if (isWatched) fadeNewWords(node, live);
      else live.fade = { shown: node.textContent.length, parts: [] };
    }
    return live.revealed < note.length;
  }

  #draw(text: string): void {
    if (!text.startsWith(this.#prefix)) {
      this.#prefix = "";
      this.#stable = 0;
    }
    const rest = text.slice(this.#prefix.length);
    const finished = rest.slice(0, settledLength(rest));
    const settled = finished ? [...renderMarkdown(finished).childNodes] : [];
    const growing = renderMarkdown(rest.slice(finished.length), true).childNodes;

    settleFades(this.node);
    patch(this.node, [...settled, ...growing], this.#stable);
    this.#text = text;
    this.#prefix += finished;
    this.#stable += settled.length;
  }
}

/** Makes the children from `start` on equal to `fresh`. */
function patch(parent: Node, fresh: Node[], start: number): void {
  let old: ChildNode | null = parent.childNodes[start] ?? null;
  for (const node of fresh) {
    const next: ChildNode | null = old?.nextSibling ?? null;
    if (!old) parent.appendChild(node);
    // The last one has almost always grown, and comparing it first would read it once more at every level.
    else if (node === fresh.at(-1) || !old.isEqualNode(node)) update(old, node);
    old = next;
  }
  while (old?.nextSibling) old.nextSibling.remove();
  old?.remove();
}

function update(old: ChildNode, fresh: Node): void {
  if (old instanceof Text && fresh instanceof Text) {
    if (fresh.data === old.data) return;
    if (fresh.data.startsWith(old.data)) old.appendData(fresh.data.slice(old.length));
    else old.data = fresh.data;
  } else if (old.cloneNode().isEqualNode(fresh.cloneNode())) patch(old, [...fresh.childNodes], 0);
  else old.replaceWith(fresh);
}
