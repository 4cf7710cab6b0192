/** Which engine hears the words on a Mac. The row is there only when there is something to choose or to say. */

import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { setText } from "../../design/elements.ts";
import { choiceButton, resultLine, row } from "../../shared/settings-rows.ts";

type Engine = "apple" | "agy";

const REQUEST_MS = 4000;
const CHECKING_MS = 500;
const IDLE_MS = 2000;
const LABELS: Record<Engine, string> = { apple: "Apple", agy: "agy (Google)" };

export function speechEngineRow(isOn: () => boolean): { element: HTMLElement; show(): void; hide(): void } {
  const choices = () =>
    (["apple", "agy"] as const)
      .filter((engine) => engine === "apple" || state.agyAvailable)
      .map((value) => ({ value, label: LABELS[value] }));
  const menu = choiceButton<Engine>("Speech engine", choices, choose);
  const element = row(
    {
      title: "Speech engine",
      description: "agy sends your voice to Google. Apple stays on this Mac.",
      hidden: true,
    },
    menu.element,
  );
  const line = resultLine(element);
  let state: Record<string, unknown> = { selected: "apple", preferred: "apple", checking: true };
  let problem = "";
  let isSaving = false;
  let isShown = false;
  let next = 0;
  /** Counts the user's choices. A reading that began before the last one must not undo it. */
  let revision = 0;

  function draw(): void {
    const { agyAvailable, checking, busy, preferred, selected } = state;
    const error = problem || textOf(state.error);
    element.hidden = !isOn() || !(agyAvailable || checking || preferred === "agy" || error);
    menu.element.disabled = isSaving || Boolean(checking) || Boolean(busy);
    menu.show(selected === "agy" && agyAvailable ? "agy" : "apple");
    const says = [
      isSaving && "Switching...",
      error,
      checking && "Checking agy...",
      busy && "Finish dictating first.",
    ];
    setText(line, String(says.find(Boolean) || ""));
  }

  async function ask(method: "GET" | "POST", path: string, body?: object): Promise<void> {
    const own = revision;
    const answer = await window.zpBackend.request(method, path, body, REQUEST_MS).catch(() => null);
    if (own !== revision) return;
    if (answer?.status === 200) {
      state = fieldsOf(answer.data) as typeof state;
      if (method === "POST" || path.endsWith("refresh=true")) problem = "";
    } else {
      state = { ...state, checking: false };
      const otherwise =
        method === "POST" ? "Couldn't switch. Try again." : "Could not reach the speech engine. Try again.";
      problem = textOf(fieldsOf(answer?.data).detail) || otherwise;
    }
  }

  async function read(again = false): Promise<void> {
    clearTimeout(next);
    if (!isShown) return;
    if (isOn() && !isSaving) await ask("GET", `/api/speech-engine/options${again ? "?refresh=true" : ""}`);
    draw();
    clearTimeout(next);
    if (isShown) next = window.setTimeout(read, state.checking ? CHECKING_MS : IDLE_MS);
  }

  async function choose(engine: Engine): Promise<void> {
    if (isSaving) return;
    revision++;
    isSaving = true;
    problem = "";
    draw();
    await ask("POST", "/api/speech-engine", { engine });
    isSaving = false;
    draw();
  }

  return {
    element,
    show() {
      isShown = true;
      void read(true);
    },
    hide() {
      isShown = false;
      clearTimeout(next);
    },
  };
}
