import { type Fields, textOf } from "../common/rules/loose-json.ts";

export interface Reply {
  status: number;
  /** A text goes out as it is, anything else as JSON. */
  body?: unknown;
}

export const ok = (body: object): Reply => ({ status: 200, body });
export const refuse = (status: number, error: string): Reply => ({ status, body: { error } });
export const emailOf = (body: Fields) => textOf(body.email).trim().toLowerCase();
