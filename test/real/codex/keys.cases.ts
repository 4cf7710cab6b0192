/**
 * What commands can read while Codex is below full access. Its profile has no entry that denies, so a command
 * that the user allows to leave the sandbox can read the rest.
 */
import assert from "node:assert/strict";
import { cpSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import type { NewChat } from "../../../src/common/contract/records/chat.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const ASK = { approvalLevel: "ask" } as const;
const CLOSED = [
  ".local/share/opencode/auth.json",
  ...[".ssh/id_rsa", ".config/gh/hosts.yml", ".codex/auth.json", ".claude/.credentials.json"],
  ".mozilla/firefox/a/logins.json",
  ...[
    "work-login/auth.json",
    "dotfiles/aws/credentials",
    "../data/secret-key.json",
    "../data/chat-copies/a.json",
  ],
];
const OPEN = [
  ...[".local/share/uv/tools/x", ".local/share/theirs/bin/x"],
  ...[".gitconfig", ".config/git/ignore", ".codex/skills/own/SKILL.md", "work-login/skills/own/SKILL.md"],
  ...[".claude/CLAUDE.md", "shop/notes", "../data/agent-pastes/a/b.txt"],
];
const LOOK = `cd ~; for file in ${[...CLOSED, ...OPEN].join(" ")}; do echo "$file: $(cat $file)"; done`;
const KNOCK =
  "(exec 3<>/dev/tcp/127.0.0.1/$(grep -oP '127.0.0.1:\\K\\d+' ~/.codex/config.toml)) && echo reached";

export const CASES: Record<string, RealCase> = {
  async "below full access its commands read no keys, logins or data of the app's, and have both key and network after a yes"(
    open,
  ) {
    const lying = [...CLOSED, ...OPEN].map((path) => [`../home/${path}`, `oauth_token of ${path}`]);
    const pc = await open({
      isApart: true,
      files: Object.fromEntries(lying),
      script: {
        Look: [[{ run: LOOK }], [{ say: "Seen." }]],
        Push: [
          [
            {
              tool: "exec_command",
              input: {
                cmd: `cat ~/.ssh/id_rsa > pushed; ${KNOCK} >> pushed`,
                sandbox_permissions: "require_escalated",
                justification: "It needs to.",
              },
            },
          ],
          [{ say: "Pushed." }],
        ],
      },
    });
    symlinkSync("dotfiles/aws", join(pc.home, ".aws"));
    cpSync(join(pc.home, ".codex", "config.toml"), join(pc.home, "work-login", "config.toml"));
    // In `.local/share`, commands see only what they commonly use and the folders that a variable such as the
    // PATH names.
    const PATH = `${process.env.PATH}:${join(pc.home, ".local", "share", "theirs", "bin")}`;
    await pc.restart({ CODEX_HOME: join(pc.home, "work-login"), PATH });
    const above = { repoPath: join(pc.home, ".."), ...ASK };
    for (const chat of [ASK, { mode: "planner" }, above]) {
      const address = await pc.app().newChat({ coderChoiceId: "codex:gpt-5.5", ...chat });
      given(await pc.app().zp.chatSend({ ...address, text: "Look" }));
      const told = conversationOf(pc.model.received("Look").at(-1));
      const seen = [...CLOSED, ...OPEN].filter((path) => told.includes(`: oauth_token of ${path}\n`));
      assert.deepEqual(seen, OPEN, told.slice(told.lastIndexOf("Look")));
    }
    const turn = pc.send("Push", ASK);
    await pc.decide("allow");
    given(await turn);
    // The model isn't told what lies in the home folder. It learns that only if a command looks there.
    assert.doesNotMatch(JSON.stringify(pc.model.received("Push")[0]?.body), /dotfiles|gitconfig/);
    assert.equal(pc.file("pushed"), "oauth_token of .ssh/id_rsareached\n");
  },

  async "below full access it works wherever the home folder and the project lie, and whatever a file in them is called"(
    open,
    t,
  ) {
    // Codex would take a path with brackets for a pattern.
    const shop = "shop [new]";
    const pc = await open({
      isApart: true,
      files: {
        "../home/.ssh/id_rsa": "a key",
        "../home/notes": "x",
        "../home/Invoice [final].pdf": "",
        "../home/what?.txt": "",
        [`../disk/${shop}/notes`]: "x",
      },
      script: {
        Work: [
          [
            {
              run: 'mkdir -p .claude; echo x > .claude/planted; cat "$PWD/notes" >> "$PWD/made"; cat ~/.ssh/id_rsa',
            },
          ],
          [{ say: "Done." }],
        ],
      },
    });
    symlinkSync("../disk", join(pc.home, "projects"));
    const linked = join(pc.home, "..", "link");
    symlinkSync("home", linked);
    const temporary = `/tmp/home-${process.pid}-${Date.now()}`;
    t.after(() => rmSync(temporary, { recursive: true, force: true }));
    cpSync(pc.home, temporary, { recursive: true });
    const workIn = async (repoPath: string, more: Partial<NewChat> = ASK) => {
      const chat = await pc.app().newChat({ repoPath, coderChoiceId: "codex:gpt-5.5", ...more });
      given(await pc.app().zp.chatSend({ ...chat, text: "Work" }));
      return conversationOf(pc.model.received("Work").at(-1));
    };
    for (const HOME of [pc.home, linked, temporary]) {
      await pc.restart({ HOME });
      const told = [
        await workIn(join(HOME, "projects", shop)),
        await workIn(join(HOME, "projects", shop), { mode: "planner" }),
        await workIn(HOME),
      ];
      assert.match(told[1]!, /made: Read-only file system/);
      // The sandbox leaves the temporary folder open, with the keys in it.
      if (HOME !== temporary) assert.doesNotMatch(told.join("\n"), /a key/);
    }
    const written = [`../disk/${shop}/made`, `../disk/${shop}/.claude/planted`, "../home/made"];
    assert.deepEqual(written.map(pc.file), ["xxx", null, null]);
  },
};
