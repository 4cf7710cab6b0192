import { readFile, stat } from "node:fs/promises";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { type Cloud, HttpError, putPresigned } from "../../cloud/index.ts";
import type { StoredReport } from "./error-outbox.ts";

/** Resolves also when an earlier attempt had arrived and only its answer was lost. */
export async function uploadErrorReport(
  { auth, cloudFetch }: Pick<Cloud, "auth" | "cloudFetch">,
  report: StoredReport,
  dump: string | null,
  signal: AbortSignal,
): Promise<void> {
  const session = await auth.getValidSession();
  if (!session) throw new HttpError("not signed in", 401);
  const token = session.accessToken;
  const packed = await promisify(gzip)(JSON.stringify(report), { level: 6 });
  const file = dump ? await stat(dump).catch(() => null) : null;
  const minidump = dump && file?.isFile() ? await readFile(dump) : null;

  const { reportId, fingerprint, source, severity, occurredAt } = report;
  const { appVersion, osVersion } = fieldsOf(report.context);
  const sizes = { reportBytes: packed.length, minidumpBytes: minidump?.length ?? 0 };
  const answer = await cloudFetch("POST", "/me/errors/init", {
    token,
    signal,
    body: {
      reportId,
      fingerprint,
      source,
      severity,
      occurredAt,
      appVersion,
      osVersion,
      hasMinidump: minidump !== null,
      ...sizes,
    },
  });
  if (answer.alreadyCompleted === true) return;

  const reportUrl = textOf(answer.reportUploadUrl || answer.uploadUrl);
  if (!reportUrl) throw new Error("error upload URL missing");
  const json = { "content-type": "application/json", "content-encoding": "gzip" };
  await putPresigned(reportUrl, packed, { headers: json, signal });
  if (minidump) {
    const dumpUrl = textOf(answer.minidumpUploadUrl || answer.dumpUploadUrl);
    if (!dumpUrl) throw new Error("minidump upload URL missing");
    await putPresigned(dumpUrl, minidump, {
      headers: { "content-type": "application/octet-stream" },
      signal,
    });
  }
  await cloudFetch("POST", `/me/errors/${encodeURIComponent(reportId)}/complete`, {
    token,
    signal,
    body: sizes,
  });
}
