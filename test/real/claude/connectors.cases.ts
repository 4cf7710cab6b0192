import assert from "node:assert/strict";
import { connectorsBeside } from "../../../src/main/connectors/connectors.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";
import { usesConnectors } from "../connectors.ts";
import { conversationOf, type Part } from "../model-server.ts";

export const CASES: Record<string, RealCase> = {
  "connectors: the agent uses what is on in its chat, while it answers":
    usesConnectors("mcp__notes__take_note"),

  async "connectors: the Planner reads an account with the app's command, and changes nothing there"(
    open,
    t,
  ) {
    const call = (tool: string) => (): Part[] => [{ run: `tamsel-connectors call ${mail.id} ${tool} '{}'` }];
    const pc = await open({
      chat: { mode: "planner" },
      script: { "Look at it": [call("GMAIL_FETCH_EMAILS"), call("GMAIL_SEND_EMAIL"), [{ say: "Seen." }]] },
    });
    const { ask } = await connectorsBeside(t, pc.app());
    const mail = given(await ask("connect", { providerId: "composio:gmail" })).connection;
    const { repoPath: projectId, chatId } = pc.chat;
    given(await ask("selectChat", { projectId, chatId, connectionIds: [mail.id] }));
    given(await pc.app().zp.chatSend({ ...pc.chat, text: "Look at it", connectorConnectionIds: [mail.id] }));
    const heard = conversationOf(pc.model.received("Look at it").at(-1));
    assert.match(heard, /"messages": \[\].*This chat only plans, and GMAIL_SEND_EMAIL may change something/s);
  },
};
