/** The Help screen: common questions, the user's tickets, and the form for a new one. */
import "./support.css";
import type { SupportTickets } from "../../../common/contract/records/app.ts";
import { h } from "../../design/elements.ts";
import { segmented } from "../../design/segmented.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import { row } from "../../shared/settings-rows.ts";
import { createFaqs } from "./faqs.ts";
import { button, emptyState } from "./support-parts.ts";
import { ticketCards } from "./ticket-cards.ts";
import { CAPPED_NOTE, createTicketForm } from "./ticket-form.ts";

type Tab = "issues" | "tickets";

const OFFER = "Open a ticket and a person on our team will reply, usually within a few hours.";

export const createScreen: CreateScreen = (place, dashboard) => {
  // Without an account service there is no team that reads tickets.
  const hasTeam = !window.zpDash.cloudIsLocal;
  let tab: Tab = "issues";
  let isWriting = false;
  /** Null until the main process has answered. */
  let known: SupportTickets | null = null;
  let lastAsked = 0;

  const hasDictation = () => dashboard.appFeatures?.dictationOffered !== false;
  const faqs = createFaqs({
    meetings: () => dashboard.appFeatures?.meetings === true,
    dictation: hasDictation,
  });
  const drawCards = ticketCards();
  const form = createTicketForm({
    hasDictation,
    leave: () => showTab(tab),
    capped: () => change({ remainingToday: 0 }),
    sent({ ticket, remainingToday }) {
      change({ remainingToday: remainingToday ?? known?.remainingToday ?? null });
      if (ticket && known && !known.error) change({ tickets: [ticket, ...known.tickets] });
      else void loadTickets();
      showTab("tickets");
    },
  });
  const tabs = segmented<Tab>(h("div", { "aria-label": "Help sections" }), {
    options: [
      { value: "issues", label: "Common issues" },
      { value: "tickets", label: "My tickets", count: "" },
    ],
    value: tab,
    onChange: showTab,
  });
  const subtitle = hasTeam
    ? "Find answers fast, or open a ticket and our team will get back to you."
    : "Find answers fast.";
  const tickets = h("div", { class: "help-stack" });
  const writing = h("div", { class: "help-stack" });
  const offer = h("div", { class: "t-group" });
  const head = h(
    "div",
    {},
    h("h2", { class: "t-page-title" }, "Help and support"),
    h("p", { class: "t-page-sub" }, subtitle),
  );
  place.append(h("div", { class: "page help" }, head, tabs.el, faqs.element, tickets, writing, offer));

  const back = button("Back to help", () => showTab(tab), "t-btn--plain t-btn--sm help-back", "chevron-left");
  const toAccount = () => button("Open account settings", () => dashboard.showView("settings", "account"));
  const isCapped = () =>
    known?.signedIn === true && known.remainingToday !== null && known.remainingToday <= 0;

  function showTab(next: Tab): void {
    const wasWriting = isWriting;
    tab = next;
    isWriting = false;
    draw();
    tabs.set(tab, true);
    // The button that was pressed is gone, so the focus goes to the tab.
    if (wasWriting) tabs.el.querySelector<HTMLElement>("[aria-checked=true]")?.focus();
  }

  function openForm(): void {
    isWriting = true;
    draw();
    if (known?.signedIn === false) back.focus();
    else form.open();
  }

  async function loadTickets(): Promise<void> {
    const asked = ++lastAsked;
    const failed = {
      signedIn: true,
      tickets: [],
      remainingToday: null,
      error: "failed",
    };
    const answer = await window.zpDash.helpTickets().catch(() => failed);
    if (asked !== lastAsked) return;
    known = answer;
    draw();
  }

  function change(facts: Partial<SupportTickets>): void {
    known &&= { ...known, ...facts };
    draw();
  }

  function createButton(look: string): HTMLElement {
    return Object.assign(button("Create a ticket", openForm, `t-btn--primary ${look}`), {
      disabled: isCapped(),
    });
  }

  function ticketsPane(): Node[] {
    if (!known) return [];
    if (!known.signedIn)
      return [
        emptyState(
          "person",
          "Sign in to see your tickets",
          "Your tickets and our replies are saved with your Tamsel account.",
          toAccount(),
        ),
      ];
    if (known.error)
      return [
        emptyState(
          "warning",
          "Couldn't load your tickets",
          "Check your connection, then try again.",
          button("Try again", loadTickets),
        ),
      ];
    if (known.tickets.length > 0) return drawCards(known.tickets);
    return [
      emptyState(
        "chat",
        "No tickets yet",
        isCapped() ? CAPPED_NOTE : "When you open a ticket, it shows up here with our reply.",
        createButton("t-btn--lg"),
      ),
    ];
  }

  function draw(): void {
    const hasOwnButton = tab === "tickets" && !known?.error && !known?.tickets.length;
    tabs.el.hidden = isWriting || !hasTeam;
    tabs.setCount("tickets", known?.tickets.length || "");
    faqs.element.hidden = isWriting || tab !== "issues";
    tickets.hidden = isWriting || tab !== "tickets";
    tickets.replaceChildren(...ticketsPane());
    offer.hidden = isWriting || hasOwnButton || !known;
    offer.replaceChildren(
      row({ title: "Still need help?", description: isCapped() ? CAPPED_NOTE : OFFER }, createButton("")),
    );

    writing.hidden = !isWriting;
    if (known?.signedIn === false) {
      const why = "Tickets are tied to your Tamsel account, so our reply reaches you.";
      writing.replaceChildren(back, emptyState("person", "Sign in to open a ticket", why, toAccount()));
    } else if (!form.element.isConnected) writing.replaceChildren(back, form.element);
  }

  return {
    show() {
      isWriting = false;
      draw();
      void faqs.load();
      if (hasTeam) void loadTickets();
    },
    featuresChanged: faqs.draw,
  };
};
