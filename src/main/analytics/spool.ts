/** Collects what the agents' commands have counted. */
import { createHash } from "node:crypto";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { isProductEvent, type ProductEvent } from "../../common/rules/analytics/events.ts";
import { isUuid } from "../../common/rules/analytics/values.ts";
import { fieldsOf, numberOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import type { EventOptions } from "../base/analytics.ts";
import type { Turn } from "../turns/index.ts";

const MOST_AT_ONCE = 100;
const DAY_MS = 86_400_000;
const NAME = /^[\da-f-]{36}\.json$/i;

/** What an agent's command can't know of its turn. */
export interface SpoolTurn {
  trigger: Turn["trigger"];
  sessionId: number;
}

export interface SpoolParts {
  root: string;
  now(): number;
  /** The turn in which a chat's agent worked at that time. */
  turnOf(chatId: string, time: number): SpoolTurn | undefined;
  /** False when the event can't be queued. */
  queue(type: ProductEvent, props: Record<string, unknown>, options: EventOptions): boolean;
  /** False when what was queued is not on the disk. */
  persist(): Promise<boolean>;
}

/** The name reveals nothing of the account. */
export function spoolFolder(root: string, owner: string): string {
  return join(
    root,
    createHash("sha256")
      .update(owner || "anonymous")
      .digest("hex"),
  );
}

/** Files of an account that is signed out wait until it is back. */
export async function collectSpool(
  { root, now, turnOf, queue, persist }: SpoolParts,
  owner: string,
): Promise<void> {
  const taken: string[] = [];
  for (const each of new Set(["", owner])) {
    const folder = spoolFolder(root, each);
    const names = await readdir(folder).catch(() => []);
    // A hundred files that are no events must not hide those behind them.
    for (const name of names.filter((name) => NAME.test(name)).slice(0, MOST_AT_ONCE)) {
      const path = join(folder, name);
      const event = fieldsOf(parseJson(await readFile(path, "utf8").catch(() => "")));
      const { type, insertId } = event;
      const time = numberOf(event.time);
      const isUsable = isProductEvent(type) && isUuid(insertId) && time > 0;
      const { trigger, sessionId = -1 } = turnOf(textOf(event.chat), time) ?? {};
      const props = { ...fieldsOf(event.props), ...(trigger && { trigger }) };
      if (isUsable && queue(type, props, { insertId, time, owner: each, sessionId })) taken.push(path);
      else await removeOld(path, now());
    }
    for (const name of names) if (!NAME.test(name)) await removeOld(join(folder, name), now());
  }
  if (taken.length > 0 && (await persist())) for (const path of taken) await rm(path, { force: true });
}

/** A command that was ended in the middle has left half a file. */
async function removeOld(path: string, now: number): Promise<void> {
  const status = await stat(path).catch(() => null);
  if (status?.isFile() && now - status.mtimeMs > DAY_MS) await rm(path, { force: true }).catch(() => {});
}
