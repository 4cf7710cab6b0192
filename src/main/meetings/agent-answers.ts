/**
 * Titles, notes and names of speakers are written by the user's own agent. The backend says what it needs, and gets
 * the answer or the reason why there is none. The prompt holds what strangers said, so the agent has no tools.
 */

import type { MainProcessEvent } from "../../common/contract/records/backend.ts";
import { AGENT_CLIS, type AgentCli } from "../../common/rules/clis/agent-clis.ts";
import type { Backend } from "../backend/index.ts";
import type { Clock } from "../base/clock.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Clis } from "../clis/index.ts";
import type { Turns } from "../turns/index.ts";

/** Asking every login costs a process each, and one meeting raises several requests at once. */
const PICK_TTL_MS = 60_000;
const TITLE_LIMIT_MS = 60_000;
const NOTES_LIMIT_MS = 180_000;
const SIGN_IN_FIRST = "Sign in to an agent under Settings, Agents to get meeting notes.";

type AgentRunRequest = Extract<MainProcessEvent, { type: "agent_run_request" }>;

interface PickedAgent {
  choiceId: string;
  loginId: string;
}

export interface AgentAnswerParts {
  clis: Pick<Clis, "logins" | "models">;
  turns: Pick<Turns, "cheapPass">;
  backendRequest: Backend["backendRequest"];
  clock: Clock;
  /** Where the agent is started. It holds nothing that the agent would read by itself. */
  folder: string;
}

/** Returns the function that answers a request. It never rejects, and nobody needs to wait for it. */
export function createAgentAnswers({ clis, turns, backendRequest, clock, folder }: AgentAnswerParts) {
  const { logins, models } = clis;
  let picked: (PickedAgent & { at: number }) | null = null;

  /** The first CLI that has a model and is signed in, with the login that is. Only a success is remembered. */
  async function pick(): Promise<PickedAgent | null> {
    if (picked && clock.steady() - picked.at < PICK_TTL_MS) return picked;
    picked = null;
    const installed = await logins.installed();
    for (const cli of AGENT_CLIS.filter((cli) => installed.includes(cli))) {
      const model = models.listChoices().find((choice) => choice.cli === cli);
      const loginId = model && (await signedInLogin(cli));
      if (loginId === undefined) continue;
      picked = { choiceId: model!.id, loginId, at: clock.steady() };
      return picked;
    }
    return null;
  }

  async function signedInLogin(cli: AgentCli): Promise<string | undefined> {
    for (const { id } of logins.list(cli)) {
      const { loggedIn } = await logins.statusOf(cli, logins.envFor(cli, id));
      if (loggedIn === true) return id;
    }
    return undefined;
  }

  async function textFor({ kind, prompt = "" }: AgentRunRequest): Promise<string> {
    const agent = await pick();
    if (!agent) throw new Error(SIGN_IN_FIRST);
    const { ok, texts, error } = await turns.cheapPass({
      kind: kind === "title" ? "meeting-title" : "meeting-notes",
      on: { choiceId: agent.choiceId, loginId: agent.loginId, cwd: folder },
      prompt,
      timeoutMs: kind === "title" ? TITLE_LIMIT_MS : NOTES_LIMIT_MS,
    });
    // The text of a run that was cut short is dropped, or it would be kept as the finished notes.
    const text = ok ? texts.join("").trim() : "";
    if (!text) throw new Error(error || "The agent returned nothing.");
    return text;
  }

  return async function answer(request: AgentRunRequest): Promise<void> {
    const { request_id } = request;
    if (!request_id) return;
    const reply = await textFor(request).then(
      (text) => ({ text, error: "" }),
      (error) => ({ text: "", error: messageOf(error) || "The agent run failed." }),
    );
    await backendRequest("POST", "/api/agent-run/reply", { request_id, ...reply });
  };
}
