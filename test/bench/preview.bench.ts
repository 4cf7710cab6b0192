import { spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { type OpenApp, withApp, withComputer } from "../app.ts";
import { openTab, visitPreviewWindow, webPageOf } from "../journeys/previewing.ts";
import { type Visitor, visitAgents } from "../journeys/visitor.ts";
import { lacksDisplay, type OwnDisplay, openOwnDisplay } from "../own-display.ts";
import { row, type Site, serveSite } from "../site.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import { processorShareOf } from "./processor-time.ts";

const SIZE = { width: 1000, height: 700 };
const TOOLBAR_HEIGHT = 44;
const LOOK_MS = 3000;
/** The time between two typed letters. The page's browser starts while its address is typed. */
const TYPING_MS = 100;

/** An article that scrolls while its button is on, and a field whose caret never causes a frame. */
const ARTICLE = `<body style="background: red"><div style="position: sticky; top: 0">
  <button class="row" onclick="this.value = this.value ? '' : 'on'"></button>
  <input class="row" style="caret-color: transparent; caret-animation: manual"></div>
  <div style="width: 900px; background: yellow">${"<h2>A heading</h2><p>Some <a href=#>words</a> of a long article. ".concat("More of them follow here. ".repeat(30)).repeat(200)}</div>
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

/**
 * Measures the same page in both ways in which it can come onto the screen: as pictures, and as the browser's
 * own window.
 */
export async function measure(): Promise<Figure[]> {
  const site = await serveSite({ "/": ARTICLE });
  try {
    return [...(await measurePictures(site)), ...(lacksDisplay() ? [] : await measureWindow(site))];
  } finally {
    site.close();
  }
}

async function measurePictures(site: Site): Promise<Figure[]> {
  return withApp(async (open) => {
    const visitor = await visitAgents(open);
    const first = await openFirst(visitor, site);
    const own = await openOwnWindow(visitor, open);
    await own.page.run(WITNESS);
    await sleep(LOOK_MS);

    const page = webPageOf(own);
    await page.click(row(0));
    const [frames, share] = await Promise.all([
      framesIn(own, LOOK_MS),
      processorShareOf(process.pid, LOOK_MS),
    ]);
    await page.click(row(0));
    await page.click(row(1));
    await sleep(1000);
    const delay = percentile(await keyDelays(own), 0.5);
    const resting = await framesIn(own, LOOK_MS);
    return [
      {
        what: "as pictures: first page of a project",
        measured: ms(first),
        against: "from Enter, after an address typed at ten letters a second",
      },
      scrolling("as pictures", frames, share, { frames: 45 }),
      {
        what: "as pictures: a key on screen",
        measured: ms(delay),
        against: "at most 50 ms",
        holds: delay <= 50,
      },
      {
        what: "as pictures: while nothing moves",
        measured: `${resting} frames`,
        against: "none",
        holds: resting === 0,
      },
      {
        what: "fresh memory for one picture",
        measured: ms(freshPictureTime()),
        against: "the computer's own cost; a frame needs about six, two of them on one thread",
      },
    ];
  });
}

async function measureWindow(site: Site): Promise<Figure[]> {
  const display = await openOwnDisplay();
  const figures = await withComputer(
    async (computer) => {
      const open = await computer.open();
      const visitor = await visitAgents(open);
      const first = await openFirst(visitor, site, display);
      const own = await openOwnWindow(visitor, open);
      const page = webPageOf(own, display);
      await page.shows("100");
      await sleep(LOOK_MS);

      await page.click(row(0));
      const corner = await page.inWindow({ x: 60, y: 200 });
      const share = await processorShareOf(process.pid, LOOK_MS);
      const frames = await changesIn(() => display.look(own.page, { ...corner, width: 8, height: 300 }));
      await page.click(row(0));
      await page.click(row(1));
      await sleep(1000);
      const field = { ...(await page.inWindow({ x: 0, y: 40 })), width: 300, height: 40 };
      const delay = percentile(await letterDelays(display, () => display.look(own.page, field)), 0.5);
      return [
        {
          what: "in the window: first page of a project",
          measured: ms(first),
          against: "from Enter, after an address typed at ten letters a second",
        },
        scrolling("in the window", frames, share, { frames: 58, share: 50 }),
        {
          what: "in the window: a key on screen",
          measured: ms(delay),
          against: "at most 35 ms",
          holds: delay <= 35,
        },
      ];
    },
    { env: display.env },
  );
  await display.close();
  return figures;
}

function scrolling(
  way: string,
  frames: number,
  share: number,
  least: { frames: number; share?: number },
): Figure {
  const rate = frames / (LOOK_MS / 1000);
  const most = least.share ? `, at most ${least.share} %` : "";
  return {
    what: `${way}: scrolling at 1000 x 700`,
    measured: `${rate.toFixed(0)} frames/s, ${share.toFixed(0)} % of a core`,
    against: `at least ${least.frames}${most}`,
    holds: rate >= least.frames && share <= (least.share ?? Infinity),
  };
}

/** The time from Enter until the page itself is seen, and not the white one that every new page begins as. */
async function openFirst(visitor: Visitor, site: Site, display?: OwnDisplay): Promise<number> {
  await openTab(visitor);
  for (const letter of site.url("/")) {
    await visitor.type(letter);
    await sleep(TYPING_MS);
  }
  const asked = performance.now();
  await visitor.enter();
  await webPageOf(visitor, display).shows("110");
  return performance.now() - asked;
}

/** Only a window of its own can be given an exact size. */
async function openOwnWindow(visitor: Visitor, open: OpenApp): Promise<Visitor> {
  await visitor.use("#agentPreviewPopOut");
  const own = await visitPreviewWindow(open);
  const window = open.app.desktop.windows.all().find((one) => one.views().includes(own.page));
  window!.setBounds({ width: SIZE.width, height: SIZE.height + TOOLBAR_HEIGHT });
  const height = `document.querySelector(".web-view__surface").clientHeight`;
  await until(() => own.page.run(`${height} === ${SIZE.height}`));
  return own;
}

/** How often a part of the screen changes. */
async function changesIn(look: () => Promise<Buffer>): Promise<number> {
  const end = performance.now() + LOOK_MS;
  let changes = 0;
  for (let last = await look(); performance.now() < end; await sleep(2)) {
    const now = await look();
    if (!now.equals(last)) changes++;
    last = now;
  }
  return changes;
}

async function letterDelays(display: OwnDisplay, look: () => Promise<Buffer>): Promise<number[]> {
  const env = { ...process.env, ...display.env };
  const keyboard = spawn("xdotool", ["-"], { env, stdio: ["pipe", "ignore", "ignore"] });
  const delays: number[] = [];
  for (const letter of "thequickbrownfox") {
    const before = await look();
    const pressed = performance.now();
    keyboard.stdin.write(`key ${letter}\n`);
    while ((await look()).equals(before) && performance.now() - pressed < LOOK_MS) await sleep(1);
    delays.push(performance.now() - pressed);
    await sleep(200);
  }
  keyboard.stdin.end();
  return delays;
}

/**
 * How long it takes to get the memory for one picture. One large piece is asked for, because the allocator
 * would hand out small ones that it already has.
 */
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
