/** Requests to the computer that serves this page. */
import type { PhoneState } from "../../common/contract/records/remote.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { keep, readKept } from "./storage.ts";

/**
 * Without this limit, the browser would wait for minutes on a connection that is dead but was never closed.
 */
const ANSWER_MS = 30_000;

const SESSION_KEY = "tamsel-remote-session";

export class RequestFailed extends Error {
  /** 0 when no answer came, so that nobody knows whether the request arrived. */
  readonly status: number;

  constructor(message: string, status = 0) {
    super(message);
    this.status = status;
  }
}

export type Connection = ReturnType<typeof createConnection>;

export function createConnection() {
  /**
   * The secret that gives this page access to the computer's agents. The browser keeps it for this tab and
   * this port, unlike a cookie.
   */
  let session = readKept(sessionStorage, SESSION_KEY);

  async function ask<Answer>(path: string, options: RequestInit = {}): Promise<Answer> {
    // The first header is for developers who reach the page through such a tunnel. Otherwise it answers with
    // a page of its own.
    const headers = {
      "ngrok-skip-browser-warning": "true",
      "x-tamsel-session": session,
      ...options.headers,
    };
    const signal = AbortSignal.timeout(ANSWER_MS);
    const response = await fetch(path, { ...options, headers, signal }).catch((error: Error) => {
      throw new RequestFailed(error.message);
    });
    const answer = await response.json().catch(() => {
      throw new RequestFailed("The connection returned an unexpected response. Reconnect from your Mac.");
    });
    if (response.ok) return answer as Answer;
    throw new RequestFailed(textOf(fieldsOf(answer).error) || "Request failed.", response.status);
  }

  const post = <Answer>(path: string, body: object) =>
    ask<Answer>(path, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    });

  return {
    ask,
    post,
    async pair(token: string): Promise<void> {
      session = (await post<{ session: string }>("/api/pair", { token })).session;
      keep(sessionStorage, SESSION_KEY, session);
    },
    readState(chat: string, place: string): Promise<PhoneState> {
      const query = new URLSearchParams({ ...(chat && { chat }), ...(place && { place }) });
      return ask<PhoneState>(`/api/state?${query}`);
    },
  };
}
