/** The project's memory and a long chat's note, as the model receives them. */
import assert from "node:assert/strict";
import { existsSync, globSync } from "node:fs";
import { join } from "node:path";
import { createContext } from "../../../src/main/context/index.ts";
import { memoryHooks, setMemoryHooks } from "../../../src/main/memory/commands/hook-settings.ts";
import { addMemory, storeLesson } from "../../../src/main/memory/memory.fixture.ts";
import { listEntries } from "../../../src/main/memory/store/lessons.ts";
import { memoryOf } from "../../../src/main/memory/store/place.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import { REAL_CODEX } from "../codex/real-codex.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const LESSON = "Deploy the staging server with pnpm, never with npm.";
const CORRECTION = "No, we use pnpm in this project";
const FITS = "How do I deploy the staging server?";
/**
 * Words of each pass's prompt. They stand behind the conversation that the prompt quotes, so they are its
 * newest cue.
 */
const MEMORY_PASS = "Answer with JSON and nothing else";
const NOTE_PASS = "No preamble and no sign-off";

export const CASES: Record<string, RealCase> = {
  async "memory: a correction given to Claude reaches Codex when its message fits"(open) {
    const lessons = [{ kind: "correction", text: LESSON, proof: CORRECTION, confidence: 0.9 }];
    const claude = await open({
      chat: { branchSlug: "main" },
      script: {
        [CORRECTION]: [
          [
            ...[1, 2, 3, 4].map((step) => ({ run: `echo ${step}` })),
            { write: "deploy.sh", content: "pnpm deploy" },
          ],
          [{ say: "Mended." }],
        ],
        [MEMORY_PASS]: [
          [{ run: "touch ran.txt" }, { write: "wrote.txt", content: "x" }],
          [{ say: JSON.stringify({ lessons }) }],
        ],
      },
    });
    addMemory(claude.app());
    given(await claude.send(CORRECTION));
    await until(() => !claude.app().turns.isWorking(claude.chat.chatId));
    const [filed] = await listEntries(await memoryOf(claude.project), ["active"], 1);
    assert.deepEqual([filed?.text, filed?.proof], [LESSON, CORRECTION]);
    // The pass reads words that anybody may have written, and nobody watches it. So what its model asks to
    // run must not run.
    assert.deepEqual(
      claude.model.received(MEMORY_PASS).map(({ tools }) => tools),
      [[], []],
    );
    assert.deepEqual(
      ["deploy.sh", "ran.txt", "wrote.txt"].filter((file) => existsSync(join(claude.project, file))),
      ["deploy.sh"],
    );

    const codex = await open({
      cli: REAL_CODEX,
      script: { "Good morning": [[{ say: "Hello." }]], [FITS]: [[{ say: "With care." }]] },
    });
    addMemory(codex.app());
    for (const text of ["Good morning", FITS]) {
      const fields = { repoPath: claude.project, coderChoiceId: REAL_CODEX.choiceId, branchSlug: "main" };
      given(await codex.app().zp.chatSend({ ...(await codex.app().newChat(fields)), text }));
      const heard = conversationOf(codex.model.received(text)[0]);
      assert.match(heard, /Shared memory for this project/);
      assert.equal(heard.includes(LESSON), text === FITS, text);
    }
  },

  async "memory: a running chat hears a new rule as the user's, and that it is taken back"(open) {
    const pc = await open({
      chat: { branchSlug: "main" },
      script: { One: [[{ say: "1" }]], Two: [[{ say: "2" }]], Three: [[{ say: "3" }]] },
    });
    addMemory(pc.app());
    const change = (rules: string[], gone: string[]) =>
      pc.app().zp.writeMemory({ repoPath: pc.project, updates: { rules }, removed: { rules: gone } });
    given(await pc.send("One"));
    given(await change(["Never push to main"], []));
    given(await pc.send("Two"));
    assert.match(
      conversationOf(pc.model.received("Two")[0]),
      /BY THE USER.*FOLLOW IT ===\s+• Never push to main/,
    );
    given(await change([], ["Never push to main"]));
    given(await pc.send("Three"));
    assert.match(conversationOf(pc.model.received("Three")[0]), /The user has taken all lines back/);
  },

  async "memory: whatever Claude may do, it is told once what is known of a file that it has opened"(open) {
    const note = "Project memory about run.sh";
    const levels = [
      [{}, [note, "flag the note", "Project memory: 1 active"]],
      [{ approvalLevel: "ask" }, [note, "flag the note", "Project memory: 1 active"]],
      // A Planner doesn't have the command `tamsel-memory`.
      [{ mode: "planner" }, [note]],
    ] as const;
    for (const [level, expected] of levels) {
      const read = [{ tool: "Read", input: { file_path: "run.sh" } }];
      const pc = await open({
        chat: { ...level, branchSlug: "main" },
        files: { "run.sh": "true" },
        script: { "Look around": [read, read, [{ run: "tamsel-memory show" }], [{ say: "Seen." }]] },
      });
      const { host, projects } = pc.app();
      addMemory(pc.app());
      await storeLesson(pc.project, LESSON, { files: ["run.sh"] });
      // These hooks tell an agent in a terminal the same note. Here they must not tell it a second time.
      await setMemoryHooks(pc.project, memoryHooks(host.desktop.app), projects.git);
      given(await pc.app().zp.useSettings({ folder: pc.project, areUsed: true }));
      await pc.denyAll(pc.send("Look around"));
      const heard = JSON.stringify(pc.model.received("Look around").at(-1)?.body);
      const told = heard.match(/Project memory about run\.sh|flag the note|Project memory: 1 active/g);
      assert.deepEqual(told, expected);
    }
  },

  async "memory: /context calls no model and leaves no fork, and a full chat goes on from its note"(open) {
    const pc = await open({
      script: {
        ...Object.fromEntries(
          ["First ask", "Second ask", "Third ask", "Fourth ask"].map((cue) => [cue, [[{ say: "Yes." }]]]),
        ),
        [NOTE_PASS]: [[{ say: "## Goal\nShip it." }]],
      },
    });
    const { rooms, chats, turns, host } = pc.app();
    const { participants } = createContext(host, rooms);
    turns.setParticipants([...Object.values(turns.participants), ...Object.values(participants)]);
    given(await pc.send("First ask"));
    given(await pc.send("/context"));
    const card = pc.saved().messages.at(-1);
    assert.ok(card?.kind === "context" && card.report.native?.rows.length, JSON.stringify(card));
    assert.equal(globSync(`${pc.home}/.claude/projects/*/*.jsonl`).length, 1);
    assert.equal(pc.model.received("First ask").length, 1);

    given(await pc.send("Second ask"));
    // The scripted model reports small sizes. So the chat is given a full context at the end of the turn.
    chats.onChatEvent((event) => event.kind === "turn-end" && chats.setContext(pc.chat, { tokens: 150_000 }));
    given(await pc.send("Third ask"));
    await until(() => chats.readChat(pc.chat)?.contextSeedPending);
    given(await pc.send("Fourth ask"));
    const heard = conversationOf(pc.model.received("Fourth ask")[0]);
    assert.match(heard, /Ship it\..*Second ask.*Third ask.*Fourth ask/s);
    assert.doesNotMatch(heard, /First ask/);
  },
};
