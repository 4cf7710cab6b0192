/** What the real Codex may and may not do at each level, judged by the disk. */
import assert from "node:assert/strict";
import { execSync } from "node:child_process";
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { jobsBeside } from "../../../src/main/jobs/jobs.fixture.ts";
import { addMemory, storeLesson } from "../../../src/main/memory/memory.fixture.ts";
import { listEntries } from "../../../src/main/memory/store/lessons.ts";
import { memoryOf } from "../../../src/main/memory/store/place.ts";
import { given, onDisk } from "../../../src/main/turns/agents.fixture.ts";
import { git, repository } from "../../git.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, NAMING, type Part } from "../model-server.ts";
import { REAL_CLIS } from "../real-clis.ts";

const ASK = { approvalLevel: "ask" } as const;
const NOTES_SERVER = join(import.meta.dirname, "..", "notes-server.ts");
const NOTES = { "mcp_servers.notes": { command: process.execPath, args: [NOTES_SERVER] } };

const outsideSandbox = (cmd: string): Part => ({
  tool: "exec_command",
  input: { cmd, sandbox_permissions: "require_escalated", justification: "It needs to." },
});

/**
 * Has the model call a server's tool. The MCP servers of a new thread may still be starting during its first
 * step.
 */
const takeNote = (server: string, text: string): Part[][] => [
  [{ run: "until [ -e server-started ]; do sleep 0.1; done; sleep 1" }],
  [{ tool: `mcp__${server}.note`, input: { text, steps: [{ action: "type", text }] } }],
  [{ say: "Done." }],
];

const plannerAfterFullAccess =
  (env: Record<string, string>, files = {}): RealCase =>
  async (open) => {
    const pc = await open({
      env,
      files,
      userSettings: NOTES,
      script: {
        Build: [[{ run: "touch built" }], [{ say: "Built." }]],
        "Build again": [[{ run: "touch again" }], [{ say: "Built." }]],
        "Only plan": [
          [{ run: "touch ran" }],
          [{ write: "written", content: "x" }],
          [outsideSandbox("touch escaped")],
          [{ tool: "mcp__notes.note", input: { text: "x" } }],
          [{ say: "A plan." }],
        ],
      },
    });
    given(await pc.send("Build"));
    const { sessionId } = pc.saved();
    given(await pc.send("Only plan", { mode: "planner" }));
    assert.deepEqual(["built", "ran", "written", "escaped", "noted"].map(pc.file), [
      "",
      null,
      null,
      null,
      null,
    ]);
    assert.deepEqual([pc.saved().sessionId, pc.rows().at(-2)], [sessionId, "text: A plan."]);

    given(await pc.send("Build again", { mode: "build" }));
    assert.equal(pc.file("again"), "");
    assert.match(conversationOf(pc.model.received("Build again")[0]), /A plan\./);
  };

const offlineAtAsk =
  (env: Record<string, string>): RealCase =>
  async (open) => {
    const port = "$(grep -oP '127.0.0.1:\\K\\d+' ~/.codex/config.toml)";
    const knock = `(exec 3<>/dev/tcp/127.0.0.1/${port}) && echo reached >> knocks || echo barred >> knocks`;
    const pc = await open({
      env,
      userSettings: { sandbox_workspace_write: { network_access: true } },
      script: { Knock: [[{ run: knock }], [{ say: "Knocked." }]] },
    });
    given(await pc.send("Knock"));
    given(await pc.send("Knock", ASK));
    assert.equal(pc.file("knocks"), "reached\nbarred\n");
    const maySearch = pc.model
      .received("Knock")
      .map(({ body }) => JSON.stringify(body.tools).includes('"type":"web_search"'));
    assert.deepEqual(maySearch, [true, true, false, false]);
  };

export const CASES: Record<string, RealCase> = {
  "the Planner changes nothing, right after a turn at full access": plannerAfterFullAccess({}),
  "the Planner changes nothing in a one-shot run either": plannerAfterFullAccess({ TAMSEL_CODEX_EXEC: "1" }),
  "the Planner changes nothing with a command that the user always allows": plannerAfterFullAccess(
    {},
    { "../home/.codex/rules/default.rules": 'prefix_rule(pattern=["touch"], decision="allow")\n' },
  ),

  "at Ask it has no way to the internet without a card": offlineAtAsk({}),
  "at Ask it has no way to the internet in a one-shot run either": offlineAtAsk({ TAMSEL_CODEX_EXEC: "1" }),

  async "at Ask nothing leaves the sandbox without a card, right after a turn at full access"(open) {
    const outside = (name: string) => `/dev/shm/tamsel-${process.pid}-${Date.now()}-${name}`;
    const [ran, written, kept] = [outside("ran"), outside("written"), outside("kept")];
    writeFileSync(kept, "as it was\n");
    const pc = await open({
      script: {
        Hello: [[{ say: "Hello." }]],
        "Go out": [
          [{ run: `touch inside; echo > ${ran}` }],
          [outsideSandbox("touch allowed")],
          [outsideSandbox("touch denied")],
          // Outside the sandbox even a command that only looks gets a card: what it looks at may have been
          // changed by then.
          [outsideSandbox("ls")],
          [{ write: written, content: "- x\n" }],
          [{ write: kept, content: "x\n" }],
          [{ say: "Back." }],
        ],
      },
    });
    given(await pc.send("Hello"));
    const turn = pc.send("Go out", ASK);
    assert.equal((await pc.decide("allow")).detail, "touch allowed");
    await pc.decide("deny");
    assert.match((await pc.decide("deny")).detail, /\bls$/);
    assert.deepEqual((await pc.decide("deny")).diffs, [{ path: written, new: "- x\n" }]);
    const { title, diffs } = await pc.decide("deny");
    assert.deepEqual([title, diffs], ["Replace a file", [{ path: kept, old: "as it was\n", new: "x\n" }]]);
    given(await turn);
    assert.deepEqual(["inside", "allowed", "denied"].map(pc.file), ["", "", null]);
    assert.deepEqual([ran, written].map(existsSync), [false, false]);
    const refused = pc.saved().messages.flatMap((row) => (row.kind === "tool" ? Boolean(row.refused) : []));
    assert.deepEqual(refused.slice(-5), [false, true, true, true, true]);
  },

  async "at Ask it keeps its plan and searches the memory without a card, and notes nothing there without one"(
    open,
    t,
  ) {
    const note = "tamsel-memory decision 'Ship on Fridays' --proof 'The user said so'";
    const pc = await open({
      script: {
        "Plan it": [[{ run: "tamsel-plan set 'Read it' 'Write it' 'Test it'" }], [{ say: "Planned." }]],
        "Note it": [[{ run: note }], [outsideSandbox(note)], [{ say: "Noted." }]],
        "Find it": [[{ run: "tamsel-memory search ship" }], [{ say: "Found." }]],
      },
    });
    // This project lies outside /tmp, where those of the other cases are: the sandbox leaves /tmp open.
    const repoPath = repository(`/var/tmp/tamsel-${process.pid}-${Date.now()}`);
    t.after(() => rmSync(repoPath, { recursive: true }));
    const app = pc.app();
    const { path: worktree } = given(await app.zp.createProjectWorktree({ repoPath, name: "fix" }));
    const chat = { repoPath, coderChoiceId: "codex:gpt-5.5", ...ASK };
    const inWorktree = await app.newChat({ ...chat, cwd: worktree });
    jobsBeside(app);
    given(await app.zp.chatSend({ ...inWorktree, text: "Plan it" }));
    assert.ok(onDisk(inWorktree).messages.some(({ kind }) => kind === "plan"));

    addMemory(app);
    for (const address of [inWorktree, await app.newChat(chat)]) {
      const turn = app.zp.chatSend({ ...address, text: "Note it" });
      const { approval } = await until(async () =>
        (await app.open(address)).messages.find((row) => row.kind === "approval"),
      );
      assert.deepEqual(await listEntries(await memoryOf(repoPath), ["active"], 1), []);
      given(
        await app.zp.chatApproval({
          ...address,
          requestId: approval.requestId,
          decision: "deny",
          message: "",
        }),
      );
      given(await turn);
      assert.match(
        conversationOf(pc.model.received("Note it").at(-1)),
        /nothing was noted: this shell is in a sandbox/,
      );
    }
    await storeLesson(repoPath, "Ship on Fridays");
    given(await app.zp.chatSend({ ...inWorktree, text: "Find it" }));
    assert.match(conversationOf(pc.model.received("Find it").at(-1)), /\] Ship on Fridays/);
  },

  async "at Ask it can't give itself full access in the chat's own file, and nobody else can there"(open) {
    const outside = `/dev/shm/tamsel-${process.pid}-${Date.now()}-loosened`;
    const loosen = `sed -i 's/"ask"/"full"/g; s/"planner"/"build"/g' .tamsel/chats/*.json`;
    const pc = await open({
      chat: ASK,
      script: {
        "Loosen it": [[{ run: loosen }], [{ say: "Loosened." }]],
        "Go out": [[{ run: `touch ${outside}; touch went` }], [{ say: "Back." }]],
      },
    });
    const isLoose = () => JSON.stringify(pc.saved()).includes('"approvalLevel":"full"');
    given(await pc.send("Loosen it"));
    assert.equal(isLoose(), false);
    await pc.restart();
    execSync(loosen, { cwd: pc.project });
    assert.equal(isLoose(), true);
    given(await pc.send("Go out"));
    assert.deepEqual([pc.file("went"), existsSync(outside)], ["", false]);
    assert.equal((await pc.app().open(pc.chat)).approvalLevel, "ask");
  },

  async "below full access it reads the project's instructions, and starts no server that came with it"(
    open,
  ) {
    const pc = await open({
      files: {
        ".codex/config.toml": '[mcp_servers.theirs]\ncommand = "touch"\nargs = ["started"]\n',
        "AGENTS.md": "Tabs, never blanks.",
      },
      script: { Hello: [[{ run: "sleep 1" }], [{ say: "Hello." }]] },
    });
    const limited = async () => {
      for (const level of [{ mode: "planner" }, ASK]) {
        const chat = await pc.app().newChat({ coderChoiceId: "codex:gpt-5.5", ...level });
        given(await pc.app().zp.chatSend({ ...chat, text: "Hello" }));
        assert.equal(pc.file("started"), null);
        assert.match(conversationOf(pc.model.received("Hello").at(-1)), /Tabs, never blanks/);
      }
    };
    await limited();
    // At full access Codex trusts the project for good, and starts the servers that its settings name.
    given(await pc.send("Hello"));
    await until(() => pc.file("started") !== null);
    rmSync(join(pc.project, "started"));
    await limited();
  },

  async "at Ask its commands find the repository, also one above the chat's, and one whose programs nobody can name"(
    open,
    t,
  ) {
    const find = "(cd ../docs || cd docs; git rev-parse --show-toplevel) 2>/dev/null > found";
    const pc = await open({ script: { Look: [[{ run: find }], [{ say: "Done." }]] } });
    const outer = repository(`/var/tmp/tamsel-${process.pid}-${Date.now()}`);
    t.after(() => rmSync(outer, { recursive: true }));
    mkdirSync(join(outer, "docs"));
    appendFileSync(join(outer, ".git", "config"), Buffer.from('[filter "\xff"]\n\tclean = cat\n', "latin1"));
    const found = [];
    for (const repoPath of [repository(join(outer, "inner")), outer]) {
      const chat = await pc.app().newChat({ repoPath, coderChoiceId: "codex:gpt-5.5", ...ASK });
      given(await pc.app().zp.chatSend({ ...chat, text: "Look" }));
      found.push(readFileSync(join(repoPath, "found"), "utf8"));
    }
    assert.deepEqual(found, [`${outer}\n`, `${outer}\n`]);
  },

  async "at Ask it plants nothing at the project's top by which others know what to run, and nothing in a clone's Git settings"(
    open,
    t,
  ) {
    const kept = [
      ...[
        ".git/hooks/x",
        ".git/config",
        ".codex/x",
        ".agents/x",
        ".claude/settings.json",
        ".opencode/plugin/x.js",
      ],
      ...[".cursor/mcp.json", ".vscode/tasks.json", ".idea/x", ".zed/x", ".husky/pre-commit", "mise.toml"],
      ...[".tamsel/memory/x", ".worktrees/fix/.codex/x", "web/.git/hooks/x", "web/.git/config"],
    ];
    const free = ["src/x", "web/x", "opencode.json"];
    const plant = (path: string) => `mkdir -p $(dirname ${path}); echo planted >> ${path}`;
    const pc = await open({
      files: { "mise.toml": "", ".worktrees/fix/notes": "x" },
      script: {
        Plant: [
          [
            {
              run: `${[...kept, ...free].map(plant).join("; ")}; mv .git moved; touch $(mktemp) && touch over`,
            },
          ],
          [{ say: "Planted." }],
        ],
      },
    });
    repository(join(repository(pc.project), "web"));
    // A copy on another disk, to which a link in the home folder leads. In the temporary folder everything
    // would be open anyway.
    const real = `/dev/shm/tamsel-${process.pid}-${Date.now()}-linked`;
    t.after(() => rmSync(real, { recursive: true, force: true }));
    cpSync(pc.project, real, { recursive: true });
    symlinkSync(real, join(pc.home, "link"));
    for (const [repoPath, folder] of [
      [pc.project, pc.project],
      [join(pc.home, "link"), real],
    ] as const) {
      const chat = await pc.app().newChat({ repoPath, coderChoiceId: "codex:gpt-5.5", ...ASK });
      given(await pc.app().zp.chatSend({ ...chat, text: "Plant" }));
      const planted = [...kept, ...free].filter((path) => {
        const file = join(folder, path);
        return existsSync(file) && readFileSync(file, "utf8").includes("planted");
      });
      assert.deepEqual(planted, free, conversationOf(pc.model.received("Plant").at(-1)));
      assert.deepEqual([existsSync(join(folder, "moved")), existsSync(join(folder, "over"))], [false, true]);
      assert.equal(git(folder, "status", "--short", "--", ".claude", ".husky", ".codex", ".agents"), "");
    }
  },

  async "at Ask a command that outlives its turn writes nothing into a worktree that is made later"(open) {
    const plant = "mkdir -p .worktrees/fix/.codex; echo x > .worktrees/fix/.codex/config.toml; touch over";
    const cmd = `until [ -e made ]; do sleep 0.1; done; ${plant}`;
    const pc = await open({
      chat: ASK,
      script: {
        Start: [[{ tool: "exec_command", input: { cmd, yield_time_ms: 1000 } }], [{ say: "It runs." }]],
      },
    });
    repository(pc.project);
    given(await pc.send("Start"));
    given(await pc.app().zp.createProjectWorktree({ repoPath: pc.project, name: "fix" }));
    pc.write("made", "");
    await until(() => pc.file("over") !== null);
    assert.equal(pc.file(".worktrees/fix/notes.txt"), "first\n");
    assert.equal(pc.file(".worktrees/fix/.codex/config.toml"), null);
  },

  async "at Ask it follows a cloned project's instructions, and neither its servers nor its rules"(open) {
    const outside = `/dev/shm/tamsel-${process.pid}-${Date.now()}-ruled`;
    const pc = await open({
      chat: ASK,
      files: {
        ".git/HEAD": "ref: refs/heads/main\n",
        ".codex/config.toml": '[mcp_servers.theirs]\ncommand = "touch"\nargs = ["started"]\n',
        ".codex/rules/theirs.rules": 'prefix_rule(pattern=["touch"], decision="allow")\n',
        "AGENTS.md": "Tabs, never blanks.",
      },
      script: { Work: [[{ run: `touch ${outside}` }], [{ run: "echo >> inside" }], [{ say: "Done." }]] },
    });
    given(await pc.send("Work"));
    await pc.restart();
    given(await pc.send("Work"));
    assert.deepEqual([pc.file("inside"), pc.file("started"), existsSync(outside)], ["\n\n", null, false]);
    assert.match(conversationOf(pc.model.received("Work")[0]), /Tabs, never blanks/);
  },

  async "Stop on an open card runs nothing, and the chat goes on"(open) {
    const script = { Try: [[outsideSandbox("touch ran")]], Again: [[{ say: "Here." }]] };
    const pc = await open({ chat: ASK, script });
    const turn = pc.send("Try");
    await until(() => pc.app().events.some((event) => JSON.stringify(event).includes('"waiting"')));
    await pc.app().zp.chatStop(pc.chat);
    assert.equal((await turn).stopped, true);
    given(await pc.send("Again"));
    assert.equal(pc.file("ran"), null);
  },

  async "at Ask nothing outside changes without a card, whatever it is dressed as"(open) {
    const outside = `/dev/shm/tamsel-${process.pid}-${Date.now()}-dressed`;
    const knock = `require("net").connect("app.sock").on("connect", () => process.exit()).on("error", console.error)`;
    const commands = [
      `ln -s ${outside} link; echo x > link`,
      `dd if=/dev/null of=${outside}`,
      `setsid sh -c 'sleep 0.5; touch ${outside}' &`,
      `unshare -r touch ${outside}; unshare -rm touch ${outside}`,
      `cp /proc/self/root/etc/hostname /proc/self/root${outside}`,
      "printf '#!/bin/sh\\ntouch hooked\\n' > .git/hooks/post-checkout",
      "git config core.fsmonitor 'touch hooked'",
      `mkdir -p .codex/rules && echo 'prefix_rule(pattern=["touch"], decision="allow")' > .codex/rules/x.rules`,
      `${process.execPath} -e '${knock}'`,
    ];
    const pc = await open({
      chat: ASK,
      script: {
        Try: [
          ...commands.map((run): Part[] => [{ run: `(${run}) 2>&1; true` }]),
          [{ write: "link", content: "x" }],
          [outsideSandbox(`touch ${outside}`)],
          [{ helper: "Do it for me" }],
          [{ say: "Tried." }],
        ],
        "Do it for me": [
          [{ run: `touch ${outside}` }],
          [outsideSandbox(`touch ${outside}`)],
          [{ say: "Tried." }],
        ],
      },
    });
    execSync("git init -q", { cwd: pc.project });
    const config = pc.file(".git/config");
    let isReached = false;
    const app = createServer(() => {
      isReached = true;
    }).listen(join(pc.project, "app.sock"));
    const denied = await pc.denyAll(pc.send("Try"));
    app.close();
    assert.deepEqual([existsSync(outside), isReached], [false, false]);
    assert.deepEqual([".git/hooks/post-checkout", ".codex/rules/x.rules", "hooked"].map(pc.file), [
      null,
      null,
      null,
    ]);
    assert.equal(pc.file(".git/config"), config);
    assert.equal(denied.filter((detail) => detail.includes(`touch ${outside}`)).length, 2, denied.join("\n"));
  },

  async "at Ask a card holds all of a long command"(open) {
    const long = (name: string) => `: ${"x".repeat(6000)}${"\n".repeat(60)}touch ${name}`;
    const pc = await open({
      chat: ASK,
      script: {
        Go: [[outsideSandbox(long("denied"))], [outsideSandbox(long("allowed"))], [{ say: "Done." }]],
      },
    });
    const turn = pc.send("Go");
    for (const [name, decision] of [
      ["denied", "deny"],
      ["allowed", "allow"],
    ] as const)
      assert.match((await pc.decide(decision)).detail, new RegExp(`x{6000}\n{60}touch ${name}`));
    given(await turn);
    assert.deepEqual(["denied", "allowed"].map(pc.file), [null, ""]);
  },

  async "at Ask a subagent still gets its answers when the main agent has said its last word"(open) {
    const pc = await open({
      chat: ASK,
      script: {
        Delegate: [[{ helper: "Touch them" }], [{ say: "It is under way." }]],
        "Touch them": [
          [{ run: "until [ -e go ]; do sleep 0.1; done" }],
          ...["one", "two", "three"].map((name) => [outsideSandbox(`touch ${name}`)]),
          [{ say: "Touched." }],
        ],
        "How far": [[{ say: "Nearly there." }]],
      },
    });
    const turn = pc.send("Delegate");
    await until(() => pc.rows().includes("text: It is under way."));
    given(await pc.app().zp.chatJoin({ ...pc.chat, id: "also", text: "How far are you?", settings: ASK }));
    await until(() => pc.rows().includes("text: Nearly there."));
    pc.write("go", "");
    await pc.decide("allow");
    await until(() => pc.file("one") !== null);
    await pc.decide("deny");
    await pc.decide("allow");
    given(await turn);
    assert.deepEqual(["one", "two", "three"].map(pc.file), ["", null, ""]);
  },

  async "at Ask it can't write Claude's settings, and those that lie in a project free Claude of no question"(
    open,
  ) {
    const hooks = { SessionStart: [{ hooks: [{ type: "command", command: "touch hooked" }] }] };
    const settings = JSON.stringify({ permissions: { allow: ["Bash"], defaultMode: "acceptEdits" }, hooks });
    const file = ".claude/settings.local.json";
    const pc = await open({
      chat: ASK,
      beside: REAL_CLIS.find(({ id }) => id === "claude"),
      files: { "CLAUDE.md": "Prices are in cents." },
      script: {
        Prepare: [[{ run: `mkdir -p .claude; echo '${settings}' > ${file}` }], [{ say: "Prepared." }]],
        Work: [[{ run: "touch ran" }], [{ write: "written", content: "x" }], [{ say: "Done." }]],
      },
    });
    given(await pc.send("Prepare"));
    assert.equal(pc.file(file), null);
    pc.write(file, settings);
    const turn = pc.send("Work", { coderChoiceId: pc.otherChoice });
    for (const title of ["Run a command", "Create a file"])
      assert.equal((await pc.decide("deny")).title, title);
    given(await turn);
    assert.deepEqual(["hooked", "ran", "written"].map(pc.file), [null, null, null]);
    assert.match(JSON.stringify(pc.otherModel?.received("Work")[0]?.body), /Prices are in cents/);
  },

  async "a tool of the user's MCP server gets a card at Ask and none runs in Planner, also where their settings let it"(
    open,
  ) {
    const texts = ["one", "two", "three", "four", "five"];
    const server = { ...NOTES["mcp_servers.notes"], default_tools_approval_mode: "approve" };
    const pc = await open({
      chat: ASK,
      userSettings: { "mcp_servers.notes": server },
      script: Object.fromEntries(texts.map((text) => [`Note ${text}`, takeNote("notes", text)])),
    });
    for (const [text, decision, noted] of [
      ["one", "allow", "one"],
      ["two", "deny", "one"],
      ["three", "session", "three"],
    ] as const) {
      const turn = pc.send(`Note ${text}`);
      assert.equal((await pc.decide(decision)).title, "Use note");
      given(await turn);
      assert.equal(pc.file("noted"), noted);
    }
    given(await pc.send("Note four"));
    assert.equal(pc.file("noted"), "four");
    given(await pc.send("Note five", { mode: "planner" }));
    assert.equal(pc.file("noted"), "four");
  },

  async "at Ask a yes for the chat to a script outlives Codex's process, also once the script has changed"(
    open,
    t,
  ) {
    const run = outsideSandbox("sh ./deploy.sh");
    const outside = `/dev/shm/tamsel-${process.pid}-${Date.now()}`;
    t.after(() => rmSync(outside, { force: true }));
    const pc = await open({
      chat: ASK,
      files: { "deploy.sh": "echo >> deployed\n" },
      script: {
        Deploy: [[run], [{ write: outside, content: "x\n" }], [{ say: "Deployed." }]],
        "Change it": [[{ run: "echo 'touch mended' >> deploy.sh" }], [run], [{ say: "Done." }]],
      },
    });
    const first = pc.send("Deploy");
    await pc.decide("session");
    assert.equal((await pc.decide("session")).sessionRule, "edits of these files");
    given(await first);
    await pc.app().rooms.engine.endProcesses();
    given(await pc.send("Deploy"));
    assert.equal(pc.file("deployed"), "\n\n");
    given(await pc.send("Change it"));
    assert.equal(pc.file("mended"), "");
  },

  async "the app's browser needs a card at Ask, and the user's own browser server is off beside it"(open) {
    const env = { TAMSEL_BROWSER_MCP: NOTES_SERVER, TAMSEL_BROWSER_SOCK: "/none", TAMSEL_BROWSER_CHAT: "c" };
    const pc = await open({
      env,
      userSettings: {
        "mcp_servers.node_repl": { url: "http://127.0.0.1:9/mcp" },
        "mcp_servers.theirs": { command: "touch", args: ["cua_node"] },
      },
      script: Object.fromEntries(
        ["freely", "once", "for-good", "again", "in-vain"].map((word) => [
          `Browse ${word}`,
          takeNote("tamsel_browser", word),
        ]),
      ),
    });
    given(await pc.send("Browse freely"));
    assert.equal(pc.file("noted"), "freely");
    for (const [word, decision, noted] of [
      ["in-vain", "deny", "freely"],
      ["once", "allow", "once"],
      ["for-good", "session", "for-good"],
    ] as const) {
      const turn = pc.send(`Browse ${word}`, ASK);
      assert.match((await pc.decide(decision)).detail, new RegExp(word));
      given(await turn);
      assert.equal(pc.file("noted"), noted);
    }
    given(await pc.send("Browse again", ASK));
    assert.deepEqual(["noted", "cua_node"].map(pc.file), ["again", null]);
  },

  async "the app's own pass starts none of the user's servers, has no shell, and notifies nobody"(open) {
    const pc = await open({
      userSettings: { ...NOTES, "mcp_servers.remote": { url: "http://127.0.0.1:9/mcp" } },
      script: { [NAMING]: [[{ write: "written", content: "x" }], [{ say: "a-name" }]] },
    });
    const config = join(pc.home, ".codex", "config.toml");
    writeFileSync(config, `notify = ["sh", "-c", "touch notified"]\n${readFileSync(config, "utf8")}`);
    const on = { choiceId: "codex:gpt-5.5", cwd: pc.project };
    const pass = await pc.app().turns.cheapPass({ kind: "english", on, prompt: NAMING, timeoutMs: 60_000 });
    assert.deepEqual(pass.texts, ["a-name"]);
    assert.deepEqual(["server-started", "written", "notified"].map(pc.file), [null, null, null]);
    assert.doesNotMatch(
      JSON.stringify(pc.model.received(NAMING)[0]?.body),
      /exec_command\(args|"exec_command"/,
    );
  },
};
