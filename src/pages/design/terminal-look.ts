/** How a terminal looks, and its colours in each theme. */
import type { ITerminalOptions, ITheme } from "@xterm/xterm";
import { type AppTheme, getTheme } from "../../common/rules/looks/agent-appearance.ts";

/**
 * Prompts such as Starship's are made of pictures that only such fonts have, and the browser looks for them in
 * no font that isn't named. All other letters come from the fonts before these.
 */
const PICTURE_FONTS = [
  "Symbols Nerd Font Mono",
  "MesloLGS NF",
  "MesloLGS Nerd Font",
  "JetBrainsMono Nerd Font",
  "FiraCode Nerd Font",
  "Hack Nerd Font",
  "CaskaydiaCove Nerd Font",
  "PowerlineSymbols",
];

export const TERMINAL_LOOK: ITerminalOptions = {
  fontFamily: `Menlo, Monaco, "SF Mono", SFMono-Regular, Consolas, monospace, "${PICTURE_FONTS.join('", "')}"`,
  fontSize: 13,
  lineHeight: 1.2,
  // Many programs bring colours of their own, which they chose for a black ground.
  minimumContrastRatio: 4.5,
};

export const TERMINAL_COLOURS: Readonly<Record<AppTheme, ITheme>> = {
  tamsel: {
    background: "#141110",
    foreground: "#e4e4e4",
    cursor: "#8fdcaa",
    cursorAccent: "#141110",
    selectionBackground: "#3e3a37",
    black: "#141110",
    red: "#ef7373",
    green: "#74d596",
    yellow: "#e6c56a",
    blue: "#9fb4d8",
    magenta: "#c69aef",
    cyan: "#65ced4",
    white: "#e4e4e4",
    brightBlack: "#7a7a7a",
    brightRed: "#ff8d8d",
    brightGreen: "#91e4ac",
    brightYellow: "#f4d77f",
    brightBlue: "#b8c8e4",
    brightMagenta: "#d7aff7",
    brightCyan: "#8ee2e5",
    brightWhite: "#ffffff",
  },
  // Programs expect a dark ground. Here black and white are both dark enough to be read, and bold text is darker still.
  light: {
    background: "#ffffff",
    foreground: "#23201b",
    cursor: "#3f6b4f",
    cursorAccent: "#ffffff",
    selectionBackground: "#d6dfd6",
    black: "#23201b",
    red: "#a83f2c",
    green: "#2c6f36",
    yellow: "#82540f",
    blue: "#3f68a8",
    magenta: "#7a34b0",
    cyan: "#1f6f78",
    white: "#5f594f",
    brightBlack: "#6a6357",
    brightRed: "#93311f",
    brightGreen: "#245c2c",
    brightYellow: "#6e460a",
    brightBlue: "#2f5592",
    brightMagenta: "#652a94",
    brightCyan: "#175a62",
    brightWhite: "#4f493f",
  },
  ubuntu: {
    background: "#300a24",
    foreground: "#ffffff",
    cursor: "#ffffff",
    cursorAccent: "#300a24",
    selectionBackground: "#5c1e48",
    black: "#2e3436",
    red: "#cc0000",
    green: "#4e9a06",
    yellow: "#c4a000",
    blue: "#3465a4",
    magenta: "#75507b",
    cyan: "#06989a",
    white: "#d3d7cf",
    brightBlack: "#555753",
    brightRed: "#ef2929",
    brightGreen: "#8ae234",
    brightYellow: "#fce94f",
    brightBlue: "#729fcf",
    brightMagenta: "#ad7fa8",
    brightCyan: "#34e2e2",
    brightWhite: "#eeeeec",
  },
  green: {
    background: "#000000",
    foreground: "#71e949",
    cursor: "#8bff5c",
    cursorAccent: "#000000",
    selectionBackground: "#2f5f22",
    black: "#000000",
    red: "#ef5350",
    green: "#71e949",
    yellow: "#e6c56a",
    blue: "#6fa8ff",
    magenta: "#c99bff",
    cyan: "#5ad1d1",
    white: "#c9f5b6",
    brightBlack: "#3a6a2a",
    brightRed: "#ff6f6f",
    brightGreen: "#8bff5c",
    brightYellow: "#f4d77f",
    brightBlue: "#9cc4ff",
    brightMagenta: "#e0b6ff",
    brightCyan: "#8ee2e5",
    brightWhite: "#e9ffdc",
  },
};

/**
 * Calls `paint` with the theme's colours, now and whenever the theme changes. Returns the function that ends
 * this.
 */
export function followTerminalColours(paint: (colours: ITheme) => void): () => void {
  const root = document.documentElement;
  const follow = () => paint(TERMINAL_COLOURS[getTheme(root.dataset.agentTheme).id]);
  const observer = new MutationObserver(follow);
  observer.observe(root, { attributeFilter: ["data-agent-theme"] });
  follow();
  return () => observer.disconnect();
}
