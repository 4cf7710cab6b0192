/** The user's tickets with their replies. */
import type { SupportTicket } from "../../../common/contract/records/app.ts";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { fullDate } from "../../shared/formats.ts";
import { productEvent } from "../../shared/product-events.ts";
import { button } from "./support-parts.ts";

const STATUSES = new Map([
  ["answered", { label: "Answered", look: "t-badge--accent" }],
  ["resolved", { label: "Resolved", look: "t-badge--accent" }],
  ["closed", { label: "Closed", look: "" }],
  ["in progress", { label: "In progress", look: "t-badge--amber" }],
]);
const OPEN = { label: "Open", look: "" };
const COUNTED_STATUSES = ["open", "closed", "resolved", "pending"];

const statusOf = (ticket: SupportTicket) => ticket.status?.toLowerCase() || "open";

/** Returns the function that draws a list. A ticket is counted as viewed once, however often it is drawn. */
export function ticketCards(): (tickets: SupportTicket[]) => HTMLElement[] {
  const viewed = new Set<unknown>();
  let drawn = new Map<Element, SupportTicket>();
  const sight = new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      const ticket = drawn.get(target);
      if (!isIntersecting || !ticket || viewed.has(ticket.ticketId)) continue;
      viewed.add(ticket.ticketId);
      productEvent("support_ticket_viewed", {
        status: COUNTED_STATUSES.includes(statusOf(ticket)) ? statusOf(ticket) : "unknown",
      });
    }
  });

  return (tickets) => {
    const cards = tickets.map(ticketCard);
    drawn = new Map(cards.map((card, index) => [card, tickets[index]!]));
    sight.disconnect();
    for (const card of cards) sight.observe(card);
    return cards;
  };
}

function ticketCard(ticket: SupportTicket): HTMLElement {
  const { ticketId, subject, message, category, createdAt = "", attachment, response } = ticket;
  const { label, look } = STATUSES.get(statusOf(ticket)) ?? OPEN;
  const number = ticketId ? `#${ticketId}` : "";
  const time = Date.parse(createdAt);
  const date = Number.isNaN(time) ? "" : fullDate(time);
  const facts = [number, category, date].flatMap((fact) => (fact ? h("span", {}, fact) : []));
  return h(
    "article",
    { class: "t-card help-ticket" },
    h(
      "div",
      { class: "help-ticket-head" },
      h("h3", {}, subject || "(no subject)"),
      h("span", { class: `t-badge ${look}` }, label),
    ),
    h("p", {}, message),
    h(
      "div",
      { class: "help-ticket-facts" },
      ...facts,
      attachment && (attachment.url ? viewButton(attachment.url, number) : h("span", {}, "Image attached")),
    ),
    response && h("div", { class: "help-ticket-note" }, h("h4", {}, "Tamsel replied"), h("p", {}, response)),
  );
}

function viewButton(url: string, number: string): HTMLElement {
  const title = number ? `Image for ticket ${number}` : "Ticket image";
  const view = button("View image", () => openViewer(url, title), "t-btn--link t-btn--sm", "image");
  if (number) view.ariaLabel = `View image for ticket ${number}`;
  return view;
}

function openViewer(src: string, title: string): void {
  const failed = () =>
    image.replaceWith(h("p", {}, "Couldn’t load this image. Check your connection, then open it again."));
  const image: HTMLElement = h("img", { referrerpolicy: "no-referrer", alt: title, error: failed, src });
  const close = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn",
      "aria-label": "Close image",
      "data-tip": "Close image",
      click: () => box.close(),
    },
    iconElement("x"),
  );
  const box = dialog.open({ title, body: h("div", {}, close, image), dismissible: true });
  box.el.classList.add("help-viewer");
  close.focus();
}
