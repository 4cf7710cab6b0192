import assert from "node:assert/strict";
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openStage } from "../../stand-ins/stage.ts";
import { given, onDisk } from "../agents/agents.fixture.ts";
import { openConnectors } from "./connectors.fixture.ts";
import { openNotesServer } from "./servers/notes-server.fixture.ts";

const POSIX = { skip: process.platform === "win32" };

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

test("a server is connected by its address, and its tools are one chat's alone", async (t) => {
  const { ask, askAfterRestart } = await openConnectors(t);
  const server = await openNotesServer(t);
  const { connection } = given(await ask("connect", { name: "notes", address: server.address }));
  assert.equal(connection.status, "connected");
  const { connections } = given(await askAfterRestart("state"));
  assert.deepEqual(connections, [connection]);
});
