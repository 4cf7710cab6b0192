/** How usage is told apart: by account and by day. */
import type { UsageLogin } from "../../contract/records/usage.ts";
import { fieldsOf } from "../loose-json.ts";

/** Thirteen weeks: the days that Home shows, and so the longest streak that it can count. */
export const HEATMAP_DAYS = 91;

/**
 * A key for each account. An e-mail address is one account, whichever login it was used on. Where a CLI tells
 * no address, the login counts as the account. The empty key belongs to nobody.
 */
export function accountKey(login: UsageLogin | null): string {
  if (!login) return "";
  return login.account ? `${login.cli} account ${login.account}` : `${login.cli} login ${login.id}`;
}

/** The login or account that a value names. Null if it names none, which stands for all accounts. */
export function loginFilter(value: unknown): UsageLogin | null {
  const words = (field: unknown) => (typeof field === "string" ? field.trim() : "");
  const { cli, id, account } = fieldsOf(value);
  const login = { cli: words(cli), id: words(id), account: words(account).toLowerCase() };
  return login.cli && (login.id || login.account) ? login : null;
}

/** The date on this computer's calendar, as YYYY-MM-DD. */
export function dayKey(date: Date): string {
  const two = (figure: number) => String(figure).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}
