/** The design system as objects on the window, for scripts outside the bundle. Pages import the modules themselves. */
import { systemLocale } from "../../common/rules/date-locale.ts";
import { TamselAgentIcon } from "./agent-icon.ts";
import { TamselAgentMarks } from "./agent-marks.ts";
import { busy } from "./busy.ts";
import { copyButton, copyConfirm } from "./copy-button.ts";
import { dialog } from "./dialog.ts";
import { downloadButton } from "./download-button.ts";
import { fitAll, fitMiddle } from "./fit-middle.ts";
import { glide } from "./glide.ts";
import { hud, inlineResult } from "./hud.ts";
import { icon, sprite, TamselIcons } from "./icons.ts";
import { isLeaving, leave, stay } from "./leave.ts";
import { ring, spinner } from "./markup.ts";
import { menu } from "./menu.ts";
import { motionScale, reducedMotion, restart, wait } from "./motion.ts";
import { restMotionWhenQuiet } from "./resting-motion.ts";
import { segmented } from "./segmented.ts";
import { slider } from "./slider.ts";
import { tooltips } from "./tooltips.ts";
import { followWriting } from "./writing.ts";

const TamselUI = Object.freeze({
  version: "1.0.0",
  motionScale,
  reducedMotion,
  wait,
  restart,
  leave,
  stay,
  isLeaving,
  icon,
  spinner,
  ring,
  menu,
  dialog,
  hud,
  inlineResult,
  tooltips,
  segmented,
  slider,
  glide,
  fitMiddle,
  fitAll,
  busy,
  copyButton,
  copyConfirm,
  downloadButton,
});

/** The browser formats date and time fields by the page's `lang`. This adds the user's region to it. */
function useRegionsFields({ documentElement: top }: Document): void {
  const locale = systemLocale();
  if (locale.startsWith(`${top.lang}-`)) top.lang = locale;
}

/**
 * Keys that are pressed in an open drop-down list go no further: Escape closes the list, and not the dialog
 * around it.
 */
function leaveListsTheirKeys(page: Window): void {
  const keep = (event: KeyboardEvent) =>
    event.target instanceof HTMLOptionElement && event.stopImmediatePropagation();
  page.addEventListener("keydown", keep, { capture: true });
}

/** For a page's `start.ts`. The sprite and the tooltip live in the body, so a page adds to it and never empties it. */
export function installDesign(page: Window): void {
  Object.assign(page, { TamselUI, TamselIcons, TamselAgentIcon, TamselAgentMarks });
  useRegionsFields(page.document);
  sprite(page.document);
  tooltips.install({ scope: page.document });
  leaveListsTheirKeys(page);
  restMotionWhenQuiet(page);
  followWriting(page);
}
