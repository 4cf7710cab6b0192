/** Our own drawings of the agent CLIs' marks, in a box of 24 units. */
import type { AgentCli } from "../../common/rules/clis/agent-clis.ts";

const STARBURST =
  "M10.45 9.32 8.39 1.5 9.19 0.74 10.26 1.04 12.08 8.9 14.02 2.51 14.98 2.25 15.63 3.01 13.57 9.33 18.73 3.68 19.78 3.94 20.08 4.98 14.68 10.45 21.36 8.78 22.09 9.48 21.78 10.45 15.1 12 23.16 13.77 23.45 14.85 22.68 15.68 14.72 13.48 19.49 17.85 19.31 18.82 18.36 19.06 13.64 14.63 16.08 22.11 15.33 22.9 14.27 22.66 12.14 15.1 10.77 22.02 9.8 22.37 9.05 21.66 10.59 14.76 5.2 21.02 4.1 20.77 3.74 19.71 9.37 13.64 2.94 15.48 2.2 14.81 2.48 13.85 8.9 12.08 1.6 10.54 1.28 9.53 2.01 8.76 9.28 10.52 4.15 5.64 4.37 4.64 5.37 4.38z";
const KNOT =
  "M14.48 2.73A5.6 5.6 0 0 1 21.27 9.52A5.6 5.6 0 0 1 18.79 18.79A5.6 5.6 0 0 1 9.52 21.27A5.6 5.6 0 0 1 2.73 14.48A5.6 5.6 0 0 1 5.21 5.21A5.6 5.6 0 0 1 14.48 2.73zM6.3 9.1l1.6-1 2.4 3.9-2.4 3.9-1.6-1L8.1 12zM12.2 14h5.6v1.9h-5.6z";
const ARCH =
  "M12 2c3.6 0 4.8 4.2 6.2 9 1.2 4.2 2.4 7.2 4.6 9.3 1 1-.1 2.2-1.4 1.4C16.8 18.9 16.4 13.2 12 13.2S7.2 18.9 2.6 21.7c-1.3.8-2.4-.4-1.4-1.4C3.4 18.2 4.6 15.2 5.8 11 7.2 6.2 8.4 2 12 2z";
const LOOP =
  "M7 4.5c2 0 3.5 1.4 5 3.5 1.5-2.1 3-3.5 5-3.5 3.9 0 6.5 5.3 6.5 9.7 0 3.2-1.5 5.3-4.2 5.3-2.9 0-4.5-2.6-7.3-7.2-2.8 4.6-4.4 7.2-7.3 7.2C2 19.5.5 17.4.5 14.2.5 9.8 3.1 4.5 7 4.5zM7 7c-2.2 0-4.1 3.9-4.1 7.2 0 1.9.7 2.9 1.9 2.9 1.7 0 3-2.4 5.8-6.9C9.2 8.2 8.2 7 7 7zM17 7c-1.2 0-2.2 1.2-3.6 3.2 2.8 4.5 4.1 6.9 5.8 6.9 1.2 0 1.9-1 1.9-2.9C21.1 10.9 19.2 7 17 7z";

/** Each is one shape, filled by the even-odd rule. */
export const monoMarks: Record<AgentCli, string> = {
  claude: STARBURST,
  codex: KNOT,
  agy: ARCH,
  grok: "M16.6 4.2A9 9 0 0 0 4.4 16.9l1.9-1.9a6.4 6.4 0 0 1 8.3-8.8zM7.4 19.8A9 9 0 0 0 19.6 7.1L17.7 9a6.4 6.4 0 0 1-8.3 8.8zM23 1 13 13l-12 10 10-12z",
  muse: LOOP,
  kimi: "M4.5 3H8v7.6L15 3h4.5l-7.4 7.9L20 21h-4.4l-5.9-7.7L8 15.1V21H4.5z",
  opencode:
    "M5 3h14a4 4 0 0 1 4 4v10a4 4 0 0 1-4 4H5a4 4 0 0 1-4-4V7a4 4 0 0 1 4-4zM5 5a2 2 0 0 0-2 2v10a2 2 0 0 0 2 2h14a2 2 0 0 0 2-2V7a2 2 0 0 0-2-2zM5.8 9.2l1.4-1.4 4.2 4.2-4.2 4.2-1.4-1.4L8.6 12zM12.5 14.2H18v2h-5.5z",
  cursor: "m12 .8 9.8 5.6v11.2L12 23.2l-9.8-5.6V6.4zM4 7.3l8 4.7v9.2l8-13.9z",
};

/** Stands for the part of an id that makes it unique to one copy on the page. */
export const COPY_ID = "__ID__";

export const colourMarks: Partial<Record<AgentCli, string>> = {
  claude: `<path d="${STARBURST}" fill="#d97757"/>`,
  codex: shaded(KNOT, "codex", "down", ["#b1a7ff", "#7a9dff", "#4a55ff"]),
  agy: shaded(ARCH, "agy-0", "down", ["#f2553f", "#f0b429", "#3fb56b", "#3c8bff", "#3c8bff"]),
  muse: shaded(LOOP, "meta-0", "across", ["#0a6cf0", "#0a84fb", "#2b9bff"]),
};

function shaded(shape: string, name: string, direction: "down" | "across", colours: string[]): string {
  const id = `${COPY_ID}-${name}`;
  const end = direction === "down" ? 'x2="0" y2="1"' : 'x2="1" y2="0"';
  const stops = colours.map(
    (colour, index) => `<stop offset="${index / (colours.length - 1)}" stop-color="${colour}"/>`,
  );
  return `<linearGradient id="${id}" ${end}>${stops.join("")}</linearGradient><path d="${shape}" fill="url(#${id})" fill-rule="evenodd"/>`;
}
