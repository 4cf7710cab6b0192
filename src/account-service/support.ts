/** Tickets, logs and error reports. Nobody reads them, so each is kept in its account's folder, and the answer says where. */
import { mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { AccountUser } from "../common/contract/records/app.ts";
import { type Fields, fieldsOf, numberOf, textOf } from "../common/rules/loose-json.ts";
import { TICKET_ATTACH_MAX_BYTES, TICKET_ATTACH_TYPES } from "../common/rules/support/ticket-images.ts";
import type { Clock } from "../main/base/clock.ts";
import { readJsonFile, writeWhole } from "../main/base/files/whole-file.ts";
import { createErrorDesk } from "./error-desk.ts";
import { ok, type Reply, refuse } from "./replies.ts";
import type { Storage } from "./storage.ts";

const LOGS_MAX_BYTES = 8 * 1024 * 1024;
const PRIVATE = { ownerOnly: true };

export interface SupportParts {
  folder(): string;
  clock: Clock;
  storage: Storage;
  /** The service's own address. */
  url(): string;
}

export type Support = ReturnType<typeof createSupport>;

export function createSupport({ folder, clock, storage, url }: SupportParts) {
  const folderOf = (user: AccountUser) => join(folder(), user.sub);

  /** Newest first. */
  function ticketsOf(user: AccountUser): Fields[] {
    mkdirSync(folderOf(user), { recursive: true, mode: 0o700 });
    return readdirSync(folderOf(user))
      .filter((name) => /^ticket-\d+\.json$/.test(name))
      .map((name): Fields => {
        const keptAt = join(folderOf(user), name);
        const found = readJsonFile(keptAt);
        return {
          ...fieldsOf(found.state === "read" && found.value),
          ticketId: Number(/\d+/.exec(name)),
          keptAt,
        };
      })
      .sort((one, other) => numberOf(other.ticketId) - numberOf(one.ticketId));
  }

  function presign(size: unknown, mostBytes: number, type: string): Reply {
    const bytes = numberOf(size);
    if (bytes < 1 || bytes > mostBytes) return refuse(400, "That file is empty or too large.");
    const key = storage.presign({ bytes, type });
    return ok({ uploadUrl: url() + key, key });
  }

  const routes: Record<string, (body: Fields, user: AccountUser) => Reply> = {
    "GET /support/tickets": (_, user) => ok({ tickets: ticketsOf(user) }),
    "POST /support/ticket/attachment": ({ size, contentType }) =>
      TICKET_ATTACH_TYPES.includes(textOf(contentType))
        ? presign(size, TICKET_ATTACH_MAX_BYTES, textOf(contentType))
        : refuse(400, "That is no image."),
    "POST /support/ticket"({ subject, message, priority, category, attachmentKey }, user) {
      if (!textOf(subject).trim() || !textOf(message).trim())
        return refuse(400, "A ticket needs a subject and a description.");
      const image = storage.take(textOf(attachmentKey));
      if (attachmentKey && !image) return refuse(400, "The image was not uploaded.");
      const ticketId = numberOf(ticketsOf(user)[0]?.ticketId) + 1;
      const stem = join(folderOf(user), `ticket-${ticketId}`);
      const attachment = image && { file: `${stem}.${image.type.split("/")[1]}` };
      const createdAt = new Date(clock.now()).toISOString();
      const ticket = {
        ticketId,
        subject,
        message,
        priority,
        category,
        status: "open",
        createdAt,
        attachment,
      };
      if (image && attachment) writeWhole(attachment.file, image.content, PRIVATE);
      writeWhole(`${stem}.json`, JSON.stringify(ticket, null, 2), PRIVATE);
      return ok({ ok: true, emailed: false, ticket: { ...ticket, keptAt: `${stem}.json` } });
    },
    "POST /support/logs/attachment": ({ size }) => presign(size, LOGS_MAX_BYTES, "application/gzip"),
    "POST /support/logs"({ key }, user) {
      const bundle = storage.take(textOf(key));
      if (!bundle) return refuse(400, "The logs were not uploaded.");
      const keptAt = join(
        folderOf(user),
        `logs-${new Date(clock.now()).toISOString().replaceAll(/[:.]/g, "-")}.txt.gz`,
      );
      writeWhole(keptAt, bundle.content, PRIVATE);
      return ok({ ok: true, emailed: false, keptAt });
    },
  };

  const errors = createErrorDesk({ folderOf, storage, url });
  return {
    routes: { ...routes, ...errors.routes },
    forget: (user: AccountUser) => rmSync(folderOf(user), { recursive: true, force: true }),
  };
}
