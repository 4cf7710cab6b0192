import { setTimeout as sleep } from "node:timers/promises";
import { withApp } from "../app.ts";
import { openTab, visitPreviewWindow, webPageOf } from "../journeys/previewing.ts";
import { type Visitor, visitAgents } from "../journeys/visitor.ts";
import { row, serveSite } from "../site.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const SIZE = { width: 1000, height: 700 };
const TOOLBAR_HEIGHT = 44;
const LOOK_MS = 3000;

/** An article that scrolls while its button is on, and a field whose caret is no frame of its own. */
const ARTICLE = `<body style="background: red"><div style="position: sticky; top: 0">
  <button class="row" onclick="this.value = this.value ? '' : 'on'"></button>
  <input class="row" style="caret-color: transparent; caret-animation: manual"></div>
  <div style="width: 900px; background: white">${"<h2>A heading</h2><p>Some <a href=#>words</a> of a long article. ".concat("More of them follow here. ".repeat(30)).repeat(200)}</div>
  <script>
    const button = document.querySelector("button");
    const step = () => button.value && (scrollBy(0, 6), requestAnimationFrame(step));
    button.addEventListener("click", step);
  </script>`;

/** Notes when each frame is handed to the screen, and when each key went down. */
const WITNESS = `{
  Object.assign(window, { frames: [], keys: [] });
  const { prototype } = ImageBitmapRenderingContext;
  const draw = prototype.transferFromImageBitmap;
  prototype.transferFromImageBitmap = function (bitmap) {
    draw.call(this, bitmap);
    requestAnimationFrame(() => frames.push(performance.now()));
  };
  addEventListener("keydown", ({ timeStamp }) => keys.push(timeStamp), true);
}`;

export async function measure(): Promise<Figure[]> {
  const site = await serveSite({ "/": ARTICLE });
  return withApp(async (open) => {
    const visitor = await visitAgents(open);
    await openTab(visitor);
    await visitor.type(site.url("/"));
    const asked = performance.now();
    await visitor.enter();
    await visitor.sees(".web-view__picture:not([hidden])");
    const first = performance.now() - asked;

    // Only a window of its own can be given an exact size.
    await visitor.use("#agentPreviewPopOut");
    const own = await visitPreviewWindow(open);
    const window = open.app.desktop.windows.all().find((one) => one.views().includes(own.page));
    window!.setBounds({ width: SIZE.width, height: SIZE.height + TOOLBAR_HEIGHT });
    await until(() => own.page.run(`document.querySelector("canvas").clientHeight === ${SIZE.height}`));
    await own.page.run(WITNESS);
    await sleep(LOOK_MS);

    const page = webPageOf(own);
    await page.click(row(0));
    const moving = (await framesIn(own, LOOK_MS)) / (LOOK_MS / 1000);
    await page.click(row(0));
    await page.click(row(1));
    await sleep(1000);
    const delay = percentile(await keyDelays(own), 0.5);
    const resting = await framesIn(own, LOOK_MS);
    return [
      { what: "first page of a project", measured: ms(first), against: "its browser's start included" },
      {
        what: "scrolling at 1000 x 700",
        measured: `${moving.toFixed(0)} frames/s`,
        against: "at least 45",
        holds: moving >= 45,
      },
      { what: "a key on screen", measured: ms(delay), against: "at most 50 ms", holds: delay <= 50 },
      { what: "while nothing moves", measured: `${resting} frames`, against: "none", holds: resting === 0 },
      {
        what: "fresh memory for one picture",
        measured: ms(freshPictureTime()),
        against: "the computer's own cost; a frame needs about six, two of them on one thread",
      },
    ];
  }).finally(site.close);
}

/** One large piece, because the allocator would hand out small ones that it already has. */
function freshPictureTime(): number {
  const pictures = 20;
  const start = performance.now();
  Buffer.allocUnsafeSlow(pictures * SIZE.width * SIZE.height * 4).fill(1);
  return (performance.now() - start) / pictures;
}

async function framesIn({ page }: Visitor, time: number): Promise<number> {
  await page.run("frames.length = 0");
  await sleep(time);
  return Number(await page.run("frames.length"));
}

async function keyDelays(visitor: Visitor): Promise<number[]> {
  for (const letter of "the quick brown fox".replaceAll(" ", "")) {
    await visitor.type(letter);
    // A frame that is late for one key must not count for the next.
    await until(() => visitor.page.run("frames.at(-1) > keys.at(-1)"), "the key's frame");
    await sleep(200);
  }
  return (await visitor.page.run("keys.map((down) => frames.find((at) => at > down) - down)")) as number[];
}
