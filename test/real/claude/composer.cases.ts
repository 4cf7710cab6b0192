/** What the composer hands to Claude: pictures, long pastes and skills. */
import assert from "node:assert/strict";
import { join } from "node:path";
import { createAttachments } from "../../../src/main/attachments/index.ts";
import { writeWhole } from "../../../src/main/base/files/whole-file.ts";
import { createSkills } from "../../../src/main/skills/index.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part } from "../model-server.ts";

const PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==";

export const CASES: Record<string, RealCase> = {
  async "composer: a pass that was started ahead has no tools, and no memory of the one before"(open) {
    const pc = await open({
      script: {
        "Explain quince": [[{ run: "touch ran" }], [{ say: "A fruit." }]],
        "Explain lorry": [[{ say: "A truck." }]],
      },
    });
    const { turns } = pc.app();
    const on = { choiceId: "claude:claude-opus-5[1m]", cwd: pc.project };
    const run = { on, timeoutMs: 60_000, aheadKey: "words" };
    await turns.startPassAhead(run);
    for (const [word, meaning] of [
      ["quince", "A fruit."],
      ["lorry", "A truck."],
    ] as const) {
      const pass = await turns.cheapPass({ ...run, kind: "english", prompt: `Explain ${word}` });
      assert.deepEqual(pass.texts, [meaning]);
    }
    assert.equal(pc.file("ran"), null);
    assert.doesNotMatch(JSON.stringify(pc.model.received("Explain lorry")[0]?.body), /quince/);
  },

  async "composer: the model gets a picture as an image, and the Planner reads a long paste"(open) {
    const reads: Part[] = [];
    const pc = await open({ script: { "Look at": [reads, [{ say: "Seen." }]] } });
    const { host, rooms, shell, turns, registry, zp } = pc.app();
    const domain = createAttachments(host, { ...rooms, shell });
    domain.operations?.(registry);
    turns.setParticipants([domain.participant]);
    const paste = given(await zp.savePastedText("the quince log"));
    const picture = { path: join(pc.home, "a.png"), name: "a.png" };
    writeWhole(picture.path, Buffer.from(PIXEL, "base64"));
    reads.push({ tool: "Read", input: { file_path: paste.path } });

    const message = { text: `Look at ${paste.path}`, attachments: [picture], settings: { mode: "planner" } };
    given(await zp.chatSend({ ...pc.chat, ...message }));
    const [first, second] = pc.model.received("Look at");
    assert.match(JSON.stringify(first?.body.messages), /"type":"image".*iVBORw0KGgo/);
    assert.match(conversationOf(second), /the quince log/);
  },

  async "composer: the Planner, and a chat at Ask, are pointed at the file of a project's own skill"(open) {
    const file = ".claude/skills/mine/SKILL.md";
    const pc = await open({
      chat: { mode: "planner" },
      files: { [file]: "---\ndescription: Mine.\n---\nthe quince skill\n" },
      script: {
        "/mine": [() => [{ tool: "Read", input: { file_path: join(pc.project, file) } }], [{ say: "Done." }]],
      },
    });
    const { host, rooms, turns } = pc.app();
    Object.assign(host.desktop, { app: { resourcesPath: pc.home } });
    turns.setParticipants(Object.values(createSkills(host, rooms).participants));
    given(await pc.send("/mine it"));
    const heard = conversationOf(pc.model.received("/mine").at(-1));
    assert.ok(heard.includes(`read ${join(pc.project, file)} now`));
    assert.match(heard, /the quince skill/);
    given(await pc.send("/mine again", { mode: "build", approvalLevel: "ask" }));
    assert.ok(
      conversationOf(pc.model.received("/mine").at(-1)).includes(`read ${join(pc.project, file)} now`),
    );
    given(await pc.send("/mine freely", { mode: "build" }));
    assert.match(conversationOf(pc.model.received("/mine").at(-1)), /run it now with your Skill tool/);
  },

  async "composer: a sentence that begins like one of Claude's own commands reaches the model"(open) {
    const texts = [
      "/login returns a 500",
      "/login fails",
      "/clear button is gone",
      "/clear cache",
      "/compact layout is wrong",
    ];
    const pc = await open({
      script: Object.fromEntries(texts.map((text) => [text, [[{ say: "Mended." }]]])),
    });
    for (const text of texts) {
      given(await pc.send(text));
      assert.ok(conversationOf(pc.model.received(text)[0]).includes(`User request:\n${text}`));
    }
    // None of the sentences has emptied or summed up the conversation.
    assert.equal(pc.model.received(texts[4]!)[0]?.messages.filter(({ byModel }) => byModel).length, 4);
  },

  async "composer: Claude sums up the conversation when it is told what to keep"(open) {
    const pc = await open({
      script: {
        Hello: [[{ say: "Hi there." }]],
        summary: [[{ say: "<summary>The quince summary.</summary>" }]],
        Again: [[{ say: "Again." }]],
      },
    });
    for (const text of ["Hello", "/compact keep the notes on the API", "Again"]) given(await pc.send(text));
    const heard = conversationOf(pc.model.received("Again")[0]);
    assert.match(heard, /The quince summary/);
    assert.doesNotMatch(heard, /Nothing was done about it/);
  },

  async "composer: Claude lists its own skills, and is pointed at one of Codex's"(open) {
    const pc = await open({ script: { "/lint it": [[{ say: "Linted." }]] } });
    const { host, rooms, turns, registry, zp } = pc.app();
    writeWhole(join(pc.home, ".codex/skills/lint/SKILL.md"), "---\ndescription: Lints.\n---\n");
    Object.assign(host.desktop, { app: { resourcesPath: pc.home } });
    const domain = createSkills(host, rooms);
    domain.operations?.(registry);
    turns.setParticipants(Object.values(domain.participants));

    given(await pc.send("/lint it"));
    assert.match(conversationOf(pc.model.received("/lint it")[0]), /- \/lint \(a Codex skill\): read /);
    const listed = async () => given(await zp.skillsList({ repoPath: pc.project })).skills;
    await until(async () => (await listed()).some(({ sources }) => sources.includes("claude")));
  },
};
