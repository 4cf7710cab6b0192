/** Error reports. Nobody reads them, so the latest few are kept in their account's folder, and no dump of any memory is. */
import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import type { AccountUser } from "../common/contract/records/app.ts";
import { type Fields, numberOf, textOf } from "../common/rules/loose-json.ts";
import { writeWhole } from "../main/base/files/whole-file.ts";
import { ok, type Reply, refuse } from "./replies.ts";
import type { Storage } from "./storage.ts";

const MOST_REPORTS = 20;
const MOST_REPORT_BYTES = 5 * 1024 * 1024;
const MOST_DUMP_BYTES = 20 * 1024 * 1024;
const REPORT_ID = /^[\da-f-]{36}$/;

export interface ErrorDeskParts {
  folderOf(user: AccountUser): string;
  storage: Storage;
  url(): string;
}

export function createErrorDesk({ folderOf, storage, url }: ErrorDeskParts) {
  const waiting = new Map<string, { report: string; dump: string }>();

  function keep(user: AccountUser, reportId: string, content: Buffer): void {
    const folder = join(folderOf(user), "errors");
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeWhole(join(folder, `${reportId}.json.gz`), content, { ownerOnly: true });
    const byAge = readdirSync(folder)
      .map((name) => ({ path: join(folder, name), at: statSync(join(folder, name)).mtimeMs }))
      .sort((one, other) => other.at - one.at);
    for (const { path } of byAge.slice(MOST_REPORTS)) rmSync(path);
  }

  const routes: Record<string, (body: Fields, user: AccountUser) => Reply> = {
    "POST /me/errors/init"({ reportId, reportBytes, minidumpBytes }) {
      const sizes = { report: numberOf(reportBytes), dump: numberOf(minidumpBytes) };
      const fits = sizes.report > 0 && sizes.report <= MOST_REPORT_BYTES && sizes.dump <= MOST_DUMP_BYTES;
      if (!REPORT_ID.test(textOf(reportId)) || !fits) return refuse(400, "That is no report.");
      const report = storage.presign({ bytes: sizes.report, type: "application/json" });
      const dump = sizes.dump ? storage.presign({ bytes: sizes.dump, type: "application/octet-stream" }) : "";
      waiting.set(textOf(reportId), { report, dump });
      return ok({ reportUploadUrl: url() + report, minidumpUploadUrl: dump && url() + dump });
    },
    "POST /me/errors/complete"({ reportId }, user) {
      const sent = waiting.get(textOf(reportId));
      const report = sent && storage.take(sent.report);
      waiting.delete(textOf(reportId));
      if (sent?.dump) storage.take(sent.dump);
      if (!report) return refuse(400, "The report was not uploaded.");
      keep(user, textOf(reportId), report.content);
      return ok({ ok: true });
    },
  };
  return { routes };
}
