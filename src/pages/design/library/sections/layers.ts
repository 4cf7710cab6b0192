/*
 * Presents the layered parts of the design, such as menus, dialogs and a side sheet, followed by
 * badges, alerts and floating notices. The first section is live: its markup gives each button an
 * id, and wire ties those ids to the real menu, dialog and hud modules. The side sheet is wired
 * here by hand and keeps its state in a class on its scrim. Two dialogs share one helper that
 * unlocks a button as the user types. The badge and notice sections are markup alone.
 */
import { busy } from "../../busy.ts";
import { type DialogApi, dialog } from "../../dialog.ts";
import { hud } from "../../hud.ts";
import { type IconName, icon } from "../../icons.ts";
import { type MenuItem, menu } from "../../menu.ts";
import { button, columns, each, find, onClick, row, type Section, sample } from "../section.ts";

/**
 * Besides the objects, the list holds a bare "-" string, so code that walks a MenuItem array must
 * check the type before it reads a label.
 */
const MENU: MenuItem[] = [
  { label: "New chat", icon: "compose", kbd: "⌘N" },
  { label: "New worktree", icon: "branch", sub: "A copy of its own to work in" },
  { label: "Rename", icon: "pencil", kbd: "⌘R" },
  { label: "Archive", icon: "archive", disabled: true },
  "-",
  { label: "Remove project", icon: "trash", danger: true },
];

export const layers: Section = {
  id: "layers",
  label: "Menus and dialogs",
  icon: "more",
  about: "One menu and one dialog at a time. Return runs the safe choice, and Escape always gets you out.",
  // The demo ids are a contract with wire and wireSideSheet, which look the buttons up by them;
  // rename both ends together. The side sheet is part of the sample markup, while the menu and
  // dialogs are opened through their modules.
  samples: () => [
    sample(
      row(
        button(`Menu${icon("chevron-down")}`, "", "demo-menu"),
        button("Sheet", "", "demo-sheet"),
        button("Alert", "", "demo-alert"),
        button("Typed confirmation", "", "demo-typed"),
        button("Toast", "", "demo-toast"),
      ),
      'menu.toggle(anchor, () => menu.open({ anchor, items }));\ndialog.open({ kind: "alert", title, text, buttons });\nhud("Key saved");',
    ),
    sample(
      `${row(button("Side sheet", "", "demo-side"))}
      <div class="t-sheet-scrim side-sheet"><div class="t-sheet" role="dialog" aria-labelledby="demo-side-title">
        <h3 class="t-section-title" id="demo-side-title">Chat properties</h3>
        <p class="t-page-sub">For what is read beside the work. It slides in from the right.</p>
        ${button("Done", "t-btn--primary", "demo-side-done")}
      </div></div>`,
      '<div class="t-sheet-scrim is-on"><div class="t-sheet">…</div></div>',
    ),
    sample(
      row(
        '<button type="button" class="t-pill" data-tip="Below, unless there is no room">Tooltip</button>',
        '<button type="button" class="t-pill" data-tip="Copy" data-kbd="⌘C" data-tip-side="top">Above, with a key</button>',
        '<button type="button" class="t-pill" data-tip="For a rail of icons" data-tip-side="right">To the right</button>',
      ),
      '<button data-tip="Copy" data-kbd="⌘C" data-tip-side="top">…</button>',
    ),
  ],
  wire(root) {
    // A click event has a detail of 0 when it comes from the keyboard and 1 or more from a
    // pointer, which is how the menu learns the way it was opened. Opening is handed to toggle as
    // a callback, so toggle decides whether it runs.
    onClick(root, "#demo-menu", (anchor, { detail }) =>
      menu.toggle(anchor, () => menu.open({ anchor, items: MENU, keyboard: detail === 0 })),
    );
    onClick(root, "#demo-sheet", openSheet);
    onClick(root, "#demo-alert", openAlert);
    onClick(root, "#demo-typed", openTypedConfirmation);
    onClick(root, "#demo-toast", () => hud("Copied to the clipboard", { icon: "copy" }));
    wireSideSheet(root);
  },
};

/**
 * Connects one opening button to three ways of closing: Done, a click on the scrim and Escape. All
 * of them go through show, so the class and the focus change together.
 */
function wireSideSheet(root: HTMLElement): void {
  const scrim = find(root, ".t-sheet-scrim");

  function show(isOn: boolean): void {
    scrim.classList.toggle("is-on", isOn);
    // Focus goes into the sheet on opening and back to the opening button on closing, so a
    // keyboard user keeps their place. It also puts later key presses inside the scrim, where the
    // Escape listener hears them. preventScroll stops the browser from scrolling to the focused
    // button by itself.
    find(root, isOn ? "#demo-side-done" : "#demo-side").focus({ preventScroll: true });
  }

  onClick(root, "#demo-side", () => show(true));
  onClick(root, "#demo-side-done", () => show(false));
  // Clicks inside the sheet bubble up to this listener too. Comparing the target with the scrim
  // lets those pass, so only a click on the backdrop closes it.
  scrim.addEventListener("click", ({ target }) => target === scrim && show(false));
  // The listener is on the scrim and not on the document, so Escape works here while focus is
  // inside the sheet.
  scrim.addEventListener("keydown", ({ key }) => key === "Escape" && show(false));
}

function openSheet(): void {
  async function create(pressed: HTMLElement): Promise<void> {
    // Waits on the pressed button first, so the message appears after the simulated work and not
    // at the moment of the click.
    await busy(pressed, 900);
    hud("Created project");
  }

  // The order of the buttons matters, because onOpen names Create project by its position, 1. It
  // starts disabled since the field is empty and no check runs until the first input event.
  dialog.open({
    title: "New project",
    text: "A folder for your code and its chats.",
    body: `<label class="t-label" for="demo-project">Name</label>
      <input class="t-field" id="demo-project" placeholder="my-project"><p class="t-field-msg" aria-live="polite"></p>`,
    buttons: [
      { label: "Cancel", cancel: true },
      { label: "Create project", primary: true, default: true, disabled: true, act: create },
    ],
    onOpen: (api) =>
      enableWhen(api, 1, (field) => {
        // Matches any one character outside ASCII letters, digits, underscore, dot and dash.
        // "my-project" passes, while "my project" fails on its space and "café" on its last
        // letter.
        const isWrong = /[^\w.-]/.test(field.value);
        // The state is given to assistive technology as the string "true" or "false". The message
        // below is emptied again once the name is valid, so an old error does not linger.
        field.ariaInvalid = String(isWrong);
        find(api.el, ".t-field-msg").textContent = isWrong
          ? "Use letters, numbers, dots and dashes, with no spaces."
          : "";
        // An empty field is not marked wrong and shows no message, yet it still keeps the button
        // disabled. That way clearing the field does not scold the user.
        return !isWrong && field.value !== "";
      }),
  });
}

/**
 * Cancel is the primary, default and cancel button at once, so the harmless answer holds every
 * role and Remove has only its danger mark. Neither button has an act, so the demo removes
 * nothing.
 */
function openAlert(): void {
  dialog.open({
    kind: "alert",
    icon: "trash",
    title: "Remove “harbour”?",
    text: "It leaves the sidebar. The folder and its chats stay on your disk.",
    buttons: [
      { label: "Remove", danger: true },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}

/**
 * Unlike the simple alert, no button is marked as default here. The delete button is first in the
 * list and starts disabled; onOpen refers to it by position 0, so moving the buttons means
 * changing that number.
 */
function openTypedConfirmation(): void {
  dialog.open({
    kind: "alert",
    icon: "warning",
    title: "Delete “harbour” for good?",
    text: "This can’t be undone.",
    body: `<div class="stack stack--wide">
      <ul class="t-impact"><li>${icon("chat")}14 chats</li><li>${icon("branch")}3 worktrees</li></ul>
      <div><label class="t-label" for="demo-word">Type Delete to confirm</label><input class="t-field" id="demo-word"></div>
    </div>`,
    buttons: [
      { label: "Delete project", danger: true, disabled: true },
      { label: "Cancel", primary: true, cancel: true },
    ],
    // The comparison is exact: "delete" in small letters or "Delete" with a space after it keeps
    // the button disabled. Editing the word after a match disables it again.
    onOpen: (api) => enableWhen(api, 0, ({ value }) => value === "Delete"),
  });
}

/**
 * Runs accepts on each input event and enables the button at the given position when it returns
 * true. Nothing is checked at opening, so the caller must declare that button disabled. The first
 * input found in the dialog is the one watched.
 */
function enableWhen(
  { el, buttons }: DialogApi,
  at: number,
  accepts: (field: HTMLInputElement) => boolean,
): void {
  const field = find<HTMLInputElement>(el, "input");
  // If there is no button at that position, the optional call skips its arguments as well. accepts
  // then does not run, and neither do its side effects, such as the error message of the project
  // dialog.
  field.addEventListener("input", () => buttons[at]?.toggleAttribute("disabled", !accepts(field)));
}

/**
 * An empty tone is falsy and adds no modifier class, which leaves the plain badge.
 */
const badge = (text: string, tone = "") =>
  `<span class="t-badge ${tone && `t-badge--${tone}`}">${text}</span>`;

/**
 * Title and text go into the markup as they are, without escaping, so pass only fixed text or
 * prepared HTML.
 */
const pageAlert = (classes: string, name: IconName, title: string, text: string) =>
  `<div class="t-alert ${classes}">${icon(name)}<div><div class="t-alert__title">${title}</div>${text}</div></div>`;

const COMMANDS: [IconName, string, string][] = [
  ["compose", "New chat", "⌘N"],
  ["folder", "Open a project", "⌘O"],
  ["settings", "Settings", "⌘,"],
];

export const badges: Section = {
  id: "badges",
  label: "Badges, alerts, palette",
  icon: "sparkle",
  about: "Colour has a meaning: amber needs you, red failed, violet is work on this computer.",
  // These are still pictures of the components. The first command gets is-active by its index, to
  // show how a highlighted row looks, and the section has no wire to move it.
  samples: () => [
    sample(
      `${row(
        badge("Draft"),
        badge("Merged", "accent"),
        badge("Needs you", "amber"),
        badge("Failed", "danger"),
        badge("On device", "ai"),
        badge("Beta", "outline"),
        '<span class="t-separator t-separator--vertical"></span>',
        '<span class="t-avatar t-avatar--sm">AO</span><span class="t-avatar">AO</span><span class="t-avatar t-avatar--lg">AO</span>',
      )}
      <hr class="t-separator">
      ${pageAlert("", "info", "A new version is ready", "It is installed the next time you quit.")}
      ${pageAlert("t-alert--amber", "warning", "This login is nearly used up", "Chats move to your next login when it runs out.")}
      ${pageAlert("t-alert--danger", "shield-alert", "The folder is gone", "Choose where it is now, or remove the project.")}`,
      '<span class="t-badge t-badge--amber">Needs you</span>\n<div class="t-alert t-alert--danger">…</div>',
    ),
    sample(
      columns(
        `<div class="t-command">
          <div class="t-command__search">${icon("search")}<input placeholder="Type a command" aria-label="Command"></div>
          <div class="t-command__list"><div class="t-menu__label">Suggestions</div>${each(
            COMMANDS,
            ([name, label, keys], index) => `<div class="t-menu__item ${index === 0 ? "is-active" : ""}">
              <span class="t-menu__check t-menu__icon">${icon(name, 14)}</span><span class="t-menu__text">${label}</span><kbd>${keys}</kbd>
            </div>`,
          )}</div>
        </div>`,
        `<div class="t-hover-card stack">
          ${row('<span class="t-avatar">AO</span>', '<div><strong>Ada Okafor</strong><div class="muted">Harbour team</div></div>')}
          <span>Started this chat on Tuesday, in the worktree for the checkout.</span>
        </div>`,
      ),
      '<div class="t-command">…</div>\n<div class="t-hover-card">…</div>',
    ),
  ],
};

/**
 * The attributes string is placed in the opening tag unchanged, so it must bring the class as well
 * as the tone. Without an action the empty string is falsy and no action button is drawn; an empty
 * title still leaves its element in place.
 */
const notice = (attributes: string, title: string, body: string, action = "") => `<div ${attributes}>
  <span class="t-notice__icon">${icon("agents", 20)}<span class="t-notice__badge"></span></span>
  <div class="t-notice__text"><div class="t-notice__title">${title}</div><div class="t-notice__body">${body}</div></div>
  ${action && button(action, "t-btn--sm t-btn--secondary")}
  <button type="button" class="t-notice__close" aria-label="Close">${icon("x", 12)}</button>
  <span class="t-notice__life"><span class="t-notice__fill"></span></span>
</div>`;

export const notices: Section = {
  id: "notices",
  label: "Notices",
  icon: "bell",
  about: "The cards that float over other apps, at their real size. The line shows how long one still stays.",
  samples: () => [
    sample(
      row(
        notice(
          'class="t-notice t-notice--click is-counting" data-tone="done"',
          "Crash on save",
          "Finished in harbour",
        ),
        notice(
          'class="t-notice t-notice--stays" data-tone="attention"',
          "Plan the release",
          "Wants to run a command",
          "Review",
        ),
        notice(
          'class="t-notice t-notice--stays is-error" data-tone="attention"',
          "",
          "The chat could not be opened, because its folder is gone.",
          "Retry",
        ),
      ),
      '<div class="t-notice is-counting" data-tone="done" style="--life: 10s">…</div>',
    ),
  ],
};
