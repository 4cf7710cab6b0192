import assert from "node:assert/strict";
import { connectorsBeside } from "../../../src/main/connectors/connectors.fixture.ts";
import { openNotesServer } from "../../../src/main/connectors/servers/notes-server.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";
import { usesConnectors } from "../connectors.ts";
import { conversationOf } from "../model-server.ts";

const LIST = "tamsel-connectors accounts";

export const CASES: Record<string, RealCase> = {
  "connectors: the agent uses what is on in its chat, while it answers":
    usesConnectors("mcp__notes.take_note"),

  async "connectors: at Ask only a card lets the command out of its sandbox, and a server's tool run"(
    open,
    t,
  ) {
    const note = (text: string) => [{ tool: "mcp__notes.take_note", input: { text } }];
    const outside = { cmd: LIST, sandbox_permissions: "require_escalated", justification: "Reads mail." };
    const pc = await open({
      chat: { approvalLevel: "ask" },
      script: {
        Read: [
          [{ run: LIST }],
          [{ tool: "exec_command", input: outside }],
          ...["no", "yes", "once more"].map(note),
          [{ say: "Read." }],
        ],
      },
    });
    const server = await openNotesServer(t);
    const { ask } = await connectorsBeside(t, pc.app());
    const { connection } = given(await ask("connect", { providerId: "composio:gmail" }));
    const { repoPath: projectId, chatId } = pc.chat;
    const notes = given(await ask("connect", { name: "notes", address: server.address })).connection;
    const connectionIds = [connection.id, notes.id];
    given(await ask("selectChat", { projectId, chatId, connectionIds }));
    const turn = pc.app().zp.chatSend({ ...pc.chat, text: "Read", connectorConnectionIds: connectionIds });
    assert.match((await pc.decide("allow")).detail, /tamsel-connectors accounts/);
    assert.equal((await pc.decide("deny")).title, "Use take_note");
    assert.equal((await pc.decide("session")).sessionRule, "any use of this tool");
    given(await turn);
    assert.deepEqual(server.notes, ["yes", "once more"]);
    const heard = conversationOf(pc.model.received("Read").at(-1));
    assert.match(heard, /command outside the sandbox(.|\n)*"status": "connected"/);
  },
};
