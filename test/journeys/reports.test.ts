/** What leaves the computer while the app is used, and while it fails. */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { gunzipSync } from "node:zlib";
import type { Call } from "../../src/account-service/service.ts";
import { newComputer } from "../app.ts";
import { until } from "../until.ts";
import { AT_REST, CONVERSATION, makeProject, newChat, visitAgents } from "./visitor.ts";

/** The app's own texts never have this word. */
const MARK = "quillfeather";
const marked = new RegExp(MARK, "i");
const typesIn = (calls: Call[]) =>
  calls.flatMap(({ body }) => (body.events as { type: string }[]).map(({ type }) => type));

test("the user's words, names, paths and variables are in no event, no report, no log and no bundle", async (t) => {
  const computer = await newComputer(t, { dictation: true });
  const { cloud, stage, backend, home } = computer;
  stage.play({
    claude: {
      turns: [
        [{ run: `cat ${MARK}.txt` }, { say: `The ${MARK} is in place.` }],
        [{ fail: `ENOENT: no such file, open '${home}/code/${MARK} shop/${MARK}.txt'` }],
      ],
    },
  });
  const open = await computer.open();
  const { app } = open;
  const visitor = await visitAgents(open);
  const { page } = visitor;
  const folder = await makeProject(open, visitor, `${MARK} shop`);
  const chatId = await newChat(visitor);
  const ask = (call: string, request: object) =>
    page.run(`zpAgent.${call}(${JSON.stringify({ repoPath: folder, chatId, ...request })})`);
  await ask("envSet", { name: `${MARK.toUpperCase()}_KEY`, value: `${MARK}-value` });
  await ask("chatRename", { agentName: `The ${MARK} plan` });
  await visitor.type(`where is the ${MARK}\n`);
  await visitor.reads(CONVERSATION, `The ${MARK} is in place.`);
  await visitor.sees(AT_REST);
  backend.play({ dictations: [{ text: `Dear ${MARK}, how are you`, msPerWord: 5 }] });
  await until(async () => {
    const { data } = await app.backend.backendRequest("GET", "/api/history");
    return marked.test(JSON.stringify(data));
  }, "the dictation is in History");

  // Faults of the agent, of a page, of the disk and of a file that can't be read.
  await visitor.type(`find the ${MARK}\n`);
  await visitor.reads(CONVERSATION, "ENOENT: no such file");
  await page.run(`void setTimeout(() => JSON.parse("${MARK} words"))`);
  await page.run(`void Promise.reject(new Error("open '${folder}/${MARK}.txt'"))`);
  const { reportError } = app.host.errors;
  const fail = (work: () => unknown) => {
    try {
      work();
      assert.fail("it should fail");
    } catch (error) {
      reportError("journey", error, { folder, env: { [`${MARK}_KEY`]: 1 }, clipboardText: MARK });
    }
  };
  fail(() => readFileSync(join(folder, `${MARK}.md`)));
  fail(() => JSON.parse(`{"title": ${MARK}}`));
  const damaged = join(folder, ".tamsel", "chats", "damaged.json");
  mkdirSync(join(folder, ".tamsel", "chats"), { recursive: true });
  writeFileSync(damaged, `{"title": "${MARK}"`);
  await ask("chatOpen", { chatId: "damaged" });

  assert.equal((await page.run("zpDash.supportSendLogs().then(({ ok }) => ok)")) as boolean, true);
  const events = () => cloud.calls("/events");
  await until(() => {
    const types = typesIn(events());
    const wanted = [
      "agent_turn_completed",
      "agent_turn_failed",
      "chat_changed",
      "dictation_completed",
      "app_error",
    ];
    return wanted.every((type) => types.includes(type));
  }, "the events have arrived");
  const inits = () => cloud.calls("/me/errors/init");
  await until(() => inits().length >= 4, "the reports have arrived");
  await open.quit();

  const uploads = cloud.everyCall().filter(({ method }) => method === "PUT");
  const texts = uploads.map(({ content }) => gunzipSync(content).toString());
  assert.ok(texts.some((text) => text.startsWith("Tamsel log bundle")));
  assert.ok(texts.filter((text) => text.startsWith("{")).length >= 4);
  const logs = readdirSync(join(home, "logs")).map((name) => readFileSync(join(home, "logs", name), "utf8"));
  const sent = [...events(), ...inits()].map(({ body }) => JSON.stringify(body));
  for (const text of [...texts, ...logs, ...sent]) {
    const at = text.search(marked);
    assert.ok(at < 0, `A mark is in: ${text.slice(Math.max(0, at - 300), at + 100)}`);
  }
});
