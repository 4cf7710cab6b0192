/** `tamsel-memory`. It works on the project's files itself, and asks the app only for a search by meaning. */
import { accessSync, constants, existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ProductEvent } from "../../../common/rules/analytics/events.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { redactor } from "../../../common/rules/redactor.ts";
import { withoutTokens } from "../../../common/rules/reports/scrubbing.ts";
import { codeOf } from "../../base/files/whole-file.ts";
import { messageOf } from "../../base/page-registry.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { askAsChat } from "../../base/sockets/socket-client.ts";
import type { Environment } from "../../base/system.ts";
import { countFromTool } from "../../base/tool-analytics.ts";
import { stateFolder } from "../../projects/index.ts";
import { search } from "../recall/pick.ts";
import { formatFull, formatLine, normalizeEntry, SEARCHABLE } from "../store/lesson.ts";
import {
  addEntry,
  confirmEntry,
  counts,
  disproveEntry,
  getEntry,
  listEntries,
  pinEntry,
  setStatus,
} from "../store/lessons.ts";
import { updateBranchMemory } from "../store/notes.ts";
import { type MemoryPlace, memoryOf } from "../store/place.ts";
import { formatTaskFull, formatTaskLine } from "../store/task.ts";
import { getTask, listTasks, searchTasks, withCurrentNames } from "../store/tasks.ts";
import { counted, lines } from "../store/texts.ts";

export const SEARCH_LINE_CHARS = 400;
export const SEARCH_POOL = 2000;
const SEARCH_LIMIT = 5;
const APP_LIMITS = { timeoutMs: 3000, maxAnswerChars: 262_144 };
const READING = ["search", "show", "tasks", "task"];
const IN_SANDBOX =
  "nothing was noted: this shell is in a sandbox that keeps the project's memory as it is. Ask to run this same command outside the sandbox.";
const FLAGS = ["--proof", "--why", "--files", "--guard", "--area"];

const USAGE = `tamsel-memory: shared project memory for the agents in this repository

Find and read:
  tamsel-memory search "plain words"      the closest notes, by meaning and words
  tamsel-memory show [<id>]               one note in full, or a summary

Record what the next agent must not relearn, with its proof:
  tamsel-memory trap "what looks right and is not" --proof "..." [--files a,b] [--guard "..."]
  tamsel-memory deadend "what failed and why" --proof "..."
  tamsel-memory decision "what the user decided" --proof "the user's words"
  tamsel-memory correction "what was wrong, and what is true" --proof "..."
  (optional on any: --why "...", --files a,b, --area release)

Keep it true:
  tamsel-memory stale <id> "why"          the code disagrees; stop sending it until checked
  tamsel-memory confirm <id>              it held again
  tamsel-memory forget <id> "why"         it is wrong; archive it
  tamsel-memory pin <id> / unpin <id>     send it with every message

Branch plan and past work:
  tamsel-memory goal "what this branch is for"
  tamsel-memory plan "next step" "and the one after"
  tamsel-memory done <step-number>
  tamsel-memory tasks [words]             newest tasks, or the ones matching the words
  tamsel-memory task <id>                 one task in full

Not memory: how the code works, what a task did, commit status.`;

interface Call {
  verb: string;
  args: string[];
  /** The arguments as one text. */
  words: string;
  place: MemoryPlace;
  agentName: string;
  now: number;
  branch(): Promise<string>;
  /** For product analytics. */
  count(event: ProductEvent, props: Record<string, unknown>): void;
}

/** Why the command does nothing, for the agent. It is printed behind the command's name and the verb. */
class Refusal extends Error {}

const VERBS: Record<string, (call: Call) => Promise<string>> = {
  search: runSearch,
  show: (call) => (call.words ? showNote(call) : showSummary(call)),
  tasks: showTasks,
  task: showTask,
  ...Object.fromEntries(
    ["trap", "deadend", "dead-end", "decision", "correction", "rule", "convention"].map((verb) => [
      verb,
      record,
    ]),
  ),
  stale: withNote("Marked it to check. It is no longer sent until it is confirmed.", (id, call) =>
    setStatus(call.place, id, "needs_check", reasonOf(id, call), call.now),
  ),
  forget: withNote(
    "Archived it. It is no longer sent or found by search; tamsel-memory show <id> still has it.",
    (id, call) => disproveEntry(call.place, id, reasonOf(id, call), call.now),
  ),
  confirm: withNote("Counted it as confirmed.", (id, { place, now }) => confirmEntry(place, id, now)),
  pin: withNote("Pinned. It goes with every message now.", (id, { place }) => pinEntry(place, id, true)),
  unpin: withNote("Unpinned. It goes only when it is relevant.", (id, { place }) =>
    pinEntry(place, id, false),
  ),
  goal: setGoal,
  plan: addSteps,
  done: finishStep,
};

export async function runMemoryCommand(
  argv: string[],
  env: Environment,
  cwd: string,
): Promise<{ ok: boolean; text: string }> {
  const secrets = (env.TAMSEL_MASKED_VARIABLES ?? "").split(",").map((name) => env[name] ?? "");
  const [first = "", ...args] = redactor([...secrets, ...secrets.map(oneLine)])
    .deep(argv)
    .map(withoutTokens);
  const verb = first
    .trim()
    .toLowerCase()
    .replace(/^find$/, "search");
  if (["", "help", "--help", "-h"].includes(verb)) return { ok: true, text: USAGE };
  const run = Object.hasOwn(VERBS, verb) && VERBS[verb];
  if (!run) return { ok: false, text: `tamsel-memory: unknown command "${verb}"\n\n${USAGE}` };
  try {
    const place = await memoryOf(env.TAMSEL_MEMORY_REPO || findRepoRoot(cwd) || cwd);
    if (!READING.includes(verb) && isKeptAsItIs(place)) throw new Refusal(IN_SANDBOX);
    const text = await run({
      verb,
      args,
      words: args.join(" ").trim(),
      place,
      agentName: env.TAMSEL_AGENT_NAME || "agent",
      now: Date.now(),
      count: (event, props) => countFromTool(env, event, props),
      branch: async () => env.TAMSEL_MEMORY_BRANCH || (await headOf(cwd, env)) || "main",
    });
    return { ok: true, text };
  } catch (error) {
    return {
      ok: false,
      text: `tamsel-memory${error instanceof Refusal ? ` ${verb}` : ""}: ${messageOf(error)}`,
    };
  }
}

function isKeptAsItIs({ folder, repoPath }: MemoryPlace): boolean {
  try {
    accessSync([folder, dirname(folder)].find(existsSync) ?? repoPath, constants.W_OK);
    return false;
  } catch (error) {
    return codeOf(error) === "EROFS";
  }
}

async function runSearch({ words, place, now, count }: Call): Promise<string> {
  if (!words) throw new Refusal('say what you are looking for, for example search "why the backend is old"');
  const asked = await askAsChat(
    "TAMSEL_MEMORY",
    { op: "search", query: words, limit: SEARCH_LIMIT },
    APP_LIMITS,
  );
  const app = fieldsOf(asked.ok && asked.answer);
  const found =
    app.ok === true && Array.isArray(app.lines)
      ? app.lines.map(textOf)
      : search(await listEntries(place, SEARCHABLE, SEARCH_POOL), { text: words }, SEARCH_LIMIT).map(
          (entry) => formatLine(entry, SEARCH_LINE_CHARS),
        );
  count("shared_memory_retrieved", { result_count: found.length, duration_ms: Date.now() - now });
  if (found.length === 0)
    return `No project memory matches "${words}". Try other words, or "tamsel-memory show".`;
  return paragraphs(
    lines(...found),
    `(${found.length} closest, by ${app.semantic ? "meaning and words" : "words"}. "tamsel-memory show <id>" gives the full record. [old, unchecked] notes come from the old memory and may be wrong.)`,
  );
}

async function showNote({ words, place, count }: Call): Promise<string> {
  const entry = await getEntry(place, words);
  if (!entry) throw new Refusal(`no note "${words}". Run tamsel-memory search "<words>" to find its id.`);
  count("shared_memory_opened", { item_count: 1 });
  return formatFull(entry);
}

async function showSummary({ place }: Call): Promise<string> {
  const { active = 0, needs_check = 0, legacy = 0, archived = 0 } = await counts(place);
  const newest = await listEntries(place, ["active"], 12);
  return paragraphs(
    `Project memory: ${active} active, ${needs_check} to check, ${legacy} old and unchecked, ${archived} archived.`,
    newest.length > 0 && lines("Newest active notes:", ...newest.map((entry) => formatLine(entry))),
    'Search with tamsel-memory search "plain words"; read one with tamsel-memory show <id>.',
  );
}

async function showTasks({ words, place }: Call): Promise<string> {
  const tasks = withCurrentNames(place, await (words ? searchTasks(place, words, 20) : listTasks(place, 20)));
  if (tasks.length === 0)
    return words
      ? `No recorded task matches "${words}". Try other words, or "tamsel-memory tasks" for the newest.`
      : "No tasks are recorded for this project yet.";
  return paragraphs(
    lines(...tasks.map((task) => formatTaskLine(task, 200) + (task.agentName && `, by ${task.agentName}`))),
    'Run "tamsel-memory task <id>" for the full record.',
  );
}

async function showTask({ words, place }: Call): Promise<string> {
  if (!words) throw new Refusal('give the task id, for example "task t-1a2b3c"');
  const task = await getTask(place, words.split(/\s/)[0] ?? "");
  if (!task) throw new Refusal(`no task "${words}". Run "tamsel-memory tasks <words>" to find its id.`);
  return formatTaskFull(task);
}

async function record({ verb, args, place, agentName, now, count }: Call): Promise<string> {
  const fields = parseRecord(args);
  const lesson = normalizeEntry({ ...fields, kind: verb, files: fields.files?.split(",") });
  if (!lesson)
    throw new Refusal(
      `write the note as one sentence, for example\n  tamsel-memory ${verb} "what the next agent must know" --proof "what showed it"`,
    );
  if (!lesson.proof)
    throw new Refusal(
      `add --proof "..." with what showed it: the command and what it printed, the file and line, or the user's own words. A note without proof cannot be checked.`,
    );
  const added = await addEntry(place, lesson, { source: "agent", agentName, now });
  if (!added) throw new Refusal("the note could not be saved.");
  const { id, outcome } = added;
  if (outcome !== "blocked")
    count("shared_memory_changed", {
      operation: outcome === "confirmed" ? "confirm" : "add",
      memory_kind: lesson.kind,
      item_count: 1,
    });
  return {
    added: `Recorded ${lesson.kind} ${id}. Agents will get it when it is relevant.`,
    confirmed: `That is already recorded as ${id}; counted it as confirmed.`,
    blocked: `That repeats ${id}, which was shown to be wrong or was replaced. Not recorded; run tamsel-memory show ${id} to see why.`,
  }[outcome];
}

/** Every argument that is no flag or its value is a word of the sentence. */
function parseRecord(args: string[]): Record<string, string> {
  const fields: Record<string, string> = {};
  const sentence: string[] = [];
  const rest = args.values();
  for (const arg of rest) {
    const [flag = "", ...value] = arg.split("=");
    if (FLAGS.includes(flag))
      fields[flag.slice(2)] = value.length > 0 ? value.join("=") : (rest.next().value ?? "");
    else sentence.push(arg);
  }
  return { ...fields, text: sentence.join(" ") };
}

function withNote(answer: string, change: (id: string, call: Call) => Promise<boolean>) {
  return async (call: Call) => {
    const id = call.args[0]?.trim();
    if (!id) throw new Refusal(`give the note id, for example "${call.verb} m-1a2b3"`);
    if (!(await change(id, call))) throw new Refusal(`no note "${id}".`);
    call.count("shared_memory_changed", { operation: call.verb, item_count: 1 });
    return answer.replace("<id>", id);
  };
}

function reasonOf(id: string, { verb, args, agentName }: Call): string {
  const why = args.slice(1).join(" ").trim();
  if (!why) throw new Refusal(`say why, for example ${verb} ${id} "main now passes timeoutMs 0"`);
  return `${why} (${agentName})`;
}

async function setGoal(call: Call): Promise<string> {
  const branch = await branchToWrite(call);
  await updateBranchMemory(call.place, branch, call.now, () => ({
    goal: call.words,
    agentName: call.agentName,
  }));
  return `Recorded the goal for ${branch}.`;
}

/** A shell hands over words and no quotes, so several steps are known by a space inside an argument. */
async function addSteps(call: Call): Promise<string> {
  const { place, now, agentName: agent } = call;
  const branch = await branchToWrite(call);
  const given = call.args.map((arg) => arg.trim()).filter(Boolean);
  const steps = given.some((arg) => /\s/.test(arg)) ? given : [given.join(" ")];
  await updateBranchMemory(place, branch, now, ({ activePlan, agentName }) => ({
    agentName: agentName || agent,
    activePlan: [
      ...activePlan,
      ...steps.map((text, at) => ({ step: activePlan.length + at + 1, text, done: false, agent })),
    ],
  }));
  return `Added ${counted(steps.length, "plan step")} for ${branch}.`;
}

async function finishStep(call: Call): Promise<string> {
  const branch = await branchToWrite(call);
  const number = Number.parseInt(call.words, 10);
  if (!(number >= 1)) throw new Refusal('give the step number, for example "done 2"');
  await updateBranchMemory(call.place, branch, call.now, ({ activePlan }) => {
    if (number > activePlan.length)
      throw new Refusal(
        activePlan.length > 0 ? `the plan has steps 1 to ${activePlan.length}.` : "there is no plan yet.",
      );
    return { activePlan: activePlan.map((step) => (step.step === number ? { ...step, done: true } : step)) };
  });
  return `Marked step ${number} done.`;
}

function branchToWrite({ words, branch }: Call): Promise<string> {
  if (!words) throw new Refusal("nothing to record");
  return branch();
}

function findRepoRoot(folder: string): string {
  if (existsSync(stateFolder(folder, "memory")) || existsSync(join(folder, ".git"))) return folder;
  return dirname(folder) === folder ? "" : findRepoRoot(dirname(folder));
}

async function headOf(cwd: string, env: Environment): Promise<string> {
  const run = await runProgram(
    { command: "git", args: ["rev-parse", "--abbrev-ref", "HEAD"], cwd, env },
    { timeoutMs: 5000 },
  );
  return run.ok ? run.stdout.trim() : "";
}
