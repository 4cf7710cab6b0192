/** Plays the speech engine's helper: it can run, as long as a scenario says what it hears. */
import { eachLine } from "../../src/main/base/lines.ts";
import { BACKEND_SCENARIO } from "./scenario.ts";

const canHear = Boolean(process.env[BACKEND_SCENARIO]);
const locale = process.argv.at(process.argv.indexOf("--locale") + 1);
console.log(
  JSON.stringify({
    type: "ready",
    available: canHear,
    macos_ok: canHear,
    locale,
    locale_supported: canHear,
    assets_installed: canHear,
    usable: canHear,
  }),
);
eachLine(process.stdin, (line) => JSON.parse(line).type === "shutdown" && process.exit(0));
