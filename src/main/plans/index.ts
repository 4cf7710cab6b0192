/** The steps that an agent announces for a large piece of work, shown as one card in its chat. */

import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Domain } from "../base/domain.ts";
import type { Chats } from "../chats/index.ts";
import { stateFolder } from "../projects/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import { clearPlan, readPlan } from "./plan-file.ts";
import { cardOf, planTurn } from "./plan-turn.ts";

export interface Plans extends Domain {
  readonly command: AgentCommand;
  readonly participant: TurnParticipant;
}

export function createPlans({ chats }: { chats: Chats }): Plans {
  return {
    command: {
      name: "tamsel-plan",
      told: "`tamsel-plan` shows the user a step list for work of three or more steps (set, start, done, skip).",
      wrapperComment: [
        "Written by Tamsel. Lets an agent show the user its plan for a big job,",
        "live in the chat.",
      ],
      variables: ({ address }) => ({ TAMSEL_PLAN_FILE: chatPlanFile(address) }),
    },
    participant: {
      name: "plans",
      launch: () => ({ stateFolders: ["plans"] }),
      begin: (turn) => planTurn(turn, chatPlanFile(turn.address), chats),
      chatCut(address, { chat }) {
        const file = chatPlanFile(address);
        const plan = readPlan(file);
        if (!plan || cardOf(plan.id, chat.messages)) return;
        clearPlan(file);
        chats.updateChat(address, { planCarry: "" }, { quiet: true });
      },
      chatDeleted: (address) => clearPlan(chatPlanFile(address)),
    },
  };
}

function chatPlanFile({ repoPath, chatId }: ChatAddress): string {
  return stateFolder(repoPath, "plans", `${chatId.replaceAll(/[^\w.-]/g, "_")}.json`);
}
