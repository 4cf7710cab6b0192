import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { COMMAND, visit } from "./visitor.ts";

const OUTSIDE = `[...document.querySelectorAll("main *")]
  .filter((node) => {
    const { left, right, width } = node.getBoundingClientRect();
    return width > 0 && node.checkVisibility({ visibilityProperty: true }) && (left < -1 || right > innerWidth + 1);
  })
  .map((node) => node.outerHTML.slice(0, 120))`;

test("in a narrow window nothing of any screen or section of Settings reaches out of it", async (t) => {
  const open = await openApp(t, { dictation: true });
  const { host, mainWindow } = open.app;
  await until(() => host.features().meetings && host.features().dictation, "every screen is offered");
  mainWindow.window()!.setBounds({ width: 720, height: 800 });
  const { page, press, use, sees } = await visit(await open.dashboard());
  await until(() => page.run("innerWidth === 720"));
  const found: Record<string, unknown> = {};
  const names = (selector: string, name: string) =>
    page.run(`[...document.querySelectorAll("${selector}")]
      .filter((node) => node.checkVisibility()).map((node) => node.${name})`) as Promise<string[]>;

  const screens = await names(".rail [data-view]", "dataset.view");
  for (const screen of screens) {
    await use(`.rail [data-view=${screen}]`);
    await sees(`#view-${screen}:not([hidden]) > *`);
    found[screen] = await page.run(OUTSIDE);
  }
  await press(`${COMMAND}+,`);
  await sees("#view-settings:not([hidden]) .settings");
  const sections = await names("#view-settings [role=tab]", "getAttribute('aria-controls')");
  for (const section of sections) {
    await use(`[aria-controls=${section}]`);
    await sees(`#${section}:not([hidden])`);
    found[section] = await page.run(OUTSIDE);
  }
  assert.deepEqual(found, Object.fromEntries([...screens, ...sections].map((place) => [place, []])));
});
