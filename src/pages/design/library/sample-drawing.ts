/** A drawing made by hand, with every operation of the kit. */
import type { Table } from "../../../common/rules/diagrams/diagram-spec.ts";
import { HandDrawing } from "../../../common/rules/diagrams/hand-drawing.ts";
import { PALETTE } from "../../../common/rules/diagrams/kit.ts";
import { tableSize } from "../../../common/rules/diagrams/sizes.ts";

const WIDTH = 774;
const HALF = 370;
const RIGHT = WIDTH - HALF;

const CHAT: Table = {
  id: "chat",
  title: "Chat",
  fields: [
    { name: "id", type: "text", keys: ["PK"] },
    { name: "agent", type: "text", keys: ["FK"] },
    { name: "messages", type: "list", keys: [] },
  ],
};

export function sampleDrawing(): HandDrawing {
  const description =
    "A message is saved, an agent works on it, and the answer comes back. Below, what is kept where.";
  const drawing = new HandDrawing("sample", "The road of a message", description);
  drawRoad(drawing);
  drawFolder(drawing, 340);
  drawModes(drawing, 340);
  drawWaiting(drawing, 576);
  drawPace(drawing, 576);
  return drawing;
}

function drawRoad(drawing: HandDrawing): void {
  const [you = 0, tamsel = 0, agent = 0] = drawing.lanes([0, 0], WIDTH, 104, [
    { label: "You", h: 96 },
    { label: "Tamsel", h: 96 },
    { label: "The agent", h: 110, color: "blue" },
  ]);
  drawing
    .node(
      { x: 128, y: you + 20, w: 186, h: 56 },
      { id: "ask", title: "Your message" },
      { tone: "solid", badge: 1 },
    )
    .node(
      { x: 128, y: tamsel + 20, w: 186, h: 56 },
      { id: "save", title: "Saved at once" },
      { kicker: "On disk" },
    )
    .node(
      { x: 390, y: tamsel + 20, w: 170, h: 56 },
      { id: "start", title: "Agent starts" },
      { tone: "outline", color: "blue", align: "center" },
    )
    .node(
      { x: 390, y: agent + 24, w: 170, h: 62 },
      { id: "work", title: "Works", sub: "edits and runs" },
      { tone: "tint", color: "blue" },
    )
    .node(
      { x: 604, y: agent + 29, w: 150, h: 52 },
      { id: "may", title: "May I?" },
      { tone: "tint", color: "amber", shape: "pill" },
    )
    .node(
      { x: 604, y: you + 20, w: 150, h: 56 },
      { id: "answer", title: "Answer" },
      { tone: "tint", color: "green" },
    )
    .edge("ask", "save", { sides: "bt", label: "Enter", chip: true, mono: true })
    .edge("save", "start", { label: "ready" })
    .edge("start", "work", { sides: "bt", color: "blue", ends: ["arrow", "arrow"] })
    .edge("work", "may")
    .edge("may", "answer", { sides: "tb", color: "green", label: "Yes", step: 2 })
    .edge("ask", "start", { sides: "rt", curve: true, color: "red", dashed: true, label: "Stop" });
}

function drawFolder(drawing: HandDrawing, y: number): void {
  drawing.group({ x: 0, y, w: HALF, h: 196 }, { label: "In the project’s folder", color: "teal" });
  drawing
    .table({ x: 18, y: y + 46, ...tableSize(CHAT) }, CHAT, "teal")
    .node({ x: 268, y: y + 46, w: 84, h: 48 }, { id: "files", title: "Files" }, { align: "center" })
    .edge("chat", "files", { sides: "rb", ends: ["one", "many"], fromOffset: 30 });
}

function drawModes(drawing: HandDrawing, y: number): void {
  const w = (HALF - 18) / 2;
  drawing
    .card([RIGHT, y], w, {
      title: "Build",
      rows: [
        ["Files", "edits"],
        ["Shell", "runs"],
      ],
      result: { text: "The work", color: "green" },
    })
    .card([WIDTH - w, y], w, {
      title: "Planner",
      color: "amber",
      rows: [
        ["Files", "reads"],
        ["Shell", "looks"],
      ],
      result: { text: "A plan", color: "amber" },
    });
}

function drawWaiting(drawing: HandDrawing, y: number): void {
  drawing
    .panel(
      { x: 0, y, w: HALF, h: 190 },
      { title: "A second message", color: "purple", result: { text: "None is lost", color: "green" } },
    )
    .node({ x: 20, y: y + 62, w: 120, h: 48 }, { id: "waits", title: "Waits" })
    .node({ x: 230, y: y + 62, w: 120, h: 48 }, { id: "joins", title: "Joins in" })
    .edge("waits", "joins", { ends: [null, null], dashed: true, label: "or", chip: true, at: [185, y + 86] });
}

function drawPace(drawing: HandDrawing, y: number): void {
  const at = (seconds: number) => RIGHT + 26 + seconds * 16;
  const ground = y + 150;
  const words = "It reads at first, writes most in the middle, and ends with a short summary.";
  drawing
    .group({ x: RIGHT, y, w: HALF, h: 190 }, { label: "Words in a second", style: "dashed" })
    .text([RIGHT + 18, y + 50], words, { size: 13, color: PALETTE.body, maxWidth: HALF - 36 })
    .axis(
      at(0),
      at(20),
      ground,
      [0, 5, 10, 15, 20].map((seconds) => ({ x: at(seconds), label: `${seconds} s` })),
      { below: true },
    )
    .spline(
      [
        [at(0), ground - 12],
        [at(5), ground - 16],
        [at(10), ground - 56],
        [at(15), ground - 30],
        [at(20), ground - 14],
      ],
      { color: "blue" },
    )
    .dot([at(10), ground - 56])
    .badge([at(20), ground - 14], 3, "green")
    .raw(
      `<path d="M${at(5)} ${ground - 16}v-30l14 5l-14 5" fill="${PALETTE.line}" stroke="${PALETTE.line}"/>`,
      [at(5), ground - 46, at(5) + 14, ground - 16],
      "top",
    )
    .label([at(5) - 8, ground - 34], "starts", { anchor: "end" });
}
