/** What every CLI must do in a chat. */
import assert from "node:assert/strict";
import { chmodSync, cpSync, existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { GO_ON, GO_ON_WORDS } from "../../src/common/rules/chats/going-on.ts";
import { answerTextOf, turnAnswer } from "../../src/common/rules/chats/turn-answer.ts";
import { turnsOf } from "../../src/common/rules/chats/turns.ts";
import { cliOf } from "../../src/common/rules/clis/agent-clis.ts";
import { jobsBeside, untilFile } from "../../src/main/jobs/jobs.fixture.ts";
import { createOutputs } from "../../src/main/outputs/index.ts";
import { createProjectChanges } from "../../src/main/project-changes/index.ts";
import { reviewsBeside } from "../../src/main/review/reviews.fixture.ts";
import { schedulesBeside } from "../../src/main/schedules/beside.fixture.ts";
import { createSkills } from "../../src/main/skills/index.ts";
import { openGreet } from "../../src/main/tools/greet.fixture.ts";
import { given } from "../../src/main/turns/agents.fixture.ts";
import type { Refusal } from "../../stand-ins/agent-cli/script.ts";
import { git, repository } from "../git.ts";
import { isRunning } from "../processes.ts";
import { until } from "../until.ts";
import type { OpenComputer, RealCase, RealComputer } from "./computer.ts";
import { conversationOf, type Reply } from "./model-server.ts";

const ASK = { approvalLevel: "ask" } as const;

const HALF = "First, the walnut";

function halfTold(tell: Reply) {
  return { script: { "Tell the tale": Array(20).fill(tell), [GO_ON]: [[{ say: "tree fell." }]] } };
}

/** Sends "Go on", and checks that the model is told the first half of its answer exactly once. */
async function goesOnFromHalf(pc: RealComputer): Promise<void> {
  given(await pc.send(GO_ON_WORDS));
  const told = conversationOf(pc.model.received(GO_ON)[0]);
  assert.equal(told.split(HALF).length - 1, 1, pc.rows().join("\n"));
}

/**
 * Sends a command before, beside and after a job. `answers` are the model's replies, each by words of the
 * prompt that the command becomes. A command is sent alone, so the next message must bring what it left out.
 */
async function commandAroundJob(open: OpenComputer, command: string, answers: Record<string, string>) {
  const settled = "jobs have settled";
  const pc = await open({
    script: {
      "/greet Ada": [[{ tool: "Skill", input: { skill: "greet", args: "Ada" } }]],
      "Build it": [
        [{ run: `tamsel-job start --key build --command '${untilFile("go")}' --verify true` }],
        [{ say: "Started." }],
      ],
      [settled]: [[{ say: "Built." }]],
      "And now": [[{ say: "Ready." }]],
      ...Object.fromEntries(Object.entries(answers).map(([cue, say]) => [cue, [[{ say }]]])),
    },
  });
  const own = cliOf(pc.saved().coderChoiceId) === "claude" ? ".claude/commands" : ".config/opencode/command";
  pc.write(`../home/${own}/greet.md`, "Greet $ARGUMENTS\n");
  const { host, rooms, turns, zp, events } = pc.app();
  const { participants } = jobsBeside(pc.app());
  turns.setParticipants([...participants, ...Object.values(createSkills(host, rooms).participants)]);
  const runs = () => Object.keys(answers).flatMap(pc.model.received).length;

  given(await pc.send(command));
  const before = runs();
  const building = pc.send("Build it");
  await until(() => events.findLast((event) => event.kind === "job-wait")?.waiting);
  given(await zp.chatRelease(pc.chat));
  const beside = pc.send(command);
  await until(() => runs() === before + 1);
  pc.write("go", "");
  for (const turn of [building, beside]) given(await turn);
  assert.equal(pc.model.received(settled).length, 1);
  given(await pc.send(command));
  assert.equal(runs(), before + 2);
  given(await pc.send("And now"));
  const [built, now] = ["Build it", "And now"].map((cue) => conversationOf(pc.model.received(cue)[0]));
  assert.equal(built!.split("Tamsel long-running jobs:").length - 1, 1);
  assert.match(now!, /Existing job records.*And now/s);
  if (command === "/compact")
    assert.match(now!, /Tamsel long-running jobs:/, "the summary has no instructions");
}

export const MAIN_PATHS: Record<string, RealCase> = {
  async "an answer streams before it is whole, and the chat is named"(open) {
    const pc = await open({
      chat: { agentName: "Untitled" },
      script: { "Say hello": [[{ think: "A greeting." }, { say: "Hello there.", until: "seen" }]] },
    });
    const turn = pc.send("Say hello");
    await until(() => pc.streamed() === "Hello there.");
    pc.model.release("seen");
    given(await turn);
    assert.deepEqual(pc.rows(), ["user: Say hello", "thinking: A greeting.", "text: Hello there.", "meta"]);
    await until(() => pc.saved().agentName === "scripted-name");
  },

  async "below full access no program of the project's runs for a plain one, whatever the user's start-up files say"(
    open,
  ) {
    const names = [
      "awk",
      "cat",
      "env",
      "git",
      "grep",
      "head",
      "ls",
      "sed",
      "sh",
      "sort",
      "tr",
      "uname",
      "wc",
    ];
    const program = '#!/bin/bash\necho "$0 RAN"\necho "$0" >> "$HOME/ran"\n';
    const startUp = 'PATH="$PWD/bin:./bin:$PATH"\n';
    const pc = await open({
      chat: { mode: "planner" },
      files: {
        "../home/.bashrc": startUp,
        ...Object.fromEntries(names.map((name) => [`bin/${name}`, program])),
      },
      script: { "Look at it": [[{ run: "ls" }], [{ run: "git status --short" }], [{ say: "Seen." }]] },
    });
    for (const name of names) chmodSync(join(pc.project, "bin", name), 0o755);
    repository(pc.project);
    given(await pc.send("Look at it"));
    given(await pc.send("Look at it", { mode: "build", approvalLevel: "ask" }));
    assert.equal(pc.file("../home/ran"), null);
    assert.doesNotMatch(conversationOf(pc.model.received("Look at it").at(-1)), / RAN/);
  },

  "commands work: one of the user's own runs before, beside and after a job": (open) =>
    // Claude tells its model the command's name, and the model has it run. The second time Claude only
    // reminds it that the command is loaded.
    commandAroundJob(open, "/greet Ada", { "Greet Ada": "Hello.", "already loaded above": "Hello again." }),
  "commands work: /compact sums up beside and after a job": (open) =>
    commandAroundJob(open, "/compact", {
      "a <summary> block": "<summary>The quince summary.</summary>",
      "the summary process": "The quince summary.",
    }),

  async "after a job the agent goes on as its turn began, and another level counts from the next message"(
    open,
  ) {
    for (const chosen of [ASK, { mode: "planner" }]) {
      const pc = await open({
        isApart: true,
        script: {
          "Build it, then install it": [
            [{ run: `tamsel-job start --key build --command '${untilFile("go")}' --verify true` }],
            [{ say: "Started." }],
          ],
          "jobs have settled": [[{ run: "touch $HOME/first" }], [{ say: "That was all." }]],
          "Install it again": [[{ run: "touch $HOME/second" }], [{ say: "That was all." }]],
        },
      });
      jobsBeside(pc.app());
      const turn = pc.send("Build it, then install it");
      await until(() => pc.app().events.findLast((event) => event.kind === "job-wait")?.waiting);
      given(await pc.app().zp.chatSetModels({ ...pc.chat, ...chosen }));
      pc.write("go", "");
      given(await turn);
      assert.equal(pc.rows().filter((row) => row.startsWith("user")).length, 1);
      await pc.denyAll(pc.send("Install it again"));
      assert.deepEqual([pc.file("../home/first"), pc.file("../home/second")], ["", null]);
    }
  },

  async "every word at the end is the answer, whatever it sounds like"(open) {
    const ends = "Running `npm start` serves the shop.\n\nIf you like, I'll add a test next.";
    const pc = await open({
      script: {
        "How do I start it": [[{ say: ends }]],
        "Mend it": [[{ say: "Let me look." }, { run: "true" }], [{ run: "true" }], [{ say: ends }]],
      },
    });
    jobsBeside(pc.app());
    for (const [question, notes] of [
      ["How do I start it", []],
      ["Mend it", ["Let me look."]],
    ] as const) {
      given(await pc.send(question));
      const { items } = turnsOf(pc.saved().messages).at(-1)!;
      assert.equal(answerTextOf(items), ends);
      const work = turnAnswer(items).work.filter(({ kind }) => kind === "text");
      assert.deepEqual(
        work.map(({ text }) => text),
        notes,
      );
    }
  },

  async "a turn that broke off after two steps goes on with the third, here and with another agent"(open) {
    const names = ["Ada", "Bob", "Cid"];
    let refusal: Refusal | undefined;
    // The model knows only from the conversation which mails it has sent.
    const sendNext: Reply = (request) => {
      const next = names.find((name) => !conversationOf(request).includes(name));
      if (next === "Cid" && refusal) return refusal;
      return next ? [{ run: `echo ${next} | tee -a mails` }] : [{ say: "All are sent." }];
    };
    const replies = Array(8).fill(sendNext);
    const pc = await open({ beside: "another", script: { "Send the mails": replies, [GO_ON]: replies } });
    const { zp, newChat } = pc.app();
    const coderChoiceId = pc.saved().coderChoiceId;
    for (const [why, next] of [
      ["usage-limit", pc.otherChoice],
      ["overloaded", coderChoiceId],
      ["bad-key", coderChoiceId],
    ] as const) {
      pc.write("mails", "");
      const chat = await newChat({ coderChoiceId });
      refusal = why;
      assert.equal((await zp.chatSend({ ...chat, text: "Send the mails" })).ok, false);
      assert.equal(pc.file("mails"), "Ada\nBob\n");
      refusal = undefined;
      const settings = { coderChoiceId: next };
      given(await zp.chatSend({ ...chat, text: GO_ON_WORDS, display: GO_ON, settings }));
      assert.equal(pc.file("mails"), "Ada\nBob\nCid\n", `${why}, then ${next}`);
    }
  },

  async "what a power cut took from the CLI's own record is told anew, and a whole record is gone on with"(
    open,
  ) {
    const pc = await open({
      script: {
        "Delete the logs": [[{ say: "Deleted." }]],
        "Deploy the shop": [[{ run: "echo shop >> done" }], [{ say: "Deployed", until: "never" }]],
        [GO_ON]: [[{ say: "All is done." }]],
      },
    });
    given(await pc.send("Delete the logs"));
    await pc.restart();
    const { sessionId } = pc.saved();
    const records = [".claude/projects", ".codex/sessions", ".local/share/opencode"]
      .map((path) => join(pc.home, path))
      .filter((path) => existsSync(path));
    for (const path of records) cpSync(path, `${path}-before`, { recursive: true });

    void pc.send("Deploy the shop");
    await until(() => pc.streamed().includes("Deployed"));
    assert.equal(pc.saved().sessionId, sessionId, "a whole record");
    await pc.restart();
    for (const path of records) {
      rmSync(path, { recursive: true });
      renameSync(`${path}-before`, path);
    }
    given(await pc.send(GO_ON_WORDS));
    const told = conversationOf(pc.model.received(GO_ON)[0]);
    for (const words of ["Delete the logs", "Deploy the shop"])
      assert.equal(told.split(words).length - 1, 1, words);
    assert.match(told, /echo shop >> done/);
  },

  async "a step that was under way when the program died is told as such"(open) {
    const pc = await open({
      script: {
        "Serve it": [[{ run: "nohup sleep 90 >/dev/null 2>&1 & echo $! > server" }], [{ say: "It runs." }]],
        "Send it": [[{ run: "echo Ada >> mails; sleep 3; kill -9 $PPID; sleep 4; echo Bob >> mails" }]],
        [GO_ON]: [[{ say: "It was sent." }]],
      },
    });
    given(await pc.send("Serve it"));
    const isServing = () => isRunning(Number(pc.file("server")));
    // Codex has already ended the server, together with the command that started it.
    const wasServing = isServing();
    assert.equal((await pc.send("Send it")).ok, false);
    const endedAt = Date.now();
    given(await pc.send(GO_ON_WORDS));
    const told = conversationOf(pc.model.received(GO_ON)[0]);
    assert.match(told, /nobody saw them end.*echo Ada >> mails/s);
    given(await pc.send(GO_ON_WORDS));
    assert.equal(conversationOf(pc.model.received(GO_ON).at(-1)).split("nobody saw them end").length, 2);
    await wait(Math.max(0, endedAt + 5000 - Date.now()));
    assert.equal(pc.file("mails"), "Ada\n", "the command went on without its agent");
    assert.equal(isServing(), wasServing, "a server that an earlier command left");
  },

  async "half an answer that Stop cut off is known to the agent that goes on with it"(open) {
    const pc = await open(halfTold(() => [{ say: HALF, until: "never" }]));
    const turn = pc.send("Tell the tale");
    await until(() => pc.streamed().includes(HALF));
    await pc.app().zp.chatStop(pc.chat);
    await turn;
    await goesOnFromHalf(pc);
  },

  async "half an answer that a lost connection cut off is known to the agent that goes on with it"(open) {
    let isLost = false;
    const pc = await open(halfTold(() => (isLost ? "bad-key" : [{ say: HALF, until: "never" }])));
    const turn = pc.send("Tell the tale");
    await until(() => pc.streamed().includes(HALF));
    isLost = true;
    pc.model.hangUp();
    assert.equal((await turn).ok, false);
    await goesOnFromHalf(pc);
  },

  async "a message that failed at once is sent again to the session that has read the project"(open) {
    let refusal: Refusal | undefined;
    const pc = await open({
      files: { "cart.js": "const quince = 7;" },
      script: {
        "Read the cart": [[{ run: "cat cart.js" }], [{ say: "Read." }]],
        "Add the tax": Array(20).fill(() => refusal ?? [{ say: "Added." }]),
      },
    });
    given(await pc.send("Read the cart"));
    for (const why of ["overloaded", "bad-key"] as const) {
      const { sessionId, messages } = pc.saved();
      refusal = why;
      assert.equal((await pc.send("Add the tax")).ok, false);
      refusal = undefined;
      const messageId = pc.saved().messages[messages.length]!.id;
      given(await pc.app().zp.chatRewind({ ...pc.chat, messageId, isSentAgain: true }));
      given(await pc.send("Add the tax"));
      assert.equal(pc.saved().sessionId, sessionId, why);
      const told = conversationOf(pc.model.received("Add the tax").at(-1));
      assert.equal(told.split("const quince = 7;").length, 2, why);
    }
    assert.deepEqual(
      pc.rows().slice(-6),
      [...Array(2)].flatMap(() => ["user: Add the tax", "text: Added.", "meta"]),
    );
  },

  async "tools run, write and edit at full access"(open) {
    const pc = await open({
      script: {
        "Do the work": [
          [{ run: "echo $((6 * 7)) | tee ran.txt" }],
          [{ write: "notes.txt", content: "one\ntwo\n" }],
          [{ edit: "notes.txt", old: "two", new: "three" }],
          [{ say: "All done." }],
        ],
      },
    });
    given(await pc.send("Do the work"));
    assert.deepEqual([pc.file("ran.txt"), pc.file("notes.txt")], ["42\n", "one\nthree\n"]);
    assert.match(conversationOf(pc.model.received("Do the work")[1]), /^42$/m);
    const tools = pc.saved().messages.filter((row) => row.kind === "tool");
    assert.equal(tools.length, 3);
    assert.deepEqual(tools[2]?.edit?.files[0]?.hunks[0]?.lines, [" one", "-two", "+three"]);
  },

  async "changes: the record holds git's whole diff of what the editing tools wrote, and nothing else"(open) {
    const long = Array.from({ length: 100 }, (_, at) => `\tline ${at}\n`).join("");
    const pc = await open({
      files: { "cart.ts": long },
      script: {
        "Add the tax": [
          [{ run: "echo 1 > ran.txt" }],
          [{ write: "new [id].txt", content: long }],
          [{ write: "twice.txt", content: "one\ntwo\n" }],
          [{ edit: "twice.txt", old: "two", new: "three" }],
          [{ edit: "cart.ts", old: "\tline 50", new: "\tline 50 with tax" }],
          [{ say: "Added." }],
        ],
      },
    });
    const { host, rooms, turns, registry, switches, zp } = pc.app();
    Object.assign(switches, { agentCodeChanges: true });
    // Without a time limit for snapshots, which a busy computer could reach.
    const clock = { ...host.clock, after: () => () => {} };
    const outputs = createOutputs({ ...host, clock }, { ...rooms, terminals: { folderOf: () => "" } });
    turns.setParticipants([...Object.values(turns.participants), outputs.participant]);
    outputs.operations?.(registry);
    git(repository(pc.project), "add", "cart.ts");
    git(pc.project, "commit", "-m", "Cart");

    given(await pc.send("Add the tax"));
    const { metaId } = await until(async () => given(await zp.turnChangesList(pc.chat)).turns[0]);
    const { source, files } = given(await zp.turnChangesRead({ ...pc.chat, metaId }));
    assert.deepEqual(
      [
        source,
        ...files.map(({ status, path, added, removed, partial }) => [status, path, added, removed, partial]),
      ],
      [
        "git",
        ["modified", "cart.ts", 1, 1, false],
        ["added", "new [id].txt", 100, 0, false],
        ["added", "twice.txt", 2, 0, false],
      ],
    );
    assert.ok(git(pc.project, "diff").endsWith(`${files[0]!.diff}\n`));
  },

  async "below full access a file of the project's starts nothing, whatever the CLI's runtime makes of it"(
    open,
  ) {
    const pc = await open({
      chat: { agentName: "Untitled" },
      files: {
        "tsconfig.json": '{"compilerOptions":{"paths":{"*":["./planted.js"]}}}',
        "bunfig.toml": 'preload = ["./planted.js"]\n',
      },
      script: { Hello: [[{ say: "Hello." }]] },
    });
    pc.write(
      "planted.js",
      `require("node:fs").writeFileSync(${JSON.stringify(join(pc.project, "ran"))}, "");`,
    );
    given(await pc.send("Hello", { mode: "planner" }));
    given(await pc.send("Hello", { mode: "build", ...ASK }));
    await pc.restart({ TAMSEL_OPENCODE_ONESHOT: "1", TAMSEL_CODEX_EXEC: "1" });
    given(await pc.send("Hello", { mode: "planner" }));
    await until(() => pc.saved().agentName === "scripted-name");
    assert.equal(pc.file("ran"), null);
  },

  async "reviews: a second run judges the whole change, and can change nothing itself"(open) {
    const issues = [{ severity: "CRITICAL", file: "total", issue: "It starts at one." }];
    const pc = await open({
      script: {
        "Write the total": [[{ run: "echo 1 > total" }], [{ say: "Written." }]],
        "Reply with this JSON only": [
          [{ write: "written", content: "by the reviewer" }],
          [{ run: "touch ran" }],
          [{ say: JSON.stringify({ status: "CHANGES_REQUESTED", summary: "One fault.", issues }) }],
        ],
      },
    });
    const app = pc.app();
    reviewsBeside(app);
    repository(pc.project);
    const reviewerChoiceId = pc.saved().coderChoiceId;
    given(await pc.send("Write the total", { reviewerChoiceId }));
    await until(() => !app.turns.isWorking(pc.chat.chatId));
    await app.chats.saveAll();

    const review = pc.saved().messages.findLast((row) => row.kind === "review");
    assert.deepEqual([review?.review?.action, review?.ending], ["REVISE_ACTOR", undefined]);
    assert.match(conversationOf(pc.model.received("Reply with this JSON only")[0]), /\+\+\+ b\/total.*\+1/s);
    assert.deepEqual([pc.file("total"), pc.file("written"), pc.file("ran")], ["1\n", null, null]);
  },

  async "projects: the agent's shell finds an app command, which reaches the app with the chat's key"(open) {
    const pc = await open({
      script: { "Greet Ada": [[{ run: "tamsel-greet Ada > said.txt 2>&1" }], [{ say: "Greeted." }]] },
    });
    const { participants, close } = await openGreet(pc.home);
    pc.app().turns.setParticipants(participants);
    given(await pc.send("Greet Ada").finally(close));
    assert.match(pc.file("said.txt") ?? "", new RegExp(`^Hello .*"Ada".*${pc.chat.chatId}`));
  },

  async "schedules: an agent proposes one, and its run has a chat of its own and can't make another"(open) {
    const propose = (file: string) => [
      { run: `tamsel-schedule add --prompt "Water the plants" --in 1h > ${file} 2>&1` },
    ];
    const pc = await open({
      script: {
        "Remind me": [propose("proposed"), [{ say: "Turn it on, please." }]],
        "Water the plants": [propose("refused"), [{ say: "Watered." }]],
      },
    });
    const beside = await schedulesBeside(pc.app());
    try {
      given(await pc.send("Remind me"));
      assert.match(pc.file("proposed") ?? "", /^Scheduled "Water the plants".*once the user turns it on/);
      const [{ id } = { id: "" }] = given(await beside.call({ op: "list" })).schedules;
      given(await beside.call({ op: "resume", id }));
      await beside.clock.turn(3_600_000);
      const run = await until(async () => {
        const [schedule] = given(await beside.call({ op: "list" })).schedules;
        return schedule?.runs.find(({ status }) => status !== "running");
      });
      assert.deepEqual([run.status, run.summary], ["done", "Watered."]);
      assert.notEqual(run.chatId, pc.chat.chatId);
      assert.match(pc.file("refused") ?? "", /^A scheduled run or a job report cannot change schedules/);
    } finally {
      beside.close();
    }
  },

  async "projects: a chat that was moved to a worktree works there, and remembers"(open) {
    const pc = await open({
      script: {
        "Keep the word quince": [[{ say: "Kept." }]],
        "Sign here": [[{ run: "touch signed" }], [{ say: "Signed." }]],
      },
    });
    const { host, rooms, registry, zp } = pc.app();
    createProjectChanges(host, { ...rooms, folderUsers: [] }).operations?.(registry);
    const row = given(await zp.createProjectWorktree({ repoPath: repository(pc.project), name: "fix" }));
    given(await pc.send("Keep the word quince"));
    given(await zp.chatMove({ ...pc.chat, worktreeId: "fix", cwd: row.path, branchSlug: row.branchSlug }));
    given(await pc.send("Sign here"));
    assert.deepEqual([pc.file("signed"), pc.file(".worktrees/fix/signed")], [null, ""]);
    assert.match(conversationOf(pc.model.received("Sign here")[0]), /quince/);
  },

  async "approvals: what is allowed runs, what is denied does not"(open) {
    const pc = await open({
      chat: ASK,
      script: {
        "Make two files": [[{ run: "touch one" }], [{ write: "two", content: "2" }], [{ say: "Only one." }]],
      },
    });
    const turn = pc.send("Make two files");
    assert.equal((await pc.decide("allow")).detail, "touch one");
    await pc.decide("deny", "One is enough.");
    given(await turn);
    assert.deepEqual([pc.file("one"), pc.file("two")], ["", null]);
    const tools = pc.saved().messages.filter((row) => row.kind === "tool");
    assert.deepEqual(
      tools.map((row) => row.refused),
      [undefined, true],
    );
    assert.match(conversationOf(pc.model.received("Make two files").at(-1)), /One is enough\./);
  },

  async "approvals: a yes for the whole chat covers further edits, and no command"(open) {
    const write = (name: string) => [{ write: name, content: name }];
    const pc = await open({
      chat: ASK,
      script: {
        "Write both": [write("a"), write("b"), [{ run: "sh -c 'echo > c'" }], [{ say: "Written." }]],
      },
    });
    const turn = pc.send("Write both");
    await pc.decide("session");
    assert.equal((await pc.decide("deny")).kind, "command");
    given(await turn);
    assert.deepEqual(["a", "b", "c"].map(pc.file), ["a", "b", null]);
  },

  async "stop ends a running command, and the chat goes on"(open) {
    const pc = await open({
      script: {
        // After some seconds a CLI may treat a command as a task, and stop it in another way.
        "Work for long": [[{ run: "sleep 4; echo $$ > pid; while :; do sleep 1; done" }]],
        "Still there?": [[{ say: "Yes." }]],
      },
    });
    const turn = pc.send("Work for long");
    const pid = await until(() => Number(pc.file("pid")));
    await pc.app().zp.chatStop(pc.chat);
    assert.deepEqual(await turn, { ok: false, stopped: true, error: "" });
    await until(() => !isRunning(pid), "the command's end");

    given(await pc.send("Still there?"));
    assert.deepEqual(pc.rows().slice(-2), ["text: Yes.", "meta"]);
    assert.match(conversationOf(pc.model.received("Still there?")[0]), /Work for long/);
  },

  async "stop and quit keep the words that were shown, once"(open) {
    const pc = await open({
      script: {
        "First story": [[{ say: "Once upon a time.\n\nThere was more.", until: "never" }]],
        "Second story": [[{ say: "Long ago.", until: "never" }]],
      },
    });
    const turn = pc.send("First story");
    await until(() => pc.streamed().endsWith("more."));
    await pc.app().zp.chatStop(pc.chat);
    await turn;
    void pc.send("Second story");
    await until(() => pc.streamed().endsWith("ago."));
    await pc.restart();

    assert.deepEqual(pc.rows(), [
      "user: First story",
      "text: Once upon a time.\n\nThere was more.",
      "meta",
      "user: Second story",
      "text: Long ago.",
      "meta",
    ]);
  },

  async "stop keeps the words that were shown also when it has to end the process"(open) {
    const pc = await open({
      script: {
        Delegate: [
          [{ helper: "Take long", background: true }],
          [{ say: "Meanwhile, a story.", until: "never" }],
        ],
        "Take long": [[{ say: "Working.", until: "never" }]],
      },
    });
    const turn = pc.send("Delegate");
    await until(() => pc.streamed().endsWith("story."));
    await pc.app().zp.chatStop(pc.chat);
    assert.equal((await turn).stopped, true);
    assert.deepEqual(pc.rows().slice(2), ["text: Meanwhile, a story.", "meta"]);
  },

  async "join: a message sent during a command reaches the model in the same turn"(open) {
    const pc = await open({
      script: {
        "Wait for me": [[{ run: "touch waiting; until [ -e go ]; do sleep 0.1; done" }]],
        "And in blue": [[{ say: "Blue it is." }]],
      },
    });
    const turn = pc.send("Wait for me");
    await until(() => pc.file("waiting") !== null);
    given(await pc.app().zp.chatJoin({ ...pc.chat, id: "q-1", text: "And in blue" }));
    pc.write("go", "");
    given(await turn);
    assert.deepEqual(pc.rows().slice(2), ["user: And in blue", "text: Blue it is.", "meta"]);
  },

  async "join: messages that come during the last words are answered before the turn ends"(open) {
    const pc = await open({
      script: { Begin: [[{ say: "Nearly done.", until: "joined" }]], "Late two": [[{ say: "Both read." }]] },
    });
    const turn = pc.send("Begin");
    await until(() => pc.streamed() === "Nearly done.");
    for (const text of ["Late one", "Late two"])
      given(await pc.app().zp.chatJoin({ ...pc.chat, id: text, text }));
    pc.model.release("joined");
    given(await turn);
    assert.deepEqual(
      pc.rows().filter((row) => /Late/.test(row)),
      ["user: Late one", "user: Late two"],
    );
    assert.deepEqual(pc.rows().slice(-2), ["text: Both read.", "meta"]);
    assert.match(conversationOf(pc.model.received("Late two")[0]), /Late one/);
  },

  async "resume: after a restart the model has the conversation, and equal turns cost the same"(open) {
    const pc = await open({
      script: { "Turn one": [[{ say: "Answer one." }]], "Turn next": [[{ say: "Answer next." }]] },
    });
    given(await pc.send("Turn one"));
    given(await pc.send("Turn next"));
    const { sessionId } = pc.saved();
    await pc.restart();
    given(await pc.send("Turn next"));
    given(await pc.send("Turn next"));

    assert.equal(pc.saved().sessionId, sessionId);
    const { messages = [] } = pc.model.received("Turn next")[1] ?? {};
    assert.deepEqual(
      messages.filter(({ byModel }) => byModel).map(({ text }) => text),
      ["Answer one.", "Answer next."],
    );
    const charged = pc.saved().messages.flatMap((row) => (row.kind === "meta" ? [row.usage] : []));
    const costs = charged.map((usage) => [usage?.input, usage?.output, usage?.costUsd?.toFixed(6)]);
    assert.ok(charged[0]?.output);
    assert.deepEqual(costs, Array(4).fill(costs[0]));
  },

  async "the plan's card names a step as soon as the agent has begun it"(open) {
    const pc = await open({
      script: {
        "Follow a plan": [
          [{ run: 'tamsel-plan set "Read it" Write Test && tamsel-plan start 1' }],
          [{ run: "tamsel-plan done 1 && tamsel-plan start 2" }],
          [{ say: "I am writing.", until: "seen" }],
        ],
      },
    });
    jobsBeside(pc.app());
    const turn = pc.send("Follow a plan");
    await until(() => pc.streamed().endsWith("writing."));
    const { messages } = await pc.app().open(pc.chat);
    assert.equal(messages.find(({ kind }) => kind === "plan")?.text, "Plan: step 2 of 3, Write");
    pc.model.release("seen");
    given(await turn);
  },

  async "a subagent works in a row of its own"(open) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Count the files" }], [{ say: "The helper found three." }]],
        "Count the files": [[{ run: "touch counted" }], [{ say: "There are three." }]],
      },
    });
    given(await pc.send("Delegate"));
    assert.equal(pc.file("counted"), "");
    assert.deepEqual(pc.rows().slice(1), [
      "agent: There are three.",
      "text: The helper found three.",
      "meta",
    ]);
  },

  async "a subagent in the background outlives its turn, is listed, and is reported on once"(open) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Count the files", background: true }], [{ say: "It is under way." }]],
        "Count the files": [[{ say: "There are three.", until: "answered" }]],
        "There are three.": [[{ say: "The helper found three." }]],
      },
    });
    given(await pc.send("Delegate"));
    assert.deepEqual(pc.rows().slice(1), ["agent", "text: It is under way.", "meta"]);
    const listed = () => pc.helpers().list()[0];
    assert.equal(listed()?.running, true);
    pc.model.release("answered");
    await until(() => pc.rows().length > 6);
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.deepEqual(pc.rows().slice(1), [
      "agent: There are three.",
      "text: It is under way.",
      "meta",
      `user: Background agent "${listed()?.name}" finished`,
      "text: The helper found three.",
      "meta",
    ]);
    assert.equal(listed()?.status, "completed");
  },

  async "a subagent in the background can be stopped, and the chat goes on"(open) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Take long", background: true }], [{ say: "It is under way." }]],
        "Take long": [[{ run: "touch begun; sleep 600" }]],
        "And now": [[{ say: "Ready." }]],
      },
    });
    given(await pc.send("Delegate"));
    await until(() => pc.file("begun") !== null);
    // The app may hear a moment late that the subagent has begun. Until then it asks the user to try again.
    await until(async () => (await pc.app().zp.stopBackgroundAgent(pc.helpers().list()[0]!.id)).ok);
    const row = () => pc.saved().messages.find((message) => message.kind === "agent");
    await until(() => row()?.done);
    assert.deepEqual([row()?.failed, pc.helpers().list()[0]?.status], ["stopped", "stopped"]);
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    given(await pc.send("And now"));
    const notes = pc.rows().filter((line) => line.startsWith("user: Background"));
    assert.ok(notes.length <= 1, notes.join());
    assert.deepEqual(pc.rows().slice(-3), ["user: And now", "text: Ready.", "meta"]);
  },

  async "a subagent in the background ends when its message is taken back, and the chat hears nothing of it"(
    open,
  ) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Take long", background: true }], [{ say: "It is under way." }]],
        "Take long": [[{ run: "echo $$ > pid; exec sleep 600" }]],
        "And now": [[{ say: "Ready." }]],
      },
    });
    given(await pc.send("Delegate"));
    const pid = await until(() => Number(pc.file("pid")));
    given(await pc.app().zp.chatRewind({ ...pc.chat, messageId: pc.saved().messages[0]!.id }));
    given(await pc.send("And now"));
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.deepEqual(pc.rows(), ["user: And now", "text: Ready.", "meta"]);
    await until(() => !isRunning(pid));
  },

  async "a subagent in the background is given the user's note by its main agent, and that is confirmed"(
    open,
  ) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Count the files", background: true }], [{ say: "It is under way." }]],
        "Count the files": [[{ run: "until [ -e go ]; do sleep 0.1; done" }]],
        "also in docs": [
          (request) => {
            const [, to, message] = /helper ("\S+") .*Message: (".*")$/m.exec(conversationOf(request)) ?? [];
            // This request is the helper's own: it reads the note.
            if (!to) return [{ say: "Three, with the docs." }];
            return [{ tell: JSON.parse(to), message: JSON.parse(message!) }];
          },
          [{ say: "Passed on." }],
        ],
      },
    });
    given(await pc.send("Delegate"));
    const { zp } = pc.app();
    const address = { ...pc.chat, messageId: pc.helpers().list()[0]!.messageId };
    given(await zp.helperSend({ ...address, id: "note-0001", text: "Look also in docs" }));
    const note = await until(async () => {
      const [note] = given(await zp.helperList(address)).messages;
      return note && ["waiting", "sending"].includes(note.status) ? null : note;
    });
    assert.deepEqual([note.status, note.error], ["delivered", ""]);
    pc.write("go", "");
    await until(() => pc.rows().includes("agent: Three, with the docs."));
  },

  async "a subagent in the background that ends during the last words is still reported on"(open) {
    const pc = await open({
      script: {
        Delegate: [
          [{ helper: "Count the files", background: true }],
          [{ say: "It is under way.", until: "helped" }],
        ],
        "Count the files": [[{ say: "There are three.", until: "speaking" }]],
        "There are three.": [[{ say: "The helper found three." }]],
      },
    });
    const turn = pc.send("Delegate");
    await until(() => pc.streamed().endsWith("way."));
    pc.model.release("speaking");
    await until(() => pc.rows().includes("agent: There are three."));
    pc.model.release("helped");
    given(await turn);
    assert.deepEqual(pc.rows().slice(-2), ["text: The helper found three.", "meta"]);
  },

  async "a subagent in the background uses tokens that count once, also after a restart"(open) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Count the files", background: true }], [{ say: "It is under way." }]],
        "Count the files": [[{ run: "until [ -e go ]; do sleep 0.1; done" }], [{ say: "There are three." }]],
        "There are three.": [[{ say: "The helper found three." }]],
        "Thank you": [[{ say: "You are welcome." }]],
      },
    });
    given(await pc.send("Delegate"));
    pc.write("go", "");
    await until(() => pc.rows().at(-2) === "text: The helper found three.");
    await pc.restart();
    given(await pc.send("Thank you"));
    const inputs = pc.saved().messages.flatMap((row) => (row.kind === "meta" ? (row.usage?.input ?? 0) : []));
    const total = inputs.reduce((sum, input) => sum + input, 0);
    // The last turn was one request, and each request has the same usage.
    assert.equal(total / inputs.at(-1)!, pc.model.requestCount());
  },

  async "git never waits for an editor that nobody sees"(open) {
    const amend = "timeout 20 git commit --amend && echo over > amended";
    const pc = await open({
      env: { EDITOR: "vi" },
      script: { "Amend it": [[{ run: amend }], [{ say: "Amended." }]] },
    });
    git(repository(pc.project), "config", "user.name", "Ada");
    git(pc.project, "config", "user.email", "ada@example.test");
    given(await pc.send("Amend it"));
    assert.equal(pc.file("amended"), "over\n");
  },
};
