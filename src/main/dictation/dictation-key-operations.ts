import { zpDash } from "../../common/contract/app.ts";
import { chosenDictationKey } from "../../common/rules/dictation/dictation-keys.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Backend } from "../backend/index.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import type { SettingsStore } from "../base/settings-store.ts";

const CAPTURE_MS = 2000;
const NOT_READY = "The keyboard listener is not ready. Try again shortly.";

export interface DictationKeyParts {
  settings: Pick<SettingsStore, "currentDictationHotkey" | "writeSettingsOrThrow">;
  backend: Pick<Backend, "backendRequest" | "setDictationKey">;
}

export function registerDictationKeyOperations(
  registry: PageRegistry,
  { settings, backend }: DictationKeyParts,
): void {
  registry.handle(zpDash.members.getDictationHotkey, () => ({
    ok: true,
    hotkey: settings.currentDictationHotkey(),
  }));

  registry.handle(zpDash.members.setDictationHotkey, async (_, choice) => {
    const hotkey = chosenDictationKey(choice);
    if (!hotkey)
      return { ok: false, error: "This key does not support hold-to-dictate on macOS. Choose another key." };
    if ((await backend.setDictationKey(hotkey.keycode)).status !== 200)
      return { ok: false, error: NOT_READY };
    try {
      settings.writeSettingsOrThrow({ dictationHotkey: hotkey });
      return { ok: true, hotkey };
    } catch {
      // The key that works must stay the one that Settings shows.
      await backend.setDictationKey(settings.currentDictationHotkey().keycode);
      return { ok: false, error: "Could not save the key. Try again." };
    }
  });

  registry.handle(zpDash.members.captureDictationKey, async (_, id) => {
    if (typeof id !== "string" || !/^[\w-]{0,80}$/.test(id))
      return { ok: false, error: "Invalid key capture." };
    const result = await backend.backendRequest(
      "POST",
      "/api/hotkey/capture",
      { capture_id: id },
      CAPTURE_MS,
    );
    if (result.status === 200) return { ok: true };
    return { ok: false, error: textOf(fieldsOf(result.data).detail) || NOT_READY };
  });
}
