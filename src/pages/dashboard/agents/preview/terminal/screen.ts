/** One terminal's emulator: it draws the output, each chunk once and in order, and sends the keys. */
import "@xterm/xterm/css/xterm.css";
import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { type ITerminalOptions, type ITheme, Terminal } from "@xterm/xterm";
import type { Answer } from "../../../../../common/contract/answers.ts";
import type { TerminalChunk, TerminalReplay } from "../../../../../common/contract/records/terminals.ts";
import { h } from "../../../../design/elements.ts";
import { TERMINAL_LOOK } from "../../../../design/terminal-look.ts";
import { copyText } from "../../../../shared/clipboard.ts";
import { command, commandShift } from "../../../../shared/key-presses.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { onMac } from "../../../../shared/platform-words.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { isCloseShellKey } from "./close-key.ts";

const SETTINGS: ITerminalOptions = {
  ...TERMINAL_LOOK,
  linkHandler: { activate: openLink },
  cursorBlink: true,
  macOptionIsMeta: true,
  rightClickSelectsWord: true,
  scrollback: 10_000,
  // The emulator's `unicode` is refused without it.
  allowProposedApi: true,
};

const CONTROL_CHARACTERS = /[^\P{Cc}\t\n\r]/gu;

/** How a screen reaches its terminal. */
export interface TerminalLine {
  attach(id: string): Promise<Answer<TerminalReplay>>;
  write(id: string, data: string): void;
  resize(id: string, cols: number, rows: number): void;
  /** Paints now, and again when the colours change. Returns how to end that. */
  followColours(paint: (colours: ITheme) => void): () => void;
  /** Adds links other than those to web addresses. */
  addLinks?(terminal: Terminal, id: string): void;
}

export class Screen {
  /** The mark leaves keys such as Ctrl+R to the shell, which the application menu would take. */
  readonly element = h("div", { class: "agent-shell-screen", "data-takes-control-keys": true });
  readonly #id: string;
  readonly #line: TerminalLine;
  readonly #terminal = new Terminal(SETTINGS);
  readonly #fit = new FitAddon();
  #lastSeq = 0;
  /** What is pushed while the replay is awaited. Drawn at once, it would make the replay look old. */
  #held: TerminalChunk[] | null = [];
  #isReplaying = true;
  #isMuted = false;
  /**
   * Whether the emulator can be seen. Only then does it get a new size: out of sight it would put that off,
   * and take the scrolling that follows for the user's own.
   */
  #isInSight = true;
  #draw: (() => void) | null = null;
  readonly #sight = new IntersectionObserver((changes) => {
    this.#isInSight = changes.at(-1)!.isIntersecting;
    if (!this.#isInSight) return;
    this.#draw?.();
    this.fit();
  });
  readonly #stopColours: () => void;

  constructor(id: string, line: TerminalLine) {
    this.#id = id;
    this.#line = line;
    this.#stopColours = line.followColours((colours) => {
      this.#terminal.options.theme = colours;
      this.element.style.background = colours.background!;
    });
    this.element.addEventListener("paste", (event) => this.#paste(event), true);
    this.#terminal.loadAddon(this.#fit);
    // By itself, the emulator gives an emoji one column. Programs count two.
    this.#terminal.loadAddon(new Unicode11Addon());
    this.#terminal.unicode.activeVersion = "11";
    this.#terminal.loadAddon(new WebLinksAddon(openLink));
    line.addLinks?.(this.#terminal, id);
    this.#terminal.attachCustomKeyEventHandler((event) => this.#isForShell(event));
    this.#terminal.onData((data) => this.#isMuted || line.write(id, data));
    this.#terminal.onResize(({ cols, rows }) => this.#isReplaying || line.resize(id, cols, rows));
  }

  /**
   * Output can ask the terminal questions, such as where its cursor is. Those in output that an earlier page has drawn
   * were answered then, and a second answer would arrive as typing.
   */
  async attach({ wasDrawnBefore }: { wasDrawnBefore: boolean }): Promise<void> {
    const replay = await answerOf(this.#line.attach(this.#id));
    this.#draw = () => this.#replay(replay, wasDrawnBefore);
    if (this.#isInSight) this.#draw();
  }

  #replay(replay: Answer<TerminalReplay>, wasDrawnBefore: boolean): void {
    this.#draw = null;
    if (replay.ok) this.#terminal.resize(replay.cols, replay.rows);
    else this.#terminal.write(`\r\n[tamsel] ${replay.error || "Terminal session not found"}`);
    const held = this.#held ?? [];
    this.#held = null;
    this.#isMuted = wasDrawnBefore;
    for (const chunk of replay.ok ? replay.chunks : []) this.write(chunk);
    this.#terminal.write("", () => {
      this.#isMuted = false;
      this.#isReplaying = false;
      this.fit();
    });
    for (const chunk of held) this.write(chunk);
  }

  write(chunk: TerminalChunk): void {
    if (this.#held) return void this.#held.push(chunk);
    if (chunk.seq <= this.#lastSeq) return;
    this.#lastSeq = chunk.seq;
    this.#terminal.write(chunk.data, () => {
      // A replay may be thousands of chunks, and its last one speaks for all.
      if (!this.#isReplaying || chunk.seq === this.#lastSeq)
        window.zpAgent.terminalDrawn(this.#id, chunk.seq);
    });
  }

  /** The emulator measures its letters as it opens, so it opens only where it can be seen. */
  fit(): void {
    if (this.element.offsetHeight === 0) return;
    if (!this.#terminal.element) {
      this.#terminal.open(this.element);
      // The emulator watches this element too. It began first, so it is told first.
      this.#sight.observe(this.element.querySelector(".xterm-screen")!);
    }
    if (!this.#isReplaying && this.#isInSight) this.#fit.fit();
  }

  focus(): void {
    this.#terminal.focus();
  }

  type(text: string): void {
    if (text) this.#line.write(this.#id, text);
  }

  /** The last lines that hold something, the oldest first. A line that was wrapped counts as one. */
  lastLines(count: number): string[] {
    const { active: buffer } = this.#terminal.buffer;
    const lines: string[] = [];
    let rest = "";
    for (let at = buffer.length - 1; at >= 0 && lines.length < count; at--) {
      const line = buffer.getLine(at)!;
      rest = line.translateToString() + rest;
      if (line.isWrapped) continue;
      if (rest.trim()) lines.unshift(rest.trimEnd());
      rest = "";
    }
    return lines;
  }

  dispose(): void {
    this.#stopColours();
    this.#sight.disconnect();
    this.#terminal.dispose();
    this.element.remove();
  }

  /**
   * A page's Copy button can put more on the clipboard than it shows. The sign that ends a paste, hidden in the text,
   * would have the shell run what follows at once. So no control characters get through but tabs and line ends.
   */
  #paste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.#terminal.paste((event.clipboardData?.getData("text/plain") ?? "").replace(CONTROL_CHARACTERS, ""));
  }

  #isForShell(event: KeyboardEvent): boolean {
    if (command("t")(event) || isCloseShellKey(event)) return false;
    const isCopy = !onMac() && commandShift("c")(event);
    if (isCopy && event.type === "keydown" && this.#terminal.hasSelection())
      void copyText(this.#terminal.getSelection());
    return !isCopy;
  }
}

/** Both for an address in the text, and for one that the program has put behind other words. */
async function openLink(_event: MouseEvent, address: string): Promise<void> {
  (await previewColumn()).openUrl(address);
}
