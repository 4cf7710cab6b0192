/** The sheet in which a new agent, or the open chat's agent, gets its settings. */
import type { PhoneSettings, PhoneState } from "../../common/contract/records/remote.ts";
import { CLI_FACTS, isAgentCli } from "../../common/rules/clis/agent-clis.ts";
import { effortLabel, nearestEffort } from "../../common/rules/clis/effort-levels.ts";
import { h } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";

const NO_MODELS = "Install and sign in to an agent CLI on your Mac, then enable remote access again.";

interface Option {
  id: string;
  label: string;
  /** Models stand under their agent's name, since several agents have one called Auto. */
  cli?: string;
}

/** `submit` is given a place only when the user could choose one. */
export function createSettingsDialog(
  submit: (asked: { creating: boolean; settings: PhoneSettings; place?: string }) => void,
) {
  const [place, model, effort, mode, reviewer] = [select(), select(), select(), select(), select()];
  const placeField = field("Start in", place);
  const title = h("h2", { id: "phoneSettingsTitle" });
  const error = h("p", { class: "phone-error", role: "alert" });
  const submitButton = h("button", { type: "submit", class: "t-btn t-btn--primary t-btn--xl t-btn--block" });
  const close = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn phone-touch",
      "aria-label": "Close settings",
      click: () => element.close(),
    },
    iconElement("x"),
  );
  const element = h(
    "dialog",
    { class: "phone-settings", "aria-labelledby": title.id },
    h(
      "form",
      { submit: onSubmit },
      h("header", {}, title, close),
      h("p", { class: "phone-quiet" }, "Changes apply to the next message."),
      placeField,
      field("Model", model),
      field("Effort", effort),
      field("Mode", mode),
      field("Peer reviewer", reviewer),
      error,
      submitButton,
    ),
  );
  model.required = true;
  model.addEventListener("change", () => fillEfforts());
  let state: PhoneState | null = null;
  let creating = false;
  let isAble = false;

  function fillEfforts(wanted = ""): void {
    const chosen = state?.models.find(({ id }) => id === model.value);
    const levels = chosen?.effortLevels ?? [];
    fill(
      effort,
      levels.map((id) => ({ id, label: effortLabel(id) })),
      wanted ? nearestEffort(wanted, levels) : chosen?.defaultEffort,
    );
    effort.disabled = levels.length === 0;
  }

  function onSubmit(event: SubmitEvent): void {
    event.preventDefault();
    if (!isAble) return;
    error.textContent = "";
    const settings = {
      coderChoiceId: model.value,
      effort: effort.value as PhoneSettings["effort"],
      mode: mode.value,
      reviewerChoiceId: reviewer.value,
    };
    submit({ creating, settings, ...(!placeField.hidden && { place: place.value }) });
  }

  return {
    element,
    open(now: PhoneState, { isNew }: { isNew: boolean }): void {
      state = now;
      creating = isNew;
      // A new agent starts with the settings of the open chat, or of the one that was used last.
      const chat = now.chat ?? now.chats[0];
      const models = now.models.filter(({ available }) => available);
      placeField.hidden = !isNew || now.places.length <= 2;
      fill(
        place,
        now.places.slice(1).map(({ id, name }) => ({ id, label: name })),
        now.activePlace,
      );
      fill(model, models, chat?.coderChoiceId);
      fillEfforts(chat?.effort);
      fill(mode, now.modes, chat?.mode);
      fill(reviewer, [{ id: "", label: "None" }, ...models], chat?.reviewerChoiceId);
      title.textContent = isNew ? "New agent" : "Agent settings";
      error.textContent = models.length > 0 ? "" : NO_MODELS;
      element.showModal();
    },
    close: () => element.close(),
    fail: (reason: string) => {
      error.textContent = reason;
    },
    follow({ isReady, isBusy }: { isReady: boolean; isBusy: boolean }): void {
      isAble = isReady && !isBusy && model.value !== "";
      submitButton.disabled = !isAble;
      const [doing, idle] = creating ? ["Creating...", "Create agent"] : ["Saving...", "Save settings"];
      submitButton.textContent = isBusy ? doing : idle;
    },
  };
}

const select = () => h("select", { class: "t-field" });

function field(label: string, control: HTMLElement): HTMLElement {
  return h("label", { class: "phone-field" }, h("span", {}, label), control);
}

/** A value that the list lacks leaves its first entry chosen. */
export function fill(list: HTMLSelectElement, options: readonly Option[], wanted = ""): void {
  const clis = [...new Set(options.map(({ cli }) => cli))];
  list.replaceChildren(
    ...clis.flatMap((cli) => {
      const entries = options
        .filter((option) => option.cli === cli)
        .map(({ id, label }) => h("option", { value: id }, label));
      return isAgentCli(cli) ? [h("optgroup", { label: CLI_FACTS[cli].label }, ...entries)] : entries;
    }),
  );
  if (options.some(({ id }) => id === wanted)) list.value = wanted;
}
