/** Plays what only a service on the internet has: Google's consent, a support team, and storage behind signed addresses. */
import { createHash, randomUUID } from "node:crypto";
import type { AccountUser } from "../common/contract/records/app.ts";
import { type Fields, numberOf, recordsOf, textOf } from "../common/rules/loose-json.ts";
import { stateOf } from "../main/cloud/google-sign-in.ts";
import { ok, type Reply, refuse } from "./replies.ts";
import type { Call, CloudService } from "./service.ts";

export interface SignedFor {
  bytes: number;
  type: string;
  /** In base64. Only some uploads are signed for their content. */
  sha256?: string;
}

export function createInternetService(service: () => CloudService) {
  const signed = new Map<string, SignedFor>();
  const uploaded = new Set<string>();
  /** Each account's support tickets, newest first. */
  const tickets = new Map<string, Fields[]>();
  /** The upload that each error report waits for. */
  const reports = new Map<unknown, string>();
  /** The e-mail address that has agreed in the browser, by the `state` that the app made up for it. */
  const consents = new Map<unknown, string>();
  /** What an admin has turned on, by e-mail address. */
  const features = new Map<string, Fields>();

  /** The path that takes this upload. */
  function presign(upload: SignedFor): string {
    const path = `/storage/${randomUUID()}`;
    signed.set(path, upload);
    return path;
  }

  const urlOf = (path: string) => service().url + path;

  function uploadFor(size: unknown, type: string): Reply {
    const key = presign({ bytes: numberOf(size), type });
    return ok({ uploadUrl: urlOf(key), key });
  }

  /** As the real storage, it takes exactly what an address was signed for. */
  function put({ path, headers, content }: Call): Reply {
    if (headers.authorization || headers["x-api-key"])
      return refuse(400, "Only one way of signing is allowed");
    const upload = signed.get(path);
    const fits =
      upload !== undefined &&
      headers["content-length"] === String(upload.bytes) &&
      headers["content-type"] === upload.type &&
      headers["x-amz-checksum-sha256"] === upload.sha256 &&
      (!upload.sha256 || createHash("sha256").update(content).digest("base64") === upload.sha256);
    if (!fits) return refuse(403, "The signature does not match");
    uploaded.add(path);
    return { status: 200 };
  }

  /** The tokens go only to a caller that knows the secret from which `state` was made. */
  function exchange({ state, secret }: Fields): Reply {
    const { accounts } = service();
    const email = stateOf(textOf(secret)) === state && consents.get(state);
    if (!email) return ok({ pending: true });
    consents.delete(state);
    const isNewAccount = !accounts.has(email);
    const tokens = accounts.admit(email);
    return ok({ ...tokens, user: { ...tokens.user, isNewAccount } });
  }

  const routes: Record<string, (body: Fields, user: AccountUser) => Reply | undefined> = {
    "POST /me/usage"({ hours }, { email }) {
      const hoursAccepted = recordsOf(hours).map(({ hour }) => hour);
      return features.has(email) ? ok({ features: features.get(email), hoursAccepted }) : undefined;
    },
    "GET /support/tickets": (_, { sub }) => ok({ tickets: tickets.get(sub) ?? [] }),
    "POST /support/ticket/attachment": ({ size, contentType }) => uploadFor(size, textOf(contentType)),
    "POST /support/ticket"({ attachmentKey, ...written }, { sub }) {
      if (attachmentKey && !uploaded.has(textOf(attachmentKey)))
        return refuse(400, "The image was not uploaded.");
      const earlier = tickets.get(sub) ?? [];
      const attachment = attachmentKey ? {} : undefined;
      const ticket = { ...written, ticketId: earlier.length + 1, status: "open", attachment };
      tickets.set(sub, [ticket, ...earlier]);
      return ok({ ok: true, emailed: false, ticket });
    },
    "POST /support/logs/attachment": ({ size }) => uploadFor(size, "application/gzip"),
    "POST /support/logs": ({ key }) =>
      uploaded.has(textOf(key)) ? ok({ ok: true }) : refuse(400, "The logs were not uploaded."),
    "POST /me/errors/init"({ reportId, reportBytes, minidumpBytes }) {
      const report = presign({ bytes: numberOf(reportBytes), type: "application/json" });
      const dump = presign({ bytes: numberOf(minidumpBytes), type: "application/octet-stream" });
      reports.set(reportId, report);
      return ok({ reportUploadUrl: urlOf(report), minidumpUploadUrl: urlOf(dump) });
    },
  };

  return {
    features,
    expects: (path: string) => signed.has(path),
    uploadAddress: (upload: SignedFor) => urlOf(presign(upload)),

    /** Undefined for what the service answers itself. */
    answer(call: Call): Reply | undefined {
      const { method, path, query, headers, body } = call;
      if (signed.has(path)) return put(call);
      if (path === "/auth/exchange") return exchange(body);
      if (path === "/google/auth/callback") {
        consents.set(query.get("state"), query.get("email") ?? "sam.lee@example.com");
        return { status: 200 };
      }
      const reportId = /^\/me\/errors\/([\w-]+)\/complete$/.exec(path)?.[1];
      const route = routes[`${method} ${path}`];
      if (!route && !reportId) return undefined;
      const user = service().accounts.userOf(headers.authorization?.replace(/^Bearer /, "") ?? "");
      if (!user) return refuse(401, "Unauthorized");
      if (route) return route(body, user);
      return uploaded.has(reports.get(reportId) ?? "")
        ? ok({ ok: true })
        : refuse(400, "The report was not uploaded.");
    },
  };
}
