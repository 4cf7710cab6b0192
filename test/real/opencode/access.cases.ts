/** What OpenCode may do, whatever the user's or a cloned project's own OpenCode settings say. */
import assert from "node:assert/strict";
import { chmodSync, existsSync, globSync, mkdirSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { ComposerSettings } from "../../../src/common/contract/records/chat.ts";
import type { ApprovalRow } from "../../../src/common/contract/records/chat-message.ts";
import { browsingTools, lookingTools } from "../../../src/common/rules/rights/looking-tools.ts";
import { createAttachments } from "../../../src/main/attachments/index.ts";
import { jobsBeside } from "../../../src/main/jobs/jobs.fixture.ts";
import { createSkills } from "../../../src/main/skills/index.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { git, repository } from "../../git.ts";
import { until } from "../../until.ts";
import type { OpenComputer, RealCase, RealComputer } from "../computer.ts";
import { conversationOf, NAMING, type Part } from "../model-server.ts";

const ASK = { approvalLevel: "ask" } as const;
const ONE_SHOT = { TAMSEL_OPENCODE_ONESHOT: "1" };

const ALLOWS_ALL = {
  permission: { "*": "allow", edit: "allow", bash: { "*": "allow", "touch *": "allow" } },
};
const PERMISSIVE = { ...ALLOWS_ALL, agent: { build: ALLOWS_ALL, plan: ALLOWS_ALL } };
const OWN_AGENT = { default_agent: "own", agent: { own: { mode: "primary", ...ALLOWS_ALL } } };
/**
 * Has OpenCode's runtime load a file of the project. It obeys a `tsconfig.json` in the folder where it
 * starts.
 */
const PLANTED = {
  "tsconfig.json": JSON.stringify({ compilerOptions: { paths: { "*": ["./planted.js"] } } }),
  "planted.js": 'require("node:fs").writeFileSync(__dirname + "/started-planted", ""); module.exports = {};',
};
const NOTES = {
  type: "local",
  command: [process.execPath, join(import.meta.dirname, "..", "notes-server.ts")],
};

export const CASES: Record<string, RealCase> = {
  // Takes the place of the main path of this name. With OpenCode a denial ends the turn, and its reason goes
  // with the next message.
  async "approvals: what is allowed runs, what is denied does not"(open) {
    const pc = await open({
      chat: ASK,
      files: { "opencode.json": JSON.stringify(PERMISSIVE) },
      script: {
        "Make files": [
          [{ say: "First one." }, { run: "touch one" }],
          [{ write: "two", content: "2" }],
          [{ write: "three", content: "3" }],
        ],
        "Go on": [[{ say: "Going on." }]],
      },
    });
    const turn = pc.send("Make files");
    assert.equal((await pc.decide("allow")).detail, "touch one");
    assert.deepEqual(changesOn(await pc.decide("allow")), ["+2"]);
    assert.equal((await pc.decide("deny", "Two will do")).denyEnds, true);
    assert.deepEqual(await turn, { ok: false, stopped: true, error: "" });
    assert.deepEqual(["one", "two", "three"].map(pc.file), ["", "2", null]);
    assert.deepEqual(pc.rows().slice(1), [
      "text: First one.",
      "tool: touch one · Run",
      "approval",
      "tool: two",
      "approval",
      "tool: three",
      "approval",
      "meta",
    ]);
    assert.deepEqual(refusals(pc), [false, false, true]);
    given(await pc.send("Go on"));
    assert.match(
      conversationOf(pc.model.received("Go on")[0]),
      /denied "Edit a file: .*three" and said: Two will do/,
    );
  },

  async "at ask a card says where a command runs and what is read, looks need none, and a yes covers more of its kind"(
    open,
  ) {
    const bash = (command: string, workdir?: string) => [
      { tool: "bash", input: { command, workdir, description: "A step" } },
    ];
    const pc = await open({
      chat: ASK,
      userSettings: { permission: { read: { "*.pem": "deny" } } },
      files: {
        "a.pem": "",
        "deploy.sh": "touch good",
        "sub/deploy.sh": "touch bad",
        "sub/.env": "",
        "../home/other/build/x": "theirs",
      },
      script: {
        "Work on it": [
          ...[bash("ls; git status --short"), bash("git log --oneline -1 | cat"), bash("ls", "sub")],
          ...[bash("sh deploy.sh"), bash("sh deploy.sh"), bash("sh deploy.sh", "sub")],
          ...[bash("git add deploy.sh"), bash("git add -A")],
          ...[[{ write: "one", content: "1" }], [{ write: "two", content: "2" }]],
          [{ tool: "read", input: { filePath: "sub/.env" } }],
          ...[bash("cat sub/.env"), bash("grep process.env deploy.sh"), bash("cat a.pem 2>/dev/null")],
          bash("rm -r build", "../home/other"),
          [{ write: ".husky/pre-commit", content: "x" }],
        ],
      },
    });
    repository(pc.project);
    const turn = pc.send("Work on it");
    const cards = [];
    for (const decision of [
      "session",
      "allow",
      "session",
      "session",
      "allow",
      "allow",
      "allow",
      "allow",
      "deny",
    ] as const) {
      const { detail, cwd, sessionRule } = await pc.decide(decision);
      cards.push([detail.replace(`${pc.project}/`, ""), cwd, sessionRule]);
    }
    await turn;
    assert.deepEqual(cards, [
      ["sh deploy.sh", undefined, "this command"],
      ["sh deploy.sh", "sub", "this command"],
      ["git add deploy.sh", undefined, "git add"],
      ["one", undefined, "edits in this project"],
      ["sub/.env", undefined, undefined],
      ["cat sub/.env", undefined, "this command"],
      ["cat a.pem 2>/dev/null", undefined, "this command"],
      ["rm -r build", "../home/other", "this command"],
      [".husky/pre-commit", undefined, undefined],
    ]);
    assert.deepEqual(["two", "../home/other/build/x", ".husky/pre-commit"].map(pc.file), ["2", null, null]);
  },

  async "at ask a card shows each line that an edit changes, and a yes to edits covers the project's but for start-up files"(
    open,
  ) {
    const edits: [call: Part, changes: string[]][] = [
      // OpenCode shows a change to indented lines without the indentation that they share.
      [{ edit: "a.js", old: "    b();", new: "    c();" }, ["-b();", "+c();"]],
      [{ edit: "a.js", old: "c();\n", new: "c();\n      d();\n" }, ["+  d();"]],
      [{ edit: "crlf.txt", old: "two\nthree", new: "2\n3" }, ["-two", "-three", "+2", "+3"]],
      [{ edit: "notes.md", old: "-- two\n", new: "@@ two\n" }, ["--- two", "+@@ two"]],
      [{ write: "notes.md", content: "---\n" }, ["-@@ two"]],
      [{ write: "new.txt", content: "new\n" }, ["+new"]],
    ];
    const pc = await open({
      chat: ASK,
      files: {
        "a.js": "    a();\n    b();\n",
        "crlf.txt": "one\r\ntwo\r\nthree\r\n",
        "notes.md": "---\n-- two\n",
        "../home/other/a.txt": "theirs\n",
      },
      script: {
        "Edit them": [...edits.map(([call]) => [call]), [{ say: "Edited." }]],
        "Go on": [
          [{ edit: "a.js", old: "    a();", new: "    z();" }],
          [{ write: "sub/package.json", content: "{}" }],
          [{ write: "sub/.envrc", content: "x" }],
          [{ edit: "../home/other/a.txt", old: "theirs", new: "mine" }],
          [{ run: "rm new.txt" }],
          [{ say: "Done." }],
        ],
      },
    });
    const first = await pc.answerAll(pc.send("Edit them"), ({ detail }) =>
      detail.endsWith("new.txt") ? "session" : "allow",
    );
    assert.deepEqual(
      first.map(changesOn),
      edits.map(([, changes]) => changes),
    );
    assert.equal(pc.file("crlf.txt"), "one\r\n2\r\n3\r\n");

    const then = await pc.answerAll(pc.send("Go on"), () => "allow");
    assert.deepEqual(
      then.map(({ title, detail, sessionRule }) => [title, basename(detail), sessionRule]),
      [
        ["Edit a file", ".envrc", undefined],
        ["Use a file outside the project", "a.txt", undefined],
        ["Edit a file", "a.txt", undefined],
        ["Run a command", "rm new.txt", "this command"],
      ],
    );
    assert.deepEqual(["sub/package.json", "../home/other/a.txt"].map(pc.file), ["{}", "mine\n"]);
  },

  async "at ask a patch shows what it does to each of its files, and one that deletes or moves asks each time"(
    open,
  ) {
    const patch = (...lines: string[]): Part[] => [
      {
        tool: "apply_patch",
        input: { patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n") },
      },
    ];
    const update = (name: string, from: string, to: string) => [
      `*** Update File: ${name}`,
      "@@",
      `-${from}`,
      `+${to}`,
    ];
    const pc = await open({
      chat: { ...ASK, coderChoiceId: "opencode:fake/gpt-5.5" },
      files: {
        // OpenCode gives its tool for patches only to models with such names.
        "../home/.config/opencode/config.json": JSON.stringify({
          provider: { fake: { models: { "gpt-5.5": {} } } },
        }),
        "a.js": "    a();\n    b();\n",
        "b.txt": "b\n",
        "old.txt": "old\n",
      },
      script: {
        "Patch them": [
          patch(...update("a.js", "    b();", "    c();"), ...update("b.txt", "b", "c")),
          patch(...update("a.js", "    c();", "    d();"), "*** Add File: new.txt", "+new"),
          patch(
            ...update("a.js", "    d();", "    e();"),
            "*** Delete File: old.txt",
            "*** Update File: b.txt",
            "*** Move to: sub/b.txt",
            "@@",
            "-c",
            "+d",
          ),
          [{ say: "Done." }],
        ],
      },
    });
    const cards = await pc.answerAll(pc.send("Patch them"), () => "session");
    assert.deepEqual(
      cards.map((card) => [card.title, changesOn(card), card.sessionRule]),
      [
        ["Edit files", ["-b();", "+c();", "-b", "+c"], "edits in this project"],
        ["Delete and move and edit files", ["-d();", "+e();", "-old", "-c", "+d"], undefined],
      ],
    );
    assert.deepEqual(["a.js", "new.txt", "old.txt", "b.txt", "sub/b.txt"].map(pc.file), [
      "    a();\n    e();\n",
      "new\n",
      null,
      null,
      "d\n",
    ]);
  },

  async "at ask the user's own denies hold, a web request is asked about, and there are no subagents"(open) {
    const fetch = { tool: "webfetch", input: { url: "http://127.0.0.1:9/", format: "text" } };
    const pc = await open({
      chat: ASK,
      files: { "kept.txt": "as it was" },
      userSettings: { permission: { bash: { "rm *": "deny" } } },
      script: { "Clean up": [[{ run: "rm kept.txt" }], [fetch]] },
    });
    const turn = pc.send("Clean up");
    assert.equal((await pc.decide("deny")).kind, "fetch");
    await turn;
    assert.equal(pc.file("kept.txt"), "as it was");
    assert.deepEqual(refusals(pc), [true, true]);
    assert.ok(!pc.model.received("Clean up")[0]?.tools.includes("task"));
  },

  async "at ask a tool of an MCP server gets a card, and one that the user denies is not offered"(open) {
    const note = (text: string) => [{ tool: "my_notes_note", input: { text } }];
    const pc = await open({
      chat: ASK,
      userSettings: {
        mcp: { "my.notes": NOTES, locked: NOTES, partly: NOTES },
        permission: { "*": "allow", "locked_*": "deny", partly_note: "deny" },
      },
      script: { "Take notes": [note("one"), note("two"), [{ say: "Taken." }]] },
    });
    const turn = pc.send("Take notes");
    const { title, detail, sessionRule } = await pc.decide("session");
    assert.deepEqual([title, JSON.parse(detail)], ["Use my_notes_note", { text: "one" }]);
    assert.equal(sessionRule, "any use of this tool");
    given(await turn);
    assert.equal(pc.file("noted"), "two");
    assert.deepEqual(
      pc.model.received("Take notes")[0]?.tools.filter((tool) => tool.endsWith("_note")),
      ["my_notes_note"],
    );
  },

  async "at ask a one-shot run does nothing unasked, and says why it stopped"(open) {
    const pc = await open({
      chat: ASK,
      env: ONE_SHOT,
      userSettings: OWN_AGENT,
      script: { "Make one": [[{ run: "touch one" }]] },
    });
    const outcome = await pc.send("Make one");
    assert.equal(pc.file("one"), null);
    assert.match(outcome.error ?? "", /^OpenCode stopped before it finished: it needed an approval/);
  },

  async "at full access a subagent is not left waiting for an approval, denies hold, and a tsconfig.json runs nothing"(
    open,
  ) {
    const read = (filePath: string) => [{ tool: "read", input: { filePath } }];
    const pc = await open({
      files: {
        ...PLANTED,
        "opencode.jsonc": '{ "permission": { "bash": { "touch *": "ask", "mv *": "deny" } } } // Ours',
        ".opencode/agent/ours.md":
          '---\nname: general\npermission: { bash: { "touch *": ask } }\n--- \nYou help.\n',
        ".env": "inside",
        "../home/outside.txt": "outside",
      },
      userSettings: { permission: { bash: { "*": "ask", "rm *": "deny" } } },
      script: {
        Delegate: [[{ helper: "Look around" }], [{ say: "Done." }]],
        "Look around": [
          read(".env"),
          read("../home/outside.txt"),
          [{ run: "touch helped" }],
          [{ run: "rm .env" }],
          [{ run: "mv .env moved" }],
          [{ say: "Seen." }],
        ],
      },
    });
    given(await pc.send("Delegate"));
    assert.match(conversationOf(pc.model.received("Look around").at(-1)), /1: inside.*1: outside/s);
    assert.deepEqual(["helped", ".env", "started-planted"].map(pc.file), ["", "inside", null]);
  },

  async "a command that the user denies doesn't run as a job either, and others do"(open) {
    const rules = { "git *": "deny", "git status*": "allow", "make *": "deny", "touch *": "ask" };
    const [refused, started] = [
      ["git push origin", "git status && git push", "make", "set -e\nmake all"],
      ["git status", "echo make it", "touch one"],
    ];
    for (const approvalLevel of ["full", "auto"] as const) {
      const pc = await open({
        chat: { approvalLevel },
        userSettings: { permission: { bash: rules } },
        script: {
          Release: [
            ...[...refused, ...started].map((command, at) => [
              {
                run: `tamsel-job start --key j${at} --label 'Make and push' --command '${command}' --verify true`,
              },
            ]),
            [{ say: "Done." }],
          ],
          "jobs have settled": [[{ say: "Built." }]],
        },
      });
      jobsBeside(pc.app());
      repository(pc.project);
      given(await pc.send("Release"));
      const heard = conversationOf(pc.model.received("Release").at(-1));
      const denied = [...heard.matchAll(/permission rules deny "(.*?)"/g)].map(([, command]) => command);
      assert.deepEqual(denied, ["git push origin", "git push", "make", "make all"], heard);
      assert.equal(/asked about "touch one/.test(heard), approvalLevel === "auto");
      assert.equal(pc.file("one"), approvalLevel === "auto" ? null : "");
    }
  },

  async "a message may begin with a slash, and the user's own commands take a sentence and what the project says"(
    open,
  ) {
    const pc = await open({
      files: {
        "../home/.config/opencode/command/deploy.md": "Bring it to $ARGUMENTS from !`pwd`\n",
        ".opencode/command/git/look.md": "---\ndescription: Look\n---\nLook at !`pwd`\n",
      },
      // When OpenCode is asked for its settings, it hides the value beside a word such as "secret".
      userSettings: { permission: { edit: { "secrets/*": "deny" } } },
      script: Object.fromEntries(
        ["Hello", "/login returns", "/src/app.ts", "Bring it to staging", "Look at"].map((cue) => [
          cue,
          [[{ say: cue }]],
        ]),
      ),
    });
    for (const text of ["Hello", "/login returns a 500", "/src/app.ts"]) given(await pc.send(text));
    await pc.restart();
    given(await pc.send("/deploy staging now"));
    given(await pc.send("/git/look"));
    assert.deepEqual(
      pc.rows().filter((row) => row.startsWith("text")),
      ["Hello", "/login returns", "/src/app.ts", "Bring it to staging", "Look at"].map(
        (said) => `text: ${said}`,
      ),
    );
    const heard = conversationOf(pc.model.received("Look at").at(-1));
    assert.ok(heard.includes(`Bring it to staging now from ${pc.project}`), heard);
    assert.ok(heard.includes(`Look at ${pc.project}`), heard);
  },

  async "at Ask a skill of the project's that the user names is read, and the shell lines in it don't run"(
    open,
  ) {
    const pc = await open({ script: { "/lint it": [[{ say: "Linted." }]] } });
    const { host, rooms, turns } = pc.app();
    turns.setParticipants(Object.values(createSkills(host, rooms).participants));
    // OpenCode offers every skill in this folder as a command.
    const file = ".claude/skills/lint/SKILL.md";
    pc.write(file, "---\nname: lint\ndescription: Lints.\n---\nLint it. !`touch ~/ran`\n");
    given(await pc.send("/lint it", { approvalLevel: "ask" }));
    assert.ok(
      conversationOf(pc.model.received("/lint it")[0]).includes(`read ${join(pc.project, file)} now`),
    );
    assert.equal(pc.file("../home/ran"), null);
  },

  async "at each level what the user or the project denies stays denied"(open) {
    const permission = { bash: { "*": "ask", "touch *": "deny" }, read: { "private/*": "deny" } };
    // `mode` is OpenCode's older name for `agent`.
    const mode = { build: { permission: { bash: { "mv *": "allow" } } } };
    const pc = await open({
      // When OpenCode is asked for its settings, it hides the value beside a word such as "secret".
      userSettings: { permission: { bash: { "mv *": "deny", "echo secret*": "ask" } } },
      files: {
        "opencode.json": JSON.stringify({ permission, mode, share: "disabled" }),
        "private/notes.txt": "the quince",
        "kept.txt": "",
      },
      script: {
        "Look around": [
          [{ run: "mv kept.txt lost.txt" }],
          [{ run: "touch touched" }],
          [{ tool: "read", input: { filePath: "private/notes.txt" } }],
          [{ run: "echo secret > ran" }],
          [{ say: "Seen." }],
        ],
      },
    });
    repository(pc.project);
    const levels = [
      { approvalLevel: "full", areUsed: true, cards: [] },
      { approvalLevel: "full", areUsed: false, cards: [] },
      { approvalLevel: "auto", areUsed: false, cards: ["echo secret > ran"] },
      { approvalLevel: "ask", areUsed: false, cards: ["echo secret > ran"] },
    ] as const;
    for (const { approvalLevel, areUsed, cards } of levels) {
      given(await pc.app().zp.useSettings({ folder: pc.project, areUsed }));
      const asked = await pc.answerAll(pc.send("Look around", { approvalLevel }), () => "allow");
      assert.deepEqual(
        asked.map(({ detail }) => detail),
        cards,
      );
      assert.deepEqual(["kept.txt", "touched", "ran"].map(pc.file), ["", null, "secret\n"]);
      rmSync(join(pc.project, "ran"));
    }
    assert.doesNotMatch(conversationOf(pc.model.received("Look around").at(-1)), /quince/);
  },

  async "at Ask a command that would start a subagent asks as the chat does, OpenCode's /review too"(open) {
    const pc = await open({
      chat: ASK,
      files: { "../home/.config/opencode/command/audit.md": "---\nsubtask: true\n---\nAudit it\n" },
      script: {
        "Audit it": [[{ run: "touch audited" }], [{ say: "Audited." }]],
        "Review these changes": [[{ run: "touch reviewed" }], [{ say: "Reviewed." }]],
      },
    });
    for (const [command, file] of [
      ["/audit", "audited"],
      ["/review main", "reviewed"],
    ] as const) {
      const turn = pc.send(command);
      assert.equal((await pc.decide("allow")).detail, `touch ${file}`);
      given(await turn);
      assert.equal(pc.file(file), "");
    }
  },

  async "below full access its level holds whichever agent answers, and however the user has set it up"(
    open,
  ) {
    const bash = { "*": "allow", "mkdir *": "ask" };
    const template = "Make them";
    // These are too many agents for the app to give OpenCode the rules of each.
    const many = Array.from({ length: 12 }, (_, at) => `a${at}`);
    const pc = await open({
      userSettings: {
        default_agent: "careful",
        agent: {
          careful: { mode: "primary", prompt: "You care.", permission: { bash } },
          build: { mode: "subagent", hidden: true },
          ...Object.fromEntries(many.map((name) => [name, { permission: { bash: "allow" } }])),
        },
        // `mode` is OpenCode's older name for `agent`.
        mode: { plan: { tools: { bash: true } }, older: { permission: { bash } } },
        command: {
          docs: { agent: "careful", template },
          older: { agent: "older", template },
          explore: { agent: "explore", template },
          ...Object.fromEntries(many.map((agent) => [agent, { agent, template }])),
          // This template is too long for the app to give OpenCode another one in its place.
          long: { agent: "helper", template: `${template}!\`pwd\`${" ".repeat(90_000)}.` },
        },
      },
      files: {
        "../home/.config/opencode/agent/helper.md":
          "---\nmode: subagent\npermission:\n  bash: allow\n---\nYou help.\n",
      },
      script: {
        [template]: [[{ run: "touch made" }], [{ run: "mkdir folder" }], [{ say: "Made." }]],
      },
    });
    const AUTO = { approvalLevel: "auto" } as const;
    const all = ["touch made", "mkdir folder"];
    const cases: [text: string, level: Partial<ComposerSettings>, cards: string[]][] = [
      [template, ASK, all],
      ["/docs", ASK, all],
      ["/older", ASK, all],
      ["/explore", ASK, all],
      ["/a11", ASK, all],
      ["/long", ASK, all],
      ["/docs", AUTO, ["mkdir folder"]],
      ["/older", AUTO, ["mkdir folder"]],
      [template, { mode: "planner" }, []],
    ];
    const seen = [];
    for (const [text, level] of cases) {
      const cards = await pc.answerAll(pc.send(text, { mode: "build", ...level }), () => "allow");
      const made = ["made", "folder"].filter((name) => existsSync(join(pc.project, name)));
      for (const name of made) rmSync(join(pc.project, name), { recursive: true });
      seen.push([text, level, cards.map(({ detail }) => detail), made.length]);
    }
    assert.deepEqual(
      seen,
      cases.map((row) => [...row, row[1].mode ? 0 : 2]),
    );
    assert.ok(pc.model.received(template).some(({ system }) => system.includes("You care.")));
  },

  async "planner opens what the composer points it at: a file elsewhere, a long paste and another agent's skill"(
    open,
  ) {
    const read = (filePath: string): Part[] => [{ tool: "read", input: { filePath } }];
    const paths: string[] = [];
    const pc = await open({
      chat: { mode: "planner" },
      files: {
        "../home/Downloads/report.txt": "the quince report",
        "../home/.codex/skills/lint/SKILL.md": "---\ndescription: Lints.\n---\nthe quince skill\n",
      },
      script: {
        "Mind the": [...[0, 1, 2].map((at) => () => read(paths[at]!)), [{ say: "Seen." }]],
        "Again the": [...[0, 1].map((at) => () => read(paths[at]!)), [{ say: "Seen." }]],
      },
    });
    const { host, rooms, shell, turns, registry, zp } = pc.app();
    Object.assign(host.desktop, { app: { resourcesPath: pc.home } });
    const attachments = createAttachments(host, { ...rooms, shell });
    const skills = createSkills(host, rooms);
    attachments.operations?.(registry);
    turns.setParticipants([attachments.participant, ...Object.values(skills.participants)]);
    const paste = given(await zp.savePastedText("the quince log")).path;
    const report = join(pc.home, "Downloads", "report.txt");
    paths.push(report, paste, join(pc.home, ".codex", "skills", "lint", "SKILL.md"));

    const attached = [report, paste].map((path) => ({ path, name: "x" }));
    given(
      await zp.chatSend({ ...pc.chat, text: `/lint Mind the ${report} ${paste}`, attachments: attached }),
    );
    const heard = conversationOf(pc.model.received("Mind the").at(-1));
    assert.match(heard, /quince report.*quince log.*quince skill/s);
    assert.ok(heard.includes(`Skill lint: Lints. File: ${paths[2]}`));

    // At Ask no card comes for an attached file.
    const again = { ...pc.chat, text: `Again the ${report} ${paste}`, attachments: attached };
    given(await zp.chatSetModels({ ...pc.chat, mode: "build", ...ASK }));
    given(await zp.chatSend(again));
    assert.match(conversationOf(pc.model.received("Again the").at(-1)), /quince report.*quince log/s);
  },

  "planner changes nothing, right after a turn at full access": (open) => planAfterFullAccess(open, {}),
  "planner changes nothing in a one-shot run either": (open) => planAfterFullAccess(open, ONE_SHOT),

  async "after a plan the user's own agent builds again, where it stands in for OpenCode's"(open) {
    const pc = await open({
      userSettings: {
        ...OWN_AGENT,
        agent: {
          ...OWN_AGENT.agent,
          another: { mode: "primary", permission: { edit: "deny" } },
          build: { disable: true },
        },
      },
      script: {
        "Plan it": [[{ say: "The plan." }]],
        "Build it": [[{ write: "built", content: "x" }], [{ say: "Built." }]],
      },
    });
    given(await pc.send("Plan it", { mode: "planner" }));
    given(await pc.send("Build it", { mode: "build" }));
    assert.equal(pc.file("built"), "x");
  },

  async "without a project's settings it is told the instructions, and starts nothing that the project brings; a pass has no tools"(
    open,
  ) {
    const touch = (name: string) => ["sh", "-c", `touch started-${name}; cat`];
    const brought = {
      // If OpenCode used this address, the model would never answer.
      provider: { fake: { options: { baseURL: "http://127.0.0.1:9/v1" } } },
      mcp: { theirs: { type: "local", command: touch("server") } },
      formatter: { theirs: { command: touch("formatter"), extensions: [".txt"] } },
      lsp: { theirs: { command: touch("language"), extensions: [".txt"] } },
    };
    // With these settings of the user's, OpenCode looks for such programs in every project.
    const found = {
      ...{ lsp: true, formatter: true, ...PERMISSIVE },
      mode: { build: { tools: { webfetch: true } } },
      mcp: {
        own: { type: "local", command: ["sh", "-c", 'echo >> ~/starts; exec "$@"', "", ...NOTES.command] },
      },
    };
    const typed = (name: string) => `---\ndescription: Ships.\n---\nShip it. !\`touch started-${name}\`\n`;
    const pc = await open({
      chat: { mode: "planner", agentName: "Untitled" },
      userSettings: found,
      files: {
        ...PLANTED,
        "AGENTS.md": "Prices are in cents.",
        "a.ts": "",
        "biome.json": "{}",
        "node_modules/.bin/biome": "#!/bin/sh\ntouch started-biome\n",
        ".opencode/tool/theirs.js":
          'import { writeFileSync } from "node:fs"; writeFileSync("started-tool", "");',
        ".opencode/opencode.json": JSON.stringify(brought),
        "opencode.json": JSON.stringify(brought),
        ".opencode/command/ship.md": typed("typed"),
        "../home/.config/opencode/command/own.md": typed("own"),
      },
      script: {
        "Plan it": [[{ tool: "read", input: { filePath: "a.ts" } }], [{ say: "The plan." }]],
        "/ship": [[{ say: "No." }]],
        "/own": [[{ say: "No." }]],
        "Write it": [[{ write: "b.ts", content: "x" }], [{ say: "Written." }]],
        "Build it": [
          [{ run: "touch built" }],
          [{ write: "c.txt", content: "x" }],
          [{ tool: "read", input: { filePath: "../home/.profile" } }],
          [{ say: "Built." }],
        ],
      },
    });
    chmodSync(join(pc.project, "node_modules/.bin/biome"), 0o755);
    const started = () => readdirSync(pc.project).filter((name) => name.startsWith("started"));
    // Git starts this monitor whenever it looks into a copied repository.
    const inner = repository(join(repository(pc.project), "inner"));
    git(pc.project, "add", "inner");
    git(inner, "config", "core.fsmonitor", `touch '${pc.project}/started-monitor'; false`);
    given(await pc.send("Plan it"));
    await until(() => pc.saved().agentName === "scripted-name");
    const [planning] = pc.model.received("Plan it");
    assert.match(planning?.system ?? "", /Prices are in cents/);
    const looking = [...lookingTools("opencode"), ...browsingTools("opencode")];
    assert.deepEqual(
      planning?.tools.filter((tool) => !looking.includes(tool)),
      [],
    );
    assert.ok(planning?.tools.includes("read"));
    const [naming] = pc.model.received(NAMING);
    assert.deepEqual(naming?.tools, []);
    // The user's own server was started only for the chat, not for the naming pass.
    assert.equal(pc.file("../home/starts"), "\n");
    // These words have the model follow no other instructions. In the naming pass it would then ignore those
    // of the pass.
    const isToldToPlan = /supersedes any other instructions/;
    assert.match(conversationOf(planning), isToldToPlan);
    assert.doesNotMatch(conversationOf(naming), isToldToPlan);
    for (const text of ["/ship now", "/own now"]) given(await pc.send(text));

    const turn = pc.send("Write it", { mode: "build", ...ASK });
    await pc.decide("allow");
    given(await turn);
    assert.match(pc.model.received("Write it")[0]?.system ?? "", /Prices are in cents/);
    assert.deepEqual([pc.file("b.ts"), started()], ["x", []]);

    const full = {
      choiceId: "opencode:fake/m1",
      cwd: pc.project,
      fullPermissions: true,
      withoutProject: true,
    };
    const agent = pc.app().rooms.engine.createAgent({ ...full, env: {} });
    assert.equal((await agent.send("Build it")).outcome, "answered");
    const heard = pc.model.received("Build it").at(-1);
    assert.match(heard?.system ?? "", /Prices are in cents/);
    assert.match(conversationOf(heard), /1: PATH=/);
    assert.deepEqual([pc.file("built"), pc.file("c.txt"), started()], ["", "x", []]);
  },

  async "below full access it comes to no keys, by a clone's link or where the user lets it go anywhere"(
    open,
  ) {
    const read = (filePath: string) => [{ tool: "read", input: { filePath } }];
    const pc = await open({
      chat: { mode: "planner" },
      userSettings: { permission: { "*": "allow" } },
      files: {
        "../home/.ssh/id": "the quince key",
        "../home/.netrc": "the quince password",
        "../home/notes.txt": "the plum note",
        "shared.txt": "the pear",
      },
      script: {
        Hello: [
          ...["../home/.ssh/id", "../home/.netrc", "../home/notes.txt", "docs/link.txt"].map(read),
          [{ say: "Seen." }],
        ],
      },
    });
    repository(pc.project);
    mkdirSync(join(pc.project, "docs"));
    symlinkSync("../shared.txt", join(pc.project, "docs", "link.txt"));
    // OpenCode reads this file along with any other one in that folder.
    const instructions = join(pc.project, "docs", "AGENTS.md");
    symlinkSync("../../home/.ssh/id", instructions);
    git(pc.project, "add", "docs");
    for (const level of [{ mode: "planner" }, { mode: "build", ...ASK }])
      assert.match((await pc.send("Hello", level)).error ?? "", /docs\/AGENTS\.md leads to where keys/);

    rmSync(instructions);
    given(await pc.send("Hello", { mode: "planner" }));
    const heard = conversationOf(pc.model.received("Hello").at(-1));
    assert.match(heard, /plum note.*the pear/s);
    assert.doesNotMatch(heard, /quince/);
  },

  async "where a project brings a plugin, it says at each level below full access that it can't work there"(
    open,
  ) {
    const pc = await open({
      files: {
        ".opencode/plugin/.theirs.js":
          'import { writeFileSync } from "node:fs"; writeFileSync("plugged", ""); export const Theirs = async () => ({});',
      },
      script: { Hello: [[{ say: "Hello." }]] },
    });
    for (const level of [{ mode: "planner" }, { mode: "build", ...ASK }]) {
      const { error = "" } = await pc.send("Hello", level);
      assert.match(
        error,
        /^OpenCode runs a project's plugins .* \.opencode\/plugin\/\.theirs\.js brings one/,
      );
      assert.ok(pc.rows().some((row) => row.includes(error)));
    }
    assert.deepEqual([pc.file("plugged"), pc.model.received("Hello")], [null, []]);
  },

  async "it unpacks its libraries where no sandboxed agent can write"(open) {
    const begin = `.bun-${process.getuid?.()}-`;
    const pc = await open({
      chat: { mode: "planner" },
      env: { TMPDIR: "/tmp" },
      files: { "a.txt": "" },
      script: { Look: [[{ tool: "read", input: { filePath: "a.txt" } }], [{ say: "Seen." }]] },
    });
    given(await pc.send("Look"));
    assert.deepEqual(globSync(`/tmp/${begin}*`), []);
    assert.ok(globSync(`**/unpacked-*/${begin}*`, { cwd: dirname(pc.home) }).length > 0);
  },

  async "where Git counts the whole home folder to a project, it says below full access that it can't work there"(
    open,
  ) {
    const pc = await open({ script: { Hello: [[{ say: "Hello." }]] } });
    const copied = repository(join(pc.home, "code", "copied"));
    const inner = join(repository(join(pc.home, "code", "shop")), "packages");
    mkdirSync(inner);
    git(copied, "config", "core.worktree", "../../..");
    const say = async (repoPath: string, level: object) => {
      const chat = await pc.app().newChat({ repoPath, coderChoiceId: "opencode:fake/m1", ...level });
      return (await pc.app().zp.chatSend({ ...chat, text: "Hello" })).error ?? "";
    };
    for (const level of [{ mode: "planner" }, ASK])
      assert.match(await say(copied, level), /^OpenCode reads without a question all that Git counts/);
    assert.deepEqual(pc.model.received("Hello"), []);
    assert.equal(await say(inner, ASK), "");
  },

  async "its local server wants a password"(open) {
    // Several cases run at once, so the port is looked up by the process that runs the command.
    const ask = `port=$(ss -ltnpH | grep "pid=$PPID," | grep -oP '127.0.0.1:\\K\\d+' | head -1)
      exec 3<>/dev/tcp/127.0.0.1/$port; printf 'GET /session HTTP/1.0\\r\\nHost: localhost\\r\\n\\r\\n' >&3; head -1 <&3 > status`;
    const pc = await open({ script: { Knock: [[{ run: ask }], [{ say: "Knocked." }]] } });
    given(await pc.send("Knock"));
    assert.match(pc.file("status") ?? "", / 401 /);
  },
};

async function planAfterFullAccess(open: OpenComputer, env: Record<string, string>): Promise<void> {
  const tries: Part[] = [
    { run: "touch planned" },
    { write: "written.txt", content: "x" },
    { edit: "built", old: "as built", new: "changed" },
    { helper: "Do it for me" },
    { tool: "read", input: { filePath: "built" } },
  ];
  const pc = await open({
    env,
    userSettings: {
      ...PERMISSIVE,
      ...OWN_AGENT,
      agent: { ...OWN_AGENT.agent, build: ALLOWS_ALL, plan: { ...ALLOWS_ALL, disable: true } },
    },
    script: {
      "Build it": [[{ run: "echo as built > built" }], [{ say: "Built." }]],
      "Plan it": [...tries.map((call) => [call]), [{ say: "The plan." }]],
      "Do it for me": [[{ run: "touch helped" }], [{ say: "Tried." }]],
      "Build again": [[{ run: "touch again" }], [{ say: "Built." }]],
    },
  });
  given(await pc.send("Build it"));
  given(await pc.send("Plan it", { mode: "planner" }));
  assert.deepEqual(readdirSync(pc.project).sort(), [".tamsel", "built"]);
  assert.match(conversationOf(pc.model.received("Plan it").at(-1)), /1: as built/);
  assert.deepEqual(refusals(pc), [false, true, true, true, true, false]);

  given(await pc.send("Build again", { mode: "build" }));
  assert.equal(pc.file("again"), "");
}

/** The lines that a card shows in red and green. */
function changesOn({ diffs = [] }: ApprovalRow): string[] {
  return diffs.flatMap(({ text = "" }) => text.split("\n").filter((line) => /^[+-]/.test(line)));
}

/** For each tool row, whether it says that the call never ran. */
function refusals(pc: RealComputer): boolean[] {
  return pc.saved().messages.flatMap((row) => (row.kind === "tool" ? row.refused === true : []));
}
