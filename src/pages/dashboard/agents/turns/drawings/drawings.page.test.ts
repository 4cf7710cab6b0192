import { Chart } from "chart.js";
import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { chatRecord, exchange } from "../../../../../../test/pages/agents/records.ts";
import { bridge, paneView, setTheme } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { SAMPLE_DIAGRAMS } from "../../../../../common/rules/diagrams/diagrams.fixture.ts";
import { all, ask, atRest, inEveryFrame, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { openInSplit } from "../../model/chats/split.ts";
import { redraw } from "../../model/redraw.ts";
import { fenced, SAMPLE_CHARTS } from "./drawings.fixture.ts";

const CHART = fenced("chart", SAMPLE_CHARTS[0]);
const DIAGRAM = fenced("diagram", SAMPLE_DIAGRAMS[0]);
const labelled = (label: string) => document.querySelector<HTMLElement>(`[aria-label="${label}"]`)!;

test("a streamed chart keeps its canvas to the end, and the same chart in an earlier answer keeps its own", async () => {
  await person.resize(1200, 1000);
  const chatId = await openWith(exchange("Numbers?", CHART));
  await until(() => all("canvas").length === 1);
  const turn = await ask(chatId);
  turn.stream(CHART);
  await until(() => all("canvas").length === 2);
  await atRest();
  const canvases = all("canvas");

  const seen = await inEveryFrame(
    () =>
      all("canvas")
        .map((canvas) => canvases.indexOf(canvas))
        .join(),
    async () => {
      turn.stream("\n\nMore words.");
      await atRest();
      turn.end(`${CHART}\n\nMore words.`);
      await atRest();
      redraw.chat(chatId);
    },
  );
  assert.deepEqual([...new Set(seen)], ["0,1"]);
});

test("a chart shows its numbers, follows the theme and is copied as a picture", async () => {
  const chatId = await openWith(exchange("Numbers?", CHART));
  await until(() => all("canvas").length);
  const canvas = all("canvas")[0] as HTMLCanvasElement;
  const dark = canvas.toDataURL();
  setTheme("light");
  await until(() => canvas.toDataURL() !== dark);
  await assertAccessible("a chart");

  await person.click(labelled("Show the numbers as a table"));
  redraw.chat(chatId);
  await frame();
  assert.deepEqual(texts("tbody tr:first-child td"), ["Q1", "$1,200", "$800"]);
  assert.equal(canvas.checkVisibility(), false);

  // On a busy computer the button may have its usual name again before the click returns.
  const isRefused = until(() => labelled("Could not copy the chart. Try again."));
  await person.click(labelled("Copy chart as image"));
  await isRefused;
  const picture = await createImageBitmap(new Blob([bridge.calls("copyImage")[0]![0].slice()]));
  assert.deepEqual([picture.width, picture.height], [canvas.width, canvas.height]);
});

test("a scatter over years has whole years under it and in its table, without a comma", async () => {
  const data = [2018, 2019, 2020].map((year) => [year, 1200]);
  await openWith(exchange("Since when?", fenced("chart", { type: "scatter", data })));
  await until(() => all("canvas").length);
  const { x } = Chart.getChart(all("canvas")[0] as HTMLCanvasElement)!.scales;
  assert.deepEqual(
    x!.ticks.map(({ label }) => label),
    ["2018", "2019", "2020"],
  );
  await person.click(labelled("Show the numbers as a table"));
  assert.deepEqual(texts("tbody tr:first-child td"), ["", "2018", "1,200"]);
});

test("a diagram arrives behind a placeholder, is drawn once, and its viewer keeps the keys from the chat", async () => {
  await person.resize(1200, 800);
  const turn = await ask(await openWith([]));
  const cut = DIAGRAM.indexOf('"title":"Valid');
  turn.stream(DIAGRAM.slice(0, cut));
  await until(() => texts(".agent-drawing[aria-busy] .t-code__head")[0] === "LoginDrawing… 2 steps");
  turn.stream(DIAGRAM.slice(cut));
  await until(() => all(".agent-diagram > svg").length);
  const drawing = all(".agent-diagram > svg")[0] as unknown as SVGSVGElement;
  turn.stream("\n\nThat is all.");
  await atRest();
  assert.ok(drawing.isConnected);

  await person.click(all(".agent-diagram")[0]!);
  const scale = () => document.querySelector(".agent-diagram-tools output")?.textContent;
  await until(scale);
  await assertAccessible("the diagram viewer");
  const scales = [];
  for (const key of "1======") scales.push(await person.press(key).then(scale));
  assert.deepEqual(scales, ["100%", "125%", "156%", "195%", "244%", "305%", "381%"]);
  await person.press("=");
  assert.ok(labelled("Zoom in").matches(":disabled"));

  const area = document.querySelector(".agent-diagram-area")!;
  await person.wheel(area, { x: 9000 });
  const strip = () =>
    area.firstElementChild!.getBoundingClientRect().right - area.getBoundingClientRect().left;
  await until(() => Math.round(strip()) === 80);

  bridge.answer("copyImage", () => ({ ok: true }));
  await person.click(document.querySelector('.agent-diagram-tools [aria-label="Copy diagram as image"]')!);
  await until(() => bridge.calls("copyImage").length);
  const picture = await createImageBitmap(new Blob([bridge.calls("copyImage")[0]![0].slice()]));
  assert.equal(picture.width, 2 * drawing.viewBox.baseVal.width);

  await person.press("Escape");
  await until(() => !scale());
  assert.deepEqual([document.activeElement?.ariaLabel, bridge.calls("chatStop")], ["Open diagram", []]);
});

test("a table's name in capitals stays inside its box", async () => {
  const tables = ["WORKFLOW_MOMENTUM_WINDOW", "MWMWMWMWMWMWMWMWMW"].map((id) => ({ id, fields: [] }));
  await openWith(exchange("Draw", fenced("diagram", { type: "er", tables })));
  await until(() => all(".agent-diagram [data-node]").length === 2);
  await document.fonts.ready;
  const room = [...document.querySelectorAll(".agent-diagram [data-node]")].map((table) => {
    const [box, name] = ["rect", "text"].map((part) => table.querySelector(part)!.getBoundingClientRect());
    return box!.right - name!.right;
  });
  assert.ok(Math.min(...room) > 0, `room at the right: ${room}`);
});

test("the same drawings in two panes are both whole, also in the pane that lost the focus", async () => {
  await person.resize(1440, 1000);
  const messages = () => exchange("Draw", `${CHART}\n\n${DIAGRAM}`);
  const other = chatRecord({ messages: messages() });
  await openWith(messages(), [other]);
  await until(() => all("canvas, .agent-diagram").length === 2);
  await openInSplit(other.id);
  await until(() => document.querySelectorAll("agent-chart-plot canvas, .agent-diagram").length === 4);

  const arrows = [...document.querySelectorAll<SVGElement>(".agent-diagram [marker-end]")];
  const hasHead = (arrow: SVGElement) =>
    arrow.ownerSVGElement!.querySelector(arrow.getAttribute("marker-end")!.slice("url(".length, -1));
  assert.deepEqual([arrows.length, arrows.filter(hasHead).length], [6, 6]);
});

test("a fence that is broken or never closed is code, and markup in a drawing is text", async () => {
  const evil = '<img src=x onerror="window.ran=1"></text><script>window.ran=1</script>';
  const fences = [
    fenced("chart", { labels: ["a"], data: ["1"] }),
    fenced("diagram", { nodes: [] }),
    fenced("chart", { title: evil, labels: [evil], data: [1] }),
    fenced("diagram", { title: evil, nodes: [{ id: "a", title: evil }] }),
    DIAGRAM.slice(0, -3),
  ];
  await openWith(exchange("Draw", fences.join("\n\n")));
  await until(() => !all("[data-waiting-fence]").length);
  labelled("Show the numbers as a table").click();
  assert.deepEqual(
    all(".agent-md-frame").map((card) => card.matches(".agent-drawing")),
    [false, false, true, true, false],
  );
  assert.deepEqual([paneView().column.querySelector("img, script"), "ran" in window], [null, false]);
});
