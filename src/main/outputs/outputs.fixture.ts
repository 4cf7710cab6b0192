/** The outputs domain beside scripted agents, with real git and a real disk. */
import type { TestContext } from "node:test";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { EditDiff } from "../../common/contract/records/chat-message.ts";
import type { Clock } from "../base/clock.ts";
import { agentsFor, given, type ScriptedAgent } from "../turns/agents.fixture.ts";
import { createOutputs } from "./index.ts";

export function outputsFor(t: TestContext, { timesOut = false } = {}) {
  const opened = agentsFor(t);
  const { rooms, turns, host, registry, engine, zp } = opened;
  Object.assign(opened.switches, { agentCodeChanges: true });
  // Time stands still, so that no look at the files runs into its limit. With `timesOut`, each does at once.
  const began = Date.now();
  const looks = { begun: 0, running: 0 };
  const after: Clock["after"] = (_, run) => {
    looks.begun++;
    looks.running++;
    if (timesOut) queueMicrotask(run);
    return () => void looks.running--;
  };
  const clock = { ...host.clock, now: () => began, after };
  const files = { ...host.desktop.files, allow: (path: string) => `files:${path}` };
  const outputs = createOutputs(
    { ...host, clock, home: opened.folder, desktop: { ...host.desktop, files } },
    { ...rooms, terminals: { folderOf: () => "" } },
  );
  turns.setParticipants([...Object.values(turns.participants), outputs.participant]);
  outputs.operations!(registry);

  /** Resolves at the turn's end, which may be before its changes are recorded. */
  function send(address: ChatAddress, work: (agent: ScriptedAgent) => unknown) {
    engine.next.push(async (agent) => {
      const { begun } = looks;
      // The agent waits until its files were looked at, as a real one does while it thinks.
      if (host.settings.isOn("agentCodeChanges"))
        await until(() => looks.begun > begun && looks.running === 0);
      await work(agent);
      return undefined;
    });
    return zp.chatSend({ ...address, text: "Change it" });
  }

  /** What each turn of the chat changed, the oldest first. */
  async function changesOf(address: ChatAddress) {
    await until(() => !turns.isWorking(address.chatId));
    const changed = given(await zp.turnChangesList(address)).turns;
    return Promise.all(
      changed
        .reverse()
        .map(async ({ metaId }) => ({ metaId, ...given(await zp.turnChangesRead({ ...address, metaId })) })),
    );
  }

  return { ...opened, outputs, send, changesOf };
}

/** The agent says that its editing tool wrote the file, with or without the lines. */
export function reportEdit(agent: ScriptedAgent, path: string, edit?: EditDiff | null): void {
  const toolUseId = crypto.randomUUID();
  agent.tell({ kind: "tool", name: "Edit", detail: path, toolUseId });
  if (edit) agent.tell({ kind: "tool-edit", toolUseId, edit });
}
