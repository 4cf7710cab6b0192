/** The domain with the cloud's stand-in, a signed-in user with a browser, and chats whose agents do what a test says. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { pathToFileURL } from "node:url";
import { stageCloud } from "../../stand-ins/cloud/stage.ts";
import { scratchFolder } from "../../test/folders.ts";
import { agentsFor, type Surroundings } from "../agents/agents.fixture.ts";
import { systemClock } from "../base/clock.ts";
import { hostIn } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { writeWhole } from "../base/whole-file.ts";
import { ADA, fakeSecrets, GRACE } from "../cloud/cloud.fixture.ts";
import { createCloud } from "../cloud/index.ts";
import type { Answer } from "../contract/answers.ts";
import type { ChatAddress } from "../contract/records/chat.ts";
import type { ConnectorAction, ConnectorActions } from "../contract/zp-connectors.ts";
import { createTools } from "../tools/index.ts";
import { createConnectors } from "./index.ts";

export async function openConnectors(t: TestContext, surroundings: Pick<Surroundings, "env"> = {}) {
  const service = await stageCloud();
  for (const person of [ADA, GRACE]) service.accounts.admit(person.email, person);
  const folder = scratchFolder(t);
  const dataDir = join(folder, "data");
  mkdirSync(dataDir);
  const resourcesPath = join(folder, "resources");
  for (const name of ["tamsel-connectors-cli", "tamsel-mcp-bridge"]) {
    const source = pathToFileURL(join(import.meta.dirname, `${name}.tool.ts`)).href;
    writeWhole(toolScript(agentToolsDir(resourcesPath), name), `import ${JSON.stringify(source)};`);
  }

  /** What the user does on the page that the app opens. */
  const browser = {
    async visit(url: string): Promise<void> {
      const allowed = url.includes("?ticket=") ? `${url}&email=ada@mail.example&answer=allow` : url;
      await (await fetch(allowed)).text();
    },
  };
  const log: string[] = [];
  const common = { clock: systemClock, log: (line: string) => void log.push(line) };
  const secrets = { ...fakeSecrets(), protection: () => "key-file" as const };
  const desktop = {
    app: { os: "linux" as const, version: "1.2.3", execPath: process.execPath, resourcesPath },
    shell: { openExternal: async (url: string) => void browser.visit(url).catch(() => {}) },
  };
  const cloud = createCloud({ ...common, env: service.variablesFor({}), dataDir, secrets, desktop });
  const host = hostIn(folder, { ...common, dataDir, secrets, desktop, account: cloud.account });
  const chats = { hasChat: (address: ChatAddress) => app.agents.chats.hasChat(address) };
  const launch = () => createConnectors(host, { agents: { chats } as never, cloud });
  const connectors = launch();
  const tools = createTools(host, { commands: [connectors.command] });
  const domains = [connectors, tools];
  t.after(async () => {
    for (const { quitSteps } of domains)
      for (const step of Object.values(quitSteps?.stopIntake ?? {})) await step();
    service.close();
  });
  const app = agentsFor(t, { ...surroundings, participants: [tools.participant, connectors.participant] });
  for (const { startSteps } of domains)
    for (const step of Object.values(startSteps?.serve ?? {})) await step();
  await cloud.auth.loginEmail(ADA.email, ADA.password);

  const askFrom = (domain: typeof connectors) => {
    const page = callsFrom("dashboard", (registry) => domain.operations?.(registry));
    return <Action extends ConnectorAction>(
      action: Action,
      ...[payload]: Parameters<ConnectorActions[Action]>
    ) =>
      page.request("zpConnectors.request", { action, payload }) as Promise<
        Answer<ReturnType<ConnectorActions[Action]>>
      >;
  };
  return {
    ...{ app, connectors, cloud, service, browser, log, dataDir },
    ask: askFrom(connectors),
    /** What a page is answered after one more start of the app. */
    askAfterRestart: askFrom(launch()),
    storeFile: join(dataDir, "connectors", "accounts.json"),
  };
}
