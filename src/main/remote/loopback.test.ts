import assert from "node:assert/strict";
import { request } from "node:http";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { until } from "../../../test/until.ts";
import type { PhoneChat } from "../../common/contract/records/remote.ts";
import { OPUS } from "../turns/agents.fixture.ts";
import { openRemote } from "./remote.fixture.ts";

interface Call {
  method?: string;
  path: string;
  headers?: Record<string, string>;
  body?: unknown;
}

/** Calls as any program of this computer can, with whatever headers it likes. */
function callsTo(url: string) {
  const { host, origin, hostname, port, hash } = new URL(url);
  const call = ({ method = "GET", path, headers, body }: Call) =>
    new Promise<{ status: number; headers: Record<string, unknown>; json: Record<string, unknown> }>(
      (resolve, reject) => {
        const sent = request(
          { hostname, port, method, path, headers: { host, ...headers } },
          async (response) => {
            const text = (await response.toArray()).join("");
            const json = text.startsWith("{") ? JSON.parse(text) : {};
            resolve({ status: response.statusCode!, headers: response.headers, json });
          },
        );
        sent.on("error", reject).end(typeof body === "string" ? body : body && JSON.stringify(body));
      },
    );
  const own = { origin, "content-type": "application/json" };
  async function pair(token = hash.slice("#pair=".length)) {
    const { status, headers, json } = await call({
      method: "POST",
      path: "/api/pair",
      headers: own,
      body: { token },
    });
    // A cookie would go to every port of this computer.
    assert.equal(headers["set-cookie"], undefined);
    return { status, headers: { ...own, "x-tamsel-session": String(json.session) } };
  }
  return { call, own, pair, origin };
}

test("only a page that was paired gets in, and a command only from the server's own page", async (t) => {
  const { app, start, ask } = await openRemote(t);
  await app.newChat();
  const { url = "" } = await start();
  const { call, own, pair, origin } = callsTo(url);
  const paired = await pair();
  assert.equal(paired.status, 200);
  assert.equal((await pair()).status, 401, "the link works once");
  const renewed = await ask("renew");
  const second = await callsTo(String(renewed.url)).pair();

  const requestId = "create-00000000000";
  const create = { requestId, action: "create", settings: { coderChoiceId: OPUS } };
  const command = { method: "POST", path: "/api/command", headers: paired.headers, body: create };
  const { headers } = paired;
  const refused: [why: string, call: Call, status: number][] = [
    ["no key", { path: "/api/state" }, 401],
    [
      "a key in a cookie",
      { path: "/api/state", headers: { cookie: `x=${headers["x-tamsel-session"]}` } },
      401,
    ],
    ["another host", { path: "/", headers: { host: `localhost:${new URL(origin).port}` } }, 403],
    ["a page of another site", { ...command, headers: { ...headers, origin: "http://evil.example" } }, 403],
    ["a form", { ...command, headers: { ...headers, "content-type": "text/plain" } }, 415],
    ["a command without a key", { ...command, headers: own }, 401],
    ["too much", { ...command, body: "x".repeat(40_000) }, 413],
    ["no JSON", { ...command, body: "x" }, 400],
    ["no such route", { path: "/api/anything", headers }, 404],
    ["no such file", { path: "/../package.json", headers }, 404],
    ["no such method", { method: "PUT", path: "/" }, 404],
  ];
  for (const [why, each, status] of refused) assert.equal((await call(each)).status, status, why);
  assert.equal((await app.list()).length, 1);

  assert.equal((await call(command)).status, 202);
  assert.equal((await call(command)).status, 202, "sent again after a lost answer");
  assert.equal((await app.list()).length, 2);
  const outcome = { path: `/api/request?id=${requestId}`, headers };
  await until(async () => (await call(outcome)).json.state === "done");
  assert.equal(
    (await call({ ...outcome, headers: second.headers })).status,
    404,
    "another browser's command",
  );

  await ask("stop");
  const again = callsTo(String((await start()).url));
  assert.equal((await again.call({ path: "/api/state", headers })).status, 401);
});

test("a phone reads that the end of the app cut its chat off", async (t) => {
  const { app, start } = await openRemote(t);
  const { chatId, ...project } = await app.newChat();
  app.chats.appendMessage({ chatId, ...project }, { role: "user", kind: "text", text: "Go" });
  app.chats.appendMessage({ chatId, ...project }, { role: "assistant", kind: "text", text: "Let me look." });
  const { call, pair } = callsTo(String((await start()).url));
  const { json } = await call({ path: `/api/state?chat=${chatId}`, headers: (await pair()).headers });
  const { messages } = json.chat as PhoneChat;
  assert.deepEqual(
    messages.map(({ text }) => text),
    ["Go", "Let me look.", "Tamsel closed before the agent had finished."],
  );
});

test("the phone page has its typefaces", async (t) => {
  const { start } = await openRemote(t);
  const { url = "" } = await start();
  const sheet = new URL("/style.css", url);
  const css = await (await fetch(sheet)).text();
  const fonts = [...css.matchAll(/url\("?([^)"]+\.woff2)/g)].map(([, path]) => new URL(path!, sheet));
  assert.ok(fonts.length > 0);
  for (const font of fonts) assert.equal((await fetch(font)).status, 200, font.href);
});

test("what a phone sends is held to the project's own chats, models and limits", async (t) => {
  const { app, facts, start, remote } = await openRemote(t);
  facts.newChatLevel = "ask";
  const chat = await app.newChat();
  const rows = [
    { id: "w1", name: "fix-cart", path: `${app.repoPath}/.worktrees/cart`, branchSlug: "cart", repos: [] },
  ];
  const space = { id: "s1", name: "Shop", path: app.repoPath, workspaces: rows };
  const { url = "" } = await start({ spaces: [space, { ...space, id: "s2", path: "/elsewhere" }] as never });
  const { call, pair } = callsTo(url);
  const { headers } = await pair();
  let sent = 0;
  const command = async (body: object) => {
    const requestId = `request-${String(++sent).padStart(10, "0")}`;
    const { status, json } = await call({
      method: "POST",
      path: "/api/command",
      headers,
      body: { requestId, ...body },
    });
    return `${status} ${json.error ?? ""}`.trim();
  };
  const settings = { coderChoiceId: OPUS };
  const { chatId } = chat;
  const cases: [body: object, answer: string][] = [
    [{ requestId: "short", action: "stop", chatId }, "400 Invalid request ID."],
    [{ action: "delete", chatId }, "400 Unknown command."],
    [{ action: "stop", chatId: "../x" }, "400 Invalid chat."],
    [{ action: "stop", chatId: "unknown" }, "403 Chat is not in the shared project."],
    [{ action: "send", chatId, text: " " }, "400 Write a message of up to 16,000 characters."],
    [{ action: "send", chatId, text: "x".repeat(16_001) }, "400 Write a message of up to 16,000 characters."],
    [{ action: "create", settings: {} }, "400 Choose a model first."],
    [
      { action: "create", settings: { coderChoiceId: "claude:other" } },
      "400 Choose an installed agent model.",
    ],
    [
      { action: "create", settings: { coderChoiceId: "agy:m" } },
      `400 Agy can't work at "Ask for approval". Choose another agent, Planner or Full access.`,
    ],
    [{ action: "settings", chatId, settings: { effort: "--yolo" } }, "400 Invalid effort."],
    [{ action: "settings", chatId, settings: { mode: "root" } }, "400 Invalid mode."],
    [{ action: "settings", chatId, settings: { effort: "low", cwd: "/", approvalLevel: "full" } }, "202"],
    [{ action: "create", settings, place: "ws:w1", repoPath: "/elsewhere", cwd: "/" }, "202"],
  ];
  for (const [body, answer] of cases) assert.equal(await command(body), answer);

  const made = (await app.list()).find(({ id }) => id !== chatId)!;
  assert.deepEqual([made.cwd, made.worktreeId, made.agentName], [rows[0]!.path, "w1", "Remote agent"]);
  assert.equal(made.approvalLevel, "ask", "the level that a new chat in the window would have");
  assert.equal((await app.open(chat)).effort, "low");
  const told = app.events.find((event) => event.kind === "settings-chosen");
  assert.equal(told?.settings.effort, "low", "the window would send its own with the next message");
  const { json } = await call({ path: "/api/state?place=ws:w1", headers });
  assert.deepEqual(
    [json.activePlace, (json.places as { id: string }[]).map(({ id }) => id), (json.chats as []).length],
    ["wt:w1", ["all", "space:s1", "wt:w1"], 1],
  );

  await remote.folderUser.deleted?.({
    covers: (folder) => folder === rows[0]!.path,
    projectIds: ["s1"],
    repoPaths: [],
    worktreeId: "w1",
  });
  const { places } = (await call({ path: "/api/state", headers })).json;
  assert.deepEqual(places, [{ id: "all", name: "All agents" }], "a deleted worktree takes no new agent");
});

test("a link lasts five minutes, and sharing ends by itself after two hours", async (t) => {
  const clock = turnedClock();
  const { start, ask } = await openRemote(t, { clock });
  const { url = "" } = await start();
  const { call, pair } = callsTo(url);
  await clock.turn(5 * 60_000);
  assert.equal((await pair()).status, 401);
  const renewed = await ask("renew");
  const { headers } = await callsTo(String(renewed.url)).pair();
  assert.equal((await call({ path: "/api/state", headers })).status, 200);
  await clock.turn(115 * 60_000);
  assert.equal((await ask("status")).state, "off");
  const last = await call({ path: "/api/state", headers });
  assert.deepEqual(
    [last.status, last.json.error],
    [401, "Remote session ended. Open a new link from your computer."],
  );
  await clock.turn(65_000);
  await assert.rejects(call({ path: "/api/state", headers }), "no port is open");
});

test("a computer that slept through the two hours ends sharing as it wakes", async (t) => {
  const awake = turnedClock();
  let asleep = 0;
  const { start, ask } = await openRemote(t, { clock: { ...awake, now: () => awake.now() + asleep } });
  await start();
  asleep = 2 * 3_600_000;
  await awake.turn(10_000);
  assert.equal((await ask("status")).state, "off");
});

test("sharing ends with the project's folder, and not with another's", async (t) => {
  const { app, start, ask, remote } = await openRemote(t);
  await start();
  const move = (source: string) => remote.folderUser.moved?.({ source, destination: "/elsewhere" });
  await move(`${app.repoPath}-2`);
  assert.equal((await ask("status")).state, "on");
  await move(app.repoPath);
  assert.equal((await ask("status")).state, "off");
});

test("the developer's window for remote access shares without an account", async (t) => {
  const { start, facts } = await openRemote(t, { isPrototype: true });
  facts.features = {};
  assert.equal((await start()).state, "on");
});

test("an account without the right shares nothing", async (t) => {
  const { start, facts } = await openRemote(t);
  facts.features = {};
  const { state, error, allowed } = await start();
  assert.deepEqual(
    [state, error, allowed],
    ["error", "Remote access is not available for this account yet.", false],
  );
});
