import type { Answer } from "../../../common/contract/answers.ts";
import type { LoginAddress } from "../../../common/contract/clis.ts";
import type { AgentStatus, LoginStatus } from "../../../common/contract/records/clis.ts";
import { answerOf } from "../main-answers.ts";

type AskLogin = (login: LoginAddress) => Promise<Answer<{ login: LoginStatus }>>;

/**
 * Fills in the logins whose CLI was too slow for the list, each when it has answered. Until then a login stays as it was
 * in the list `before`, so that a new read changes nothing on the screen that is still the same.
 */
export function fillLateLogins(
  agents: readonly AgentStatus[],
  before: readonly AgentStatus[] | undefined,
  ask: AskLogin,
  changed: () => void,
): void {
  for (const { id: cli, profiles } of agents)
    for (const [at, late] of profiles.entries()) {
      if (!late.isLate) continue;
      const earlier = before?.find(({ id }) => id === cli)?.profiles.find(({ id }) => id === late.id);
      const shown =
        earlier && !earlier.isLate ? { ...earlier, active: late.active, label: late.label } : late;
      profiles[at] = shown;
      void answerOf(ask({ cli, profileId: late.id })).then((answer) => {
        if (profiles[at] !== shown) return;
        profiles[at] = answer.ok ? answer.login : { ...shown, isLate: undefined };
        changed();
      });
    }
}

/** Waits for the logins that are late. */
export async function isSignedIn({ id: cli, profiles }: AgentStatus, ask: AskLogin): Promise<boolean> {
  for (const { id, isLate, loggedIn } of profiles) {
    const answer = isLate && (await answerOf(ask({ cli, profileId: id })));
    if (answer ? answer.ok && answer.login.loggedIn : loggedIn) return true;
  }
  return false;
}
