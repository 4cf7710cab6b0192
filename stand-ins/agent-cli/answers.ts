/** What a stand-in does with a message: what a test has scripted, or else something that a user can chat with. */
import { readdirSync } from "node:fs";
import { basename } from "node:path";
import { isStaged } from "../frame.ts";
import { type Action, nextReview, nextTurn, readScript, replyTo } from "./script.ts";

export interface Message {
  text: string;
  /** The message belongs to one of the app's own passes. */
  lean: boolean;
  /** The message was added to a running turn. */
  joined: boolean;
  /** The conversation has had no answer yet. */
  first: boolean;
  readOnly: boolean;
}

const LISTED_MAX = 12;
const SMALL_WORDS = new Set(
  "a about an and are can could do does for how i in is it me my of on please the this to what why with you".split(
    " ",
  ),
);

/** `product` is the program that gives real answers. */
export function actionsFor(message: Message, product: string): Action[] {
  const script = readScript();
  if (message.text.startsWith("You are performing an independent peer review"))
    return (
      (script && nextReview(script)) ?? [{ say: "I am only a stand-in, with no model to judge this by." }]
    );
  if (message.lean)
    return (
      replyTo(message.text, { replies: script?.passes ?? {} }) ??
      script?.lean ?? [{ say: [passAnswer(message.text)] }]
    );
  if (!script) return byHand(message, product);
  const scripted = replyTo(message.text, script) ?? (message.joined ? undefined : nextTurn(script));
  return scripted ?? [{ say: `You said: ${ownWords(message.text)}` }];
}

function byHand({ text, joined, first, readOnly }: Message, product: string): Action[] {
  const paceMs = isStaged() ? 0 : 22;
  const say = (words: string): Action => ({ say: words, paceMs });
  const heard = `> ${ownWords(text).slice(0, 200)}`;
  if (joined) return [say(`I also read what you added meanwhile:\n\n${heard}`)];

  const notice = first
    ? `**I am only a stand-in**, with no model behind me, so I can't really answer this:\n\n${heard}\n\nInstall **${product}** in Settings > Agents, and the next answer is a real one, here too.`
    : `${heard}\n\nA real answer to that takes **${product}**: I am still only its stand-in.`;
  const entries = listFolder();
  const output = entries.join("\n");
  const ifDenied = [say(`Understood, I did not look.\n\n${notice}`)];
  return [
    { think: "There is no model here. Looking at the folder is one thing I can really do.", paceMs },
    say("I'll have a look at this folder first."),
    readOnly
      ? { tool: "Glob", input: { pattern: "*" }, output }
      : { run: "ls -p", description: "List the files here", output, ifDenied },
    say([notice, folderSection(entries), ...(first ? [THINGS_TO_TRY] : [])].join("\n\n")),
  ];
}

const THINGS_TO_TRY = `## What you can try meanwhile

1. Send another message while I am still writing.
2. Stop me in the middle of an answer.
3. Quit and come back: the chat is saved with its project.

To see whether the real one is installed:

\`\`\`sh
${basename(process.argv[1] ?? "", ".ts")} --version
\`\`\``;

function folderSection(entries: string[]): string {
  const heading = `## In ${code(basename(process.cwd()) || process.cwd())}`;
  if (entries.length === 0) return `${heading}\n\nThe folder is empty so far.`;
  const rows = entries
    .slice(0, LISTED_MAX)
    .map((entry) => `| ${code(entry)} | ${entry.endsWith("/") ? "Folder" : "File"} |`);
  const more = entries.length > LISTED_MAX ? `\n\nAnd ${entries.length - LISTED_MAX} more.` : "";
  return `${heading}\n\n| Name | Kind |\n| --- | --- |\n${rows.join("\n")}${more}`;
}

function listFolder(): string[] {
  try {
    return readdirSync(".", { withFileTypes: true })
      .filter((entry) => !entry.name.startsWith("."))
      .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
  } catch {
    return [];
  }
}

function code(name: string): string {
  return `\`${name.replaceAll(/[`|\n]/g, " ")}\``;
}

/** The user's own words. The app puts what it adds to a message before them. */
function ownWords(prompt: string): string {
  return prompt.trim().split("\n").at(-1) ?? "";
}

/** A chat is named after the telling words of its first message. Other passes have nothing to say. */
function passAnswer(prompt: string): string {
  // Any words would be taken for the summary of the conversation.
  if (prompt.startsWith("You keep the working notes")) return "";
  // To a question that was asked while the agent works, any other words would be shown as the answer.
  if (prompt.includes("QUEUE_FOR_AGENT")) return "QUEUE_FOR_AGENT";
  if (!prompt.startsWith("Name this")) return "NONE";
  const request = prompt.match(/^## You\s+(.*)/m)?.[1] ?? "";
  const words = (request.toLowerCase().match(/[\p{L}\d]+/gu) ?? []).filter((word) => !SMALL_WORDS.has(word));
  return (words.length > 1 ? words.slice(0, 3) : ["first", words[0] ?? "words"]).join("-");
}
