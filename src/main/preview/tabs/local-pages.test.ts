import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { neighboursServer, skip } from "../../../platform/neighbour.fixture.ts";
import type { WebView } from "../../../platform/web-view.ts";
import { freePortNear, isPortFree } from "../servers/ports.ts";
import { createLocalPages } from "./local-pages.ts";
import type { Tab } from "./tab.ts";

function pageAt(t: TestContext, url: string, folder: string) {
  const clock = turnedClock();
  const page = { url, looks: 0, reloads: 0, isSeen: true, isInUse: false, isFormsAnswer: false };
  const view = {
    state: () => ({ url: page.url, isFormsAnswer: page.isFormsAnswer }),
    followFiles: async () => ++page.looks < 0,
    reload: () => page.reloads++,
  } as unknown as WebView;
  const tab = { view, folder, error: "" } as Tab;
  const pages = createLocalPages(
    { os: "linux", clock },
    { isSeen: () => page.isSeen, isInUse: () => page.isInUse, isOld() {} },
  );
  t.after(() => pages.forget(tab));
  pages.changed(tab);
  return Object.assign(page, {
    tab,
    pages,
    clock,
    /** Writes until the page is looked at: a folder is followed a moment after it was asked for. */
    async follows(file: string): Promise<void> {
      const before = page.looks;
      await until(async () => {
        writeFileSync(file, `${Math.random()}`);
        await setTimeout(20);
        await clock.turn(300);
        return page.looks > before;
      }, `the page follows ${file}`);
      await clock.turn(20_000);
    },
  });
}

test("a served page is looked at when a file is written from which it may be made, and for nothing else", async (t) => {
  const folder = scratchFolder(t);
  for (const name of ["views", "node_modules", ".git"]) mkdirSync(join(folder, name));
  const page = pageAt(t, "http://localhost:5173/cart", folder);
  await page.follows(join(folder, "views/cart.ejs"));
  mkdirSync(join(folder, "data"));
  await page.follows(join(folder, "data/products.json"));

  page.looks = 0;
  for (const file of ["access.log", "shop.sqlite", "node_modules/a.js", ".git/index.html"])
    writeFileSync(join(folder, file), "");
  await setTimeout(100);
  await page.clock.turn(20_000);
  assert.equal(page.looks, 0);

  for (const reason of ["isSeen", "isInUse"] as const) {
    page[reason] = !page[reason];
    writeFileSync(join(folder, "views/cart.ejs"), reason);
    await setTimeout(100);
    await page.clock.turn(20_000);
    assert.equal(page.looks, 0);
    page[reason] = !page[reason];
    page.pages.free(page.tab);
    assert.equal(page.looks, 1, `${reason} held the look up`);
    await page.clock.turn(1000);
    page.looks = 0;
  }
});

test("a page without a server follows what lies beside it", async (t) => {
  const build = join(scratchFolder(t), "build");
  const folder = join(build, "report");
  mkdirSync(join(folder, "css"), { recursive: true });
  const page = pageAt(t, String(pathToFileURL(join(folder, "index.html"))), "");
  await page.follows(join(folder, "css/main.css"));

  // A build may make the folder anew each time. Of the first time, its old files tell as they go.
  for (const removed of [folder, folder, build, build, build]) {
    rmSync(removed, { recursive: true });
    mkdirSync(folder, { recursive: true });
    await page.follows(join(folder, "index.html"));
  }
});

test("a page whose server was down is loaded once that is up, and asked for by nothing else", async (t) => {
  let requests = 0;
  // The system might give a port of its own choice to another program meanwhile.
  const port = await freePortNear(12_000 + (process.pid % 8000), isPortFree);
  const page = pageAt(t, `http://localhost:${port}/`, "");
  const asks = async () => {
    await page.clock.turn(10_000);
    await setTimeout(400);
  };
  page.tab.error = "Nothing answers.";
  page.pages.failed(page.tab, "ERR_CONNECTION_REFUSED");
  for (let time = 0; time < 3; time++) await asks();
  assert.equal(page.reloads, 0);

  const server = createServer(() => requests++).listen(port, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  await until(async () => {
    await asks();
    return page.reloads > 0;
  });
  page.tab.error = "";
  await asks();
  assert.equal(page.reloads, 1);
  assert.equal(requests, 0);

  // A page that breaks off just after the app has loaded it may have ended the server. It would end it at
  // each start.
  for (const [reloads, code] of ["ERR_EMPTY_RESPONSE", "ERR_CONNECTION_REFUSED"].entries()) {
    page.tab.error = "It broke off without an answer.";
    page.pages.failed(page.tab, code);
    for (let time = 0; time < 3; time++) await asks();
    assert.equal(page.reloads, reloads + 1);

    // If the server ends much later, the page isn't to blame.
    await page.clock.turn(100_000);
    page.pages.failed(page.tab, code);
    await until(async () => {
      await page.clock.turn(1000);
      await setTimeout(400);
      return page.reloads === reloads + 2;
    });
  }

  // A form may have ended the server too, whoever has sent it.
  await page.clock.turn(100_000);
  Object.assign(page, { isFormsAnswer: true });
  page.tab.error = "It broke off without an answer.";
  page.pages.failed(page.tab, "ERR_EMPTY_RESPONSE");
  for (let time = 0; time < 3; time++) await asks();
  assert.equal(page.reloads, 3);
});

test("a page whose port another user has taken is not loaded", { skip }, async (t) => {
  const page = pageAt(t, `http://localhost:${await neighboursServer(t)}/`, "");
  page.tab.error = "Nothing answers.";
  page.pages.failed(page.tab, "ERR_CONNECTION_REFUSED");
  for (let time = 0; time < 3; time++) {
    await page.clock.turn(10_000);
    await setTimeout(400);
  }
  assert.equal(page.reloads, 0);
});
