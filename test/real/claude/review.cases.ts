import assert from "node:assert/strict";
import { jobsBeside, untilFile } from "../../../src/main/jobs/jobs.fixture.ts";
import { reviewsBeside } from "../../../src/main/review/reviews.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { repository } from "../../git.ts";
import { until } from "../../until.ts";
import { REAL_CODEX } from "../codex/real-codex.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const verdict = (status: string, issues: object[]) =>
  JSON.stringify({ status, summary: "The total.", issues });
const FAULT = { severity: "CRITICAL", file: "total", line: 1, issue: "It starts at one." };

export const CASES: Record<string, RealCase> = {
  async "reviews: Codex finds Claude's fault, Claude mends it, and the second review approves"(open) {
    const pc = await open({
      beside: REAL_CODEX,
      script: {
        "Write the total": [[{ write: "total", content: "1\n" }], [{ say: "Written." }]],
        "update your code in the worktree": [[{ edit: "total", old: "1", new: "0" }], [{ say: "Mended." }]],
        "Reply with this JSON only": [
          (request) => [
            {
              say: conversationOf(request).includes("-1\n+0")
                ? verdict("APPROVED", [])
                : verdict("CHANGES_REQUESTED", [FAULT]),
            },
          ],
        ],
      },
    });
    const app = pc.app();
    reviewsBeside(app);
    repository(pc.project);
    async function reviewOf(text: string) {
      given(await pc.send(text, { reviewerChoiceId: REAL_CODEX.choiceId }));
      await until(() => !app.turns.isWorking(pc.chat.chatId));
      await app.chats.saveAll();
      return pc.saved().messages.findLast((row) => row.kind === "review")!;
    }

    const first = await reviewOf("Write the total");
    assert.deepEqual([first.review?.action, pc.file("total")], ["REVISE_ACTOR", "1\n"]);
    const second = await reviewOf(first.feedback!);
    assert.deepEqual([second.review?.action, pc.file("total")], ["PROCEED", "0\n"]);
    assert.match(second.name!, /^Codex /);
  },

  async "reviews: all that a subagent wrote in the background is judged with the turn that reports on it"(
    open,
  ) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Write the total", background: true }], [{ say: "It is under way." }]],
        "Write the total": [
          // The subagent writes only after the turn that started it has ended. Its file would otherwise be
          // judged with that turn.
          [{ run: untilFile("begin") }],
          [{ write: "early", content: "1\n" }],
          [{ run: untilFile("go") }],
          [{ write: "late", content: "1\n" }],
          [{ say: "Written." }],
        ],
        "How is it going": [[{ say: "It is half done." }]],
        "Written.": [[{ say: "The helper has written it." }]],
        "Reply with this JSON only": [[{ say: verdict("CHANGES_REQUESTED", [FAULT]) }]],
      },
    });
    const app = pc.app();
    const reviews = reviewsBeside(app);
    app.turns.setParticipants([
      ...Object.values(app.turns.participants),
      pc.helpers().participant,
      reviews.participant,
    ]);
    repository(pc.project);
    given(await pc.send("Delegate", { reviewerChoiceId: pc.saved().coderChoiceId }));
    pc.write("begin", "");
    await until(() => pc.file("early"));
    given(await pc.send("How is it going"));
    pc.write("go", "");
    await until(() => pc.rows().includes("text: The helper has written it."));
    // If the state at the end of another turn was read only after the subagent had written a file, that turn
    // has a review too. So this looks for the one with both files.
    const judged = () => pc.model.received("Reply with this JSON only").map(conversationOf);
    const whole = /Request:\nDelegate.*\+\+\+ b\/early.*\+\+\+ b\/late.*\+1/s;
    await until(() => judged().some((request) => whole.test(request)), "the review of the whole work");
  },

  async "reviews: all that a job wrote is judged with the answer that tells of it, whatever was asked meanwhile"(
    open,
  ) {
    const work = `${untilFile("begin")}; echo 1 > early; ${untilFile("go")}; echo 1 > late`;
    const start = `tamsel-job start --key build --command '${work}' --verify 'test -s late'`;
    const pc = await open({
      script: {
        "Build it": [[{ run: start }], [{ say: "Started." }]],
        "What time is it": [[{ say: "It is noon." }]],
        "jobs have settled": [[{ say: "Built." }]],
        "Reply with this JSON only": [[{ say: verdict("APPROVED", []) }]],
      },
    });
    const app = pc.app();
    const { participants } = jobsBeside(app);
    app.turns.setParticipants([...participants, reviewsBeside(app).participant]);
    repository(pc.project);
    const first = pc.send("Build it", { reviewerChoiceId: pc.saved().coderChoiceId });
    await until(async () => (await app.zp.chatRelease(pc.chat)).released);
    given(await first);
    pc.write("begin", "");
    await until(() => pc.file("early"));
    const second = pc.send("What time is it");
    await until(() => pc.rows().includes("text: It is noon."));
    pc.write("go", "");
    given(await second);
    await until(() => !app.turns.isWorking(pc.chat.chatId));
    const judged = conversationOf(pc.model.received("Reply with this JSON only").at(-1));
    assert.match(judged, /Request:\nBuild it\n\nWhat time is it\n.*\+\+\+ b\/early.*\+\+\+ b\/late/s);
  },
};
