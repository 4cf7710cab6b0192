/** What pages can ask about logins. Settings and onboarding ask the same things under names of their own. */

import { zpAgent } from "../../../common/contract/agents.ts";
import { zp } from "../../../common/contract/onboarding.ts";
import type { ModelCheck } from "../../../common/contract/records/clis.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { createLoginChecks } from "./agent-auth.ts";
import { LOGIN_GONE } from "./agent-profiles.ts";
import type { SignIns, SignInsParts } from "./sign-ins.ts";

export interface LoginParts extends SignInsParts {
  /** The Claude models that are held back, and why. */
  modelChecks(): ModelCheck[];
  /** Called when the user has asked for a new look, after the PATH was read again. */
  onRefresh(): void;
}

/** Returns the function that ends the sign-in that runs. */
export function registerLoginOperations(registry: PageRegistry, parts: LoginParts): () => Promise<void> {
  const { shell, profiles } = parts;
  const checks = createLoginChecks(shell, profiles, parts.clock);
  const dashboard = zpAgent.members;
  const onboarding = zp.members;
  let loaded: Promise<SignIns> | undefined;
  const signIns = () =>
    (loaded ??= import("./sign-ins.ts").then(({ createSignIns }) => createSignIns(parts)));

  for (const operation of [dashboard.authStatus, onboarding.agentStatus]) {
    registry.handle(operation, async (_, payload) => {
      const fresh = payload?.fresh === true;
      await shell.warmLoginPath({ fresh });
      if (fresh) parts.onRefresh();
      const agents = await checks.describeAll();
      const modelChecks = parts.modelChecks();
      return { ok: true, agents: agents.map((row) => (row.id === "claude" ? { ...row, modelChecks } : row)) };
    });
  }

  for (const operation of [dashboard.loginStatus, onboarding.agentLoginStatus])
    registry.handle(operation, async (_, { cli, profileId }) => {
      const profile = profiles.get(cli, profileId);
      return profile ? { ok: true, login: await checks.describe(profile) } : LOGIN_GONE;
    });

  const add = (_: unknown, { cli, label }: { cli: string; label?: string }) =>
    profiles.add(cli, { label: textOf(label) });
  registry.handle(dashboard.profileAdd, add);
  registry.handle(onboarding.agentProfileAdd, add);

  for (const operation of [dashboard.profileRemove, onboarding.agentProfileRemove]) {
    registry.handle(operation, async (_, { cli, id }) => {
      await (await loaded)?.endFor(cli, id);
      return profiles.remove(cli, id);
    });
  }

  registry.handle(dashboard.profileRename, (_, { cli, id, label }) =>
    profiles.rename(cli, id, textOf(label)),
  );

  registry.handle(dashboard.profileSetActive, (_, { cli, id }) => {
    const profile = profiles.setActive(cli, id);
    return profile ? { ok: true, profile } : LOGIN_GONE;
  });

  for (const operation of [dashboard.authLogin, onboarding.agentLogin])
    registry.handle(operation, async (_, request) => (await signIns()).start(request));

  for (const operation of [dashboard.authInput, onboarding.agentLoginInput])
    registry.handle(operation, async (_, typed) => (await signIns()).type(typed));

  const cancel = async () => {
    (await signIns()).cancel();
    return { ok: true } as const;
  };
  registry.handle(dashboard.authCancel, cancel);
  registry.handle(onboarding.agentLoginCancel, cancel);

  registry.handle(dashboard.authProviders, async (_, request) => (await signIns()).providers(request));
  registry.handle(onboarding.agentLoginProviders, async (_, request) => (await signIns()).providers(request));
  registry.handle(dashboard.authLogout, async (_, request) => (await signIns()).signOut(request));

  return async () => (await loaded)?.close();
}
