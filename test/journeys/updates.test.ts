import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import { createPublisher, sha256 } from "../../src/main/updates/feed/releases.fixture.ts";
import { stageMac } from "../../src/main/updates/install/mac.fixture.ts";
import { newComputer } from "../app.ts";
import { serveSite } from "../site.ts";
import { until } from "../until.ts";

/** Runs in the place of the app's entry, and presses what the user would. */
const USER = `
import { pathToFileURL } from "node:url";
const app = await (await import(pathToFileURL(process.argv[2]).href)).running;
const page = await new Promise((resolve) => app.host.pages.onLoaded(resolve));
for (const name of ["Tamsel 9.0.0 is available", "Update now"])
  await page.run(\`new Promise((pressed) => {
    const looking = setInterval(() => {
      const buttons = [...document.querySelectorAll("button")];
      const button = buttons.find((one) => (one.ariaLabel ?? one.textContent).startsWith("\${name}"));
      if (!button) return;
      clearInterval(looking);
      button.click();
      pressed();
    }, 50);
  })\`);
`;

test("a click on Update now downloads the signed release, ends the app and puts the new one in its place", async (t) => {
  const mac = stageMac(t);
  const computer = await newComputer(t);
  const publisher = createPublisher();
  const site = await serveSite({
    "/app.dmg": (response) => response.end("image"),
    "/latest.json": (response) =>
      response.end(JSON.stringify(publisher.manifest("9.0.0", site.url("/app.dmg"), sha256("image")))),
  });
  t.after(site.close);
  const witness = join(computer.home, "user.mjs");
  writeFileSync(witness, USER);

  const app = computer.spawn(
    {
      ZP_APP_PATH: mac.putApps(),
      ZP_LATEST_URL: site.url("/latest.json"),
      TAMSEL_UPDATE_KEY: publisher.key,
      PATH: `${mac.tools}:${computer.stage.env.PATH}`,
      STAGE: mac.stage,
    },
    witness,
  );
  // On a busy computer each of these takes its time.
  await until(() => computer.log().includes("reason=launch"), "the window");
  for (const path of ["/latest.json", "/app.dmg"]) await until(() => site.asked.includes(path), path);
  await until(() => isDeepStrictEqual(mac.found(), { "Tamsel.app": "new" }), "the new app alone is there");
  assert.deepEqual([mac.opened().length, app.exitCode], [1, 0]);
});
