/**
 * Writes `src/common/rules/keyboards.fixture.ts`: what the browser says of each key on several keyboards, pressed on a
 * real display. Run it to add a keyboard: `node test/record-keyboards.ts`. It needs `setxkbmap`.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { findBrowser } from "../src/platform/chromium/find-browser.ts";
import type { Os } from "../src/platform/desktop.ts";
import { openOwnDisplay } from "./own-display.ts";
import { until } from "./until.ts";

const LAYOUTS = {
  american: "us",
  german: "de",
  french: "fr",
  spanish: "es",
  swedish: "se",
  italian: "it",
  russian: "ru",
  hebrew: "il",
  dvorak: "us(dvorak)",
};
const CONTROL = 37;
const SHIFT = 50;
const HELD = { Control: [CONTROL], "Control+Shift": [CONTROL, SHIFT] };
/** The X server's codes of all keys that write something: four rows, and the number pad. */
const KEYS = [
  [49, ...range(10, 21)],
  [...range(24, 35), 51],
  range(38, 48),
  [94, ...range(52, 61)],
  [63, 82, 86, 106, 87, 90],
].flat();
const LAST_KEY = "F9";
const LAST_KEY_CODE = 75;

const PAGE = `<!doctype html><meta charset="utf-8"><script>
  let pressed = [];
  addEventListener("keydown", (event) => {
    event.preventDefault();
    const { key, code, keyCode } = event;
    if (/^(Control|Shift|AltGraph)$/.test(key)) return;
    if (key !== "${LAST_KEY}") return pressed.push([code, key, keyCode].join(":"));
    fetch("/pressed", { method: "POST", body: pressed.join(" ") });
    pressed = [];
  });
  const timer = setInterval(() => {
    if (!document.hasFocus()) return;
    clearInterval(timer);
    fetch("/ready", { method: "POST" });
  }, 50);
</script>`;

const display = await openOwnDisplay();
const profile = mkdtempSync(join(tmpdir(), "keyboards-"));
const heard: Record<string, string | undefined> = {};
const server = createServer(async (request, response) => {
  if (request.method === "POST") heard[request.url!] = await text(request);
  response.setHeader("Content-Type", "text/html").end(request.method === "POST" ? "" : PAGE);
}).listen(0, "127.0.0.1");
await once(server, "listening");

const program = findBrowser({ os: process.platform as Os, env: process.env })!;
const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
const address = `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}`;
const browser = spawn(
  program,
  [`--user-data-dir=${profile}`, "--no-first-run", "--ozone-platform=x11", ...asRoot, address],
  { env: { ...process.env, ...display.env }, stdio: "ignore" },
);

const keyboards: Record<string, Record<string, string>> = {};
await until(() => heard["/ready"] !== undefined, "the page to have the keyboard");
for (const [name, layout] of Object.entries(LAYOUTS)) {
  const [, base, variant = ""] = /^(\w+)(?:\((\w+)\))?$/.exec(layout)!;
  await display.run("setxkbmap", "-layout", base!, "-variant", variant);
  // The browser reads the new layout with the first key that comes after it.
  await pressed([]);
  keyboards[name] = {};
  for (const [held, keys] of Object.entries(HELD)) keyboards[name][held] = await pressed(keys);
  console.log(name, keyboards[name]);
}

writeFileSync(
  join(import.meta.dirname, "../src/common/rules/keyboards.fixture.ts"),
  `/**
 * What the browser says of each key, held with these modifiers: \`code:key:keyCode\`. Recorded on a real display by
 * \`test/record-keyboards.ts\`, and not to be edited by hand.
 */
export const KEYBOARDS = ${JSON.stringify(keyboards, null, 2)};
`,
);
browser.kill();
await once(browser, "exit");
server.close();
await display.close();
rmSync(profile, { recursive: true, force: true });

async function pressed(held: number[]): Promise<string> {
  delete heard["/pressed"];
  for (const key of held) await display.xdotool("keydown", key);
  if (held.length > 0) for (const key of KEYS) await display.xdotool("key", key);
  for (const key of held.toReversed()) await display.xdotool("keyup", key);
  await display.xdotool("key", LAST_KEY_CODE);
  await until(() => heard["/pressed"] !== undefined, "the keys");
  return heard["/pressed"]!;
}

function range(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, at) => first + at);
}
