/** The domain beside an app's agents, whose model list is one model, with a user whose account may use it. */
import type { TestContext } from "node:test";
import { BUILD } from "../../../scripts/build.ts";
import { type Relay, type RelayPhone, startRelay } from "../../../stand-ins/relay/relay.ts";
import { until } from "../../../test/until.ts";
import type { ApprovalLevel } from "../../common/contract/records/clis.ts";
import type { ProjectSpace } from "../../common/contract/records/project.ts";
import type { RemotePairing, RemoteProject } from "../../common/contract/remote.ts";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import type { Desktop } from "../../platform/desktop.ts";
import type { Clock } from "../base/clock.ts";
import { senderFrom } from "../base/page-calls.fixture.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { cloudConfig } from "../cloud/config.ts";
import type { Cloud } from "../cloud/index.ts";
import { agentsFor, OPUS } from "../turns/agents.fixture.ts";
import { createRemote } from "./index.ts";

export const PHONE = "phone-of-ada";
const MODEL = { id: OPUS, label: "Opus", cli: "claude", model: "opus", available: true };

/** Without a relay, the project is shared with browsers of this computer. */
export async function openRemote(
  t: TestContext,
  { relay, clock, isPrototype = false }: { relay?: Relay; clock?: Clock; isPrototype?: boolean } = {},
) {
  const app = agentsFor(t, { clock });
  const facts = {
    features: { remoteAccess: true } as Fields,
    signedIn: true,
    newChatLevel: "full" as ApprovalLevel,
  };
  const host = {
    ...app.host,
    os: "linux" as const,
    desktop: { app: { resourcesPath: BUILD } } as Desktop,
    account: {
      ...app.host.account,
      features: () => facts.features,
      currentUser: () => ({ sub: "ada", email: "ada@example.com" }) as never,
    },
  };
  const cloud = {
    config: cloudConfig({
      TAMSEL_CLOUD_URL: "http://127.0.0.1:9",
      TAMSEL_CLOUD_IS_LOCAL: relay ? "" : "1",
      TAMSEL_REMOTE_PAGE: "https://agents.example/",
    }),
    auth: { getValidSession: async () => (facts.signedIn ? { accessToken: "token" } : null) },
    cloudFetch: async () => ({ ticket: "one & only", url: "wss://relay.example/link?v=1" }),
  } as unknown as Cloud;
  const registry: PageRegistry = {
    ...app.registry,
    callForPhone: (operation, ...sent) =>
      operation.name === "zpAgent.listModels"
        ? Promise.resolve({
            ok: true,
            choices: [MODEL, { ...MODEL, id: "agy:m", cli: "agy" }].map((model) => ({
              ...model,
              effortLevels: ["low", "high"],
              defaultEffort: "high",
            })),
          } as never)
        : app.registry.callForPhone(operation, ...sent),
  };
  const remote = createRemote(host, {
    ...app.rooms,
    cloud,
    newChatLevel: () => facts.newChatLevel,
    isPrototype,
    ...(relay && { connect: relay.connect }),
  });
  remote.operations?.(registry);
  t.after(remote.stop);

  const ask = (name: string, ...sent: unknown[]) =>
    registry.receiver.request(senderFrom("dashboard"), `zpRemote.${name}`, sent) as Promise<
      RemotePairing & { allowed?: boolean }
    >;
  const project = { path: app.repoPath, name: "Shop", spaces: [] as Partial<ProjectSpace>[] };
  return {
    app,
    facts,
    remote,
    ask,
    start: (changes: Partial<RemoteProject> = {}) => ask("start", { ...project, ...changes }),
  };
}

/** Sharing through a relay, with a phone that the user has allowed. */
export async function openRelayed(t: TestContext) {
  const relay = await startRelay();
  t.after(relay.close);
  const opened = await openRemote(t, { relay });
  await opened.start();
  const phone = relay.phone(PHONE);
  phone.send({ type: "hello", requestId: "hello" });
  await until(async () => (await opened.ask("status")).pending.length === 1);
  await opened.ask("approve", { browserId: PHONE, allow: true });
  await heard(phone, ({ type }) => type === "approved");
  return { ...opened, relay, phone };
}

/** The first body that fits, whenever it came. */
export function heard(phone: RelayPhone, fits: (body: Fields) => boolean, what?: string): Promise<Fields> {
  return until(() => phone.heard.find(fits), what ?? textOf(fits));
}

/** What the phone is answered. */
export function asked(phone: RelayPhone, body: { requestId: string } & Fields): Promise<Fields> {
  phone.send(body);
  return heard(phone, ({ requestId, type }) => requestId === body.requestId && type !== "ack");
}
