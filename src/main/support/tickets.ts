/** Support tickets. Neither operation rejects. */

import type { CloudAnswer, SupportTicket, SupportTickets } from "../../common/contract/records/app.ts";
import { type Fields, fieldsOf, isFields, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { TICKET_ATTACH_MAX_BYTES, TICKET_ATTACH_TYPES } from "../../common/rules/support/ticket-images.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { statusOf } from "../cloud/index.ts";
import { ask, remainingIn, type SupportCloud, upload } from "./support-calls.ts";

type Created = CloudAnswer<{ ticket: SupportTicket | null; remainingToday: number | null; emailed: boolean }>;

export async function listTickets(cloud: SupportCloud): Promise<SupportTickets> {
  if (!(await cloud.auth.getValidSession())) return { signedIn: false, tickets: [], remainingToday: 0 };
  try {
    const answer = await ask(cloud, "/support/tickets");
    const tickets = recordsOf(answer.tickets).map((ticket) => ticketFrom(cloud, ticket));
    return { signedIn: true, tickets, remainingToday: remainingIn(answer) };
  } catch (error) {
    return {
      signedIn: true,
      tickets: [],
      remainingToday: null,
      error: messageOf(error) || "unreachable",
    };
  }
}

export async function createTicket(
  { analytics }: Host,
  cloud: SupportCloud,
  sent: unknown,
): Promise<Created> {
  const { subject, message, attachment, ...rest } = fieldsOf(sent);
  const kind = { priority: textOf(rest.priority) || "Normal", category: textOf(rest.category) || "Other" };
  const image = imageIn(fieldsOf(attachment));
  const fault = image && faultOf(image);
  if (fault) return { ok: false, error: fault };

  let attachmentKey: string | undefined;
  try {
    if (image) attachmentKey = await upload(cloud, "/support/ticket/attachment", image.bytes, image.type);
  } catch (error) {
    const why = "Could not upload the image. Check your connection and try again, or remove it.";
    return { ok: false, error: why, status: statusOf(error) };
  }
  try {
    const body = { subject: textOf(subject), message: textOf(message), ...kind, attachmentKey };
    const answer = await ask(cloud, "/support/ticket", body);
    // The sign-in page of a public network answers 200 too. That must not empty the form.
    if (answer.ok !== true && !isFields(answer.ticket)) return { ok: false, error: "", status: 0 };
    analytics.track("support_ticket_created", { ...kind, attached: image !== null });
    const ticket = isFields(answer.ticket) ? ticketFrom(cloud, answer.ticket) : null;
    return { ok: true, ticket, remainingToday: remainingIn(answer), emailed: answer.emailed === true };
  } catch (error) {
    return { ok: false, error: messageOf(error), status: statusOf(error) };
  }
}

function imageIn({ bytes, type }: Fields): { bytes: Uint8Array; type: string } | null {
  if (!(bytes instanceof Uint8Array || bytes instanceof ArrayBuffer)) return null;
  return { bytes: new Uint8Array(bytes), type: textOf(type).toLowerCase() };
}

function faultOf({ bytes, type }: { bytes: Uint8Array; type: string }): string {
  if (bytes.length === 0) return "The attached image is empty. Remove it or pick another one.";
  if (bytes.length > TICKET_ATTACH_MAX_BYTES) return "Images can be up to 5 MB. Pick a smaller one.";
  return TICKET_ATTACH_TYPES.includes(type) ? "" : "Only PNG, JPEG, WebP, or GIF images can be attached.";
}

/** The page loads whatever address it is given, so one that is not the storage's is taken out here. */
function ticketFrom({ config }: SupportCloud, sent: Fields): SupportTicket {
  const texts = ["ticketId", "subject", "message", "status", "category", "createdAt", "response"];
  const url = textOf(fieldsOf(sent.attachment).url);
  return {
    ...Object.fromEntries(texts.map((name) => [name, textOf(sent[name])])),
    ...(isFields(sent.attachment) && {
      attachment: isViewAddress(url, config.attachmentHost) ? { url } : {},
    }),
  };
}

function isViewAddress(address: string, storageHost: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== "https:" || !storageHost) return false;
  return `.${url.hostname}`.endsWith(`.${storageHost}`) && url.pathname.startsWith("/tickets/");
}
