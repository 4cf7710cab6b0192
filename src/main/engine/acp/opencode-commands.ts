/**
 * OpenCode runs the shell lines in a command's text where it was started, and that is the home folder. So each is told to go
 * to the chat's folder first.
 */
import { globSync } from "node:fs";
import { join } from "node:path";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import { shellQuote } from "../../clis/launch/index.ts";

const SHELL_LINE = /!`([^`]+)`/g;
const FRONT_MATTER = /^---\r?\n.*?\n---\r?\n/s;

/** Those that a folder has as files, as its settings would list them. */
export function commandFiles(folder: string): Fields {
  const files = ["command", "commands"].flatMap((kind) => {
    const cwd = join(folder, ".opencode", kind);
    return globSync("**/*.md", { cwd }).map((file) => [file, join(cwd, file)] as const);
  });
  return Object.fromEntries(
    files.map(([file, path]) => {
      const template = readSmallFile(path)?.replace(FRONT_MATTER, "").trim();
      return [file.replace(/\.md$/, ""), { template }];
    }),
  );
}

/** What is to be laid over these commands. */
export function commandsFrom(cwd: string, commands: unknown): Fields {
  const texts = Object.entries(fieldsOf(commands)).map(
    ([name, command]) => [name, textOf(fieldsOf(command).template)] as const,
  );
  const there = `cd ${shellQuote(cwd)} && `;
  return Object.fromEntries(
    texts
      .filter(([, text]) => text.match(SHELL_LINE))
      .map(([name, text]) => [
        name,
        { template: text.replaceAll(SHELL_LINE, (_, line) => `!\`${there}${line}\``) },
      ]),
  );
}
