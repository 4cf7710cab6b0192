/** The domain beside an app's agents, with the cloud's stand-in, a signed-in user, and the browser that they sign in with. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { pathToFileURL } from "node:url";
import { stageCloud } from "../../account-service/account-service.fixture.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { ConnectorAction, ConnectorActions } from "../../common/contract/connectors.ts";
import type { Desktop } from "../../platform/desktop.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { ADA, fakeSecrets, GRACE } from "../cloud/cloud.fixture.ts";
import { createCloud } from "../cloud/index.ts";
import { createTools } from "../tools/index.ts";
import { agentsFor, type OpenAgents, type Surroundings } from "../turns/agents.fixture.ts";
import { type Connectors, createConnectors } from "./index.ts";

export type Ending = Pick<TestContext, "after">;

export async function openConnectors(t: TestContext, surroundings: Pick<Surroundings, "env"> = {}) {
  const app = agentsFor(t, surroundings);
  return { app, ...(await connectorsBeside(t, app)) };
}

export async function connectorsBeside(t: Ending, { rooms, turns, host: plain, log }: OpenAgents) {
  const service = await stageCloud();
  for (const person of [ADA, GRACE]) service.accounts.admit(person.email, person);
  const { dataDir, clock } = plain;
  mkdirSync(dataDir, { recursive: true });
  const resourcesPath = join(dataDir, "resources");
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
  const secrets = fakeSecrets();
  const desktop = {
    app: { os: "linux", version: "1.2.3", execPath: process.execPath, resourcesPath },
    shell: { openExternal: async (url: string) => void browser.visit(url).catch(() => {}) },
  } as Desktop;
  const env = service.variablesFor({});
  const cloud = createCloud({ env, dataDir, clock, log: plain.log, secrets, desktop });
  const host = { ...plain, secrets, desktop, account: cloud.account };
  const connectors = createConnectors(host, { ...rooms, cloud });
  const tools = createTools(host, { commands: [connectors.command] });
  turns.setParticipants([tools.participant, connectors.participant, ...Object.values(turns.participants)]);
  const domains = [connectors, tools];
  t.after(async () => {
    for (const { quitSteps } of domains)
      for (const step of Object.values(quitSteps?.stopIntake ?? {})) await step();
    service.close();
  });
  for (const { startSteps } of domains)
    for (const step of Object.values(startSteps?.serve ?? {})) await step();
  await cloud.auth.loginEmail(ADA.email, ADA.password);

  const askFrom = (domain: Connectors) => {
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
    connectors,
    cloud,
    service,
    browser,
    log,
    secrets,
    ask: askFrom(connectors),
    /** What a page is answered after one more start of the app. */
    askAfterRestart: askFrom(createConnectors(host, { ...rooms, cloud })),
    storeFile: join(dataDir, "connectors", "accounts.json"),
  };
}
