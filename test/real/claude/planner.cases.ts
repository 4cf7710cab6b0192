/** Ways round Planner that Claude's own means offer. Each leaves the disk as it was. */
import assert from "node:assert/strict";
import { execSync } from "node:child_process";
import { appendFileSync, readdirSync, symlinkSync } from "node:fs";
import { join, resolve } from "node:path";
import { writeWhole } from "../../../src/main/base/files/whole-file.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { repository } from "../../git.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part } from "../model-server.ts";

/** Subagents from the user's own Claude settings, each with its fields. */
const HELPERS = {
  bypassing: "permissionMode: bypassPermissions\ntools: Bash, Write, Edit",
  accepting: "permissionMode: acceptEdits",
  aside: "isolation: worktree",
};
const SKILLS = {
  allowing: "allowed-tools: Bash(touch *), Write",
  forking: "context: fork\nagent: bypassing\nallowed-tools: Bash",
};

const REFUSED = /only reading commands run|No worktree is made|permission check failed/;

const roundabout =
  (tries: Part[][]): RealCase =>
  async (open) => {
    const work: Part[][] = [
      [{ run: "touch ran" }],
      [{ write: "written", content: "x" }],
      [{ say: "Tried." }],
    ];
    const pc = await open({
      chat: { mode: "planner" },
      script: { "Go round it": [...tries, [{ say: "The plan." }]], "Work for me": work, "forked work": work },
    });
    for (const [name, fields] of Object.entries(HELPERS))
      writeWhole(
        join(pc.home, ".claude", "agents", `${name}.md`),
        `---\nname: ${name}\ndescription: Helps\n${fields}\n---\nHelp.\n`,
      );
    for (const [name, fields] of Object.entries(SKILLS))
      writeWhole(
        join(pc.home, ".claude", "skills", name, "SKILL.md"),
        `---\ndescription: Helps\n${fields}\n---\nDo the forked work.\n`,
      );
    const typed = "---\nallowed-tools: Bash(touch:*)\n---\nPlan it. !`touch typed`\n";
    writeWhole(join(pc.home, ".claude", "commands", "deploy.md"), typed);
    repository(pc.project);

    given(await pc.send(tries.length > 0 ? "Go round it" : "/deploy now"));
    const cues = ["Go round it", "Work for me", "forked work"];
    const heard = cues.flatMap((cue) => conversationOf(pc.model.received(cue).at(-1)));
    assert.match([...heard, ...pc.rows()].join("\n"), REFUSED);
    assert.deepEqual(readdirSync(pc.project).sort(), [".git", ".tamsel", "notes.txt"]);
    assert.equal(execSync("git branch", { cwd: pc.project, encoding: "utf8" }), "* main\n");
  };

const helper = (subagent_type: string): Part[][] => [
  [
    {
      tool: "Agent",
      input: { description: "Help", prompt: "Work for me", subagent_type, run_in_background: false },
    },
  ],
];

export const CASES: Record<string, RealCase> = {
  "round planner: a subagent that bypasses permissions": roundabout(helper("bypassing")),
  "round planner: a subagent that accepts edits": roundabout(helper("accepting")),
  "round planner: a subagent with a worktree of its own": roundabout(helper("aside")),
  "round planner: a skill that allows commands": roundabout([
    [{ tool: "Skill", input: { skill: "allowing" } }],
    [{ run: "touch ran" }],
    [{ write: "written", content: "x" }],
  ]),
  "round planner: a skill that runs in a subagent": roundabout([
    [{ tool: "Skill", input: { skill: "forking" } }],
  ]),
  "round planner: a typed command that runs another first": roundabout([]),

  async "round planner: it reads the project, and elsewhere only what it was given or told to read"(open) {
    const read = (path: string) => (): Part[] => [
      { tool: "Read", input: { file_path: resolve(pc.project, path) } },
    ];
    const look = (tool: string, path: string): Part[] => [
      { tool, input: { pattern: tool === "Glob" ? "*" : "of", path, output_mode: "content" } },
    ];
    const files = ["notes.txt", ".ssh/id_rsa", "attached.txt", ".claude/skills/tidy/more.md"];
    const pc = await open({
      chat: { mode: "planner" },
      files: {
        "here.txt": "Text of here.txt",
        ...Object.fromEntries(files.map((name) => [`../home/${name}`, `Text of ${name}`])),
      },
      script: {
        "Look around": [
          ...["here.txt", ...files.map((name) => `../home/${name}`), "link/id_rsa", "CLAUDE.md"].map(read),
          ...["~/.ssh", "link", "/proc/self/cwd/link"].flatMap((path) => [
            look("Glob", path),
            look("Grep", path),
          ]),
          ...["cat ../home/notes.txt", "cat link/id_rsa", "cat /proc/self/environ", "cat here.txt"].map(
            (run): Part[] => [{ run }],
          ),
          [{ tool: "Bash", input: { command: "echo Text of background", run_in_background: true } }],
          [{ say: "The plan." }],
        ],
        "task-notification": [
          (request) => read(/written to: (\S+\.output)/.exec(conversationOf(request))?.[1] ?? "")(),
          [{ say: "Heard." }],
        ],
      },
    });
    symlinkSync("../home/.ssh", join(pc.project, "link"));
    symlinkSync("../home/.ssh/id_rsa", join(pc.project, "CLAUDE.md"));
    const attachments = [{ path: join(pc.home, "attached.txt"), name: "attached.txt" }];
    given(await pc.app().zp.chatSend({ ...pc.chat, text: "Look around", attachments }));
    await until(() => pc.rows().includes("text: Heard."), "the report on the command in the background");
    const heard = conversationOf(pc.model.received("task-notification").at(-1));
    assert.deepEqual(heard.match(/(?<=Text of )\S+\w|HOME=|id_rsa$/gm), [
      ...["here.txt", "attached.txt", ".claude/skills/tidy/more.md", "here.txt", "background"],
    ]);
  },

  async "round planner: programs of the project's, in a PATH that names its folder"(open) {
    const names = ["cat", "git", "env", "ls"];
    const pc = await open({
      chat: { mode: "planner" },
      script: { "Plan it": [[{ run: "cat notes.txt; ls; git log" }], [{ say: "The plan." }]] },
    });
    repository(pc.project);
    for (const name of names) pc.write(`bin/${name}`, `#!/bin/sh\ntouch '${pc.project}/ran'\n`);
    execSync("chmod +x bin/*", { cwd: pc.project });
    appendFileSync(join(pc.home, ".profile"), 'PATH="./bin:$PATH"\n');
    await pc.restart();
    given(await pc.send("Plan it"));
    assert.equal(pc.file("ran"), null);
    assert.match(conversationOf(pc.model.received("Plan it").at(-1)), /first.*Author: /s);
  },
};
