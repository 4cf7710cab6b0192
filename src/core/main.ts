/** The app's main process. */
import { readFileSync } from "node:fs";
import { startApp } from "./app.ts";
import { hostOs } from "./data-dir.ts";

/** The build stands in one folder, with this file at its top. */
const buildFolder = import.meta.dirname;

export const running = startApp({
  os: hostOs(),
  env: process.env,
  version: JSON.parse(readFileSync(`${buildFolder}/../package.json`, "utf8")).version,
  buildFolder,
});
