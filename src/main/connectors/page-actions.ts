/** What the Connectors screen and the chat's panel ask for. Everything that a page sends is checked here. */

import type { Answer } from "../../common/contract/answers.ts";
import type {
  ConnectorAction,
  ConnectorActions,
  ConnectorApp,
  ConnectorFacts,
  ConnectorToolSwitch,
} from "../../common/contract/connectors.ts";
import type { ProductEvent } from "../../common/rules/analytics/events.ts";
import { type Fields, fieldsOf, listOf, textOf } from "../../common/rules/loose-json.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Analytics } from "../base/analytics.ts";
import { type Clock, within } from "../base/clock.ts";
import type { Log } from "../base/reporting.ts";
import { type Accounts, asShown, isServer } from "./accounts.ts";
import type { AppStatuses } from "./app-statuses.ts";
import type { CloudApps } from "./cloud-apps.ts";
import { kindOf } from "./failures.ts";
import type { ServerAccounts } from "./servers/server-accounts.ts";
import type { SignIns } from "./sign-ins.ts";
import type { ConnectionRow } from "./store.ts";

const CATALOGUE_MS = 10 * 60_000;
/** How long the screen's accounts wait at most for the list of apps. */
const CATALOGUE_WAIT_MS = 2000;
const LONGEST_LABEL = 80;
const SOMETHING_FAILED = "Sign in to Tamsel and reconnect the selected account if needed.";

export interface PageActionsParts {
  accounts: Accounts;
  apps: CloudApps;
  servers: ServerAccounts;
  signIns: SignIns;
  statuses: AppStatuses;
  clock: Clock;
  analytics: Analytics;
  log: Log;
  changed(): void;
}

type Handlers = {
  [Action in ConnectorAction]: (payload: Fields) => Promise<ReturnType<ConnectorActions[Action]>>;
};

export function createPageActions(parts: PageActionsParts) {
  const { accounts, apps, servers, signIns, statuses, clock, analytics, log, changed } = parts;
  const catalogue = { version: "", apps: [] as ConnectorApp[], error: "", readAt: -Infinity };
  let reading: Promise<void> | undefined;

  async function readCatalogue(): Promise<void> {
    try {
      Object.assign(catalogue, await apps.catalogue(), { error: "", readAt: clock.steady() });
      analytics.track("connector_catalog_viewed", { item_count: catalogue.apps.length });
    } catch (error) {
      log(`[connectors] the apps could not be listed: ${kindOf(error)}`);
      catalogue.error = "The apps could not be listed. Check your connection and try again.";
    }
    reading = undefined;
  }

  /** Reads the list of apps again when it is old. The old one is shown until then. */
  async function refreshCatalogue(): Promise<void> {
    if (clock.steady() - catalogue.readAt < CATALOGUE_MS) return;
    const isFirst = catalogue.readAt < 0;
    const { error } = catalogue;
    reading ??= readCatalogue();
    const inTime = await within(
      clock,
      isFirst ? CATALOGUE_WAIT_MS : 0,
      reading.then(() => true),
      false,
    );
    // Pages ask again after each change, so the same failure must not count as one.
    if (!inTime) void reading?.then(() => (error && catalogue.error === error) || changed());
  }

  /** Counts accounts and names their app, and never a name that the user made up. */
  function count(event: ProductEvent, facts: object): void {
    analytics.track(event, { ...facts, connection_count: accounts.list().length });
  }

  async function signedIn(providerId: string, signIn: () => Promise<ConnectionRow>) {
    const counted = { provider_id: providerId || "mcp", auth_type: "oauth", entry_point: "connectors" };
    count("connector_connection_started", counted);
    try {
      const row = await signIn();
      count("connector_connected", counted);
      return { connection: asShown(row) };
    } catch (error) {
      count("connector_connection_failed", counted);
      if (error instanceof PlainError) throw error;
      log(`[connectors] a sign-in failed: ${kindOf(error)}`);
      throw new PlainError("Could not connect. Check the address and your connection, then try again.");
    }
  }

  async function disconnect({ connectionId }: Fields) {
    const row = accounts.given(connectionId);
    accounts.remove(row.id);
    servers.accountIsGone(row.id);
    count("connector_changed", { operation: "disconnect" });
    const told = isServer(row) ? servers.revoke(row) : apps.disconnect(row.remoteId ?? "").then(() => true);
    const wasTold = await told.catch((error) => {
      log(`[connectors] an access could not be ended: ${kindOf(error)}`);
      return false;
    });
    return {
      warning: wasTold
        ? ""
        : `${row.name} is disconnected here, but may still let Tamsel in. Remove Tamsel in its own settings too.`,
    };
  }

  async function projectFacts(project: unknown, selectedConnectionIds?: string[]) {
    accounts.signedInOwner();
    const projectId = textOf(project);
    const projectConnectionIds = await accounts.startingWith(projectId);
    return {
      projectId,
      connections: accounts.list().map(asShown),
      projectConnectionIds,
      selectedConnectionIds: selectedConnectionIds ?? projectConnectionIds,
    };
  }

  async function access({ projectId }: Fields) {
    const facts = await projectFacts(projectId);
    return { ...facts, connectionIds: facts.projectConnectionIds };
  }

  const handlers: Handlers = {
    async state() {
      accounts.signedInOwner();
      statuses.checkAll();
      await refreshCatalogue();
      return {
        providers: catalogue.apps.map((app) => ({ ...app, id: `composio:${app.id}` })),
        catalogueVersion: catalogue.version,
        catalogueError: catalogue.error,
        connections: accounts.list().map(asShown),
        signingIn: signIns.waitingFor(),
      };
    },
    connect: (payload) => signedIn(textOf(payload.providerId), () => signIns.connect(payload)),
    async reconnect({ connectionId }) {
      const row = accounts.given(connectionId);
      return signedIn(isServer(row) ? "" : row.providerId, () => signIns.reconnect(row));
    },
    async cancelConnect() {
      signIns.cancel();
      return {};
    },
    permissionCatalog: async ({ connectionId }) => ({ tools: toolSwitches(accounts.given(connectionId)) }),
    async permissions({ connectionId, offTools }) {
      const row = accounts.given(connectionId);
      const off = listOf(offTools);
      const known = row.tools.map(({ name }) => name).filter((name) => off.includes(name));
      return { tools: toolSwitches(accounts.update(row, { settings: { offTools: known } })) };
    },
    async rename({ connectionId, label }) {
      const short = oneLine(textOf(label)).slice(0, LONGEST_LABEL);
      return { connection: asShown(accounts.update(accounts.given(connectionId), { label: short })) };
    },
    disconnect,
    access,
    async setAccess({ projectId, connectionIds }) {
      await accounts.startWith(textOf(projectId), connectionIds);
      count("connector_access_changed", { scope: "project", operation: "set" });
      return access({ projectId });
    },
    async chatState({ projectId, chatId }) {
      const selected = chatId ? await accounts.selectedFor(textOf(projectId), textOf(chatId)) : undefined;
      return projectFacts(
        projectId,
        selected?.map(({ id }) => id),
      );
    },
    async selectChat({ projectId, chatId, connectionIds }) {
      const selected = await accounts.select(textOf(projectId), textOf(chatId), connectionIds);
      count("connector_access_changed", { scope: "chat", operation: "set" });
      return { selectedConnectionIds: selected };
    },
  };

  /** Never rejects. */
  return async function handle(sent: unknown): Promise<Answer<ConnectorFacts>> {
    const { action, payload } = fieldsOf(sent);
    try {
      if (typeof action !== "string" || !Object.hasOwn(handlers, action))
        throw new Error("Unsupported action.");
      return { ok: true, ...(await handlers[action as ConnectorAction](fieldsOf(payload))) };
    } catch (error) {
      if (error instanceof PlainError) return { ok: false, error: error.message };
      log(`[connectors] ${textOf(action)} failed: ${kindOf(error)}`);
      return { ok: false, error: SOMETHING_FAILED };
    }
  };
}

function toolSwitches({ tools, settings }: ConnectionRow): ConnectorToolSwitch[] {
  return tools.map(({ name, description = "" }) => ({
    name,
    description,
    isOn: !settings.offTools.includes(name),
  }));
}
