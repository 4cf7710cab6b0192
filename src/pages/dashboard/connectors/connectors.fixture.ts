/** The main process's side of the connectors, as far as the pages see it. */
import { bridge } from "../../../../test/pages/agents/view.ts";
import type { ConnectorConnection, ConnectorFacts } from "../../../common/contract/connectors.ts";

export const GMAIL: ConnectorConnection = {
  id: "gmail-1",
  providerId: "composio:gmail",
  name: "Gmail",
  label: "",
  identity: { displayName: "ada@example.com" },
  status: "connected",
  wantsRights: false,
  isServer: false,
};
export const NOTES: ConnectorConnection = {
  id: "notes-1",
  providerId: "notes",
  name: "notes",
  label: "Team notes",
  identity: { displayName: "notes.example.com" },
  status: "connected",
  wantsRights: false,
  isServer: true,
};
const APPS = [
  { id: "composio:gmail", name: "Gmail", description: "Read and send mail." },
  { id: "composio:googlecalendar", name: "Google Calendar", description: "Events and invitations." },
  { id: "composio:slack", name: "Slack", description: "Messages and channels." },
];

type Payload = Record<string, never>;

/**
 * Plays the main process: it answers, and changes with what is asked of it. `refuse` makes an action fail
 * with that sentence.
 */
export function scriptConnectors(connections: ConnectorConnection[] = [GMAIL, NOTES]) {
  const main = {
    connections,
    signingIn: "",
    catalogueError: "",
    starting: [] as string[],
    chats: new Map<string, string[]>(),
    refuse: {} as Record<string, string>,
    /** The sign-in that waits for the user's browser. */
    signIn: Promise.withResolvers<ConnectorConnection | null>(),
    /** Resolves when a disconnected account's server has heard of it. */
    goodbye: Promise.resolve(),
    changed: () => bridge.push("onChanged"),
    asked: (action: string) =>
      bridge
        .calls("request")
        .flatMap(([name, payload]) => (name === action ? [payload as unknown as Payload] : [])),
  };
  const find = ({ connectionId }: Payload) => main.connections.find(({ id }) => id === connectionId)!;
  const projectFacts = ({ projectId }: Payload) => ({
    projectId,
    connections: main.connections,
    projectConnectionIds: main.starting,
    connectionIds: main.starting,
  });

  async function signIn(name: string) {
    main.signIn.resolve(null);
    const own = Promise.withResolvers<ConnectorConnection | null>();
    main.signIn = own;
    main.signingIn = name;
    main.changed();
    const connection = await own.promise;
    if (main.signIn === own) main.signingIn = "";
    if (connection)
      main.connections = [...main.connections.filter(({ id }) => id !== connection.id), connection];
    main.changed();
    if (!connection) throw new Error("The sign-in was cancelled.");
    return { connection };
  }

  const answers: Record<string, (payload: Payload) => ConnectorFacts | Promise<ConnectorFacts>> = {
    state: () => ({
      providers: APPS,
      catalogueVersion: "1",
      catalogueError: main.catalogueError,
      connections: main.connections,
      signingIn: main.signingIn,
    }),
    connect: ({ providerId, name }) => signIn(name ?? APPS.find(({ id }) => id === providerId)!.name),
    reconnect: (payload) => signIn(find(payload).name),
    cancelConnect() {
      main.signIn.resolve(null);
      return {};
    },
    permissionCatalog: () => ({
      tools: [
        { name: "SEND_MAIL", description: "Sends a mail. Use it when asked to. ".repeat(50), isOn: true },
        { name: "READ_MAIL", description: "", isOn: true },
      ],
    }),
    permissions: () => ({ tools: [] }),
    rename(payload) {
      Object.assign(find(payload), { label: payload.label });
      main.changed();
      return { connection: find(payload) };
    },
    async disconnect({ connectionId }) {
      main.connections = main.connections.filter(({ id }) => id !== connectionId);
      main.changed();
      await main.goodbye;
      return { warning: "" };
    },
    chatState: (payload) => ({
      ...projectFacts(payload),
      selectedConnectionIds: main.chats.get(payload.chatId!) ?? (payload.chatId ? [] : main.starting),
    }),
    selectChat({ chatId, connectionIds }) {
      main.chats.set(chatId!, connectionIds!);
      return { selectedConnectionIds: connectionIds! };
    },
    access: projectFacts,
    setAccess(payload) {
      main.starting = payload.connectionIds!;
      return projectFacts(payload);
    },
  };
  bridge.answer("request", async (...[action, payload]) => {
    const error = main.refuse[action];
    if (error) return { ok: false, error };
    try {
      return { ok: true, ...(await answers[action]!((payload ?? {}) as Payload)) };
    } catch (thrown) {
      return { ok: false, error: (thrown as Error).message };
    }
  });
  return main;
}
