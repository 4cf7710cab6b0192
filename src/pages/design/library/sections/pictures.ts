/*
 * Shows a hand-made drawing and one live xterm terminal for each theme. The drawing is plain SVG
 * markup, while the terminals need two steps: samples leaves an empty place for each theme, then
 * wire opens a terminal in it and writes the same prepared lines. Both steps walk THEMES in the
 * same order, which is what pairs a place with its colours.
 */
import "@xterm/xterm/css/xterm.css";
import { Terminal } from "@xterm/xterm";
import { THEMES } from "../../../../common/rules/looks/agent-appearance.ts";
import { TERMINAL_COLOURS, TERMINAL_LOOK } from "../../terminal-look.ts";
import { sampleDrawing } from "../sample-drawing.ts";
import { caption, each, findAll, type Section, sample } from "../section.ts";

export const drawings: Section = {
  id: "drawings",
  label: "Drawings",
  icon: "branch",
  about:
    "Made by hand, for what no layout could arrange. Their colours carry meaning, so a theme changes only the font and the ground.",
  samples: () => [
    sample(
      `<div class="drawing">${sampleDrawing().svg()}</div>`,
      [
        'new HandDrawing("road", "The road of a message", "In words…")',
        '  .node(box, { id: "ask", title: "Your message" }, { tone: "solid", badge: 1 })',
        '  .edge("ask", "save", { sides: "bt", label: "Enter", chip: true })',
        "  .svg();",
      ].join("\n"),
    ),
  ],
};

/**
 * Wraps text in an ANSI colour sequence and then resets all attributes, so a colour cannot run on
 * into the next text.
 */
const colour = (code: string, text: string) => `\x1b[${code}m${text}\x1b[m`;
/**
 * The order is the ANSI one, because the position is added to the first code: blue is at 4, giving
 * 34 from 30 and 94 from 90.
 */
const NAMES = ["black", "red", "green", "yellow", "blue", "violet", "cyan", "white"];
const colours = (first: number) => NAMES.map((name, at) => colour(`${first + at}`, name)).join(" ");

const LINES = [
  `${colour("1;32", "you@home")}:${colour("1;34", "~/shop")}$ npm test`,
  `${colour("32", "✔ the cart keeps its rows")} ${colour("90", "(3 ms)")}`,
  `${colour("31", "✖ totals are rounded")}`,
  `${colour("33", "warning")} 2 packages are old`,
  colours(30),
  colours(90),
  "$ ",
];

export const terminals: Section = {
  id: "terminals",
  label: "Terminal",
  icon: "terminal",
  about:
    "An agent's terminal goes with the theme, and the user's own shells are always green. Colours that a program brings are drawn stronger where they would be too faint.",
  samples: () => [
    sample(
      `<div class="terminals">${each(THEMES, ({ id, name }) => `<div>${caption(name)}<div data-terminal="${id}"></div></div>`)}</div>`,
      "followTerminalColours((colours) => (terminal.options.theme = colours));",
    ),
  ],
  wire(root) {
    for (const [index, { id }] of THEMES.entries()) {
      const theme = TERMINAL_COLOURS[id];
      const place = findAll(root, "[data-terminal]")[index]!;
      place.style.background = theme.background!;
      // Theme and size come after the spread, so they win over the same keys in TERMINAL_LOOK. The
      // row of colour names takes 45 cells, as escape codes have no width, so it just fits the 46
      // columns.
      const terminal = new Terminal({ ...TERMINAL_LOOK, theme, cols: 46, rows: LINES.length });
      terminal.open(place);
      // A terminal by default takes "\n" as a move down only; the "\r" brings the cursor back to
      // the first column.
      terminal.write(LINES.join("\r\n"));
    }
  },
};
