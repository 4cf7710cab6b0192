/** The part of the schedule's form that asks which connected apps its runs may use. */
import { h, setText } from "../../design/elements.ts";
import { spinnerElement } from "../../design/markup.ts";
import { askConnectors } from "../../shared/connector-calls.ts";
import { checkbox, showScreen } from "../agents/index.ts";
import { appName, known, readApps } from "./names.ts";

export interface AppFields {
  element: HTMLElement;
  chosen(): string[];
  /** The apps that the user has chosen, or undefined while those of the project are used. */
  chosenByUser(): string[] | undefined;
  /**
   * Called when a project was chosen. Until the user has chosen apps themselves, those of the project are
   * ticked.
   */
  follow(repoPath: string): Promise<void>;
}

export function createAppFields(
  stored: string[] | undefined,
  { changed, closeSheet }: { changed(): void; closeSheet(): void },
): AppFields {
  let chosen = new Set(stored);
  let isChosenByUser = stored !== undefined;
  let project = "";
  const boxes = h("div", { class: "schedule-apps", role: "group", "aria-label": "Connected apps" });
  boxes.append(spinnerElement("sm"));

  async function follow(repoPath: string): Promise<void> {
    project = repoPath;
    await readApps();
    if (!isChosenByUser) {
      const answer = repoPath === "" ? null : await askConnectors("access", { projectId: repoPath });
      // The user may have picked another project, or an app, meanwhile.
      if (repoPath !== project) return;
      if (!isChosenByUser) chosen = new Set(answer?.ok ? answer.connectionIds : []);
    }
    boxes.replaceChildren(...content());
  }

  function content(): HTMLElement[] {
    if (!known.hasApps)
      return [h("p", {}, "Connected apps could not be read. Open Connectors to check them.")];
    // A removed app has a box too, since the schedule doesn't run until it is taken out.
    const ids = new Set([...known.accounts.map(({ id }) => id), ...chosen]);
    const note = h("p", {});
    const tell = () =>
      setText(
        note,
        chosen.size > 0
          ? "At run time the agent can read and act in these accounts on its own."
          : "Runs use no connected apps.",
      );
    tell();
    const choices = [...ids].map((id) => accountBox(id, tell));
    if (known.accounts.length === 0)
      return [...choices, h("p", {}, "No apps connected yet."), openConnectors()];
    return [...choices, note];
  }

  function accountBox(id: string, tell: () => void): HTMLElement {
    const account = known.accounts.find((one) => one.id === id);
    const isUsable = !account || account.status === "connected";
    const label = appName(id) + (isUsable ? "" : " (needs to sign in again)");
    const box = checkbox(`scheduleApp-${id}`, label, () => {
      isChosenByUser = true;
      chosen[box.isOn() ? "add" : "delete"](id);
      tell();
      changed();
    });
    box.set(chosen.has(id));
    box.element.disabled = !isUsable;
    box.element.dataset.analyticsId = "scheduler_sheet_app";
    return box.element;
  }

  function openConnectors(): HTMLElement {
    return h(
      "button",
      {
        type: "button",
        class: "t-btn t-btn--plain t-btn--sm",
        "data-analytics-id": "scheduler_sheet_open_connectors",
        click() {
          closeSheet();
          void showScreen("connectors");
        },
      },
      "Open Connectors",
    );
  }

  return {
    element: h("div", {}, h("span", { class: "t-label" }, "Connected apps"), boxes),
    chosen: () => [...chosen],
    chosenByUser: () => (isChosenByUser ? [...chosen] : undefined),
    follow,
  };
}
