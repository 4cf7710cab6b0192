import type { ChatAddress } from "../../../../common/contract/records/chat.ts";
import type { ChangedTurn } from "../../../../common/contract/records/outputs.ts";
import { codeFirst } from "../../../../common/rules/preview/diff-layout.ts";
import { type ChangedFile, changedFile } from "./changed-file.ts";

/** Selects all turns, in place of one turn's `metaId`. */
export const ALL = "all";

/** To draw all files of a change to a thousand would hold up the window for seconds. */
const DRAWN_AT_ONCE = 50;

export interface ChangesLook {
  isSplit(): boolean;
  /** A file was folded or unfolded. */
  onFold(): void;
}

interface ReadTurn {
  note: string;
  files: ChangedFile[];
  failed: boolean;
}

/** What the Changes tab shows of one chat: its turns, the chosen one, and the files that were read of them. */
export class ShownChanges {
  readonly address: ChatAddress;
  readonly #look: ChangesLook;
  readonly #read = new Map<string, ReadTurn>();
  turns: ChangedTurn[] = [];
  /** A turn's `metaId`, or `ALL`. */
  selected = "";
  /** The user has chosen a turn, so the tab no longer moves on to the newest. */
  #isPinned = false;

  constructor(address: ChatAddress, look: ChangesLook) {
    this.address = address;
    this.#look = look;
  }

  isOf({ chatId, repoPath }: ChatAddress): boolean {
    return chatId === this.address.chatId && repoPath === this.address.repoPath;
  }

  isListed(metaId: string): boolean {
    return this.turns.some((turn) => turn.metaId === metaId);
  }

  select(metaId: string, byUser: boolean): void {
    this.selected = metaId;
    this.#isPinned ||= byUser;
  }

  /** The turn to show after the list was read anew. */
  next(): string {
    const stays = this.selected === ALL || (this.#isPinned && this.isListed(this.selected));
    return stays ? this.selected : (this.turns[0]?.metaId ?? "");
  }

  shownTurns(): ChangedTurn[] {
    return this.turns.filter(({ metaId }) => [ALL, metaId].includes(this.selected));
  }

  shownFiles(): ChangedFile[] {
    return this.shownTurns().flatMap(({ metaId }) => this.of(metaId).files);
  }

  allFiles(): ChangedFile[] {
    return [...this.#read.values()].flatMap(({ files }) => files);
  }

  of(metaId: string): Pick<ReadTurn, "note" | "files"> {
    return this.#read.get(metaId) ?? { note: "", files: [] };
  }

  /** The shown turns whose changes are still to be read. One that failed is read again each time. */
  unread(): string[] {
    const unread = this.shownTurns().filter(({ metaId }) => this.#read.get(metaId)?.failed ?? true);
    return unread.map(({ metaId }) => metaId);
  }

  async read(metaId: string): Promise<void> {
    const { address } = this;
    const answer = await window.zpAgent.turnChangesRead({ ...address, metaId }).catch(() => null);
    if (!answer?.ok) {
      const note = answer?.error || "The changes for this turn could not be read.";
      this.#read.set(metaId, { note, files: [], failed: true });
      return;
    }
    const before = this.shownFiles().length;
    const files = codeFirst(answer.files).map((file, at) =>
      changedFile(file, {
        ...this.#look,
        isFar: before + at >= DRAWN_AT_ONCE,
        async readLines(from, to) {
          const lines = { ...address, metaId, path: file.path, from, to };
          const read = await window.zpAgent.turnChangesLines(lines).catch(() => null);
          return read?.ok ? read.lines : null;
        },
      }),
    );
    const onlyReported = answer.refusal
      ? `Only the edits the agent reported are shown. ${answer.refusal}`
      : "This folder is not a Git repository, so only the edits the agent reported are shown.";
    const note = answer.source === "edits" ? onlyReported : "";
    this.#read.set(metaId, { note, files, failed: false });
  }
}
