import { spinnerElement } from "./markup.ts";
import { wait } from "./motion.ts";

export const isBusy = (button: Element): boolean => button.classList.contains("is-loading");

export const buttonSpinner = (): SVGSVGElement => spinnerElement("", "t-btn__spin");

/**
 * Shows a button as loading while a task runs, or for a number of milliseconds. If the button is loading
 * already, the task is not started and the result is undefined.
 */
export async function busy<Result = void>(
  button: HTMLElement,
  task: number | PromiseLike<Result> | (() => Result | PromiseLike<Result>),
): Promise<Result | undefined> {
  if (isBusy(button)) return;
  if (!button.querySelector(".t-btn__spin")) button.append(buttonSpinner());
  button.classList.add("is-loading");
  button.ariaBusy = "true";
  try {
    if (typeof task !== "number") return await (typeof task === "function" ? task() : task);
    await wait(task);
  } finally {
    button.classList.remove("is-loading");
    button.ariaBusy = null;
  }
}
