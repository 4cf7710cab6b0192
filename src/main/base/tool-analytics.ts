/**
 * An agent's commands run as processes of their own, without the app's keys. What they count they leave as one small
 * file each, in a folder that the chat's variables name, and the app collects it.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, renameSync, writeFileSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import type { ProductEvent } from "../../common/rules/analytics/events.ts";
import { cleanProperties } from "../../common/rules/analytics/values.ts";
import type { Environment } from "./system.ts";

/** With so many files, nothing more is counted. The app may be closed for weeks, and collect none. */
const MOST_FILES = 2000;

export interface SpoolEvent {
  type: ProductEvent;
  props: Record<string, unknown>;
  insertId: string;
  time: number;
  /** The id of the chat whose agent ran the command. */
  chat: string;
}

/**
 * The variables for a chat's commands. They don't name the turn, since an agent's process is kept only while
 * its variables stay alike.
 */
export function spoolVariables(folder: string, cli: string, chatId: string): Record<string, string> {
  return { TAMSEL_ANALYTICS_SPOOL: folder, TAMSEL_ANALYTICS_CLI: cli, TAMSEL_ANALYTICS_CHAT: chatId };
}

/** Does nothing outside a chat's turn. Whatever goes wrong, the command goes on. */
export function countFromTool(
  env: Environment,
  type: ProductEvent,
  given: Record<string, unknown> = {},
): void {
  const folder = env.TAMSEL_ANALYTICS_SPOOL;
  if (!folder || !isAbsolute(folder)) return;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (readdirSync(folder).length >= MOST_FILES) return;
    const common = { source: "desktop_app", surface: "cli", trigger: "agent", cli: env.TAMSEL_ANALYTICS_CLI };
    const props = cleanProperties(type, { ...common, ...given });
    if (!props) return;
    const chat = env.TAMSEL_ANALYTICS_CHAT ?? "";
    const event: SpoolEvent = { type, props, insertId: randomUUID(), time: Date.now(), chat };
    const file = join(folder, event.insertId);
    writeFileSync(`${file}.tmp`, JSON.stringify(event), { mode: 0o600 });
    // A reader never meets half a file.
    renameSync(`${file}.tmp`, `${file}.json`);
  } catch {
    // The disk is full, or the folder isn't ours.
  }
}
