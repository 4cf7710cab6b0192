/** Runs an agent's requests on its chat's own tab, one step after the other, and keeps out of the user's way there. */

import { type OpenPage, siteOf } from "../../common/rules/approvals/approval-browser.ts";
import { type Fields, listOf, textOf } from "../../common/rules/loose-json.ts";
import type { AddressCheck } from "../../common/rules/preview/address.ts";
import { LOOKING_STEPS } from "../../common/rules/rights/looking-steps.ts";
import type { AgentPage } from "../preview/index.ts";
import { changesPage, describeStep, readRequest, type Step } from "./request.ts";
import { type PageAction, runStep } from "./steps.ts";
import { readPage } from "./tab/read-page.ts";
import { StepError, TabSession } from "./tab/tab-session.ts";

export interface BrowserReply {
  /** Every step ran, and the page was read. */
  ok: boolean;
  text: string;
  /** A JPEG in base 64. */
  image?: string;
}

export interface TabOwnerState {
  busy: boolean;
  takenOver: boolean;
}

export interface TabDriver {
  touched(): void;
  control(action: "take-over" | "hand-back"): boolean;
}

export interface EngineNeeds {
  /** The text of `pages/other-sites/agent-browser/in-page.ts`. */
  script: string;
  checkAddress(address: unknown): AddressCheck;
  openTab(chatId: string, url: string, driver: TabDriver): Promise<AgentPage>;
  show(chatId: string, page: AgentPage, state: TabOwnerState): void;
  /** Whether the user is asked before the chat's agent presses anything. */
  isAsking(chatId: string): boolean;
  /** Whether the file is one that the chat's agent may not upload to any site. */
  isClosedFile(chatId: string, path: string): boolean;
}

interface ChatTab {
  session: TabSession;
  /** The requests that are at work in it: an agent may send several at once. */
  running: number;
  takenOver: boolean;
  /** Where the next request may press something: on the site of the user's last yes, or of an address that was opened since. */
  site: string;
  rest?: NodeJS.Timeout;
}

/** One request's part in its chat's tab. */
interface Work {
  readonly chatId: string;
  tab: ChatTab | undefined;
  /** Where the request may press something: on the open page's site, then on each that it opens itself. */
  site: string;
  /** A request that only reads is not shown as work. */
  readonly isSeen: boolean;
}

const MAX_LISTED_ERRORS = 10;
/** After so long without a request, a page that nobody watches rests. */
const REST_MS = 30_000;
const NO_PAGE = 'No page is open for this chat. Start with {"action":"goto","url":"..."}.';
const REFUSAL =
  "REFUSED. The user took over this tab: they clicked or typed in it, or pressed Take over. Do not use the browser again in this turn. Tell the user what you were about to do and ask them to continue; their next message hands the tab back.";
const TAKEN_OVER =
  "The user has taken over this tab. Reading it still works; changing it is refused until they hand it back or send a new message.";

export function createBrowserEngine(needs: EngineNeeds) {
  const { script, checkAddress, openTab, show, isAsking, isClosedFile } = needs;
  const tabs = new Map<string, ChatTab>();
  /** How often the user has stopped each chat. */
  const stops = new Map<string, number>();

  function tabOf(chatId: string): ChatTab | undefined {
    const tab = tabs.get(chatId);
    if (!tab || tab.session.page.isOpen()) return tab;
    tabs.delete(chatId);
    return undefined;
  }

  function tell(chatId: string, { session, running, takenOver }: ChatTab): void {
    if (session.page.isOpen()) show(chatId, session.page, { busy: running > 0, takenOver });
  }

  function setTakenOver(chatId: string, tab: ChatTab | undefined, takenOver: boolean): boolean {
    if (!tab?.session.page.isOpen()) return false;
    if (tab.takenOver !== takenOver) {
      tab.takenOver = takenOver;
      tell(chatId, tab);
    }
    return true;
  }

  async function open(chatId: string, url: string): Promise<ChatTab> {
    // The driver acts on its own tab: two requests at once can open two, of which the chat keeps one.
    const page = await openTab(chatId, url, {
      touched: () => void setTakenOver(chatId, tab, true),
      control: (action) => setTakenOver(chatId, tab, action === "take-over"),
    });
    const tab: ChatTab = { session: new TabSession(page, script), running: 0, takenOver: false, site: "" };
    tab.session.isAgentsTurn = () => tab.running > 0 && !tab.takenOver;
    tabs.set(chatId, tab);
    return tab;
  }

  function join(work: Work, tab: ChatTab): void {
    leave(work);
    work.tab = tab;
    tab.running++;
    clearTimeout(tab.rest);
    tab.session.keepDrawing(true);
    tab.session.page.used();
    if (work.isSeen) tell(work.chatId, tab);
  }

  function leave({ tab, chatId, isSeen }: Work): void {
    if (!tab) return;
    tab.running--;
    tab.session.page.used();
    if (tab.running === 0) tab.rest = setTimeout(() => tab.session.keepDrawing(false), REST_MS).unref();
    if (isSeen) tell(chatId, tab);
  }

  async function run(chatId: string, asked: Fields): Promise<BrowserReply> {
    const request = readRequest(asked);
    if (typeof request === "string") return { ok: false, text: request };
    const { steps, observe } = request;
    const tab = tabOf(chatId);
    const work: Work = { chatId, tab: undefined, site: tab?.site ?? "", isSeen: steps.length > 0 };
    if (tab) join(work, tab);
    try {
      const { lines, ok, isStopped } = await runSteps(work, steps);
      const reply = (more: string[], isOk: boolean, image?: string) => ({
        ok: ok && isOk,
        text: [...lines, ...more].join("\n"),
        image,
      });
      if (isStopped) return reply(["The user stopped this chat."], false);
      const session = sessionOf(work);
      if (!session) return reply([NO_PAGE], steps.length > 0);
      try {
        await session.attach();
      } catch (error) {
        return reply([messageFor(error)], false);
      }
      const read = await readPage(session, observe);
      // A press may have led to another site, where the user's yes doesn't hold. The next request may be a
      // command of the same shell line, so it is refused once. After that the agent may go on there.
      work.tab!.site = ok ? work.site : siteIn(session);
      const errors = steps.some(({ action }) => action === "console") ? [] : errorLines(session);
      const end = work.tab!.takenOver ? ["", TAKEN_OVER] : [];
      return reply([...read.lines, ...errors, ...end], read.ok, read.image);
    } finally {
      leave(work);
    }
  }

  async function runSteps(work: Work, steps: Step[]) {
    const lines: string[] = [];
    const stopsBefore = stops.get(work.chatId);
    for (const [index, step] of steps.entries()) {
      if (stops.get(work.chatId) !== stopsBefore) return { lines, ok: false, isStopped: true };
      const { line, ok } = await runOne(work, step);
      lines.push(`${index + 1}. ${describeStep(step)}: ${line}`);
      if (ok) continue;
      if (index + 1 < steps.length) lines.push(`Steps ${index + 2} to ${steps.length} were not run.`);
      return { lines, ok };
    }
    return { lines, ok: true };
  }

  async function runOne(work: Work, step: Step): Promise<{ line: string; ok: boolean }> {
    if (work.tab?.takenOver && changesPage(step)) return { line: REFUSAL, ok: false };
    const site = siteNotAskedFor(work, step);
    if (site) return { line: `NOT RUN. The page is on ${site} now. Go on there with a new call.`, ok: false };
    const files = listOf(step.paths).map(textOf);
    const closed = files.find((path) => isClosedFile(work.chatId, path));
    if (closed) return { line: `NOT RUN. ${closed} is a key or a login, which no site gets.`, ok: false };
    const since = Date.now();
    const took = () => `(${Date.now() - since} ms)`;
    try {
      const note = await noteOf(work, step, since);
      return { line: `ok ${took()}${note && ` ${note}`}`, ok: true };
    } catch (error) {
      return { line: `FAILED ${took()}: ${messageFor(error)}`, ok: false };
    }
  }

  /** The open page's site if the user has not said yes to it, else empty. A link may have led there. */
  function siteNotAskedFor(work: Work, { action }: Step): string {
    const session = sessionOf(work);
    if (!session || LOOKING_STEPS.includes(action) || !isAsking(work.chatId)) return "";
    const site = siteIn(session);
    // Many sites send their visitors from one name to the other, with or without "www.".
    const [now, asked] = [site, work.site].map((name) => name.replace(/^www\./, ""));
    return now === asked ? "" : site;
  }

  async function noteOf(work: Work, step: Step, since: number): Promise<string> {
    if (step.action === "goto") return goto(work, step.url, since);
    const session = sessionOf(work);
    if (!session) throw new StepError("no page is open for this chat yet; start with a goto step");
    await session.attach();
    return runStep(session, step as Step & { action: PageAction }, since);
  }

  async function goto(work: Work, address: unknown, since: number): Promise<string> {
    const checked = checkAddress(address);
    if (!checked.ok) throw new StepError(checked.error || "that address cannot be opened");
    const isNew = !sessionOf(work);
    if (isNew) join(work, await open(work.chatId, checked.url));
    const { session } = work.tab!;
    work.site = siteOf(checked.url);
    const problem = await session.load(checked.url);
    // A session that connects only now has heard nothing of the load.
    const unseen = await session.attach();
    if (!unseen) await session.untilNavigating(since);
    await session.settle(unseen ? Date.now() : since, { unseen });
    if (problem) throw new StepError(`the page did not load: ${problem}`);
    if (!isNew) return "";
    return session.page.isInSight()
      ? "opened a new tab among this chat's preview tabs; the user sees it when they open this chat"
      : "opened a new tab off screen (the Agents screen is not showing)";
  }

  return {
    run,
    /** The chat's page, for an approval card. `allow` holds only on the site that the card has named. */
    pageOf(chatId: string): (OpenPage & { allow(): void }) | undefined {
      const tab = tabOf(chatId);
      if (!tab) return undefined;
      const { url } = tab.session.page.view.state();
      return {
        url,
        outline: tab.session.linesRead,
        allow() {
          tab.site = siteOf(url);
        },
      };
    },
    /** Called whenever the user writes to the chat. */
    handBack: (chatId: string) => void setTakenOver(chatId, tabOf(chatId), false),
    /** Lets the step that runs finish, and no other begin. */
    stop: (chatId: string) => void stops.set(chatId, (stops.get(chatId) ?? 0) + 1),
    release(chatId: string): void {
      tabOf(chatId)?.session.page.setOwner(null);
      tabs.delete(chatId);
      stops.delete(chatId);
    },
  };
}

function errorLines(session: TabSession): string[] {
  const errors = session.takeErrors();
  if (errors.length === 0) return [];
  const listed = errors.slice(-MAX_LISTED_ERRORS).map(({ kind, text }) => `- ${kind}: ${text}`);
  return ["", `Errors from the page since the last call (${errors.length}):`, ...listed];
}

/** Undefined once the user has closed the tab. */
function sessionOf({ tab }: Work): TabSession | undefined {
  return tab?.session.page.isOpen() ? tab.session : undefined;
}

function siteIn({ page }: TabSession): string {
  return siteOf(page.view.state().url);
}

function messageFor(error: unknown): string {
  const { message } = error as Error;
  return error instanceof StepError ? message : `unexpected error: ${textOf(message)}`;
}
