/** The button that opens the questions about a meeting. Their panel is read on first use. */
import type { AskedMeeting } from "../../../../common/rules/meetings/ask-words.ts";
import { here } from "../../../shared/platform-words.ts";
import type { Dashboard } from "../../../shared/screen.ts";
import { keepingKeys } from "../../../shared/typed-meanwhile.ts";
import { iconButton } from "../icon-button.ts";
import type { AskPanel } from "./panel.ts";

export interface AskButtonParts {
  dashboard: Pick<Dashboard, "showView">;
  /** The panel is appended to it. */
  screen: HTMLElement;
  isSeen(): boolean;
  /** The meeting on screen; null when there is none to ask about. */
  asked(): AskedMeeting | null;
}

export class AskButton {
  readonly element = iconButton("sparkle", here("Ask about this meeting (⌘J)"), () => this.toggle());
  readonly #parts: AskButtonParts;
  #panel: AskPanel | undefined;

  constructor(parts: AskButtonParts) {
    this.#parts = parts;
  }

  async toggle(): Promise<void> {
    const { dashboard, screen, asked } = this.#parts;
    if (!asked()) return;
    if (!this.#panel) {
      const { createAskPanel } = await keepingKeys(() => import("./panel.ts"));
      this.#panel ??= createAskPanel({ dashboard, toggled: () => this.#draw() });
      screen.append(this.#panel.element);
      this.follow();
    }
    if (this.#panel.isOpen()) this.#panel.close();
    else this.#panel.open();
  }

  /** Called when another meeting may be on screen. */
  follow(): void {
    this.#panel?.follow(this.#parts.asked());
  }

  /** Forgets the chat about a deleted meeting, also if the panel was never opened. */
  async forget(meetingId: string): Promise<void> {
    if (this.#panel) this.#panel.forget(meetingId);
    else (await import("./threads.ts")).storeLink(meetingId, undefined);
  }

  #draw(): void {
    const isOpen = this.#panel?.isOpen() === true;
    this.#parts.screen.classList.toggle("has-ask", isOpen);
    this.element.ariaPressed = String(isOpen);
    if (!isOpen && this.#parts.isSeen()) this.element.focus();
  }
}
