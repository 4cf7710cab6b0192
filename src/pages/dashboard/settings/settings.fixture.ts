/** The real Settings screen in the dashboard's frame, on a scripted bridge. */
import { bridge } from "../../../../test/pages/agents/view.ts";
import type { AppFeatures, Platform, ThemeSchedule } from "../../../common/contract/records/app.ts";
import { dialog } from "../../design/dialog.ts";
import { installDesign } from "../../design/ui.ts";
import { createFrame, type Frame } from "../frame.ts";
import { SCREENS } from "../screens.ts";

export { bridge };

export const ADA = { sub: "ada-1", email: "ada@example.com" };
export const SCHEDULE: ThemeSchedule = {
  enabled: false,
  sunrise: "06:30",
  sunset: "18:30",
  darkTheme: "tamsel",
};

export interface Scene {
  platform?: Platform;
  features?: Partial<AppFeatures>;
  /** Runs before the screen is built. */
  prepare?(): void;
}

let before: Frame | undefined;

export async function openSettings(section: string, scene: Scene = {}): Promise<Frame> {
  const frame = await openDashboard(scene);
  await frame.showView("settings", section);
  return frame;
}

export async function openDashboard({ platform = "linux", features, prepare }: Scene = {}): Promise<Frame> {
  dialog.close(true);
  await before?.showView("agents");
  document.body.replaceChildren();
  installDesign(window);
  localStorage.clear();
  bridge.reset();
  Object.assign(window.zpDash, {
    platform,
    cloudIsLocal: false,
    authStatus: async () => ({ authenticated: true, user: ADA }),
  });
  bridge.answer("getVersion", () => "1.2.3");
  bridge.answer("getThemeSchedule", () => SCHEDULE);
  bridge.answer("setAgentTheme", (theme) => {
    Object.assign(document.documentElement.dataset, {
      agentTheme: theme,
      theme: theme === "light" ? theme : "dark",
    });
    return theme;
  });
  await window.zpDash.setAgentTheme("tamsel");
  prepare?.();
  before = createFrame({ ...SCREENS, today: { title: "Home" }, agents: { title: "Agents" } });
  before.applyAppFeatures({ dictationOffered: false, ...features });
  return before;
}

/** The elements that are visible. */
export const seen = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].filter((one) => one.checkVisibility());
export const texts = (selector: string) => seen(selector).map((one) => one.textContent);
export const toast = () => document.getElementById("toast")?.textContent;

/** The visible control with this label or text. */
export function control<Kind extends HTMLElement = HTMLButtonElement>(name: string, scope = "body"): Kind {
  const found = seen(`${scope} :is(button, input, textarea, [role=slider])`).find(
    (one) => (one.ariaLabel ?? one.textContent) === name,
  );
  if (!found) throw new Error(`No control is called "${name}"`);
  return found as Kind;
}
