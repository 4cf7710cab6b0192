/** One screen's section of the page, and the life of the code that fills it. */
import { h } from "../design/elements.ts";
import { guarded } from "../shared/guarded.ts";
import {
  type CreateScreen,
  type Dashboard,
  type Screen,
  type ScreenName,
  screenNote,
} from "../shared/screen.ts";
import type { ScreenRow } from "./screens.ts";

/** None of these functions fails. A fault in one screen is reported, and the other screens still work. */
export interface ScreenSlot {
  element: HTMLElement;
  /** Makes a screen that needs no loading. The element must be in the page by then. */
  start(): void;
  /** Loads the code of the screen and creates it, unless that has begun. */
  load(): Promise<void>;
  show(tab: string | undefined): Promise<void>;
  hide(): void;
  featuresChanged(): void;
}

/** `before` is called before the screen's code is loaded, and waited for. */
export function createScreenSlot(
  name: ScreenName,
  row: ScreenRow,
  dashboard: Dashboard,
  before: () => Promise<void>,
): ScreenSlot {
  const element = h("section", {
    id: `view-${name}`,
    class: "screen",
    "aria-label": row.title,
    hidden: true,
  });
  const title = row.barTitle ?? row.title;
  let screen: Screen | null = null;
  let loading: Promise<void> | undefined;
  /** The last switch to the screen, until the screen has been told or is left again. */
  let waiting: { tab: string | undefined } | null = null;
  let isEntered = false;

  function create(createScreen: CreateScreen): void {
    try {
      screen = createScreen(element, dashboard);
    } catch (error) {
      showFailure(error);
    }
  }

  /** The browser remembers a script that failed to load, so only a new page can try again. */
  function showFailure(error: unknown): void {
    const reload = { label: "Reload", click: () => location.reload() };
    element.replaceChildren(screenNote(`The ${title} screen could not be opened.`, reload));
    reportError(error);
  }

  function tellOfSwitch(): void {
    if (!screen || !waiting) return;
    const request = { tab: waiting.tab, entered: !isEntered };
    waiting = null;
    isEntered = true;
    guarded(() => screen?.show?.(request));
  }

  async function load(): Promise<void> {
    if (screen || !row.load) return;
    loading ??= before()
      .then(row.load)
      .then(({ createScreen }) => create(createScreen), showFailure);
    await loading;
  }

  return {
    element,
    load,
    start() {
      if (row.atStart) create(row.atStart);
    },
    async show(tab) {
      element.hidden = false;
      // While the screen loads it may be asked for twice. A request without a tab then keeps the tab of the
      // earlier one.
      waiting = { tab: tab ?? waiting?.tab };
      await load();
      tellOfSwitch();
    },
    hide() {
      element.hidden = true;
      waiting = null;
      if (!isEntered) return;
      isEntered = false;
      guarded(() => screen?.hide?.());
    },
    featuresChanged: () => guarded(() => screen?.featuresChanged?.()),
  };
}
