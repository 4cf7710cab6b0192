import type { IconName } from "../../../../design/icons.ts";

interface ToolCall {
  name?: string;
  text: string;
}

interface ToolLook {
  kind: "shell" | "browser" | "file" | "connector" | "other";
  icon: IconName;
  label: string;
}

const SHELL =
  /^(?:bash|shell|run_command|run_terminal_command|terminal|exec|exec_command|commandexecution)$/i;
const BROWSER = /browser|playwright|webfetch|websearch|chrome|cua|puppeteer/i;
const BROWSER_SCRIPT = /\b(?:browser|page|tab|cua)\./;
const READS = /^(?:read|read_file|readfile|read_text_file|read_mcp_resource)$/i;
const SEARCHES = /^(?:grep|glob|ls|search_files)$/i;
const EDITS = /^(?:edit|multiedit|write|search_replace|apply_patch|filechange)$/i;

const SAID_MARK = " · ";

/** `preview` is the call's first line, `full` all of it. */
export function toolPresentation(call: ToolCall): ToolLook & { preview: string; full: string } {
  const name = call.name || "tool";
  const command = toolSaid(call)?.command ?? call.text;
  const preview = command.trimStart().split("\n", 1)[0]?.trim() || name;
  return { ...lookOf(name, call.text), preview, full: call.text };
}

/** Claude's shell calls are saved as the command, a dot, and what the agent said it is for. */
export function toolSaid({ name, text }: ToolCall): { said: string; command: string } | null {
  const mark = name === "Bash" ? text.lastIndexOf(SAID_MARK) : -1;
  if (mark <= 0) return null;
  const said = text.slice(mark + SAID_MARK.length).trim();
  return said && !said.includes("\n") ? { said, command: text.slice(0, mark) } : null;
}

/** The server in a tool name such as "mcp__team_tracker__search". */
export function connectorOf(name: string): string | undefined {
  return /^mcp__(.+?)__/.exec(name)?.[1];
}

function lookOf(name: string, text: string): ToolLook {
  if (SHELL.test(name)) return { kind: "shell", icon: "terminal", label: name === "Bash" ? "Bash" : "Shell" };
  if (BROWSER.test(name) || (name === "js" && BROWSER_SCRIPT.test(text))) {
    return { kind: "browser", icon: "globe", label: "Browser" };
  }
  if (READS.test(name)) return { kind: "file", icon: "file", label: "Read" };
  if (SEARCHES.test(name)) return { kind: "file", icon: "file", label: "Search" };
  if (EDITS.test(name)) return { kind: "file", icon: "pencil", label: "Edit" };

  const server = connectorOf(name)?.replaceAll("_", " ");
  if (!server) return { kind: "other", icon: "bolt", label: name.replaceAll("_", " ") };
  return {
    kind: "connector",
    icon: "connectors",
    label: server.replace(/\b[a-z]/g, (first) => first.toUpperCase()),
  };
}
