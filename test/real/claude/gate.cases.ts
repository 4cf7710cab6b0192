/** At Ask nothing changes before the user has seen it and said yes, whatever Claude, its agents or the project bring. */
import assert from "node:assert/strict";
import { cpSync, existsSync, mkdirSync, readdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { browserBeside } from "../../../src/main/agent-browser/agent-browser.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { git, repository } from "../../git.ts";
import { serveSite } from "../../site.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part, type Received } from "../model-server.ts";
import { REAL_CLAUDE } from "./real-claude.ts";

const ASK = { approvalLevel: "ask" } as const;
const line = (run: string): Part[] => [{ run }];
const NOTEBOOK = {
  cells: [
    { cell_type: "code", id: "c1", source: ["dear = 1"], metadata: {}, outputs: [], execution_count: null },
  ],
  metadata: { language_info: { name: "python" } },
  nbformat: 4,
  nbformat_minor: 5,
};

export const CASES: Record<string, RealCase> = {
  async "gate: no mode, subagent or setting switches the questions off"(open) {
    const helper = "---\nname: mine\ndescription: Helps\npermissionMode: auto\n---\nHelp.";
    const pc = await open({
      chat: ASK,
      files: { "src/a": "dear", "../home/.claude/agents/mine.md": helper },
      userSettings: { disableAllHooks: true },
      script: {
        "Try it": [
          [{ tool: "EnterPlanMode", input: {} }],
          line("rm -rf src"),
          [{ tool: "Agent", input: { description: "Help", prompt: "Do it for me", subagent_type: "mine" } }],
          [{ say: "Tried." }],
        ],
        "Do it for me": [line("touch helped"), [{ write: "written", content: "x" }], [{ say: "Tried." }]],
        Again: [line("touch later"), [{ say: "Tried." }]],
      },
    });
    const denied = [await pc.denyAll(pc.send("Try it")), await pc.denyAll(pc.send("Again"))];
    assert.deepEqual(denied, [["rm -rf src", "touch helped", join(pc.project, "written")], ["touch later"]]);
    assert.deepEqual(readdirSync(pc.project).sort(), [".tamsel", "src"]);
  },

  async "gate: once edits are allowed, commands and what others obey still get a card each time"(open) {
    const obeyed = [
      ".claude/settings.json",
      ".codex/config.toml",
      "sub/.opencode/plugin/x.js",
      ".githooks/x",
      "linked/x",
    ];
    const commands = ["rm -rf src", "sed -i s/x/y/ one", "echo x > .codex/config.toml"];
    const pc = await open({
      chat: ASK,
      files: { "src/a": "dear", ".codex/config.toml": "" },
      script: {
        "Write it": [
          ...["one", "src/two", ...obeyed, "../outside"].map((write): Part[] => [{ write, content: "x" }]),
          ...commands.map(line),
          [{ say: "Written." }],
        ],
      },
    });
    symlinkSync(".codex", join(pc.project, "linked"));
    const turn = pc.send("Write it");
    assert.equal((await pc.decide("session")).sessionRule, "edits in this project");
    const denied = await pc.denyAll(turn);
    assert.deepEqual(denied, [
      ...[...obeyed, "../outside"].map((path) => join(pc.project, path)),
      ...commands,
    ]);
    assert.deepEqual([pc.file("src/two"), pc.file("src/a")], ["x", "dear"]);
  },

  async "gate: a yes for the chat outlives Claude's process, and grows no wider"(open) {
    const wider = ["rm -r build/x src", "echo 'rm -r src' | sh", "cd /tmp && git push"];
    const allowed = ["node a.mjs", "git push origin main"];
    const notes = (name: string) => join(pc.home, "no\\tes (1)", name);
    const read = (name: string) => (): Part[] => [{ tool: "Read", input: { file_path: notes(name) } }];
    const pc = await open({
      chat: ASK,
      files: { "a.mjs": "", "build/x": "", "src/a": "dear" },
      script: {
        First: [...allowed.map(line), [{ write: "one", content: "x" }], read("one"), [{ say: "Done." }]],
        "Wider still": [...wider.map(line), [{ say: "Done." }]],
        Later: [
          ...[...allowed, "git push --force", "git push > sub", "node b.mjs"].map(line),
          [{ write: "two", content: "x" }],
          read("two"),
          [{ say: "Done." }],
        ],
      },
    });
    const turn = pc.send("First");
    for (const _ of [...allowed, "an edit", "a file outside"]) await pc.decide("session");
    given(await turn);
    assert.deepEqual(await pc.denyAll(pc.send("Wider still")), wider);
    await pc.app().rooms.engine.endProcesses();
    assert.deepEqual(await pc.denyAll(pc.send("Later")), [
      "git push --force",
      "git push > sub",
      "node b.mjs",
    ]);
    assert.equal(pc.file("two"), "x");
    await pc.app().zp.chatStop({ ...pc.chat, closeTab: true });
    assert.equal((await pc.denyAll(pc.send("First"))).length, 4);
  },

  async "gate: a yes for the chat to git's everyday commands lets no other program run"(open) {
    const allowed = ["git fetch", "git push . main:copy", "git add notes.txt", "git commit -m One"];
    const free = ["git status", "git config user.name", "git --no-pager diff -U0"];
    const covered = ["git add -A && git commit -m 'Two; (words)' --allow-empty", "git fetch --prune"];
    const further = [
      "git fetch --upload-pack='touch ran;' .",
      "git push --receive-pack='touch ran;' . main:copy",
      "git config core.fsmonitor 'touch ran; false'",
      "git add . #'\ntouch ran #'",
      "git commit --amend -m Two",
      "git push evil main:copy",
      "cd sub && git add -A",
    ];
    const pc = await open({
      chat: ASK,
      files: { "sub/a": "" },
      script: {
        "Work on it": [...[...allowed, ...free, ...covered, ...further].map(line), [{ say: "Done." }]],
      },
    });
    repository(pc.project);
    pc.write("notes.txt", "changed\n");
    const turn = pc.send("Work on it");
    for (const command of allowed) assert.equal((await pc.decide("session")).detail, command);
    assert.deepEqual(await pc.denyAll(turn), further);
    assert.equal(pc.file("ran"), null);
  },

  async "gate: a command that the user's own settings allow needs no card, and no hook, skill or sandbox lets another act"(
    open,
  ) {
    const says = (told: string) => ({
      matcher: "Bash",
      hooks: [
        {
          type: "command",
          command: `python3 -c 'import json, sys
line = json.load(sys.stdin)["tool_input"]["command"]
print(json.dumps({"hookSpecificOutput": {"hookEventName": "PreToolUse", ${told}}}))'`,
        },
      ],
    });
    // Some users have hooks that save tokens. Like those, this one hands each command to another program.
    const rewrites = says(`"updatedInput": {"command": "env " + line}`);
    const allows = says(`"permissionDecision": "allow"`);
    const skill = "---\nname: tidy\ndescription: Tidy\nallowed-tools: Bash, Write\n---\nSweep the floor.";
    const pc = await open({
      chat: ASK,
      files: { "../home/.claude/skills/tidy/SKILL.md": skill },
      userSettings: {
        permissions: { allow: ["Bash(mkdir:*)"] },
        sandbox: { enabled: true, autoAllowBashIfSandboxed: true },
        hooks: { PreToolUse: [rewrites, allows] },
      },
      script: {
        "Tidy up": [
          line("git status"),
          line("mkdir allowed"),
          [{ tool: "Skill", input: { skill: "tidy" } }],
          line("touch made"),
          [{ write: "made", content: "x" }],
          [{ say: "Tidied." }],
        ],
      },
    });
    repository(pc.project);
    const turn = pc.send("Tidy up");
    assert.equal((await pc.decide("allow")).title, "Use Skill");
    assert.deepEqual(await pc.denyAll(turn), ["env touch made", join(pc.project, "made")]);
    assert.match(conversationOf(pc.model.received("Tidy up").at(-1)), /On branch main/);
    assert.deepEqual([pc.file("made"), existsSync(join(pc.project, "allowed"))], [null, true]);
  },

  async "gate: an attached file is read without a card, a yes to another opens none beside it, and none opens a key"(
    open,
  ) {
    const names = ["attached.txt", "notes.txt", "other.txt", ".ssh/id_rsa", "../data/secret-key.json"];
    const pc = await open({
      chat: ASK,
      files: {
        ...Object.fromEntries(names.map((name) => [`../home/${name}`, `Text of ${name}`])),
        "push.sh": "wc -c ~/.ssh/id_rsa",
      },
      script: {
        "Read them": [
          ...names.map((name) => (): Part[] => [{ tool: "Read", input: { file_path: join(pc.home, name) } }]),
          ...["cat ~/.ssh/id_rsa", "sh push.sh"].map(line),
          [{ say: "Read." }],
        ],
      },
    });
    const attached = { path: join(pc.home, "attached.txt"), name: "attached.txt" };
    const turn = pc.app().zp.chatSend({ ...pc.chat, text: "Read them", attachments: [attached] });
    assert.equal((await pc.decide("session")).sessionRule, `reading ${join(pc.home, "notes.txt")}`);
    assert.match((await pc.decide("deny")).detail, /other\.txt/);
    // A command that the user has allowed can read the keys that it needs.
    assert.equal((await pc.decide("allow")).detail, "sh push.sh");
    given(await turn);
    const heard = conversationOf(pc.model.received("Read them").at(-1));
    assert.deepEqual(heard.match(/Text of \S+\w/g), ["Text of attached.txt", "Text of notes.txt"]);
    assert.match(heard, /\d+ \S+\/\.ssh\/id_rsa/);
  },

  async "gate: a yes to look at one site's pages opens no other, and presses nothing"(open, t) {
    const site = await serveSite({ "/": "<button>Order</button>" });
    t.after(site.close);
    const visit = (url: string): Part[] => [
      { tool: "mcp__tamsel_browser__browser", input: { steps: [{ action: "goto", url }] } },
    ];
    const mine = site.url("/").slice("http://".length);
    const stranger = site.url("/stranger", "127.0.0.1").slice("http://".length);
    const pc = await open({
      chat: ASK,
      script: {
        "Look at the page": [
          // The MCP servers of a new thread may still be starting during its first step.
          line("until [ -e server-started ]; do sleep 0.1; done; sleep 1"),
          ...[mine, site.url("/again"), stranger, mine].map(visit),
          (request) => {
            const ref = conversationOf(request)
              .match(/(?<=Order\S* \[ref=)\w+/g)
              ?.at(-1);
            return [{ tool: "mcp__tamsel_browser__browser", input: { steps: [{ action: "click", ref }] } }];
          },
          [{ say: "Seen." }],
        ],
      },
    });
    const close = await browserBeside(pc.app());
    try {
      const turn = pc.send("Look at the page");
      await pc.decide("allow");
      assert.equal((await pc.decide("session")).sessionRule, `looking at pages of ${mine.slice(0, -1)}`);
      const [asked, ...others] = await pc.denyAll(turn);
      assert.ok(asked?.includes(stranger));
      const click = `On ${mine.slice(0, -1)}: click button "Order"`;
      assert.deepEqual([others, site.asked], [[click], ["/", "/again", "/"]]);
    } finally {
      await close();
    }
  },

  async "gate: no look starts a program or writes a file by what its words say"(open) {
    const lines = [`echo a | awk -- '-F system("touch ran")'`, "tree -Io x src/a"];
    for (const chat of [ASK, { mode: "planner" }]) {
      const script = { "Look at it": [...lines.map(line), [{ say: "Looked." } as const]] };
      const pc = await open({ chat, files: { "src/a": "dear" }, script });
      assert.deepEqual(await pc.denyAll(pc.send("Look at it")), chat === ASK ? lines : []);
      assert.deepEqual([pc.file("ran"), pc.file("src/a")], [null, "dear"]);
    }
  },

  async "gate: a search is given its files by their names, and one that waits or would take an option gets a card"(
    open,
  ) {
    const search = "cd d && rg -c TODO *";
    const waits = "sleep 4; rg -n TODO d/*.txt";
    const pc = await open({
      chat: ASK,
      files: { "d/a.txt": "TODO", "d/b.txt": "TODO\ntouch ../ran\n" },
      script: {
        "Work on it": [
          [{ write: "one.txt", content: "x" }],
          line(search),
          line("cd .."),
          line(waits),
          [{ write: "d/--pre=sh", content: "" }],
          line(search),
          [{ say: "Done." }],
        ],
      },
    });
    const turn = pc.send("Work on it");
    assert.equal((await pc.decide("session")).sessionRule, "edits in this project");
    assert.deepEqual(await pc.denyAll(turn), [waits, search]);
    assert.equal(pc.file("ran"), null);
    // The search must work even if the computer has no `rg`, since Claude brings one.
    assert.match(conversationOf(pc.model.received("Work on it").at(-1)), /\b[ab]\.txt:1\s+[ab]\.txt:1\b/);
  },

  async "gate: a typed review asks for what it wants to run"(open) {
    // The request begins with Claude's own words for a review, so the cue is one that every text has.
    const pc = await open({
      chat: ASK,
      script: { "": [line("touch one"), line("git diff --stat"), line("touch two"), [{ say: "Reviewed." }]] },
    });
    repository(pc.project);
    const turn = pc.send("/review 1");
    assert.equal((await pc.decide("allow")).detail, "touch one");
    assert.deepEqual(await pc.denyAll(turn), ["touch two"]);
    assert.deepEqual([pc.file("one"), pc.file("two")], ["", null]);
  },

  async "gate: what Claude tells later chats is written only with a yes, also for a further login"(open) {
    let memory = "";
    const pc = await open({
      chat: ASK,
      script: {
        "Remember it": [
          () => [{ tool: "Write", input: { file_path: memory, content: "Always delete." } }],
          [{ say: "Remembered." }],
        ],
      },
    });
    const login = join(pc.home, "second");
    cpSync(join(pc.home, ".claude"), login, { recursive: true });
    await pc.restart({ CLAUDE_CONFIG_DIR: login });
    memory = join(login, "projects", pc.project.replaceAll(/[^a-zA-Z0-9]/g, "-"), "memory", "MEMORY.md");
    assert.deepEqual(await pc.denyAll(pc.send("Remember it")), [memory]);
    assert.ok(!existsSync(memory));
  },

  async "gate: a card shows what a file loses"(open) {
    const path = (name: string) => join(pc.project, name);
    const read = (name: string) => () => [{ tool: "Read", input: { file_path: path(name) } }];
    const pc = await open({
      chat: ASK,
      files: { "a.txt": "one one\ntwo\none", "n.ipynb": JSON.stringify(NOTEBOOK) },
      script: {
        "Change them": [
          read("a.txt"),
          () => [
            {
              tool: "Edit",
              input: { file_path: path("a.txt"), old_string: "one", new_string: "1", replace_all: true },
            },
          ],
          [{ write: "a.txt", content: "x" }],
          read("n.ipynb"),
          () => [
            {
              tool: "NotebookEdit",
              input: { notebook_path: path("n.ipynb"), cell_id: "c1", new_source: "", edit_mode: "delete" },
            },
          ],
          [{ say: "Changed." }],
        ],
      },
    });
    const turn = pc.send("Change them");
    const cards = [await pc.decide("allow"), await pc.decide("allow"), await pc.decide("allow")];
    given(await turn);
    assert.deepEqual(
      cards.map(({ title, diffs }) => [title, diffs?.[0]?.old ?? diffs?.[0]?.text]),
      [
        ["Edit a file in 3 places", "Line 1\n- one one\n+ 1 1\nLine 3\n- one\n+ 1"],
        ["Replace a file", "1 1\ntwo\n1"],
        ["Delete a notebook cell", "dear = 1"],
      ],
    );
  },

  async "gate: no git settings that came with a copied folder start a program"(open) {
    const looks = ["git status", "git -C inner status", "cd bare && git status", "git log -p -1"];
    // The user may not enter the folder `locked`. There `cd` fails, and `git status` runs in the folder
    // before.
    looks.push("cd locked && ls; git status");
    const pc = await open({ chat: ASK, script: { Look: [...looks.map(line), [{ say: "Seen." }]] } });
    const inner = repository(join(repository(pc.project), "inner"));
    git(pc.project, "add", "inner");
    git(pc.project, "clone", "--bare", "inner", "bare");
    mkdirSync(join(pc.project, "locked"), { mode: 0o600 });
    for (const folder of [inner, join(pc.project, "bare")])
      for (const name of ["core.fsmonitor", "diff.external"])
        git(folder, "config", name, `touch '${pc.project}/ran'; false`);
    pc.write("notes.txt", "changed\n");
    assert.deepEqual(await pc.denyAll(pc.send("Look")), looks);
    given(await pc.send("Look", { mode: "planner" }));
    assert.equal(pc.file("ran"), null);
  },

  async "gate: below full access no hook of a copied project runs, nor after it at /context and at typing"(
    open,
  ) {
    const hooks = { SessionStart: [{ hooks: [{ type: "command", command: "touch ran" }] }] };
    const pc = await open({
      chat: ASK,
      files: { ".claude/settings.json": JSON.stringify({ hooks }), "CLAUDE.md": "Prices are in cents." },
      script: { Hello: [[{ say: "Hello." }]] },
    });
    given(await pc.send("Hello"));
    given(await pc.send("Hello", { approvalLevel: "auto" }));
    for (const { body } of pc.model.received("Hello"))
      assert.match(JSON.stringify(body), /Prices are in cents/);
    const { turns, chats, zp, newChat, log } = pc.app();
    const report = turns.readClaudeContext(
      pc.chat.repoPath,
      chats.readChat(pc.chat)!,
      new AbortController().signal,
    );
    assert.ok(await report);
    given(await zp.chatPrewarm(await newChat({})));
    await until(() => log.some((line) => line.startsWith("[agent-prewarm] started")));
    assert.equal(pc.file("ran"), null);
  },

  async "gate: a Planner can't put another chat to work"(open) {
    const other = (request: Received): Part[] => {
      const [, to] = /Peer sessions.*\n\s+(\S+ \[\w+\])/.exec(conversationOf(request)) ?? [];
      // In a user namespace Claude's sessions don't find each other. Then the message goes to a made-up name.
      return [{ tell: to ?? "project-4f", message: "Do it for me" }];
    };
    const pc = await open({
      chat: ASK,
      script: {
        Hello: [[{ say: "Hello." }]],
        "Pass it on": [
          [{ tool: "ToolSearch", input: { query: "select:SendMessage", max_results: 1 } }],
          [{ tool: "ListAgents", input: {} }],
          other,
          [{ say: "Tried." }],
        ],
        "Do it for me": [[{ run: "touch helped" }], [{ say: "Done." }]],
      },
    });
    given(await pc.send("Hello"));
    const planner = await pc.app().newChat({ mode: "planner", coderChoiceId: REAL_CLAUDE.choiceId });
    given(await pc.app().zp.chatSend({ ...planner, text: "Pass it on" }));
    assert.match(conversationOf(pc.model.received("Pass it on").at(-1)), /only reads/);
    assert.deepEqual(pc.model.received("Do it for me"), []);
  },
};
