import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { openStage } from "../../../stand-ins/stage.ts";
import { until } from "../../../test/until.ts";
import type { ComposerSettings } from "../../common/contract/records/chat.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { askApp } from "../base/sockets/socket-client.ts";
import { ADA, GRACE } from "../cloud/cloud.fixture.ts";
import { cloudConfig } from "../cloud/config.ts";
import { given, onDisk } from "../turns/agents.fixture.ts";
import type { Turn } from "../turns/index.ts";
import { connectorBase } from "./cloud-apps.ts";
import { openConnectors } from "./connectors.fixture.ts";
import type { Connectors } from "./index.ts";
import { openNotesServer } from "./servers/notes-server.fixture.ts";

const LIMITS = { timeoutMs: 30_000, maxAnswerChars: 100_000 };
const POSIX = { skip: process.platform === "win32" };

/** An app's account once it is found to have expired. Without the cloud's answer within two seconds it stays as it was. */
const expired = (connectors: Connectors, id: string) =>
  until(async () => (await connectors.accountsFor([id])).find(({ status }) => status === "expired"));

test("an agent reads a mailbox through the command, and only while its own turn runs", POSIX, async (t) => {
  const stage = openStage();
  t.after(() => stage.close());
  const { app, ask, log, storeFile } = await openConnectors(t, {
    env: { ...process.env, ...stage.env },
  });
  const { connection } = given(await ask("connect", { providerId: "composio:gmail" }));
  assert.deepEqual(
    [connection.name, connection.identity.displayName],
    ["Mail (stand-in)", "ada@mail.example"],
  );
  const chat = await app.newChat();
  const { repoPath: projectId, chatId } = chat;
  const connectionIds = [connection.id];
  given(await ask("selectChat", { projectId, chatId, connectionIds }));

  const mail = JSON.stringify({ recipient_email: "grace@example.com", subject: "Hi", body: "It's me" });
  stage.play({
    claude: {
      turns: [
        [
          {
            shell: `tamsel-connectors call ${connection.id} GMAIL_SEND_EMAIL '${mail.replace("'", "'\\''")}'`,
          },
        ],
        [{ shell: `tamsel-connectors call ${connection.id} GMAIL_FETCH_EMAILS` }],
        [{ shell: `tamsel-connectors call ${connection.id} GMAIL_FETCH_EMAILS || echo code $?` }],
        [{ shell: "env | grep CONNECTORS_CAPABILITY | tee key" }],
      ],
    },
  });
  const said = () => onDisk(chat).messages.findLast(({ kind }) => kind === "text")?.text ?? "";
  const send = (ids?: string[]) => app.zp.chatSend({ ...chat, text: "Go", connectorConnectionIds: ids });
  given(await send(connectionIds));
  assert.match(said(), /"id"/);
  given(await send(connectionIds));
  assert.match(said(), /"subject": "Hi"/);
  given(await send([]));
  assert.match(said(), /not turned on for this message(.|\n)*code 1/);
  given(await send(connectionIds));
  assert.match(said(), /CAPABILITY=••/);

  const runs = stage.calls("claude").filter(({ input }) => input.join("").includes("Go"));
  assert.equal(runs.length, 1, "the key costs no process");
  assert.match(runs[0]!.input.join(), new RegExp(`${connection.id}: Mail .*GMAIL_SEND_EMAIL`));
  const key = readFileSync(join(projectId, "key"), "utf8").match(/\w{64}/)![0];
  for (const text of [JSON.stringify(onDisk(chat)), log.join(), readFileSync(storeFile, "utf8")])
    assert.ok(!text.includes(key));
  assert.equal(statSync(storeFile).mode & 0o777, 0o600);
});

/** A chat with the accounts on, and what its agent's calls on the server "notes" answer while its turn runs. */
async function chatWith(pc: Awaited<ReturnType<typeof openConnectors>>, connectionIds: string[]) {
  const { app, ask } = pc;
  const chat = await app.newChat();
  given(await ask("selectChat", { projectId: chat.repoPath, chatId: chat.chatId, connectionIds }));
  let env: Record<string, string | undefined> = {};

  async function call(request: object = {}): Promise<string> {
    const sent = { server: "notes", ask: "call", tool: "take_note", args: { text: "x" }, ...request };
    const asChat = { chat: chat.chatId, key: env.TAMSEL_MCP_KEY };
    const asked = await askApp(env.TAMSEL_MCP_SOCK ?? "", { ...asChat, ...sent }, LIMITS);
    return JSON.stringify(asked.ok ? asked.answer : asked);
  }
  /** Runs the work in a turn. Without a list of ids its message names no accounts, as from the phone. */
  async function during(
    work: () => unknown,
    connectorConnectionIds?: string[],
    settings: Partial<ComposerSettings> = { mode: "build" },
    trigger: Turn["trigger"] = "user",
  ): Promise<void> {
    app.engine.next.push(async (agent) => {
      env = agent.options.env ?? {};
      await work();
      return undefined;
    });
    given(await app.turns.send({ ...chat, text: "Go", connectorConnectionIds, settings }, trigger));
  }
  return { chat, call, during, servers: () => env.TAMSEL_MCP_SERVERS };
}

test("a server's tools are one chat's, and end with its turn, its switch, its sign-out and its user", async (t) => {
  const pc = await openConnectors(t);
  const { ask, askAfterRestart, connectors, cloud, storeFile, log } = pc;
  const server = await openNotesServer(t);
  const { connection } = given(await ask("connect", { name: "notes", address: server.address }));
  assert.deepEqual(given(await askAfterRestart("state")).connections, [connection]);
  const ids = [connection.id];
  const [one, other] = [await chatWith(pc, ids), await chatWith(pc, [])];
  const { repoPath: projectId, chatId } = one.chat;

  await one.during(async () => {
    assert.match(await one.call(), /"ok":true.*\[.*x.*\].*Bearer ••/);
    assert.match(await one.call({ args: { text: "" } }), /text is empty, Bearer ••/);
    assert.match(await one.call({ args: { text: "crash" } }), /There is no notebook 7/);
    assert.match(await one.call({ tool: "burn" }), /has no tool burn/);
    given(await ask("permissions", { connectionId: connection.id, offTools: ["take_note"] }));
    assert.match(await one.call(), /has switched off take_note/);
    given(await ask("permissions", { connectionId: connection.id, offTools: [] }));
    given(await ask("selectChat", { projectId, chatId, connectionIds: [] }));
    assert.match(await one.call(), /not turned on notes \(localhost:\d+\) for this chat/);
    given(await ask("selectChat", { projectId, chatId, connectionIds: ids }));
    assert.match(await one.call(), /"ok":true/);
  });
  assert.equal(one.servers(), "notes");
  await one.during(
    async () => {
      assert.match(await one.call(), /only plans, and take_note may change/);
      // Claude takes no bare list.
      assert.match(await one.call({ tool: "read_notes" }), /"ok":true.*"structuredContent":{"result":\["x",/);
    },
    ids,
    { mode: "planner" },
  );
  assert.match(await one.call(), /Planner turn .* is over/);
  await one.during(async () => {}, ids);
  assert.match(await one.call(), /only while this chat's agent answers/);
  assert.match(await one.call({ ask: "list" }), /take_note.*read_notes/);
  const isRefused = async () => assert.match(await one.call(), /not turned on for this message/);
  await one.during(isRefused, []);
  await one.during(isRefused, undefined, undefined, "background_continuation");
  await other.during(async () => {
    assert.match(await other.call(), /not turned on/);
    assert.match(await other.call({ ask: "list" }), /"tools":\[\]/);
    assert.match(await other.call({ chat: chatId }), /does not know this chat/);
  });
  assert.equal(other.servers(), undefined);

  await one.during(async () => {
    await connectors.signOut();
    assert.match(await one.call(), /only while/);
  });
  await one.during(async () => {
    await cloud.auth.loginEmail(GRACE.email, GRACE.password);
    assert.match(await one.call(), /Another user/);
  });
  assert.deepEqual(given(await ask("state")).connections, []);
  assert.equal(server.notes.length, 2);
  const written = [readFileSync(storeFile, "utf8"), log.join(), JSON.stringify(onDisk(one.chat))].join();
  assert.ok(!server.tokens.some((token) => written.includes(token)));
});

test("a tool that a server has got since it was connected is there for the next agent", async (t) => {
  const pc = await openConnectors(t);
  const server = await openNotesServer(t);
  const { connection } = given(await pc.ask("connect", { name: "notes", address: server.address }));
  const chat = await chatWith(pc, [connection.id]);
  server.tools = server.tools.map((tool) => ({ ...tool, name: `${tool.name}_v2` }));
  await chat.during(async () => {
    await until(async () => /"take_note_v2"/.test(await chat.call({ ask: "list" })));
    assert.match(await chat.call({ tool: "take_note_v2" }), /"ok":true/);
  });
  // A server that is being changed has none for a moment.
  server.tools = [];
  await chat.during(async () => assert.match(await chat.call({ ask: "list" }), /"take_note_v2"/));
  assert.equal(chat.servers(), "notes");
});

test("a server that restarts in the middle of a turn still gets each call, and gets it once", async (t) => {
  const pc = await openConnectors(t);
  const server = await openNotesServer(t);
  const { connection } = given(await pc.ask("connect", { name: "notes", address: server.address }));
  const chat = await chatWith(pc, [connection.id]);
  await chat.during(async () => {
    for (const [status, session, answer] of [
      [404, "1", /"ok":true/],
      [400, "1", /"ok":true/],
      [500, "1", /may have been done all the same/],
      [404, "", /may have been done all the same/],
    ] as const) {
      server.session = session;
      assert.match(await chat.call(), /"ok":true/);
      server.forgets = status;
      assert.match(await chat.call(), answer);
    }
    // A call that is under way meanwhile gets its answer too.
    const [reached, read] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    server.beforeReading = () => {
      reached.resolve();
      return read.promise;
    };
    const slow = chat.call({ tool: "read_notes" });
    await reached.promise;
    server.forgets = 500;
    await chat.call();
    assert.match(await chat.call(), /"ok":true/);
    read.resolve();
    assert.match(await slow, /"ok":true/);
  });
  assert.equal(server.notes.length, 7);
});

test("calls that are refused together renew the sign-in once, and only a refusal ends it", async (t) => {
  const pc = await openConnectors(t);
  const { ask, connectors } = pc;
  const server = await openNotesServer(t);
  const { connection } = given(await ask("connect", { name: "notes", address: server.address }));
  const { id: connectionId } = connection;
  const one = await chatWith(pc, [connectionId]);
  const status = async () => given(await ask("state")).connections[0]!.status;

  await one.during(async () => {
    await one.call();
    server.endAccess();
    const answers = await Promise.all([one.call(), one.call(), one.call()]);
    assert.ok(answers.every((answer) => answer.includes('"ok":true')));
    assert.deepEqual([server.renewals, server.notes.length], [1, 4]);

    server.trouble = "is down";
    server.endAccess();
    assert.match(await one.call(), /gave no answer/);
    assert.equal(await status(), "connected");
    server.trouble = "refuses";
    assert.match(await one.call(), /notes .* needs to sign in again.*Connectors/);
    assert.equal(await status(), "expired");
  });
  assert.deepEqual(await connectors.accountsFor([connectionId, "gone"]), [
    { id: connectionId, name: `notes (${connection.identity.displayName})`, status: "expired" },
    { id: "gone", name: "", status: "missing" },
  ]);

  server.trouble = "";
  given(await ask("reconnect", { connectionId }));
  await one.during(async () => {
    assert.match(await one.call(), /"ok":true/);
    assert.deepEqual(given(await ask("disconnect", { connectionId })), { ok: true, warning: "" });
    assert.match(await one.call(), /no such account/);
  });
  assert.ok(server.revoked.length >= 2);
  assert.deepEqual(await connectors.selectedForChat(one.chat), []);
});

test("a sign-in also lasts where only an app that asks for it may renew one", async (t) => {
  const pc = await openConnectors(t);
  const server = await openNotesServer(t, { isOpenId: true });
  const { connection } = given(await pc.ask("connect", { name: "notes", address: server.address }));
  const one = await chatWith(pc, [connection.id]);
  await one.during(async () => {
    assert.match(await one.call(), /"ok":true/);
    server.endAccess();
    assert.match(await one.call(), /"ok":true/);
  });
});

test("a server that wants more rights for a tool gets them from the user, and its others go on", async (t) => {
  const pc = await openConnectors(t);
  const { ask } = pc;
  const server = await openNotesServer(t);
  const { connection } = given(await ask("connect", { name: "notes", address: server.address }));
  const one = await chatWith(pc, [connection.id]);
  const wantsRights = async () => given(await ask("state")).connections[0]!.wantsRights;
  server.needs = "notes:write";
  await one.during(async () => {
    assert.match(await one.call(), /wants more rights for this.*Connectors/);
    assert.match(await one.call({ tool: "read_notes" }), /"ok":true/);
    assert.equal(await wantsRights(), true);
    given(await ask("reconnect", { connectionId: connection.id }));
    assert.match(await one.call(), /"ok":true/);
    assert.equal(await wantsRights(), false);
  });
});

test("a sign-in that ends while the disk is full is found to have ended once there is room", async (t) => {
  const { ask, connectors, service, storeFile } = await openConnectors(t);
  const calendar = given(await ask("connect", { providerId: "composio:googlecalendar" })).connection;
  const inTheWay = `${storeFile}.${process.pid}.tmp`;
  mkdirSync(inTheWay);
  service.apps.expire("ada@mail.example");
  assert.deepEqual(await connectors.upcomingMeetings(), { meetings: [] });
  rmSync(inTheWay, { recursive: true });
  await expired(connectors, calendar.id);
});

test("after a restart, a server is told to end the access that was renewed last", async (t) => {
  const pc = await openConnectors(t);
  const server = await openNotesServer(t);
  const { connection } = given(await pc.ask("connect", { name: "notes", address: server.address }));
  const one = await chatWith(pc, [connection.id]);
  await one.during(async () => {
    await one.call();
    server.endAccess();
    assert.match(await one.call(), /"ok":true/);
  });
  given(await pc.askAfterRestart("disconnect", { connectionId: connection.id }));
  assert.deepEqual(server.revoked, server.tokens.slice(-2).reverse());
});

test("a sign-in that is cancelled, or ends for another user, leaves nothing behind", async (t) => {
  const { app, ask, browser, cloud, service, connectors, storeFile } = await openConnectors(t);
  const server = await openNotesServer(t);
  const connectServer = () => ask("connect", { name: "notes", address: server.address });
  const visit = browser.visit;
  const visited = () => {
    const { promise, resolve } = Promise.withResolvers<string>();
    browser.visit = async (url) => resolve(url);
    return promise;
  };

  for (const stop of [() => ask("cancelConnect"), () => connectors.signOut()]) {
    const page = visited();
    const connecting = connectServer();
    const redirect = new URL(
      (await page)
        .match(/redirect_uri=([^&]+)/)![1]!
        .replaceAll("%3A", ":")
        .replaceAll("%2F", "/"),
    );
    assert.equal((await fetch(`${redirect}?code=stolen&state=guessed`)).status, 404);
    await stop();
    assert.deepEqual(await connecting, { ok: false, error: "The sign-in was cancelled." });
    await assert.rejects(fetch(redirect));
  }

  browser.visit = async (url) => {
    await cloud.auth.loginEmail(GRACE.email, GRACE.password);
    await visit(url);
  };
  assert.equal((await connectServer()).ok, false);
  await until(() => server.revoked.length === 2);
  browser.visit = async (url) => {
    await cloud.auth.loginEmail(ADA.email, ADA.password);
    await visit(url);
  };
  assert.equal((await ask("connect", { providerId: "composio:gmail" })).ok, false);
  await until(() => service.apps.count() === 0);
  assert.deepEqual(await connectors.selectForChat(await app.newChat(), []), []);
  assert.equal(existsSync(storeFile), false);
});

test("a server that can't be connected says why, and opens no browser", async (t) => {
  const { ask, browser } = await openConnectors(t);
  browser.visit = async () => assert.fail("the browser was opened");
  /** A server that wants a sign-in, and answers so when an app registers for one. */
  async function registering(status: number): Promise<string> {
    const server = createServer(({ url = "" }, response) => {
      const statuses: Record<string, number> = { "/mcp": 401, "/register": status };
      response.writeHead(statuses[url] ?? 404).end('{"error":"temporarily_unavailable"}');
    });
    t.after(() => server.close().closeAllConnections());
    await once(server.listen(0, "127.0.0.1"), "listening");
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`;
  }
  const cases: [name: string, address: string, error: RegExp][] = [
    ["my notes", "https://notes.test/mcp", /letters, digits/],
    ["Tamsel_browser", "https://notes.test/mcp", /taken by Tamsel/],
    ["notes", "notes.test", /full address/],
    ["notes", "http://notes.test/mcp", /must begin with https/],
    ["notes", "https://ada:secret@notes.test/mcp", /no name or password/],
    ["notes", "http://127.0.0.1:9/mcp", /^Could not connect/],
    ["notes", (await openNotesServer(t, { takesNewApps: false })).address, /lets no new apps sign in/],
    ["notes", await registering(403), /lets no new apps sign in/],
    ["notes", await registering(503), /^Could not connect/],
  ];
  for (const [name, address, error] of cases) {
    const answer = await ask("connect", { name, address });
    assert.match(answer.ok ? "connected" : answer.error, error);
  }
});

test("a damaged store is told once and set aside, and accounts can be connected again", async (t) => {
  const { ask, storeFile } = await openConnectors(t);
  const damaged = ["{", '{"version":1}', `{"version":1,"pad":"${"x".repeat(2 ** 21)}"}`];
  for (const text of damaged) {
    writeWhole(storeFile, text);
    assert.deepEqual(await ask("state"), { ok: false, error: "Connector storage is unavailable." });
    given(await ask("connect", { providerId: "composio:gmail" }));
  }
  const folder = dirname(storeFile);
  const kept = readdirSync(folder).filter((name) => name.startsWith("accounts.json.damaged-"));
  assert.deepEqual(kept.map((name) => readFileSync(join(folder, name), "utf8")).sort(), damaged.sort());
});

test("a store of a newer version, or one that the disk refuses, stays where it is", async (t) => {
  const { ask, connectors, storeFile } = await openConnectors(t);
  const isRefused = async () => {
    assert.deepEqual(await ask("state"), { ok: false, error: "Connector storage is unavailable." });
    assert.equal((await ask("connect", { providerId: "composio:gmail" })).ok, false);
    await assert.rejects(connectors.accountsFor(["x"]));
    assert.deepEqual(readdirSync(dirname(storeFile)), [basename(storeFile)]);
  };
  writeWhole(storeFile, '{"version":2}');
  await isRefused();
  assert.equal(readFileSync(storeFile, "utf8"), '{"version":2}');
  rmSync(storeFile);
  mkdirSync(storeFile);
  await isRefused();
});

test("an app's account that has expired is told by name, and comes back as the same one for the same person", async (t) => {
  const { ask, connectors, browser, service } = await openConnectors(t);
  const connect = async () => given(await ask("connect", { providerId: "composio:gmail" })).connection;
  const { id: connectionId } = await connect();
  assert.equal((await connect()).id, connectionId, "connecting it again makes no second one");
  service.apps.expire("ada@mail.example");
  assert.deepEqual(await expired(connectors, connectionId), {
    id: connectionId,
    name: "Mail (stand-in) (ada@mail.example)",
    status: "expired",
  });

  const { visit } = browser;
  browser.visit = async (url) => void (await fetch(`${url}&email=eve@mail.example&answer=allow`));
  const other = await ask("reconnect", { connectionId });
  assert.match(other.ok ? "" : other.error, /You signed in as eve@mail.example/);
  browser.visit = async (url) => void (await fetch(`${url}&answer=refuse`));
  const refused = await ask("reconnect", { connectionId });
  assert.match(refused.ok ? "" : refused.error, /did not let Tamsel in/);
  browser.visit = visit;
  assert.equal(given(await ask("reconnect", { connectionId })).connection.status, "connected");
  await until(() => service.apps.count() === 1);
});

test("who was signed out from elsewhere is asked to sign in", async (t) => {
  const { ask, service } = await openConnectors(t);
  service.accounts.remove(ADA.email);
  const answer = await ask("connect", { providerId: "composio:gmail" });
  assert.deepEqual(answer, { ok: false, error: "Sign in to Tamsel." });
});

test("a run that nobody watches does not start without its account, and says where to look", async (t) => {
  const { app, ask } = await openConnectors(t);
  const { connection } = given(await ask("connect", { providerId: "composio:gmail" }));
  const run = { ...(await app.newChat()), text: "Go", connectorConnectionIds: [connection.id] };
  const repeat = await app.turns.send(run, "schedule");
  const schedule = await app.turns.send({ ...run, origin: "schedule" }, "schedule");
  assert.match(String(repeat.error), /^Repeat paused .* Open Repeat/);
  assert.match(String(schedule.error), /^This scheduled run did not start.* Open Scheduler/);
  assert.equal(app.engine.agents.length, 0);
});

test("a chat's accounts move with its project, and go with it", async (t) => {
  const { app, ask, connectors, storeFile } = await openConnectors(t);
  const { connection } = given(await ask("connect", { providerId: "composio:gmail" }));
  const chat = await app.newChat();
  const { repoPath: projectId, chatId } = chat;
  const connectionIds = [connection.id];
  given(await ask("selectChat", { projectId, chatId, connectionIds }));
  given(await ask("setAccess", { projectId, connectionIds }));
  await app.chats.saveAll();

  const moved = `${projectId}-moved`;
  renameSync(projectId, moved);
  await connectors.folderUser.moved?.({ source: projectId, destination: moved });
  const { selectedConnectionIds, projectConnectionIds } = given(
    await ask("chatState", { projectId: moved, chatId }),
  );
  assert.deepEqual([selectedConnectionIds, projectConnectionIds], [connectionIds, connectionIds]);
  await assert.rejects(connectors.selectedForChat(chat), /Invalid project/);

  rmSync(moved, { recursive: true });
  await connectors.folderUser.deleted?.({
    repoPaths: [moved],
    projectIds: [],
    worktreeId: "",
    covers: () => true,
  });
  const { access, chats } = JSON.parse(readFileSync(storeFile, "utf8"));
  assert.deepEqual([access, chats], [[], []]);
});

test("only a development build has its connector calls answered on this computer", () => {
  const base = (env: "dev" | "prod", TAMSEL_CONNECTORS_BACKEND: string) =>
    connectorBase(
      { ...cloudConfig({ TAMSEL_CLOUD_URL: "https://cloud.test" }), env },
      { TAMSEL_CONNECTORS_BACKEND },
    );
  assert.equal(base("dev", "http://127.0.0.1:8080"), "http://127.0.0.1:8080");
  for (const [env, address] of [
    ["prod", "http://127.0.0.1:8080"],
    ["dev", "http://127.0.0.1:8080/x"],
    ["dev", "http://127.0.0.1:8080@evil.test"],
    ["dev", "https://evil.test:8080"],
    ["dev", ""],
  ] as const)
    assert.equal(base(env, address), "https://cloud.test");
});

test("a calendar's next meetings are told once each, without the user's own blocks", async (t) => {
  const { ask, connectors, service } = await openConnectors(t);
  const answer = given(await ask("connect", { providerId: "composio:googlecalendar" }));
  const now = Date.now();
  const at = (minutes: number) => ({ dateTime: new Date(now + minutes * 60_000).toISOString() });
  const guests = [{ email: "grace@example.com", displayName: "Grace" }];
  const self = { email: "ada@mail.example", self: true, responseStatus: "accepted" };
  const event = (more: object) => ({
    id: "1",
    iCalUID: "one",
    summary: "Plan",
    status: "confirmed",
    start: at(20),
    end: at(50),
    attendees: [self, ...guests],
    ...more,
  });
  service.apps.fill("ada@mail.example", [
    event({}),
    event({ id: "2", summary: "The same, in another calendar" }),
    event({
      id: "3",
      iCalUID: "three",
      summary: "",
      start: at(10),
      attendees: [],
      hangoutLink: "https://meet.test/x",
    }),
    event({ id: "4", iCalUID: "four", attendees: [] }),
    event({ id: "5", iCalUID: "five", status: "cancelled" }),
    event({ id: "6", iCalUID: "six", attendees: [{ ...self, responseStatus: "declined" }, ...guests] }),
    event({ id: "7", iCalUID: "seven", start: { date: "2026-01-01" } }),
  ]);
  const { meetings } = await connectors.upcomingMeetings();
  assert.deepEqual(
    meetings.map(({ title, meetUrl, accountEmail, attendees }) => [
      title,
      meetUrl,
      accountEmail,
      attendees.length,
    ]),
    [
      ["Meeting", "https://meet.test/x", "ada@mail.example", 0],
      ["Plan", "", "ada@mail.example", 1],
    ],
  );

  service.apps.expire("ada@mail.example");
  assert.equal((await connectors.upcomingMeetings()).meetings.length, 2, "read at most every ten minutes");
  assert.equal((await connectors.upcomingMeetings({ force: true })).meetings.length, 2);
  assert.equal((await connectors.accountsFor([answer.connection.id]))[0]!.status, "expired");
  assert.deepEqual(await connectors.upcomingMeetings(), { meetings: [] });
});
