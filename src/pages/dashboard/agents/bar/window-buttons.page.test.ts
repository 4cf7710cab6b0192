import { assert, test, until } from "../../../../../test/pages/harness.ts";
import { h } from "../../../design/elements.ts";
import { AGENTS_MODE } from "../model/frame.ts";
import { alignWindowButtons } from "./window-buttons.ts";

test("the window's buttons follow the middle of the toolbar's content, and go back when the view does", async () => {
  const reports: unknown[] = [];
  const zpDash = { platform: "darwin", alignWindowButtons: (center: unknown) => reports.push(center) };
  Object.assign(window, { zpDash });
  const toolbar = h("div", { class: "agent-crumb" });
  toolbar.style.cssText = "box-sizing: border-box; height: 44px";
  document.body.append(toolbar);
  document.body.classList.add(AGENTS_MODE);

  alignWindowButtons();
  await until(() => reports.at(-1) === 22);
  toolbar.style.cssText = "box-sizing: border-box; height: 60px; padding-top: 10px";
  await until(() => reports.at(-1) === 35);
  document.body.classList.remove(AGENTS_MODE);
  await until(() => reports.at(-1) === null);
  assert.equal(reports.length, 3);
});
