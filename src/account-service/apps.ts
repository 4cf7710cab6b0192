/** The apps that an account can connect. Whoever starts the service passes them in. */
import type { AccountUser } from "../common/contract/records/app.ts";
import type { Fields } from "../common/rules/loose-json.ts";
import type { Clock } from "../main/base/clock.ts";
import type { Reply } from "./replies.ts";

export const APPS_PATH = "/connectors/composio/";
/** The page on which the user allows a connection, in their own browser. */
export const ALLOW_PATH = "/connect";

export interface Apps {
  /** `path` begins with `APPS_PATH`. */
  answer(method: string, path: string, body: Fields, user: AccountUser): Reply;
  /** The page at `ALLOW_PATH`, and what the user answered on it. */
  allow(query: URLSearchParams): Reply;
  forget(user: AccountUser): void;
}

export interface AppsPlace {
  /** The file that keeps the connections. When it is empty, they are kept in memory. */
  file: string;
  clock: Clock;
  /** The service's own address. */
  url(): string;
}
