/**
 * The backend's stand-in has a half for dictation, one for meetings and one for other apps, each with its own
 * routes.
 */
import type { BackendEvent } from "../../src/common/contract/records/backend.ts";
import type { KeptLists } from "./lists.ts";
import type { BackendScenario } from "./scenario.ts";

/** `id` is the last part of the path, for a route that ends with "/:id". */
export type Route = (query: URLSearchParams, body: Record<string, unknown>, id: string) => object;

export interface Half {
  routes: Record<string, Route>;
  /** For paths that `routes` can't name, such as one with an id in its middle. */
  routeFor?(route: string): Route | undefined;
  /** Called with the first scenario and with each later one. */
  play?(scenario: BackendScenario): void;
}

export interface Program {
  emit(event: BackendEvent): void;
  scenario(): BackendScenario;
  lists: KeptLists;
}

/** What a route throws to refuse a request. The text is written for the user. */
export class Refusal extends Error {
  readonly status: number;

  constructor(status: number, detail: string) {
    super(detail);
    this.status = status;
  }
}

/** Two routes for a group of switches. GET reads them, and POST sets them by a query that has their names. */
export function keptSwitch(
  path: string,
  state: Record<string, boolean>,
  { also = {}, changed = () => {} }: { also?: object; changed?(): void } = {},
): Record<string, Route> {
  return {
    [`GET ${path}`]: () => ({ ...state, ...also }),
    [`POST ${path}`](query) {
      setFrom(query, state);
      changed();
      return { ...state, ...also };
    },
  };
}

export function setFrom(query: URLSearchParams, state: Record<string, boolean>): object {
  for (const [name, value] of query) if (name in state) state[name] = value === "true";
  return state;
}
