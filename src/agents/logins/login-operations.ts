/*
 * Serves the pages' requests about agent logins from one profile store. Listing, adding and
 * removing are registered under two contracts with the same handler, so both callers get the same
 * behaviour, while renaming and switching the active login are registered under the first alone.
 */
import type { PageRegistry } from "../../base/page-registry.ts";
import { zpAgent } from "../../contract/zp-agent.ts";
import { zp } from "../../contract/zp-onboarding.ts";
import { textOf } from "../../rules/loose-json.ts";
import type { AgentShell } from "../launch/index.ts";
import { describeAll } from "./agent-auth.ts";
import { LOGIN_GONE, type ProfileStore } from "./agent-profiles.ts";

export interface LoginParts {
  shell: AgentShell;
  profiles: ProfileStore;
}

export function registerLoginOperations(registry: PageRegistry, { shell, profiles }: LoginParts): void {
  for (const operation of [zpAgent.members.authStatus, zp.members.agentStatus]) {
    registry.handle(operation, async (_sender, payload) => {
      // Awaited before the logins are described. Only a literal `true` asks for a fresh path, so a
      // missing payload takes the ordinary route.
      await shell.warmLoginPath({ fresh: payload?.fresh === true });
      return { ok: true, agents: await describeAll(shell, profiles) };
    });
  }

  const add = (_sender: unknown, { cli, label }: { cli: string; label?: string }) =>
    profiles.add(cli, { label: textOf(label) });
  registry.handle(zpAgent.members.profileAdd, add);
  registry.handle(zp.members.agentProfileAdd, add);

  for (const operation of [zpAgent.members.profileRemove, zp.members.agentProfileRemove]) {
    registry.handle(operation, (_sender, { cli, id }) => profiles.remove(cli, id));
  }

  registry.handle(zpAgent.members.profileRename, (_sender, { cli, id, label }) =>
    profiles.rename(cli, id, textOf(label)),
  );

  registry.handle(zpAgent.members.profileSetActive, (_sender, { cli, id }) => {
    const profile = profiles.setActive(cli, id);
    // Without a profile from `setActive` the answer is LOGIN_GONE, never an ok that carries no
    // profile.
    return profile ? { ok: true, profile } : LOGIN_GONE;
  });
}
