import { homedir } from "node:os";
import { join } from "node:path";
import { resolveUserDataDir } from "../main/app/folders/data-dir.ts";
import { cloudConfig } from "../main/cloud/config.ts";
import { type ServiceOptions, startCloudService } from "./service.ts";

/** Starts the service for this computer and points the variables at it, unless they name a real one. */
export async function provideCloud(
  env: NodeJS.ProcessEnv,
  { say, openApps }: { say(line: string): void } & Pick<ServiceOptions, "openApps">,
): Promise<void> {
  // A relaunched app inherits the address of a local service that ended with the process before it.
  const { api, isLocal } = cloudConfig(env);
  if (api.baseUrl && !isLocal) return;

  const service = await startCloudService({
    openApps,
    file: join(resolveUserDataDir(homedir(), { env }), "local-cloud.json"),
    sendCode: (email, code) => say(`\n  Your Tamsel code for ${email} is ${code}\n`),
  });
  Object.assign(env, service.variablesFor(env));
  say("Accounts live on this computer only. No e-mail is sent: the code for a new password appears here.");
}
