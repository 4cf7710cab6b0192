import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { SupportTickets } from "../../../common/contract/records/app.ts";
import { bridge, control, openDashboard, seen, texts } from "../settings/settings.fixture.ts";

const FAQS = [
  { id: 1, cat: "Agents", q: "What is an agent?", a: "A program that writes <b>code</b>." },
  { id: 2, cat: "Meetings", q: "How do I record?", a: "Accept the offer." },
  { id: 3, cat: "Privacy", q: "What leaves my computer?", a: "Counts of what you use." },
  {
    id: 4,
    cat: "Accuracy",
    q: "How do I teach it a name?",
    a: "In the Dictionary.",
    needs: "dictation" as const,
  },
  {
    id: 5,
    cat: "Dictation",
    q: "Why is nothing typed?",
    a: "System Settings.",
    needs: "macOS dictation" as const,
  },
];
const TICKET = {
  ticketId: 7,
  subject: "It hangs",
  message: "After a minute.",
  category: "Agents",
  createdAt: "2026-03-05T12:00:00Z",
};

async function openHelp(tickets: Partial<SupportTickets> = {}) {
  const frame = await openDashboard();
  bridge.answer("helpFaqs", () => FAQS);
  bridge.answer("helpTickets", () => ({
    signedIn: true,
    tickets: [],
    remainingToday: null,
    ...tickets,
  }));
  await frame.showView("help");
  await until(() => seen(".help-faq").length > 0 && seen(".help .settings-row").length > 0);
  return frame;
}

const questions = () => texts("summary > span");
const toTickets = () => person.click(seen(".help [data-value=tickets]")[0]!);

async function writeTicket(): Promise<void> {
  await person.click(control("Create a ticket"));
  await person.type("It hangs");
  assert.ok(control("Send ticket").disabled);
  await person.press("Tab");
  await person.type(" After a minute. ");
}

function pick(size: number, type = "image/png"): void {
  const files = new DataTransfer();
  files.items.add(new File([new Uint8Array(size)], "shot.png", { type }));
  Object.assign(document.querySelector("input[type=file]")!, { files: files.files }).dispatchEvent(
    new Event("change"),
  );
}

test("questions are found by their answers and topics, and those of Meetings only while it is on", async () => {
  const frame = await openHelp();
  assert.deepEqual([texts(".t-pill"), texts("[open] > p")], [["All", "Agents", "Privacy"], [FAQS[0]!.a]]);
  await assertAccessible("the questions");
  await picture("help-questions");
  frame.applyAppFeatures({ meetings: true });
  await person.click(control("Meetings", ".help"));
  assert.deepEqual(texts("[open] > p"), ["Accept the offer."]);
  frame.applyAppFeatures({ meetings: false });
  await person.click(control("Search help articles"));
  await person.type("COUNTS");
  assert.deepEqual(questions(), ["What leaves my computer?"]);
  await person.type("x".repeat(60));
  assert.deepEqual(texts(".t-empty__title"), [`No results for “COUNTS${"x".repeat(41)}…”`]);
});

test("questions about dictation, and about a Mac's own settings, are shown where they apply", async () => {
  const frame = await openHelp();
  assert.equal(questions().length, 2);
  frame.applyAppFeatures({ dictationOffered: true });
  assert.equal(questions().at(-1), "How do I teach it a name?");
  Object.assign(window.zpDash, { platform: "darwin" });
  frame.applyAppFeatures({ dictationOffered: true });
  assert.equal(questions().at(-1), "Why is nothing typed?");
});

test("a failed send keeps what was typed and picked, and a good one puts the ticket on top", async () => {
  const attachment = { url: "https://app.tamsel.invalid/tickets/none.png" };
  await openHelp({
    tickets: [{ ...TICKET, ticketId: 6, status: "ANSWERED", response: "Try 1.2.4.", attachment }],
  });
  await writeTicket();
  pick(10);
  await until(() => seen(".help-preview").length > 0);
  pick(5 * 1024 * 1024 + 1);
  await until(() => texts(".t-inline-err")[0] === "That image is 5.0 MB. Pick one up to 5 MB.");
  bridge.answer("helpCreateTicket", () => ({ ok: false, error: "connect ECONNREFUSED" }));
  await person.click(control("Send ticket"));
  await until(() => texts(".t-inline-err")[1]?.startsWith("Couldn’t send the ticket."));
  await assertAccessible("the form");
  await picture("help-form");

  bridge.answer("helpCreateTicket", () => ({ ok: true, ticket: TICKET, remainingToday: 0, emailed: true }));
  await person.click(control("Send ticket"));
  await until(() => texts(".t-badge").join() === "Open,Answered");
  const [sent] = bridge.calls("helpCreateTicket")[1]!;
  assert.deepEqual(
    [sent.message, sent.category, sent.attachment?.bytes.length],
    ["After a minute.", "Agents", 10],
  );
  assert.deepEqual([texts(".t-seg__count"), control("Create a ticket").disabled], [["2"], true]);
  await assertAccessible("the tickets");
  await picture("help-tickets");

  await person.click(control("View image for ticket #6"));
  await until(() => texts(".help-viewer p")[0]?.startsWith("Couldn’t load this image."));
  await person.press("Escape");
  assert.equal(document.activeElement, control("View image for ticket #6"));
});

test("where nobody would read a ticket, none is offered", async () => {
  const frame = await openDashboard({ prepare: () => Object.assign(window.zpDash, { cloudIsLocal: true }) });
  bridge.answer("helpFaqs", () => [...FAQS, { ...FAQS[0]!, q: "Who helps me?", needs: "support team" }]);
  await frame.showView("help");
  await until(() => questions().length > 0);
  assert.ok(!/Who helps me|ticket|helpful/.test(texts(".help :not(:has(*))").join()));
  await picture("help-without-team");
});

test("a list that can't be read is not called empty, and can be tried again", async () => {
  await openHelp({ error: "timeout" });
  await toTickets();
  assert.deepEqual(
    [texts(".t-empty__title"), control("Create a ticket").disabled],
    [["Couldn't load your tickets"], false],
  );
  bridge.answer("helpTickets", () => ({ signedIn: true, tickets: [], remainingToday: 2 }));
  await person.click(control("Try again"));
  await until(() => texts(".t-empty__title")[0] === "No tickets yet");
});

test("signed out, the form gives way to the Account section", async () => {
  await openHelp({ signedIn: false, remainingToday: 0 });
  await person.click(control("Create a ticket"));
  await person.click(control("Open account settings"));
  await until(() => texts("h2")[0] === "Account");
});
