/** What each command of `tamsel-browser` asks of the browser. What a yes to such a line covers is judged by it too. */
import { type Fields, isFields, parseJson } from "../loose-json.ts";

interface Words {
  /** The element that the first word names, as a ref or as a selector. */
  target: object;
  /** What follows it. */
  rest: string[];
  all: string[];
  gone: boolean;
}

type Build = (words: Words) => { steps: object[]; observe?: string };

const step = (fields: object, observe = "outline") => ({ steps: [fields], observe });
const waitFlag = ({ gone }: Words) => (gone ? { gone } : {});

const COMMANDS: Record<string, Build> = {
  goto: ({ all }) => step({ action: "goto", url: all[0] }),
  read: ({ all }) => ({ steps: [], observe: all.includes("--full") ? "full" : "outline" }),
  click: ({ target }) => step({ action: "click", ...target }),
  fill: ({ target, rest }) => step({ action: "fill", ...target, text: rest.join(" ") }),
  type: ({ all }) => step({ action: "type", text: all.join(" ") }),
  press: ({ all }) => step({ action: "press", key: all[0] }),
  select: ({ target, rest }) => step({ action: "select", ...target, value: rest.join(" ") }),
  scroll: ({ all }) => step({ action: "scroll", direction: all[0] === "up" ? "up" : "down" }),
  wait: (words) => step({ action: "wait", text: words.all.join(" "), ...waitFlag(words) }),
  "wait-for": (words) => step({ action: "wait", ...words.target, ...waitFlag(words) }),
  back: () => step({ action: "back" }),
  reload: () => step({ action: "reload" }),
  find: ({ all }) => step({ action: "find", text: all.join(" ") }, "none"),
  console: () => step({ action: "console" }, "none"),
  upload: ({ target, rest }) => step({ action: "upload", ...target, paths: rest }),
  viewport: ({ all: [width, height, kind] }) =>
    step({
      action: "viewport",
      ...(width === "reset"
        ? { reset: true }
        : { width: Number(width), height: Number(height), ...(kind === "mobile" && { mobile: true }) }),
    }),
  eval: ({ all }) => step({ action: "eval", expression: all.join(" ") }, "none"),
  screenshot: () => ({ steps: [], observe: "screenshot" }),
};

/** JSON has no word in capitals, so the shell takes no line before the last for the end. */
const RUN = /^tamsel-browser run <<'([A-Z]+)'\n(.+)\n\1\s*$/s;

/** Undefined for a command that doesn't exist. */
export function requestFor([command = "", ...given]: readonly string[]): ReturnType<Build> | undefined {
  const build = Object.hasOwn(COMMANDS, command) ? COMMANDS[command] : undefined;
  const all = given.filter((word) => word !== "--gone");
  const flag = all.indexOf("--name");
  const [, name = ""] = flag < 0 ? [] : all.splice(flag, 2);
  const [first = "", ...rest] = all;
  const isRef = /^(?:f\d+)?e\d+$/.test(first);
  const target = isRef ? { ref: first } : { selector: first, ...(flag >= 0 && { name }) };
  return build?.({ target, rest, all, gone: given.includes("--gone") });
}

/** The request in a shell command that gives `run` its steps and does nothing else. */
export function requestOfRun(line: string): Fields | undefined {
  const request = parseJson(RUN.exec(line)?.[2] ?? "");
  return isFields(request) ? request : undefined;
}
