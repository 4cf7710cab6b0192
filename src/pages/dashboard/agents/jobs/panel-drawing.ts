/**
 * The list is drawn every few seconds, and keeps each node that would come out the same, with its focus and selection.
 */
import { h, setText } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { KeptRows, placeRows } from "../turns/kept-rows.ts";

type Piece = HTMLElement | false | "" | undefined;

export interface PanelButton {
  text: string;
  /** For click analytics. */
  name: string;
  run(): unknown;
  look?: "plain" | "link";
  icon?: IconName;
  spoken?: string;
  busy?: boolean;
  expanded?: boolean;
}

export class PanelDrawing {
  readonly now = Date.now();
  readonly rows: KeptRows;

  constructor(earlier?: PanelDrawing) {
    this.rows = new KeptRows(earlier?.rows);
  }

  box(key: string, className: string, ...pieces: Piece[]): HTMLElement {
    const box = this.rows.keep(`${key} ${className}`, [], () => h("div", { class: className }));
    placeRows(
      box,
      pieces.flatMap((piece) => piece || []),
    );
    return box;
  }

  text(key: string, className: string, text: string, tip = ""): HTMLElement {
    const build = () => h("span", { class: className, "data-tip": tip || null });
    const node = this.rows.keep(`${key} ${className}`, [tip], build);
    setText(node, text);
    return node;
  }

  /** A button is known by its key, also when its words change, so that a press leaves the focus on it. */
  button(
    key: string,
    { text, name, run, look = "plain", icon, spoken, busy, expanded }: PanelButton,
  ): HTMLElement {
    const button = this.rows.keep(`${key} button`, [look, icon], () =>
      h(
        "button",
        { type: "button", class: `t-btn t-btn--sm t-btn--${look}` },
        icon && iconElement(icon, 12),
        h("span"),
      ),
    ) as HTMLButtonElement;
    setText(button.lastChild, text);
    button.onclick = run;
    button.disabled = busy ?? false;
    button.dataset.analyticsId = name;
    button.ariaLabel = spoken ?? null;
    button.ariaExpanded = expanded === undefined ? null : String(expanded);
    return button;
  }
}
