/**
 * Two apps that an account can connect: a mailbox and a calendar, both empty until an agent puts something in. They keep
 * it on this computer, and nothing is sent to anybody.
 */
import { randomUUID } from "node:crypto";
import { ALLOW_PATH, APPS_PATH, type Apps, type AppsPlace } from "../src/account-service/apps.ts";
import { emailOf, ok, type Reply, refuse } from "../src/account-service/replies.ts";
import type { AccountUser } from "../src/common/contract/records/app.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../src/common/rules/loose-json.ts";
import { openStoreFile } from "../src/main/base/files/store-file.ts";

interface Connection {
  owner: string;
  app: string;
  status: "pending" | "connected" | "failed" | "expired";
  /** Proves that the page in the browser belongs to this connection. */
  ticket: string;
  email: string;
  /** Its mails or events. */
  items: Fields[];
}

interface AppTool {
  description: string;
  readOnly?: true;
  needs: string[];
  /** Returns what the tool answers. */
  run(connection: Connection, args: Fields, now: number): object;
}

interface App {
  name: string;
  description: string;
  tools: Record<string, AppTool>;
}

const APPS: Record<string, App> = {
  gmail: {
    name: "Mail (stand-in)",
    description: "A mailbox on this computer. Nothing you send leaves it.",
    tools: {
      GMAIL_FETCH_EMAILS: {
        description: "Lists the mails, newest first.",
        readOnly: true,
        needs: [],
        run: ({ items }) => ({ messages: items.toReversed() }),
      },
      GMAIL_SEND_EMAIL: {
        description: "Puts a mail into the mailbox, in place of sending it.",
        needs: ["recipient_email", "subject", "body"],
        run(connection, { recipient_email: to, subject, body }, now) {
          const mail = { id: randomUUID(), from: connection.email, to, subject, body, at: new Date(now) };
          connection.items.push(mail);
          return { id: mail.id };
        },
      },
    },
  },
  googlecalendar: {
    name: "Calendar (stand-in)",
    description: "A calendar on this computer. Nobody is invited to anything.",
    tools: {
      GOOGLECALENDAR_EVENTS_LIST: {
        description: "Lists the events between two times.",
        readOnly: true,
        needs: [],
        run: ({ items }, { timeMin, timeMax }) => ({
          items: items.filter((event) => isBetween(event, textOf(timeMin), textOf(timeMax))),
        }),
      },
      GOOGLECALENDAR_CREATE_EVENT: {
        description: "Adds an event. Times are written as 2026-01-31T09:00:00Z.",
        needs: ["summary", "start", "end"],
        run(connection, { summary, start, end, meet_url: hangoutLink, attendees }) {
          const [starts, ends] = [start, end].map((time) => new Date(textOf(time)).toISOString());
          const event = {
            id: randomUUID(),
            summary,
            hangoutLink,
            status: "confirmed",
            start: { dateTime: starts },
            end: { dateTime: ends },
            attendees: recordsOf(attendees),
          };
          connection.items.push(event);
          return event;
        },
      },
    },
  },
};

export type ConnectedApps = ReturnType<typeof openConnectedApps>;

export function openConnectedApps({ file, clock, url }: AppsPlace) {
  const store = openStoreFile({ file, field: "connections", report: (_, error) => console.error(error) });
  const connections = new Map(Object.entries(store.read() as Record<string, Connection>));
  const save = () => store.write(Object.fromEntries(connections));

  function connect(owner: string, app: string): Reply {
    if (!Object.hasOwn(APPS, app)) return refuse(404, "There is no such app.");
    const [id, ticket] = [randomUUID(), randomUUID()];
    connections.set(id, { owner, app, ticket, status: "pending", email: "", items: [] });
    return ok({ id, url: `${url()}${ALLOW_PATH}?ticket=${ticket}` });
  }

  function execute(connection: Connection, { tool, arguments: sent }: Fields): Reply {
    if (connection.status !== "connected") return refuse(409, "The account must sign in again.");
    const found = APPS[connection.app]!.tools[textOf(tool)];
    if (!found) return refuse(404, "The app has no such tool.");
    const args = fieldsOf(sent);
    const missing = found.needs.filter((name) => !args[name]);
    if (missing.length > 0) return refuse(400, `Missing: ${missing.join(", ")}`);
    const result = found.run(connection, args, clock.now());
    save();
    return ok({ result });
  }

  return {
    /** `path` begins with `APPS_PATH`. */
    answer(method: string, path: string, body: Fields, { sub }: AccountUser): Reply {
      const [room, id = "", part = ""] = path.slice(APPS_PATH.length).split("/");
      if (room === "catalog") return ok({ version: "1", apps: appList() });
      if (method === "POST" && !id) return connect(sub, textOf(body.app));
      const connection = connections.get(id);
      if (room !== "connections" || connection?.owner !== sub) return refuse(404, "Not found");

      const { status, email, app } = connection;
      if (part === "execute") return execute(connection, body);
      if (part === "tools") return ok({ tools: toolList(APPS[app]!) });
      if (method === "GET") return ok({ status, identity: { displayName: email }, scopes: [] });
      connections.delete(id);
      save();
      return ok({ ok: true });
    },

    /** Serves the page that asks the user, and then takes their answer from it. */
    allow(query: URLSearchParams): Reply {
      const found = [...connections.values()].find((one) => one.ticket === query.get("ticket"));
      if (found?.status !== "pending") return { status: 200, body: finishedPage() };
      if (!query.has("answer")) return { status: 200, body: allowPage(APPS[found.app]!.name, found.ticket) };
      found.email = emailOf({ email: query.get("email") });
      found.status = query.get("answer") === "allow" ? "connected" : "failed";
      save();
      return { status: 200, body: finishedPage() };
    },

    /** Adds mails or events that somebody else has sent the user. */
    fill(email: string, items: Fields[]): void {
      for (const one of connections.values()) if (one.email === email) one.items.push(...items);
    },
    /** Ends the connections of an account, as when the user's password was changed there. */
    expire(email: string): void {
      for (const one of connections.values()) if (one.email === email) one.status = "expired";
    },
    forget({ sub }: AccountUser): void {
      for (const [id, { owner }] of connections) if (owner === sub) connections.delete(id);
      save();
    },
    count: () => connections.size,
  } satisfies Apps & Record<string, unknown>;
}

function allowPage(app: string, ticket: string): string {
  return page(
    app,
    `<p>This page stands in for the app's own sign-in. It is served from your own computer, and nothing leaves it.</p>
    <form action="${ALLOW_PATH}">
      <input type="hidden" name="ticket" value="${ticket}">
      <label>Email <input name="email" type="email" value="sam.lee@example.com" autocomplete="off" required></label>
      <button name="answer" value="allow" autofocus>Allow Tamsel</button>
      <button name="answer" value="refuse">Refuse</button>
    </form>`,
  );
}

function finishedPage(): string {
  return page("Back to Tamsel", "<p>That is all here. You can close this tab and go back to Tamsel.</p>");
}

function page(title: string, content: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  :root { color-scheme: light dark; font: 14px/22px system-ui, sans-serif; }
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; background: light-dark(#faf8f5, #141110); }
  main { width: 320px; }
  h1 { margin: 0; font-size: 24px; line-height: 32px; font-weight: 500; }
  p { margin: 8px 0 24px; opacity: 0.7; }
  form { display: grid; gap: 14px; }
  label { display: grid; gap: 4px; }
  input, button { height: 40px; box-sizing: border-box; padding: 0 12px; border-radius: 8px; font: inherit; }
  input { border: 1px solid #8886; background: none; }
  button { margin-top: 6px; border: 0; background: #537f62; color: #fff; }
  :focus-visible { outline: 2px solid #7db391; outline-offset: 2px; }
</style>
<main><h1>${title}</h1>${content}</main>
</html>`;
}

function appList(): object[] {
  return Object.entries(APPS).map(([id, { name, description }]) => ({ id, name, description }));
}

function toolList({ tools }: App): object[] {
  return Object.entries(tools).map(([name, { description, needs, readOnly }]) => {
    const properties = Object.fromEntries(needs.map((field) => [field, { type: "string" }]));
    const inputSchema = { type: "object", properties, required: needs };
    return { name, description, inputSchema, annotations: { readOnlyHint: readOnly === true } };
  });
}

function isBetween(event: Fields, from: string, to: string): boolean {
  const [start, end] = [event.start, event.end].map((time) => textOf(fieldsOf(time).dateTime));
  return (!from || end! >= from) && (!to || start! <= to);
}
