/**
 * Runs a check with the app's own windows and pages at hand: it finds them as `desktop`, which is the interface of
 * `platform/desktop.ts`. Otherwise the check runs as it does by itself.
 */
import { mkdtempSync, rmSync } from "node:fs";
import Module from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { hostOs } from "../../base/system.ts";
import { openDesktop } from "../open-desktop.ts";
import { reportPageFailures } from "./page-failures.ts";

const buildFolder = dirname(import.meta.dirname);
const profile = mkdtempSync(join(tmpdir(), "tamsel-check-"));
process.on("exit", () => rmSync(profile, { recursive: true, force: true }));

const options = { os: hostOs(), env: process.env, version: "0.0.0", buildFolder };
const desktop = openDesktop(options, profile, () => {});
reportPageFailures(desktop.app);
await desktop.app.whenReady();
Object.assign(globalThis, { desktop });

// The check finds its own path where it would stand without this script.
process.argv.splice(1, 1);
Module.runMain();
