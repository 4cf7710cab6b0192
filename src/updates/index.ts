/** New versions of the app. This build has no updater, so it only names its version. */
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { noUpdates, registerUpdateOperations } from "./update-operations.ts";

export function createUpdates({ desktop }: Host): Domain {
  return {
    operations: (registry) =>
      registerUpdateOperations(registry, { version: desktop.app.version, updater: noUpdates }),
  };
}
