/*
 * Builds two sections of the design library as HTML strings: the agent faces and marks, and the
 * icon tiles. Each section's samples function returns markup paired with a line of example code.
 * The faces are drawn from the kinds and states that TamselAgentIcon exports, so a new kind or
 * state appears without an edit here. Only the icon section has a wire step, which needs its
 * sample markup to be under the root already.
 */
import { AGENT_CLIS, CLI_FACTS } from "../../../../common/rules/clis/agent-clis.ts";
import { TamselAgentIcon } from "../../agent-icon.ts";
import { TamselAgentMarks } from "../../agent-marks.ts";
import { writeClipboard } from "../../copy-button.ts";
import { hud } from "../../hud.ts";
import { icon, iconNames } from "../../icons.ts";
import { caption, each, onClick, type Section, sample } from "../section.ts";

const { kinds, states, markup: face, label, rowLabel } = TamselAgentIcon;

/**
 * Each title is also passed to face as the id, so keep the titles distinct.
 */
const CHATS = [
  { title: "Saved cards at checkout", kind: "build", state: "working", time: "now", selected: true },
  { title: "Crash on save", kind: "fix", state: "waiting", time: "2m" },
  { title: "A calmer settings page", kind: "design", state: "unread", time: "9m" },
  { title: "Move the search index", kind: "build", state: "error", time: "1h" },
  { title: "Plan the release", kind: "plan", state: "idle", time: "3h" },
  { title: "Tidy the imports", kind: "build", state: "idle", time: "1d", selected: true },
];

/**
 * No element wraps the row: title and faces are siblings in the parent. An empty title still
 * yields its span, which keeps the leading place filled above the kind labels.
 */
const faceRow = (title: string, faces: string) => `<span class="muted">${title}</span>${faces}`;

export const agentIcons: Section = {
  id: "agent-icons",
  label: "Agent icons",
  icon: "agents",
  about:
    "One face for every kind of work. Its colour and eyes say how the chat is doing, and each blinks on its own beat.",
  // In the size rows a kind takes the state at its own position, so the third kind shows the third
  // state; a position past the last state gives undefined. The extra build face makes sure that
  // error is drawn at each size.
  samples: () => [
    sample(
      `<div class="faces-and-rows">
        <div class="faces">
          ${faceRow("", each(states, caption))}
          ${each(kinds, (kind) =>
            faceRow(
              label(kind),
              each(states, (state) => face(kind, { state, id: `${kind}-${state}` })),
            ),
          )}
          ${each([16, 20, 28], (size) => faceRow(`${size} px`, each(kinds, (kind, at) => face(kind, { size, state: states[at], id: `${kind}-${size}` })) + face("build", { size, state: "error" })))}
        </div>
        <div class="t-list sidebar" role="list">${each(
          CHATS,
          ({ title, kind, state, time, selected }) =>
            `<div class="t-row chat--${state} ${selected ? "is-selected" : ""}" role="listitem" aria-label="${rowLabel(title, kind, state)}">
              ${face(kind, { state, id: title })}<span class="t-row__name">${title}</span><span class="t-row__meta">${time}</span>
            </div>`,
        )}</div>
      </div>`,
      'agentIconElement("fix", { state: "waiting", id: chat.id });',
    ),
    sample(
      `<div class="tiles">${each(
        AGENT_CLIS,
        (cli) =>
          `<div class="tile">${TamselAgentMarks.markup(cli, "t-icon t-icon--24 t-mark")}<span>${CLI_FACTS[cli].label}</span></div>`,
      )}</div>`,
      "agentMarkElement(cli);",
    ),
  ],
};

export const icons: Section = {
  id: "icons",
  label: "Icons",
  icon: "sparkle",
  about: "A line of 1.5 pixels at every size. Click one to copy its name.",
  samples: () => [
    sample(
      `<div class="tiles">${each(iconNames, (name) => `<button type="button" class="tile" data-icon="${name}">${icon(name, 20)}<span>${name}</span></button>`)}</div>`,
      'iconElement("branch", 14);',
    ),
  ],
  wire(root) {
    for (const name of iconNames)
      onClick(root, `[data-icon="${name}"]`, async () => {
        // The message waits for the clipboard result and is skipped when that is falsy, so it does
        // not announce a copy that failed.
        if (await writeClipboard(name)) hud(`Copied “${name}”`, { icon: name });
      });
  },
};
