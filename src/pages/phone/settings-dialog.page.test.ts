import { assert, test } from "../../../test/pages/harness.ts";
import type { PhoneState } from "../../common/contract/records/remote.ts";
import { createSettingsDialog } from "./settings-dialog.ts";

test("an effort that the chat's model lacks stands as the one that its turns run at, and is saved so", () => {
  const saved: string[] = [];
  const dialog = createSettingsDialog(({ settings }) => saved.push(settings.effort ?? ""));
  document.body.append(dialog.element);
  const model = { id: "codex:gpt", label: "GPT", cli: "codex", available: true, defaultEffort: "medium" };
  const chat = { coderChoiceId: model.id, effort: "ultracode" };
  const models = [{ ...model, effortLevels: ["low", "medium", "xhigh"] }];
  dialog.open({ models, chat, chats: [], places: [], modes: [] } as unknown as PhoneState, { isNew: false });
  dialog.follow({ isReady: true, isBusy: false });
  dialog.element.querySelector("form")!.requestSubmit();
  assert.deepEqual(saved, ["xhigh"]);
});
