/** The apps that an account can connect. They belong to others, so whoever starts the service brings them. */
import type { AccountUser } from "../common/contract/records/app.ts";
import type { Fields } from "../common/rules/loose-json.ts";
import type { Clock } from "../main/base/clock.ts";
import type { Reply } from "./replies.ts";

export const APPS_PATH = "/connectors/composio/";
/** Where the user's browser asks them for leave. */
export const ALLOW_PATH = "/connect";

export interface Apps {
  /** `path` begins with `APPS_PATH`. */
  answer(method: string, path: string, body: Fields, user: AccountUser): Reply;
  /** The page at `ALLOW_PATH`, and what the user answered on it. */
  allow(query: URLSearchParams): Reply;
  forget(user: AccountUser): void;
}

export interface AppsPlace {
  /** Where the connections last. Empty keeps them in memory. */
  file: string;
  clock: Clock;
  /** The service's own address. */
  url(): string;
}
