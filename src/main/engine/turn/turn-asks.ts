import { browserNote } from "../../../common/rules/approvals/approval-browser.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import { familyOf } from "../../../common/rules/rights/command-families.ts";
import { lineForShell, shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import type { ApprovalRequest } from "../agent-events.ts";
import type { AllowedForChat, StandingRule } from "./allowed-for-chat.ts";
import { whereLinksLead } from "./behind-links.ts";
import type { Turn } from "./turn.ts";
import type { Respond } from "./turn-approvals.ts";
import type { WorkPlace } from "./work-place.ts";

/** A word of a line that the app can't read as a shell would. */
const WORD = /(?:'[^']*'|"[^"]*"|\\.|[^\s;|&<>()'"\\])+/gs;

interface Command {
  line: string;
  folder: string;
}

/** One request of a CLI to act. */
export interface Ask {
  card(): Omit<ApprovalRequest, "requestId" | "cli">;
  /**
   * What a yes for the whole chat would cover now, or null if none is offered. Undefined where the CLI itself
   * remembers such a yes.
   */
  rule?(place: WorkPlace): StandingRule | null | undefined;
  /** The line that the CLI would run, and its folder. If the line only looks, the user isn't asked. */
  command?: Command;
  respond: Respond;
  /** Says no in the user's place. */
  refuse(): void;
}

type OpenAsk = Ask & { approvalId: string };

/** A turn's open cards, by the CLI's id of each request. A CLI waits for ever, so every request gets one answer. */
export class TurnAsks {
  readonly allowed: AllowedForChat;
  readonly #turn: Turn;
  readonly #open = new Map<unknown, OpenAsk>();

  constructor(turn: Turn) {
    this.#turn = turn;
    this.allowed = turn.setup.services.allowed.of(turn.setup);
  }

  get any(): boolean {
    return this.#open.size > 0;
  }

  get place(): WorkPlace {
    const { settings, services } = this.#turn.setup;
    const { home, os } = services.shell;
    const { cwd, addedFolders = [] } = settings;
    const hasPosixShell = os !== "win32";
    return { cwd, addedFolders, home, hasPosixShell, page: settings.openPage?.() };
  }

  has(id: unknown): boolean {
    return this.#open.has(id);
  }

  ask(id: unknown, ask: Ask): void {
    const page = this.#turn.setup.settings.openPage?.();
    const respond: Respond = (decision, message) => {
      const sent = ask.respond(decision, message);
      if (sent === "allow" || sent === "session") page?.allow();
      return sent;
    };
    // Noted before the card is shown, because a listener may answer before the card's id is known here.
    const open = { ...ask, respond, approvalId: "" };
    this.#open.set(id, open);
    if (this.#turn.setup.settings.shellLooks && ask.command) void this.#judge(id, open);
    else this.#decide(id, open);
  }

  async #judge(id: unknown, open: OpenAsk): Promise<void> {
    const { settings } = this.#turn.setup;
    const { command } = open;
    // `lineFor` returns the same line only if that is harmless in a shell that reads it as the app does.
    const line =
      command &&
      this.place.hasPosixShell &&
      (await settings.shellLooks?.lineFor(command.line, command.folder).catch(() => ""));
    // Meanwhile the CLI may have taken its request back, or the turn may be over.
    if (this.#open.get(id) !== open) return;
    this.#decide(id, open, Boolean(line) && line === command?.line);
  }

  #decide(id: unknown, open: OpenAsk, onlyLooks = false): void {
    const { stopped } = this.#turn;
    const rule = open.rule?.(this.place);
    if (!stopped && !onlyLooks && !(rule && this.allowed.has(rule))) {
      this.#show(id, open, rule);
      return;
    }
    this.#open.delete(id);
    open.respond(stopped ? "cancel" : "allow", "");
  }

  #show(id: unknown, open: OpenAsk, rule: StandingRule | null | undefined): void {
    const { approvals, setup } = this.#turn;
    const { cwd, maskSecrets } = setup.settings;
    const asked = open.card();
    const standing = rule === undefined ? {} : { canSession: rule !== null, sessionRule: rule?.words };
    const words = asked.kind === "command" ? wordsOf(asked.detail) : [];
    const links = textOf(maskSecrets(whereLinksLead(asked, words, cwd)));
    const page = textOf(maskSecrets(browserNote(asked.detail, this.place.page)));
    const note = [links, page, asked.note].filter(Boolean).join("\n");
    const card = { ...asked, ...standing, ...(note && { note }), cli: setup.choice.cli };
    open.approvalId = approvals.openApproval(card, (decision, message) => {
      this.#open.delete(id);
      const sent = open.respond(decision, message);
      if (rule && sent === "session") {
        this.allowed.add(rule);
        this.#allowCovered();
      }
      return sent;
    });
  }

  /** Closes open cards that the user's new yes covers: other agents may have asked for the same. */
  #allowCovered(): void {
    for (const open of [...this.#open.values()]) {
      const asked = open.approvalId && open.rule?.(this.place);
      if (asked && this.allowed.has(asked)) this.#turn.approvals.answerApproval(open.approvalId, "allow", "");
    }
  }

  /** The CLI took its request back, or settled it itself. */
  withdraw(id: unknown): void {
    const open = this.#open.get(id);
    this.#open.delete(id);
    if (open) this.#turn.approvals.withdrawApproval(open.approvalId);
  }

  /** Refuses what is open when the turn is over: a background agent that asked goes on without it. */
  refuseAll(): void {
    for (const [id, { refuse }] of this.#open) {
      refuse();
      this.withdraw(id);
    }
  }
}

/** The words by which a line may name what it runs: `a.sh` in `sh a.sh`, and none in `git add a.sh`. */
function wordsOf(line: string): string[] {
  const commands = shellCommands(lineForShell(line));
  // Without the program's own name, which is often a link: that of a project's own Python always is.
  if (commands) return commands.flatMap(({ words }) => familyOf(words)?.files ?? words.slice(1));
  return (line.match(WORD) ?? []).map((word) => word.replaceAll(/['"\\]/g, ""));
}
