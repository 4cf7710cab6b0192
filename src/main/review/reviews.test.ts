import assert from "node:assert/strict";
import { mkdirSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { git, made } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import { GO_ON, GO_ON_WORDS } from "../../common/rules/chats/going-on.ts";
import { type Clock, systemClock } from "../base/clock.ts";
import {
  given,
  onDisk,
  rowsOf,
  type Script,
  type ScriptedAgent,
  untilStopped,
} from "../turns/agents.fixture.ts";
import type { TurnParticipant, Work } from "../turns/index.ts";
import { CRASH, judges, reviewsFor } from "./reviews.fixture.ts";

test("the reviewer is given the turn's own change, can do nothing, and its findings wait for the user", async (t) => {
  const { chat, engine, turn, file, reviewRows, turns, events, awake, repoPath } = await reviewsFor(t);
  writeFileSync(file("earlier.txt"), "the user's own\n");
  await turn("one\n", judges("CHANGES_REQUESTED", [CRASH], { choices: ["Fix it", "Leave it"] }));

  const { options, prompt } = engine.last;
  assert.deepEqual(
    [options.choiceId, options.noTools, options.readOnly, options.fullPermissions, options.sessionId],
    ["codex:gpt-5.5", true, true, false, undefined],
  );
  assert.deepEqual(
    Object.keys(options.env!).filter((name) => /SCHEDULE|CONNECTOR|_KEY$|SOCKET/.test(name)),
    [],
  );
  for (const part of [
    "--- /dev/null\n+++ b/a.txt\n@@ -0,0 +1 @@\n+one",
    "Write one",
    "Use tabs.",
    "about a.txt",
  ])
    assert.ok(prompt.includes(part), part);
  assert.doesNotMatch(prompt, /earlier\.txt/);
  assert.match(git(repoPath, "status", "--porcelain"), /\?\? a\.txt/);

  const [row] = reviewRows();
  assert.deepEqual([row!.name, row!.review!.action], ["Codex GPT-5.5", "REVISE_ACTOR"]);
  assert.match(row!.feedback!, /1\. \[CRITICAL\] a\.txt:1: It crashes\./);
  assert.match(row!.text, /```choices\n[^`]*Leave it[^`]*```$/);
  assert.equal(engine.agents.length, 2);
  assert.deepEqual([turns.work.all, awake.runs], [[], 0]);

  const told = events.filter((event) => event.kind === "review-progress");
  assert.deepEqual([told[0]!.done, told.at(-1)!.done], [undefined, true]);
  assert.equal(told[0]!.anchorId, onDisk(chat).messages.findLast(({ kind }) => kind === "meta")!.id);
});

test("what the agent writes in a worktree inside a hidden folder is reviewed too", async (t) => {
  const { chat, zp, engine, file, reviewRows, repoPath } = await reviewsFor(t);
  git(repoPath, "worktree", "add", "-b", "fix", ".worktrees/fix");
  engine.next.push((agent) => {
    writeFileSync(file(".worktrees/fix/a.txt"), "mended\n");
    agent.tell({ kind: "tool", name: "Write", detail: ".worktrees/fix/a.txt", toolUseId: "write" });
  }, judges("APPROVED"));
  given(await zp.chatSend({ ...chat, text: "Mend it" }));
  await until(() => reviewRows().length > 0);
  assert.match(engine.last.prompt, /^\+mended$/m);
});

test("what the agent wrote comes before what its commands made, however much that is", async (t) => {
  const { chat, zp, engine, file, reviewRows } = await reviewsFor(t);
  engine.next.push((agent) => {
    for (const folder of ["dist", "src"]) mkdirSync(file(folder));
    for (const name of ["a.js", "b.js", "c.wasm"]) writeFileSync(file(`dist/${name}`), "line\n".repeat(8000));
    truncateSync(file("dist/c.wasm"), 40 * 1024 * 1024);
    writeFileSync(file("src/sum.js"), "the work\n");
    agent.tell({ kind: "tool", name: "Write", detail: "src/sum.js", toolUseId: "write" });
  }, judges("APPROVED"));
  given(await zp.chatSend({ ...chat, text: "Write a sum" }));
  await until(() => reviewRows().length > 0);
  assert.match(engine.last.prompt, /^\+the work$/m);
});

test("packages that were installed are not reviewed, also when the agent commits them", async (t) => {
  const { chat, zp, engine, file, reviewRows } = await reviewsFor(t);
  engine.next.push(() => {
    for (const name of ["app/node_modules/x/index.js", "lib/site-packages/y.py", "src/sum.js"]) {
      made(dirname(file(name)));
      writeFileSync(file(name), "written\n");
    }
    git(file("lib"), "add", ".");
    git(file("lib"), "commit", "-m", "All");
  }, judges("APPROVED"));
  given(await zp.chatSend({ ...chat, text: "Write a sum" }));
  await until(() => reviewRows().length > 0);
  assert.match(engine.last.prompt, /Files:\n• \[added\] src\/sum\.js\n\n/);
});

test("what another chat's agent writes in the same folder meanwhile isn't reviewed as this one's work", async (t) => {
  const { chat, newChat, zp, engine, file, reviewRows } = await reviewsFor(t);
  const other = await newChat();
  const write = (agent: ScriptedAgent, name: string) => {
    writeFileSync(file(name), `${name}\n`);
    return agent.tell({ kind: "tool", name: "Write", detail: name, toolUseId: name });
  };
  engine.next.push(
    async (agent) => {
      write(agent, "api.txt");
      writeFileSync(file("made.txt"), "by a command\n");
      given(await zp.chatSend({ ...other, text: "Write the page" }));
      return undefined;
    },
    (agent) => write(agent, "page.txt"),
    judges("APPROVED"),
  );
  given(await zp.chatSend({ ...chat, text: "Write the service" }));
  await until(() => reviewRows().length > 0);
  assert.match(engine.last.prompt, /^\+api\.txt\n.*^\+by a command$/ms);
  assert.doesNotMatch(engine.last.prompt, /page\.txt/);
});

test("what a pull brings isn't reviewed, but all that the agent commits before and after it", async (t) => {
  const { chat, zp, engine, turns, repoPath, folder } = await reviewsFor(t);
  const theirs = join(folder, "theirs");
  git(folder, "clone", repoPath, theirs);
  git(repoPath, "remote", "add", "origin", theirs);
  for (const [pull, ...own] of [
    ["pull --ff-only origin main", "first.txt"],
    ["pull --no-rebase origin main", "second.txt", "third.txt"],
    ["pull --rebase origin main", "fourth.txt", "fifth.txt"],
    ["merge --no-edit origin/main", "sixth.txt", "seventh.txt"],
  ] as const) {
    commitIn(theirs, `before ${own[0]}`);
    engine.next.push(() => {
      for (const name of own.slice(1)) commitIn(repoPath, name);
      git(repoPath, "fetch", "origin");
      git(repoPath, ...pull.split(" "));
      commitIn(repoPath, own[0]);
    }, judges("APPROVED"));
    given(await zp.chatSend({ ...chat, text: "Write it" }));
    await until(() => !turns.isWorking(chat.chatId));
    assert.deepEqual(reviewedFiles(engine.last.prompt), own.toSorted(), pull);
  }
});

test("what was committed before and comes with another branch or a rebase isn't reviewed", async (t) => {
  const { chat, zp, engine, turns, repoPath, file } = await reviewsFor(t);
  const reviewedOf = async (work: Script) => {
    // HEAD's log knows only whole seconds, so what was done just now would count as the turn's.
    rmSync(file(".git/logs/HEAD"));
    engine.next.push(work, judges("APPROVED"));
    given(await zp.chatSend({ ...chat, text: "Write it" }));
    await until(() => !turns.isWorking(chat.chatId));
    return reviewedFiles(engine.last.prompt);
  };
  git(repoPath, "checkout", "-b", "older");
  commitIn(repoPath, "notes.txt");
  commitIn(repoPath, "older.txt");
  const onOwnBranch = await reviewedOf(() => {
    git(repoPath, "checkout", "-b", "new", "main");
    commitIn(repoPath, "new.txt");
    // A look at how it was before takes nothing out of the review.
    git(repoPath, "checkout", "older");
    git(repoPath, "checkout", "new");
  });
  assert.deepEqual(onOwnBranch, ["new.txt"]);

  // The rebase of "older" stops at its first commit, and the agent is to go on with it.
  writeFileSync(file("notes.txt"), "another\n");
  git(repoPath, "commit", "-am", "Another");
  assert.throws(() => git(repoPath, "rebase", "new", "older"));
  const resolved = await reviewedOf(() => {
    writeFileSync(file("notes.txt"), "both\n");
    git(repoPath, "add", "notes.txt");
    git(repoPath, "-c", "core.editor=true", "rebase", "--continue");
  });
  assert.deepEqual(resolved, ["notes.txt"]);
});

test("the reviewer is told that earlier work is left out, but not when the project was too slow to be read beforehand", async (t) => {
  for (const isSlow of [false, true]) {
    const after: Clock["after"] = (ms, run) => systemClock.after(isSlow && ms === 30_000 ? 0 : ms, run);
    const { turn, engine } = await reviewsFor(t, { clock: { ...systemClock, after } });
    await turn("one\n", judges("APPROVED"));
    assert.match(engine.last.prompt, isSlow ? /^Diff:$/m : /^Diff \(.*earlier uncommitted work is left out/m);
  }
});

test("a fix is judged by what was found before, and may then proceed", async (t) => {
  const { turn, reviewRows, engine, notices } = await reviewsFor(t);
  await turn("one\n", judges("CHANGES_REQUESTED", [CRASH]));
  await turn("two\n", judges("APPROVED", [{ severity: "NIT", issue: "A vague name." }]));
  assert.match(
    engine.last.prompt,
    /PREVIOUS REVIEW IN THIS CHAT ===[^=]*\[CRITICAL\] a\.txt:1: It crashes\./,
  );
  assert.match(engine.last.prompt, /-one\n\+two/);
  assert.equal(reviewRows()[1]!.review!.action, "PROCEED");
  assert.deepEqual(notices, ["Review: 1 thing to fix"]);
  await turn("two\n");
  assert.equal(engine.agents.length, 5);
});

test("work that was asked for with a picture alone is judged by its branch's goal", async (t) => {
  const { chat, engine, file, zp, chats, turns } = await reviewsFor(t);
  engine.next.push(() => void writeFileSync(file("a.txt"), "one\n"), judges("APPROVED"));
  chats.updateChat(chat, { branchSlug: "login-page" });
  const attachments = [{ path: file("sketch.png"), name: "sketch.png" }];
  given(await zp.chatSend({ ...chat, text: `Attached: ${file("sketch.png")}`, display: "", attachments }));
  await until(() => !turns.isWorking(chat.chatId));
  assert.match(engine.last.prompt, /^Request:\nFinish login-page$/m);
});

test("turns that end while a review runs are reviewed after it, each by its own change", async (t) => {
  const { chat, zp, turn, file, engine, reviewRows, chats, turns } = await reviewsFor(t);
  engine.next.push(() => void writeFileSync(file("a.txt"), "one\n"), untilStopped);
  await zp.chatSend({ ...chat, text: "First" });
  await until(() => engine.agents.length === 2);
  engine.next.push(() => void writeFileSync(file("a.txt"), "two\n"), judges("APPROVED"));
  await zp.chatSend({ ...chat, text: "Second" });
  assert.equal(engine.agents.length, 3);

  assert.deepEqual(await zp.reviewStop({ chatId: chat.chatId }), { ok: true });
  await until(() => !turns.isWorking(chat.chatId));
  await chats.saveAll();
  assert.match(engine.last.prompt, /-one\n\+two/);
  const [stopped, approved] = reviewRows();
  assert.deepEqual([stopped!.ending, approved!.review!.action], ["stopped", "PROCEED"]);
  // The first review stands under the second turn, so it names the time of its own.
  assert.deepEqual([stopped!.changeFrom !== undefined, approved!.changeFrom], [true, undefined]);
  assert.deepEqual(await zp.reviewStop({ chatId: chat.chatId }), { ok: false });
  await turn("three\n", judges("APPROVED"));
});

/** A chat whose first turn has left a helper at work, which has written a file by now. */
async function withHelper(t: TestContext) {
  const pc = await reviewsFor(t);
  const { chat, file, reviews, turns } = pc;
  let work: Work | undefined;
  const reviewed = Promise.withResolvers<void>();
  const helpers: TurnParticipant = {
    name: "helpers",
    begin({ errands }) {
      work ??= turns.work.begin({ chatId: chat.chatId, kind: "agent", errands });
      return { afterTurn: async () => reviewed.resolve() };
    },
  };
  turns.setParticipants([...Object.values(turns.participants), reviews.participant, helpers]);
  given(await turns.send({ ...chat, text: "Delegate" }, "user"));
  // The helper writes only now: before the turn's own change was read, the file would count as part of it.
  await reviewed.promise;
  writeFileSync(file("early.txt"), "early\n");
  return { ...pc, work: work! };
}

for (const adopt of [false, true])
  test(`all that a helper writes is reviewed with the report on it, ${adopt ? "begun by the CLI" : "asked for"}`, async (t) => {
    const { chat, engine, file, reviewRows, turns, work } = await withHelper(t);
    engine.next.push(() => void writeFileSync(file("own.txt"), "own\n"), judges("APPROVED"));
    given(await turns.send({ ...chat, text: "How is it going?" }, "user"));
    await until(() => reviewRows().length === 1);
    assert.match(engine.last.prompt, /Request:\nHow is it going\?.*\+own/s);
    assert.doesNotMatch(engine.last.prompt, /early/);

    writeFileSync(file("late.txt"), "late\n");
    if (adopt) engine.adoptable.add(chat.chatId);
    engine.next.push(() => undefined, judges("APPROVED"));
    const report = { ...chat, text: "It has finished.", origin: "agents", adopt } as const;
    given(await turns.report(report, work.errands));
    await until(() => reviewRows().length === 2);
    assert.match(engine.last.prompt, /Request:\nDelegate.*\+early.*\+late/s);
    assert.doesNotMatch(engine.last.prompt, /own\.txt/);
  });

test("what a helper wrote is reviewed with the user's next turn when it ended in that", async (t) => {
  const { chat, engine, reviewRows, turns, work } = await withHelper(t);
  engine.next.push(() => void turns.work.ended(work, "completed", "Written."), judges("APPROVED"));
  given(await turns.send({ ...chat, text: "How is it going?" }, "user"));
  await until(() => reviewRows().length === 1);
  assert.match(engine.last.prompt, /Request:\nDelegate\n\nHow is it going\?.*\+early/s);
});

test("a turn that the user takes back takes its review along, and the same change is then reviewed anew", async (t) => {
  const { chat, zp, engine, file, turn, reviewRows, chats, turns } = await reviewsFor(t);
  const takeBack = async () =>
    given(await zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[0]!.id }));
  engine.next.push(() => void writeFileSync(file("a.txt"), "one\n"), untilStopped);
  await zp.chatSend({ ...chat, text: "First" });
  await until(() => engine.agents.length === 2);
  await takeBack();
  await until(() => !turns.isWorking(chat.chatId));
  await chats.saveAll();
  assert.deepEqual(reviewRows(), []);

  await turn("two\n", judges("APPROVED"));
  await takeBack();
  writeFileSync(file("a.txt"), "one\n");
  await turn("two\n", judges("APPROVED"));
  assert.equal(reviewRows().length, 1);
});

test("a review that was stopped is run again once, and only while it is the newest row", async (t) => {
  const { chat, zp, engine, file, reviewRows, chats, turns } = await reviewsFor(t);
  const refused = async (error: string) => assert.deepEqual(await zp.reviewAgain(chat), { ok: false, error });
  await refused("There is no unfinished review to run again.");
  engine.next.push(() => void writeFileSync(file("a.txt"), "one\n"), untilStopped);
  await zp.chatSend({ ...chat, text: "First" });
  await until(() => engine.agents.length === 2);
  await refused("A review is already running.");
  assert.equal((await zp.chatStop(chat)).ok, true);
  await until(() => !turns.isWorking(chat.chatId));

  engine.next.push(judges("APPROVED"));
  assert.deepEqual(await zp.reviewAgain(chat), { ok: true });
  await until(() => !turns.isWorking(chat.chatId));
  await chats.saveAll();
  assert.match(engine.last.prompt, /\+one/);
  assert.deepEqual(
    reviewRows().map(({ ending, retried, review }) => (ending && retried ? "retried" : review?.action)),
    ["retried", "PROCEED"],
  );
  await refused("There is no unfinished review to run again.");
});

test("a run that fails, is cut off or says nothing ends without a verdict, and one that changed nothing without a word", async (t) => {
  const { turn, reviewRows, chat, notices } = await reviewsFor(t);
  const said = "unexpected status 401 Unauthorized: Incorrect API key provided";
  await turn("1\n", () => ({ ok: false, error: said }));
  assert.equal(reviewRows()[0]!.signedOut, "codex");
  await turn("2\n", (agent) => {
    agent.tell({ kind: "text", text: '{"status":"APPROVED","issues":[{"severity":"CRITICAL"' });
    return { ok: false, error: "timeout" };
  });
  await turn("3\n", () => undefined);
  await turn("4\n", () => Promise.reject(new Error("It broke.")));
  assert.deepEqual(
    reviewRows().map(({ ending, text }) => [ending, text.split("\n\n")[1]]),
    [
      ["failed", "Codex is signed out. Sign in under Settings, Agents."],
      [
        "timeout",
        "Codex GPT-5.5 did not reach a verdict in thirty minutes, so the review was stopped. The change is unreviewed.",
      ],
      ["failed", "the reviewer produced nothing"],
      ["failed", "It broke."],
    ],
  );
  const failed = "Review could not run";
  assert.deepEqual(notices, [failed, "Review did not finish", failed, failed]);
  const before = rowsOf(onDisk(chat)).length;
  await turn("4\n");
  assert.equal(rowsOf(onDisk(chat)).length, before + 2);
});

test("a secret that the reviewer quotes is masked wherever it shows, also when it comes in pieces", async (t) => {
  const clock = turnedClock();
  const { chat, zp, turn, events, reviewRows } = await reviewsFor(t, { clock });
  await zp.envSet({ ...chat, name: "API_TOKEN", value: "quince-and-pear", secret: true });
  await turn("one\n", (agent) => {
    const pieces = ["It prints quince", "-and", "-pear on start. "];
    agent.tell(...pieces.map((text) => ({ kind: "delta", channel: "thinking", text }) as const));
    const summary = "It prints quince-and-pear.";
    return judges("REJECTED", [], { summary })(agent);
  });
  const told = JSON.stringify([events, reviewRows()]);
  assert.doesNotMatch(told, /quince|pear/);
  assert.match(told, /It prints ••••••\./);
});

test("while the chat's secrets can't be read, nothing that the reviewer says is shown or saved", async (t) => {
  const { chat, zp, turn, host, engine, file, chats, turns, events, reviewRows } = await reviewsFor(t);
  await zp.envSet({ ...chat, name: "API_TOKEN", value: "quince-and-pear", secret: true });
  const { decrypt } = host.secrets;
  engine.next.push(
    () => {
      writeFileSync(file("a.txt"), "one\n");
      host.secrets.decrypt = () => {
        throw new Error("The store is locked.");
      };
      return undefined;
    },
    judges("REJECTED", [], { summary: "It prints quince-and-pear." }),
  );
  await zp.chatSend({ ...chat, text: "Go" });
  await until(() => !turns.isWorking(chat.chatId));
  host.secrets.decrypt = decrypt;
  await chats.saveAll();
  assert.deepEqual(reviewRows()[0]?.ending, "failed");
  assert.doesNotMatch(JSON.stringify([events, onDisk(chat)]), /quince/);

  engine.next.length = 0;
  await turn("two\n", judges("APPROVED"));
  assert.equal(reviewRows()[1]?.review?.action, "PROCEED");
});

test("Auto picks the model from the size of the change, and its square ends that too", async (t) => {
  const { chat, zp, engine, turn, file, reviewRows, events, chats, turns } = await reviewsFor(t);
  await zp.chatSetModels({ ...chat, reviewerChoiceId: "codex:auto" });
  await turn(
    "one\n",
    (agent) => agent.tell({ kind: "text", text: '{"model":"gpt-5.5","effort":"low","reason":"tiny"}' }),
    judges("APPROVED"),
  );
  assert.match(
    engine.agents[1]!.prompt,
    /Changed files: 1\. Characters to read: [\d,]+\.\n- a\.txt\n\n<task>/,
  );
  const [row] = reviewRows();
  assert.deepEqual(
    [row!.name, engine.last.options.choiceId, onDisk(chat).reviewerChoiceId, onDisk(chat).reviewerAuto],
    ["Codex Auto", "codex:gpt-5.5", "codex:gpt-5.5", true],
  );
  const named = events.flatMap((event) =>
    event.kind === "review-progress" && !event.done ? event.reviewer : [],
  );
  assert.deepEqual([...new Set(named)], ["Auto", "Auto: Codex GPT-5.5"]);

  engine.next.push(() => void writeFileSync(file("a.txt"), "two\n"), untilStopped);
  await zp.chatSend({ ...chat, text: "Again" });
  await until(() => engine.agents.length === 5);
  assert.deepEqual(await zp.reviewStop(chat), { ok: true });
  await until(() => !turns.isWorking(chat.chatId));
  await chats.saveAll();
  assert.deepEqual([reviewRows()[1]!.ending, engine.agents.length], ["stopped", 5]);
});

test("a turn that asks the user something while its job goes on is reviewed, and one that failed is not", async (t) => {
  const { chat, zp, engine, file, chats, turns, reviewRows } = await reviewsFor(t);
  for (const needsUser of [false, true]) {
    engine.next.push(() => {
      writeFileSync(file("a.txt"), `${needsUser}\n`);
      return needsUser ? { ok: true, outcome: "needs-user" } : { ok: false, error: "Not yet." };
    }, judges("APPROVED"));
    await zp.chatSend({ ...chat, text: "Go" });
    await until(() => !turns.isWorking(chat.chatId));
    await chats.saveAll();
    assert.equal(reviewRows().length, needsUser ? 1 : 0);
    engine.next.length = 0;
  }
});

test("a turn that goes on after failures is reviewed with all that was done since the request", async (t) => {
  const { chat, zp, engine, file, reviewRows, turn } = await reviewsFor(t);
  const writes = (name: string, isWell: boolean) => () => {
    writeFileSync(file(name), `${name}\n`);
    return isWell ? undefined : { ok: false, error: "Broke off." };
  };
  engine.next.push(writes("one", false), writes("two", false), () => ({ ok: false, error: "Refused." }));
  await zp.chatSend({ ...chat, text: "Write three files" });
  const goOn = () => zp.chatSend({ ...chat, text: GO_ON_WORDS, display: GO_ON });
  for (const _ of [2, 3]) await goOn();
  const { id: messageId } = onDisk(chat).messages.findLast(({ role }) => role === "user")!;
  given(await zp.chatRewind({ ...chat, messageId, isSentAgain: true }));
  engine.next.push(writes("three", true), judges("APPROVED"));
  await goOn();
  await until(() => reviewRows().length === 1);
  assert.match(engine.last.prompt, /Request:\nWrite three files.*\+one.*\+three.*\+two/s);

  await turn("next\n", judges("APPROVED"));
  assert.match(engine.last.prompt, /Request:\nWrite next.*\+next/s);
  assert.doesNotMatch(engine.last.prompt, /\+one/);
});

test("deleting the chat and quitting stop its reviewer", async (t) => {
  const { chat, zp, engine, file, reviews, reviewRows, chats, newChat } = await reviewsFor(t);
  const begin = async (address: typeof chat, content: string) => {
    const before = engine.agents.length;
    engine.next.push(() => void writeFileSync(file("a.txt"), content), untilStopped);
    await zp.chatSend({ ...address, text: "Go" });
    await until(() => engine.agents.length === before + 2);
  };
  await begin(chat, "one\n");
  assert.deepEqual(reviews.running!(), { reviews: 1 });
  await zp.chatDelete(chat);
  await until(() => reviews.running!().reviews === 0);

  const other = await newChat({ reviewerChoiceId: "codex:gpt-5.5" });
  await begin(other, "two\n");
  await reviews.quitSteps!.stopWork!.reviews!();
  await chats.saveAll();
  const { ending, text } = reviewRows(other)[0]!;
  assert.deepEqual(
    [ending, text.split("\n\n")[1]!.split(".")[0]],
    ["stopped", "Tamsel closed and stopped the review"],
  );
});

function commitIn(repository: string, name: string): void {
  writeFileSync(join(repository, name), `${name}\n`);
  git(repository, "add", name);
  git(repository, "commit", "-m", name);
}

function reviewedFiles(prompt: string) {
  return [...prompt.matchAll(/^• \[\w+\] (.+)$/gm)].map(([, name]) => name);
}
