/** Which agent answers questions about meetings, and the button that chooses another. */
import type { ListedModel } from "../../../../common/contract/records/clis.ts";
import { supports } from "../../../../common/rules/approvals/agent-approvals.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { type MenuItem, menu } from "../../../design/menu.ts";
import { readStored, writeStored } from "../../../shared/page-store.ts";
import type { AskHome } from "./threads.ts";

const MODEL_KEY = "tamsel_meeting_ask_model";

export interface AgentChoice {
  button: HTMLElement;
  /** The model that answers, once the catalogue is known. */
  pick(): Promise<ListedModel | undefined>;
}

export function createAgentChoice(home: Pick<AskHome, "lastModels" | "modelChoices">): AgentChoice {
  let catalog: ListedModel[] = [];
  let reading: Promise<void> | undefined;
  let hasFailed = false;

  const label = h("span", {}, "Loading models");
  const button = h(
    "button",
    {
      type: "button",
      class: "t-btn t-btn--sm t-btn--plain meeting-ask-model",
      "data-tip": "Choose the agent",
      "aria-haspopup": "menu",
      click: open,
    },
    label,
    iconElement("chevron-down", 12),
  );

  /** Takes the model list of the Agents view, if it has one. Reading it from each CLI would take seconds. */
  async function read(): Promise<void> {
    if (catalog.length === 0) catalog = home.modelChoices();
    if (catalog.length === 0) {
      reading ??= ask().finally(() => {
        reading = undefined;
      });
      await reading;
    }
    draw();
  }

  async function ask(): Promise<void> {
    const answer = await window.zpAgent.listModels().catch(() => null);
    catalog = answer?.ok ? answer.choices : [];
    hasFailed = catalog.length === 0;
  }

  /** Only agents that can ask before they act, since what they read here was said by strangers. */
  const usable = () => catalog.filter(({ available, cli }) => available && supports(cli, "ask"));

  function chosen(): ListedModel | undefined {
    const choices = usable();
    const wanted = [readStored(MODEL_KEY), home.lastModels().coderChoiceId];
    return wanted.map((id) => choices.find((choice) => choice.id === id)).find(Boolean) ?? choices[0];
  }

  function draw(): void {
    const isUnread = catalog.length === 0 && !hasFailed;
    label.textContent = isUnread ? "Loading models" : (chosen()?.label ?? "Choose agent");
  }

  async function open({ detail }: MouseEvent): Promise<void> {
    await read();
    const current = chosen();
    let cli = "";
    const items = usable().flatMap((choice): MenuItem[] => {
      const isFirstOfCli = choice.cli !== cli;
      cli = choice.cli;
      const item = { label: choice.label, checked: choice === current, act: () => choose(choice) };
      return isFirstOfCli ? [{ header: true, label: choice.cliLabel }, item] : [item];
    });
    if (items.length === 0) return;
    menu.toggle(button, () =>
      menu.open({ anchor: button, placement: "bottom-end", items, keyboard: detail === 0 }),
    );
  }

  function choose({ id }: ListedModel): void {
    writeStored(MODEL_KEY, id);
    draw();
  }

  return {
    button,
    async pick() {
      await read();
      return chosen();
    },
  };
}
