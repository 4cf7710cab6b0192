/** What Claude leaves running after its turn. */
import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { schedulesBeside } from "../../../src/main/schedules/beside.fixture.ts";
import { DAILY } from "../../../src/main/schedules/schedules.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const WAITS = "touch begun; until [ -e go ]; do sleep 0.1; done; echo built";

/** The script of a subagent that works until `file` is there, and then says `says`. */
const helper = (task: string, file: string, says: string) => ({
  [task]: [[{ run: `until [ -e ${file} ]; do sleep 0.1; done` }], [{ say: says }]],
});

export const CASES: Record<string, RealCase> = {
  async "a schedule's run tells of its own subagent, in a chat where one of the user's works on"(open) {
    const pc = await open({
      script: {
        "Refactor it": [[{ helper: "Rename the files", background: true }], [{ say: "It is under way." }]],
        ...helper("Rename the files", "renamed", "40 files changed."),
        "40 files changed.": [[{ say: "The refactoring is done." }]],
        "Check the logs": [[{ helper: "Read the logs", background: true }], [{ say: "I am at it." }]],
        ...helper("Read the logs", "read", "No new errors."),
        "No new errors.": [[{ say: "All is well." }]],
      },
    });
    const { call, notices, chatNotices, participants, close } = await schedulesBeside(pc.app());
    pc.app().turns.setParticipants([...participants, pc.helpers().participant]);
    given(await pc.send("Refactor it"));

    const { repoPath, chatId } = pc.chat;
    const input = { ...DAILY, repoPath, prompt: "Check the logs", target: { chatId } };
    const [made] = given(await call({ op: "create", input })).schedules;
    given(await call({ op: "run", id: made!.id }));
    await until(() => pc.rows().includes("text: I am at it."));
    pc.write("renamed", "");
    await until(() => pc.rows().includes("text: The refactoring is done."));
    await until(() => !pc.app().turns.isAnswering(chatId));
    assert.equal(chatNotices.at(-1)?.task, "The refactoring is done.");
    const run = async () => given(await call({ op: "list" })).schedules[0]!.runs[0]!;
    assert.equal((await run()).status, "running");

    pc.write("read", "");
    const ended = await until(async () => [await run()].find(({ finishedAt }) => finishedAt));
    assert.deepEqual([ended.status, ended.summary], ["done", "All is well."]);
    assert.deepEqual([notices.length, chatNotices.length], [1, 2]);
    close();
  },

  async "a command in the background outlives its turn, is listed, and its end is reported once"(open) {
    const pc = await open({
      script: {
        "Build it": [
          [{ tool: "Bash", input: { command: WAITS, description: "Build", run_in_background: true } }],
          [{ say: "It is building." }],
        ],
        "task-notification": [[{ say: "It is built." }]],
      },
    });
    given(await pc.send("Build it"));
    await until(() => pc.file("begun") !== null);
    const [listed] = pc.helpers().list();
    assert.deepEqual([listed?.shell, listed?.running], [true, true]);
    assert.deepEqual(pc.helpers().running?.(), { agents: 0, tasks: 1 }, "a quit asks about what Tasks lists");
    pc.write("go", "");
    await until(() => pc.rows().includes("text: It is built."));
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.equal(pc.rows().filter((row) => row.startsWith("user: ")).length, 2);
  },

  async "Stop tells of a command that it ends along with an earlier subagent"(open) {
    const command = "echo $$ > pid; while :; do sleep 1; done";
    const pc = await open({
      script: {
        Serve: [
          [{ tool: "Bash", input: { command, description: "Server", run_in_background: true } }],
          [{ helper: "Stand by", background: true }],
          [{ say: "It runs." }],
        ],
        ...helper("Stand by", "never", "Done."),
        Wait: [[{ run: WAITS }]],
      },
    });
    given(await pc.send("Serve"));
    const turn = pc.send("Wait");
    await until(() => pc.file("begun") !== null);
    given(await pc.app().zp.chatStop(pc.chat));
    await turn;
    await until(
      () =>
        !pc
          .helpers()
          .list()
          .some(({ running }) => running),
    );
    await pc.app().chats.saveAll();
    const told = "error: The background command “Server” was stopped along with its agent.";
    assert.equal(pc.rows().filter((row) => row === told).length, 1);
  },

  async "a subagent that waits for its own command still runs, also for a quit, and can be stopped"(open) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Build it", background: true }], [{ say: "It is under way." }]],
        "Build it": [
          [{ tool: "Bash", input: { command: WAITS, description: "Build", run_in_background: true } }],
          [{ say: "It is building." }],
          [{ say: "It is built now." }],
        ],
        "It is building.": [[{ say: "The helper waits for its build." }]],
        "It is built now.": [[{ say: "The build is done." }]],
      },
    });
    const reports = () => pc.rows().filter((row) => row.startsWith("user: Background"));
    const listed = () => pc.helpers().list();
    const areRunning = () => listed().map(({ running }) => running);
    given(await pc.send("Delegate"));
    await until(() => pc.rows().includes("text: The helper waits for its build."));
    await until(() => !pc.app().turns.isAnswering(pc.chat.chatId));
    assert.deepEqual([areRunning(), pc.helpers().running?.()], [[true], { agents: 1, tasks: 0 }]);
    pc.write("go", "");
    await until(() => pc.rows().includes("text: The build is done."));
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.deepEqual(areRunning(), [false]);
    const helper = 'user: Background agent "A helper"';
    assert.deepEqual(reports(), [`${helper} reported back`, `${helper} finished`]);

    rmSync(join(pc.project, "go"));
    given(await pc.send("Delegate"));
    await until(() => reports().length === 3);
    await until(() => !pc.app().turns.isAnswering(pc.chat.chatId));
    given(await pc.app().zp.stopBackgroundAgent(listed().find(({ running }) => running)!.id));
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.deepEqual(areRunning(), [false, false]);
  },

  async "what the user chooses while subagents work counts from the next message, and ends none of them"(
    open,
  ) {
    const things = ["files", "lines", "words"];
    for (const chosen of [{ approvalLevel: "ask" }, { mode: "planner" }] as const) {
      const pc = await open({
        script: {
          Delegate: [
            ...things.map((thing) => [{ helper: `Count the ${thing}`, background: true }]),
            [{ say: "It is under way." }],
          ],
          ...Object.fromEntries(
            things.flatMap((thing) => [
              [
                `Count the ${thing}`,
                [
                  [{ run: `until [ -e ${thing} ]; do sleep 0.1; done` }],
                  [{ write: `${thing}.txt`, content: "9" }],
                  [{ say: `I found nine ${thing}.` }],
                ],
              ],
              [`nine ${thing}`, [[{ run: `rm ${thing}.txt` }], [{ say: `There are 9 ${thing}.` }]]],
            ]),
          ),
          "Note it": [[{ write: "noted.txt", content: "27" }], [{ say: "That was all." }]],
        },
      });
      given(await pc.send("Delegate"));
      given(await pc.app().zp.chatSetModels({ ...pc.chat, ...chosen }));
      for (const thing of things) {
        pc.write(thing, "");
        await until(() => pc.rows().includes(`text: There are 9 ${thing}.`));
        assert.equal(pc.file(`${thing}.txt`), null);
      }
      await until(() => !pc.app().turns.isAnswering(pc.chat.chatId));
      const cards = await pc.denyAll(pc.send("Note it"));
      assert.deepEqual([cards.length, pc.file("noted.txt")], ["mode" in chosen ? 0 : 1, null]);
    }
  },

  async "the report on a command that was started at Ask has its cards, also when the chat has full access by then"(
    open,
  ) {
    const pc = await open({
      chat: { approvalLevel: "ask" },
      script: {
        "Build it": [
          [{ tool: "Bash", input: { command: WAITS, run_in_background: true } }],
          [{ say: "It is building." }],
        ],
        "task-notification": [[{ write: "first.txt", content: "1" }], [{ say: "It is built." }]],
        "Build it again": [[{ write: "second.txt", content: "2" }], [{ say: "It is built again." }]],
      },
    });
    await pc.answerAll(pc.send("Build it"), () => "allow");
    given(await pc.app().zp.chatSetModels({ ...pc.chat, approvalLevel: "full" }));
    pc.write("go", "");
    await pc.decide("deny");
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    given(await pc.send("Build it again"));
    assert.deepEqual([pc.file("first.txt"), pc.file("second.txt")], [null, "2"]);
  },

  async "a Planner message is answered beside what may still write, and can't write itself"(open) {
    const pc = await open({
      script: {
        Delegate: [
          [{ helper: "Count the files", background: true }],
          [{ tool: "Bash", input: { command: "touch serving; sleep 600", run_in_background: true } }],
          [{ say: "It is under way." }],
        ],
        "Count the files": [[{ run: "until [ -e go ]; do sleep 0.1; done" }], [{ say: "There are three." }]],
        "There are three.": [[{ say: "The helper found three." }]],
        "Plan it": [[{ write: "written.txt", content: "x" }], [{ say: "Planned." }]],
        "Build it": [[{ run: "touch built" }], [{ say: "Built." }]],
      },
    });
    given(await pc.send("Delegate"));
    const { sessionId } = pc.saved();
    given(await pc.send("Plan it", { mode: "planner" }));
    assert.match(conversationOf(pc.model.received("Plan it")[0]), /agentId: .*It is under way/s);
    assert.equal(pc.file("written.txt"), null);

    pc.write("go", "");
    await until(() => pc.rows().includes("text: The helper found three."));
    await until(() => !pc.app().turns.isAnswering(pc.chat.chatId));
    given(await pc.send("Build it", { mode: "build" }));
    assert.equal(pc.saved().sessionId, sessionId);
    assert.match(conversationOf(pc.model.received("Build it")[0]), /Planned\./);
    assert.deepEqual(
      pc
        .helpers()
        .list()
        .filter(({ running }) => running)
        .map(({ shell }) => shell),
      [true],
    );
    assert.deepEqual(
      pc.rows().filter((row) => row.startsWith("text")),
      ["text: It is under way.", "text: Planned.", "text: The helper found three.", "text: Built."],
    );
  },
};
