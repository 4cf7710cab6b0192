/** What chats changed and made: the record of each turn's changes, and a chat's artifacts. Each is loaded on first use. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { answerWith, type PageRegistry, refusalOf } from "../base/page-registry.ts";
import { addressOf, type Chats } from "../chats/index.ts";
import type { Projects } from "../projects/index.ts";
import type { Terminals } from "../terminals/index.ts";
import type { TurnHooks, TurnParticipant, Turns } from "../turns/index.ts";
import type { TurnSnapshot } from "./changes/collect.ts";
import type { ChangedRepository } from "./changes/whole-change.ts";

export type { ChangedRepository, TurnSnapshot };

/** How a turn's repositories are read before and after it, for whoever judges the whole of its change. */
export async function changeReader() {
  const [
    { snapshotWithin },
    { wholeChange },
    { rememberOutside },
    { createLeftFiles },
    { writtenElsewhere },
  ] = await Promise.all([
    import("./changes/collect.ts"),
    import("./changes/whole-change.ts"),
    import("./changes/repositories.ts"),
    import("./changes/left-files.ts"),
    import("./changes/other-chats.ts"),
  ]);
  return { snapshotWithin, wholeChange, rememberOutside, createLeftFiles, writtenElsewhere };
}

export interface OutputsNeeds {
  chats: Chats;
  turns: Pick<Turns, "lineMasker" | "folderOf" | "work">;
  projects: Pick<Projects, "git">;
  terminals: Pick<Terminals, "folderOf">;
}

export interface Outputs extends Domain {
  readonly participant: TurnParticipant;
}

export function createOutputs(
  host: Host,
  { chats, turns, projects: { git }, terminals }: OutputsNeeds,
): Outputs {
  const { clock, home, log } = host;
  const { members } = zpAgent;
  const changes = onFirstUse(async () =>
    (await import("./changes/turn-changes.ts")).createTurnChanges({ chats, turns, git, clock, home, log }),
  );
  const artifacts = onFirstUse(async () => {
    const [{ chatArtifacts }, { createOtherChats }] = await Promise.all([
      import("./artifacts/collection.ts"),
      import("./artifacts/other-chats.ts"),
    ]);
    const needs = { chats, git, clock, home, readOthers: createOtherChats(chats, home) };
    return { list: (address: ChatAddress) => chatArtifacts(needs, address) };
  });
  const isOn = () => host.settings.isOn("agentCodeChanges");

  const participant: TurnParticipant = {
    name: "changes",
    begin(turn): TurnHooks {
      let before: Promise<TurnSnapshot | null> = Promise.resolve(null);
      let recorded = Promise.resolve();
      return {
        async beforeSend() {
          // The record of the turn before must not see this one's work.
          await changes.loaded?.recorded(turn.address.chatId);
          // The message doesn't wait for git, which looks at the files while the agent still thinks.
          if (isOn())
            before = changes
              .load()
              .then(({ snapshot }) => snapshot(turn))
              .catch(() => null);
          return undefined;
        },
        afterClosingRow({ closingRow }) {
          if (closingRow && isOn())
            recorded = changes.load().then(({ record }) => record(turn, closingRow.id, before));
        },
        inBackground: () => recorded,
      };
    },
    chatDeleted: ({ chatId }) => changes.loaded?.forget(chatId),
  };

  function changeOperations(registry: PageRegistry): void {
    registry.handle(members.turnChangesList, async (_, asked) =>
      (await changes.load()).list(addressOf(asked)),
    );
    registry.handle(members.turnChangesRead, async (_, asked) =>
      (await changes.load()).read(addressOf(asked), textOf(asked.metaId)),
    );
    registry.handle(members.turnChangesLines, async (_, asked) =>
      (await changes.load()).lines(addressOf(asked), textOf(asked.metaId), asked),
    );
    registry.handle(members.fileSummary, async (_, target) => {
      const { id = target, cwd } = fieldsOf(target);
      const folder = terminals.folderOf(textOf(id)) || textOf(cwd);
      if (!folder) return { ok: false, error: "That agent is gone." };
      const { buildPreviewFileSummary } = await import("./file-summary.ts");
      return answerWith(() => buildPreviewFileSummary(git, folder, home));
    });
  }

  function artifactOperations(registry: PageRegistry): void {
    const pathOf = (payload: unknown) => textOf(fieldsOf(payload).path);
    registry.handle(members.chatArtifacts, async (_, asked) => {
      const { list } = await artifacts.load();
      return list(addressOf(asked)).catch(refusalOf);
    });
    registry.handle(members.artifactsFolder, async (_, asked) =>
      (await import("./artifacts/folder-view.ts")).listFolder(pathOf(asked), home),
    );
    registry.handle(members.artifactThumbnail, async (_, asked) =>
      (await import("./artifacts/folder-view.ts")).thumbnail(pathOf(asked), host),
    );
  }

  return {
    participant,
    operations(registry) {
      changeOperations(registry);
      artifactOperations(registry);
    },
    // What an agent has written until the quit is looked at afterwards like any other change.
    quitSteps: { release: { "last changes": () => changes.loaded?.allRecorded() } },
  };
}
