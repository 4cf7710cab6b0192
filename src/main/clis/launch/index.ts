export { type AgentShell, createAgentShell, type Launch } from "./agent-shell.ts";
export { gitBashOf } from "./agent-shell-windows.ts";
export { checkCursorHelp, preserveAliasLine, verifyLauncher } from "./cursor-command.ts";
export { quoteLine, shellQuote } from "./posix-line.ts";
export { updateFolder } from "./program-updates.ts";
export { stripInheritedAgentSession, type Variables } from "./session-markers.ts";
export { terminalLine, terminalWord } from "./terminal-line.ts";
export { envValue } from "./windows-path.ts";
