import "./fields.css";
import {
  AREAS,
  MAX,
  MIN,
  PROBLEM,
  parseSize,
  type TextArea,
} from "../../../../common/rules/looks/text-size.ts";
import { h } from "../../../design/elements.ts";
import { inlineResult } from "../../../design/hud.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import {
  group,
  type RowText,
  resultLine,
  row,
  rowValue,
  sayNotSaved,
} from "../../../shared/settings-rows.ts";
import { savedSize, saveSize, TEXT_SIZE_CHANGE } from "../../../shared/text-sizes.ts";

const RANGE = `Any size from ${MIN} to ${MAX}.`;
const STEPS: Record<string, number> = { ArrowUp: 1, ArrowDown: -1 };

export const textSizes: CreateCard = () => ({
  element: group(
    "Text size",
    sizeRow("nav", {
      title: "Sidebar text size",
      description: `The projects and chats on the left. ${RANGE}`,
      words: "font text size bigger smaller zoom sidebar projects chats list",
    }),
    sizeRow("chat", {
      title: "Chat text size",
      description: `The box you type in and the agent's answers. ${RANGE}`,
      words: "font text size bigger smaller zoom chat answers composer editor typing",
    }),
  ),
});

function sizeRow(area: TextArea, text: RowText): HTMLElement {
  const { usual } = AREAS[area];
  const field = h("input", {
    type: "text",
    class: "t-field settings-size",
    inputmode: "numeric",
    maxlength: 5,
    placeholder: usual,
    autocomplete: "off",
    "aria-label": text.title,
    // While typing, a size out of range is no error yet, such as the "1" on the way to "16".
    input: take,
    blur: takeOrComplain,
    keydown,
  });
  const element = row(text, field, rowValue("px"));
  const problem = resultLine(element, "alert");
  const showSaved = () => {
    field.value = String(savedSize(area) ?? "");
  };

  function take(): boolean {
    const size = parseSize(field.value);
    if (size === undefined) return false;
    field.ariaInvalid = null;
    problem.replaceChildren();
    if (size === savedSize(area) || saveSize(area, size)) return true;
    showSaved();
    sayNotSaved(text.title);
    return true;
  }

  function takeOrComplain(): void {
    if (take() || field.ariaInvalid) return;
    field.ariaInvalid = "true";
    inlineResult(problem, PROBLEM, { error: true });
  }

  function keydown(event: KeyboardEvent): void {
    const step = STEPS[event.key];
    if (!step && event.key !== "Enter") return;
    event.preventDefault();
    if (step) field.value = String(Math.max(MIN, Math.min(MAX, (parseSize(field.value) ?? usual) + step)));
    takeOrComplain();
  }

  window.addEventListener(
    TEXT_SIZE_CHANGE,
    () => field === document.activeElement || field.ariaInvalid || showSaved(),
  );
  showSaved();
  return element;
}
