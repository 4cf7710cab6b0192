/** An agent's line in a list of agents. It is changed in place, since progress comes while the user aims at Stop. */
import "./agent-row.css";
import type { AgentCli, AgentStatus, InstallRow } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { agentMarkElement } from "../../design/agent-marks.ts";
import { copyButtonElement, copyConfirm } from "../../design/copy-button.ts";
import { isSecondClick } from "../../design/double-click.ts";
import { h, setText } from "../../design/elements.ts";
import { changedLate } from "../../design/late-change.ts";
import { menu } from "../../design/menu.ts";
import { createFold } from "./fold.ts";
import { byHand, failText, type Installs, isLive, liveText } from "./installs.ts";

interface RowFace {
  line?: string;
  tone?: "warning" | "error";
  /** A button without `act` only says what is going on. */
  button?: { label: string; spoken?: string; act?(): void } | false;
  /** In the button's place. */
  end?: Node;
}

export function createAgentRow(cli: AgentCli, installs: Installs) {
  const { label } = CLI_FACTS[cli];
  let act: (() => void) | undefined;
  const line = h("div", { class: "agent-setup-row__line" });
  const button = h("button", {
    type: "button",
    class: "t-btn t-btn--sm",
    click: (event) => isSecondClick(event) || act?.(),
  });
  const end = h("div", { class: "agent-setup-row__end" });
  const progress = createProgress(label);
  const failure = createFailure();
  const element = h(
    "div",
    { class: "agent-setup-row", role: "group", "aria-label": label, "data-cli": cli },
    h("span", { class: "agent-setup-row__mark" }, agentMarkElement(cli)),
    h("div", { class: "agent-setup-row__text" }, h("div", { class: "agent-setup-row__name" }, label), line),
    button,
    end,
    progress.element,
    failure.element,
  );

  function show(face: RowFace, install?: InstallRow): void {
    const shown = face.button || undefined;
    act = shown?.act;
    setText(line, face.line ?? "");
    line.dataset.tone = face.tone ?? "";
    if (button.textContent && shown && shown.label !== button.textContent) changedLate(button);
    setText(button, shown?.label ?? "");
    button.hidden = !shown;
    button.ariaLabel = shown?.spoken ?? null;
    button.ariaDisabled = String(!act);
    end.replaceChildren(face.end ?? "");
    progress.show(install);
    failure.show(install);
  }

  function missingFace(install: InstallRow | undefined, agent: AgentStatus): RowFace {
    const start = () => installs.start([cli]);
    if (install && isLive(install)) {
      const stop = { label: "Stop", spoken: `Stop installing ${label}`, act: () => installs.stop(cli) };
      return {
        line: liveText(install),
        button: install.status === "checking" ? { label: "Checking" } : stop,
      };
    }
    if (install?.status === "failed") {
      const text = failText(install.kind, label);
      if (byHand(install.kind))
        return { line: text, tone: "warning", button: { label: "Install by hand", act: failure.open } };
      return { line: text, tone: "error", button: { label: "Try again", act: start } };
    }
    if (!installs.canInstall(cli)) {
      const guide = installs.hasGuide(cli) && { label: "How to install", act: () => installs.openGuide(cli) };
      return {
        line: "Not installed. Install it with its maker's installer, then press Refresh.",
        button: guide,
      };
    }
    // A program of this name was found, but it is another one. So the agent itself still has to be installed.
    const text = agent.path ? agent.note : "Not installed";
    return { line: text, button: { label: "Install", spoken: `Install ${label}`, act: start } };
  }

  return {
    element,
    show: (face: RowFace) => show(face),
    /** `isChecking` while the list is read again, which tells whether a finished install still holds. */
    showMissing(agent: AgentStatus, isChecking: boolean): void {
      const install = installs.rowOf(cli);
      if (install?.status === "installed" && isChecking) show({ line: "Installed. Checking it…" });
      else show(missingFace(install, agent), install);
    },
  };
}

/** The menu of an "Add account" button. With one agent there is nothing to ask. */
export function chooseAgent(
  { currentTarget, detail }: MouseEvent,
  agents: AgentStatus[],
  add: (cli: AgentCli) => void,
): void {
  const anchor = currentTarget as HTMLElement;
  const choices = agents.map(({ id, label }) => ({ label, act: () => add(id) }));
  const items = [{ header: true, label: "Add an account for" } as const, ...choices];
  if (choices.length < 2) choices[0]?.act();
  else
    menu.toggle(anchor, () => menu.open({ anchor, items, placement: "bottom-end", keyboard: detail === 0 }));
}

function createProgress(label: string) {
  const bar = h(
    "div",
    { class: "t-bar t-bar--sm", role: "progressbar", "aria-label": `Installing ${label}` },
    h("span", { class: "t-bar__fill" }),
  );
  const [amount, percent] = [h("span"), h("span")];
  const numbers = h("div", { class: "t-bar-nums" }, amount, percent);
  const element = h("div", { class: "agent-setup-row__extra" }, bar, numbers);

  function show(install: InstallRow | undefined): void {
    const { p, done = "" } = install?.status === "installing" ? install : {};
    element.hidden = install?.status !== "installing" && install?.status !== "checking";
    bar.classList.toggle("t-bar--indet", p === undefined);
    bar.style.setProperty("--p", String(p ?? 0));
    bar.ariaValueNow = p === undefined ? null : String(Math.round(p * 100));
    numbers.hidden = !done;
    setText(amount, done);
    setText(percent, bar.ariaValueNow ? `${bar.ariaValueNow}%` : "");
  }

  return { element, show };
}

function createFailure() {
  const output = h("pre", {
    class: "agent-setup-output",
    tabindex: 0,
    role: "group",
    "aria-label": "Last lines from the installer",
  });
  const lastLines = h("div", {}, h("p", {}, "Last lines from the installer"), output);
  const command = h("code", { tabindex: 0, role: "group", "aria-label": "Command" });
  const copy = copyButtonElement({ tip: "Copy command" });
  copy.addEventListener("click", () => copyConfirm(copy, command.textContent));
  const manual = h("div", { class: "agent-setup-output agent-setup-row__command" }, command, copy);
  const fold = createFold("Details", lastLines, h("p", {}, "Or run this command yourself"), manual);
  fold.element.classList.add("agent-setup-row__extra");

  return {
    element: fold.element,
    open(): void {
      fold.setOpen(true);
      copy.focus();
    },
    show(install: InstallRow | undefined): void {
      fold.element.hidden = install?.status !== "failed";
      if (install?.status !== "failed") return;
      lastLines.hidden = !install.detail;
      setText(output, install.detail);
      setText(command, install.command);
    },
  };
}
