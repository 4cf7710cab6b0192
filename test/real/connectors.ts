/** An agent uses what is turned on in its chat: a mailbox by a command, and an MCP server by its own tools. */
import assert from "node:assert/strict";
import { connectorsBeside } from "../../src/main/connectors/connectors.fixture.ts";
import { openNotesServer } from "../../src/main/connectors/servers/notes-server.fixture.ts";
import { given } from "../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "./computer.ts";
import { conversationOf, type Part } from "./model-server.ts";

/** `takeNote` is the CLI's own name for the server's tool. */
export function usesConnectors(takeNote: string): RealCase {
  return async (open, t) => {
    const note = (text: string): Part => ({ tool: takeNote, input: { text } });
    const readMail = { run: "tamsel-connectors call $(cat mail-id) GMAIL_FETCH_EMAILS" };
    const pc = await open({
      script: {
        "Use them": [[{ run: "sleep 2" }], [note("first")], [readMail], [{ say: "Used." }]],
        "Use them again": [[note("second")], [readMail], [{ say: "Refused." }]],
      },
    });
    const server = await openNotesServer(t);
    const { ask } = await connectorsBeside(t, pc.app());
    const notes = given(await ask("connect", { name: "notes", address: server.address })).connection;
    const mail = given(await ask("connect", { providerId: "composio:gmail" })).connection;
    pc.write("mail-id", mail.id);
    const { repoPath: projectId, chatId } = pc.chat;
    const connectionIds = [notes.id, mail.id];
    given(await ask("selectChat", { projectId, chatId, connectionIds }));

    const send = (text: string, ids: string[]) =>
      pc.app().zp.chatSend({ ...pc.chat, text, connectorConnectionIds: ids });
    given(await send("Use them", connectionIds));
    assert.deepEqual(server.notes, ["first"]);
    assert.match(
      conversationOf(pc.model.received("Use them").at(-1)),
      /\{"result":\["first"\]\}.*"messages": \[\]/s,
    );

    // The process is the same, so it still has the tools. But they reach nothing.
    given(await send("Use them again", []));
    assert.deepEqual(server.notes, ["first"]);
    const heard = conversationOf(pc.model.received("Use them again").at(-1));
    assert.equal(heard.match(/was not turned on for this message/g)?.length, 2);
  };
}
