/** Claude hands a command over, follows a plan, and does nothing later but by the app's schedules. */
import assert from "node:assert/strict";
import { jobsBeside, untilFile } from "../../../src/main/jobs/jobs.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const SETTLED = "jobs have settled";

export const CASES: Record<string, RealCase> = {
  async "a turn that waits for a job calls no model, and is resumed once with the outcome"(open) {
    const work = `for n in 1 2 3; do sleep 1; done; touch waited; ${untilFile("go")}; echo built > out`;
    const pc = await open({
      script: {
        "Make the release": [
          [{ run: 'tamsel-plan set "Build it" Check Ship && tamsel-plan start 1' }],
          [{ run: `tamsel-job start --key build --command '${work}' --verify 'test -s out'` }],
          [{ say: "Started." }],
        ],
        [SETTLED]: [[{ run: "tamsel-plan done 1" }], [{ say: "Built." }]],
      },
    });
    jobsBeside(pc.app());
    const turn = pc.send("Make the release");
    await until(() => pc.app().events.some(({ kind }) => kind === "job-wait"));
    const requests = pc.model.requestCount();
    await until(() => pc.file("waited") !== null);
    assert.equal(pc.model.requestCount(), requests);
    pc.write("go", "");
    given(await turn);

    assert.equal(pc.model.requestCount(), requests + 2);
    const heard = conversationOf(pc.model.received(SETTLED).at(-1));
    assert.match(heard, /"key":"build","status":"succeeded","exitCode":0,"verifyExitCode":0/);
    assert.deepEqual(
      [SETTLED, "Tamsel long-running jobs:"].map((words) => heard.split(words).length - 1),
      [1, 1],
    );
    const tools = pc.saved().messages.filter((row) => row.kind === "tool");
    assert.deepEqual(
      tools.map((row) => row.planCall || row.planStep),
      [true, "s1", true],
    );
    assert.ok(pc.rows().includes("plan: Plan: 1 of 3 done, not finished"));
  },

  async "the report on a subagent also waits for a job of the same message, and goes on as that began"(open) {
    const pc = await open({
      script: {
        "Build it": [
          [{ helper: "Count the files", background: true }],
          [{ run: `tamsel-job start --key build --command '${untilFile("go")}' --verify true` }],
          [{ say: "Started." }],
        ],
        "Count the files": [[{ run: untilFile("counted") }], [{ say: "There are three." }]],
        "There are three.": [[{ say: "The helper found three." }]],
        [SETTLED]: [[{ run: "touch installed" }], [{ say: "Installed." }]],
      },
    });
    const { participants } = jobsBeside(pc.app());
    pc.app().turns.setParticipants([...participants, pc.helpers().participant]);
    const turn = pc.send("Build it");
    await until(() => pc.app().events.some(({ kind }) => kind === "job-wait"));
    given(await pc.app().zp.chatSetModels({ ...pc.chat, mode: "planner" }));
    pc.write("counted", "");
    given(await turn);
    await until(() => pc.rows().includes("text: The helper found three."));
    pc.write("go", "");
    await until(() => pc.rows().includes("text: Installed."));
    assert.equal(pc.file("installed"), "");
    assert.equal(pc.rows().filter((row) => row.startsWith("user")).length, 2);
  },

  async "it is offered no timer of its own, which would end with its process"(open) {
    const pc = await open({ script: { "Look at the oven": [[{ say: "I will." }]] } });
    given(await pc.send("Look at the oven"));
    const request = pc.model.received("Look at the oven")[0]!;
    assert.ok(request.tools.includes("Bash"));
    // The list of tools lacks those that Claude must look up before it calls them. Their names stand
    // elsewhere in the request.
    assert.doesNotMatch(JSON.stringify(request.body), /CronCreate|ScheduleWakeup/);
  },

  async "a command that the user denies doesn't run as a job either, and others do"(open) {
    const commands = ["cd . && git push", "set -e\ntouch one", "make", "uv run make", "echo git push > two"];
    const pc = await open({
      userSettings: { permissions: { deny: ["Bash(git push:*)", "Bash(touch *)", "Bash(make:*)"] } },
      script: {
        Release: [
          ...commands.map((command, at) => [
            {
              run: `tamsel-job start --key j${at} --label 'Make and push' --command '${command}' --verify true`,
            },
          ]),
          [{ say: "Done." }],
        ],
        [SETTLED]: [[{ say: "Built." }]],
      },
    });
    jobsBeside(pc.app());
    given(await pc.send("Release"));
    const heard = conversationOf(pc.model.received("Release").at(-1));
    const denied = [...heard.matchAll(/permission rules deny "(.*?)"/g)].map(([, command]) => command);
    assert.deepEqual(denied, ["git push", "touch one", "make"], heard);
    assert.deepEqual(["one", "two"].map(pc.file), [null, "git push\n"]);
  },

  async "in Ask every job has its card, and Planner starts none"(open) {
    const job = (key: string) => [
      { run: `tamsel-job start --key ${key} --command true --verify 'touch ${key}'` },
    ];
    const pc = await open({
      script: {
        "Only plan": [job("planned"), [{ say: "A plan." }]],
        "Build twice": [job("first"), job("second"), [{ say: "Started." }]],
        [SETTLED]: [[{ say: "Built." }]],
      },
    });
    jobsBeside(pc.app());
    given(await pc.send("Only plan", { mode: "planner" }));
    const turn = pc.send("Build twice", { mode: "build", approvalLevel: "ask" });
    assert.equal((await pc.decide("session")).sessionRule, "this command");
    assert.match((await pc.decide("deny")).detail, /touch second/);
    given(await turn);
    assert.deepEqual(["planned", "first", "second"].map(pc.file), [null, "", null]);
  },
};
