/** Lists the operations that pages can call and nobody answers yet, so that the distance stays visible. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { hostOs } from "../src/base/system.ts";
import { operations } from "../src/contract/index.ts";
import { startApp } from "../src/core/app.ts";
import { BUILD, build } from "./build.ts";

await build();
const folder = mkdtempSync(join(tmpdir(), "tamsel-unanswered-"));
const env = { ...process.env, ZP_USER_DATA_DIR: folder, TAMSEL_LOG_DIR: folder, TAMSEL_HEADLESS: "1" };
const app = await startApp({ os: hostOs(), env, version: "", buildFolder: BUILD, outside: false });
const missing = app!.registry.unanswered();
await app!.desktop.close();
rmSync(folder, { recursive: true, force: true });

const requests = operations().filter((operation) => operation.kind === "request").length;
for (const { name } of missing) console.log(name);
console.log(`\n${missing.length} of ${requests} operations are not answered yet.`);
process.exit(0);
