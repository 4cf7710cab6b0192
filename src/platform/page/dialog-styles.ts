/** The layout of the host's dialogs. Their colours and font are the app's. */
import { THEME } from "./theme.ts";

export const STYLES = `${THEME}
* {
  box-sizing: border-box;
}

[hidden] {
  display: none !important;
}

dialog {
  position: fixed;
  inset: 0;
  display: flex;
  flex-direction: column;
  margin: auto;
  padding: 0;
  max-width: calc(100vw - 24px);
  max-height: calc(100vh - 24px);
  overflow: hidden;
  border: 0;
  border-radius: 8px;
  outline: 0;
  background: var(--face);
  color: var(--text);
  box-shadow:
    0 0 0 1px var(--edge),
    0 12px 44px var(--shadow);
  font: 13px / 1.4 var(--font);
  scrollbar-color: var(--edge) transparent;
  cursor: default;
  user-select: none;
  animation: come 140ms ease-out;
}

dialog::backdrop {
  background: var(--backdrop);
  animation: fade 140ms ease-out;
}

dialog.alone {
  width: 100vw;
  height: 100vh;
  max-width: none;
  max-height: none;
  border-radius: 0;
  box-shadow: none;
  animation: none;
}

@keyframes come {
  from {
    opacity: 0;
    transform: translateY(-6px);
  }
}

@keyframes fade {
  from {
    opacity: 0;
  }
}

@media (prefers-reduced-motion: reduce) {
  dialog,
  dialog::backdrop {
    animation: none;
  }
}

h1,
p {
  margin: 0;
}

.icon {
  flex: none;
  width: 16px;
  height: 16px;
  fill: none;
  stroke: currentColor;
  stroke-width: 1.2;
  stroke-linecap: round;
  stroke-linejoin: round;
}

button,
input,
select {
  font: inherit;
  color: inherit;
}

button {
  border: 0;
  background: none;
  padding: 0;
}

footer {
  flex: none;
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  justify-content: flex-end;
  gap: 8px;
}

footer button {
  min-width: 76px;
  max-width: 100%;
  min-height: 32px;
  padding: 4px 16px;
  border-radius: 8px;
  box-shadow: inset 0 0 0 1px var(--edge);
  font-size: 12px;
  font-weight: 500;
  overflow-wrap: anywhere;
}

footer button:is(:hover, :active) {
  background: var(--press);
}

footer button.default {
  background: var(--accent);
  box-shadow: none;
  color: var(--on-accent);
}

footer button.default:is(:hover, :active) {
  background: var(--accent-press);
}

footer button:disabled {
  opacity: 0.45;
}

footer button:focus,
:focus-visible {
  outline: 2px solid var(--ring);
}

footer button {
  outline-offset: 2px;
}

::selection {
  background: rgb(from var(--accent) r g b / 45%);
}

.tip,
::picker(select) {
  border: 1px solid var(--edge);
  border-radius: 6px;
  background: var(--face);
  box-shadow: 0 4px 12px -2px var(--shadow);
  color: var(--text);
}

.tip {
  inset: auto;
  width: max-content;
  max-width: 280px;
  margin: 0;
  padding: 5px 8px;
  font-size: 12px;
  overflow-wrap: anywhere;
  pointer-events: none;
}

/* The browser would draw the list in a window of its own, in its own colours. */
select,
::picker(select) {
  appearance: base-select;
  align-items: center;
}

/* ------------------------------------------------------------------------------------------------------- messages */

.message,
.message.alone {
  width: 440px;
}

.said {
  flex: 0 1 auto;
  display: flex;
  gap: 14px;
  min-height: 0;
  padding: 20px 20px 0;
}

.alone .said {
  flex-grow: 1;
}

.said > .icon {
  width: 30px;
  height: 30px;
  stroke-width: 0.95;
  color: var(--accent-text);
}

.said > .warning {
  color: var(--caution);
}

.said > .error {
  color: var(--bad);
}

.scroller {
  flex: 1;
  min-width: 0;
  overflow-y: auto;
  outline: 0;
  scrollbar-width: thin;
  overflow-wrap: anywhere;
  white-space: pre-wrap;
  user-select: text;
  cursor: auto;
}

.message h1 {
  font-size: 14px;
  font-weight: 500;
}

.message p {
  margin-top: 6px;
  color: var(--quiet);
}

.message footer {
  padding: 18px 20px 18px;
}

.menu {
  width: 640px;
}

.menus {
  display: grid;
  grid-template-columns: repeat(auto-fit, minmax(170px, 1fr));
  gap: 12px;
  padding: 16px 12px;
  overflow-y: auto;
}

.menus h2 {
  margin: 0 0 4px;
  padding: 0 8px;
  color: var(--quiet);
  font-size: 12px;
  font-weight: 500;
}

.menus button {
  display: flex;
  justify-content: space-between;
  gap: 12px;
  width: 100%;
  padding: 7px 8px;
  border-radius: 6px;
  text-align: start;
}

.menus button:is(:hover, :focus) {
  background: var(--press);
}

.menus kbd {
  color: var(--quiet);
  font: inherit;
}

/* ------------------------------------------------------------------------------------------------------- choosers */

.chooser {
  width: 760px;
  height: 520px;
  container: chooser / size;
}

.chooser h1 {
  padding: 12px 16px 0;
  overflow: hidden;
  font-size: 13px;
  font-weight: 500;
  text-align: center;
  text-overflow: ellipsis;
  white-space: nowrap;
}

.chooser.alone h1 {
  display: none;
}

.chooser input,
select {
  height: 26px;
  min-width: 0;
  padding: 0 8px;
  border: 0;
  border-radius: 6px;
  background: var(--field);
  box-shadow: inset 0 0 0 1px var(--edge);
}

.naming {
  display: flex;
  align-items: center;
  justify-content: center;
  gap: 8px;
  padding: 12px 16px 0;
}

.naming input {
  width: 320px;
}

.toolbar {
  display: flex;
  align-items: center;
  gap: 4px;
  padding: 10px 12px;
}

.tool {
  flex: none;
  display: grid;
  place-items: center;
  width: 28px;
  height: 26px;
  border-radius: 6px;
  color: var(--quiet);
}

.tool:hover,
.steps button:hover,
.places button:hover {
  background: var(--press);
}

.tool[aria-pressed="true"] {
  background: var(--press);
  color: var(--accent-text);
}

.where {
  flex: 1;
  display: flex;
  min-width: 0;
}

.steps {
  flex: 1;
  display: flex;
  align-items: center;
  overflow-x: auto;
  scrollbar-width: none;
  cursor: text;
}

.steps button {
  flex: none;
  max-width: 220px;
  height: 26px;
  padding: 0 6px;
  overflow: hidden;
  border-radius: 6px;
  color: var(--quiet);
  text-overflow: ellipsis;
  white-space: nowrap;
}

.steps button + button {
  margin-left: 9px;
  overflow: visible;
  position: relative;
}

.steps button + button::before {
  content: "›";
  position: absolute;
  left: -8px;
  color: var(--quiet);
}

.steps button[aria-current] {
  color: var(--text);
  font-weight: 500;
}

input.path {
  flex: 1;
}

.middle {
  flex: 1;
  display: flex;
  min-height: 0;
  border-block: 1px solid var(--edge);
}

.places {
  flex: none;
  width: 158px;
  padding: 8px;
  overflow-y: auto;
}

.places button {
  display: flex;
  align-items: center;
  gap: 8px;
  width: 100%;
  height: 28px;
  padding: 0 8px;
  border-radius: 6px;
  text-align: left;
}

.places .icon {
  color: var(--accent-text);
}

.places span {
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: nowrap;
}

.places button[aria-current] {
  background: var(--press);
}

.inside {
  flex: 1;
  display: flex;
  flex-direction: column;
  min-width: 0;
  border-left: 1px solid var(--edge);
  background: var(--field);
}

.making {
  display: flex;
  align-items: center;
  gap: 8px;
  padding: 6px 12px;
  border-bottom: 1px solid var(--line);
}

.making .icon,
.row .folder {
  color: var(--accent-text);
}

.making input {
  flex: 1;
}

.making button {
  height: 26px;
  padding: 0 10px;
  border-radius: 6px;
  background: var(--press);
}

.files {
  position: relative;
  flex: 1;
  display: flex;
  flex-direction: column;
  min-height: 0;
}

[aria-busy="true"] .files {
  opacity: 0.5;
  transition: opacity 100ms 300ms;
}

.headings,
.row {
  display: grid;
  grid-template-columns: minmax(0, 1fr) 164px 72px;
  align-items: center;
  column-gap: 8px;
}

.headings {
  flex: none;
  height: 26px;
  padding: 0 14px;
  border-bottom: 1px solid var(--line);
  color: var(--quiet);
  font-size: 11px;
}

.headings button {
  height: 100%;
  text-align: left;
}

.headings .size,
.row .size {
  text-align: right;
}

[data-sorted="up"]::after {
  content: " ↑";
}

[data-sorted="down"]::after {
  content: " ↓";
}

.list {
  flex: 1;
  overflow-y: auto;
  outline: 0;
  scrollbar-width: thin;
}

/* The keyboard is in the list, though no row shows it yet. */
.list:focus-visible:not(:has(.current, [aria-selected="true"])) {
  outline: 2px solid var(--ring);
  outline-offset: -2px;
}

.rows {
  position: relative;
}

.row {
  position: absolute;
  inset-inline: 6px;
  grid-template-columns: 16px minmax(0, 1fr) 164px 72px;
  height: 28px;
  padding: 0 8px;
  border-radius: 6px;
  font-variant-numeric: tabular-nums;
}

.row span {
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: pre;
}

.row .file,
.row .changed,
.row .size {
  color: var(--quiet);
}

.row[aria-disabled="true"] {
  opacity: 0.5;
}

.row[aria-selected="true"] {
  background: var(--press);
}

.list:focus .row[aria-selected="true"],
.list:focus .row[aria-selected="true"] * {
  color: var(--on-accent);
}

.list:focus .row[aria-selected="true"] {
  background: var(--accent);
}

.list:focus .current:not([aria-selected="true"]) {
  box-shadow: inset 0 0 0 1.5px var(--ring);
}

.nothing {
  position: absolute;
  inset: 50% 0 auto;
  color: var(--quiet);
  text-align: center;
}

.problem {
  padding: 8px 16px 0;
  color: var(--bad);
}

.problem:empty {
  display: none;
}

.whereabouts {
  position: absolute;
  clip-path: inset(50%);
}

.chooser footer {
  flex-wrap: nowrap;
  padding: 12px 16px;
}

.choice {
  flex: 1;
  display: flex;
  align-items: center;
  gap: 8px;
  min-width: 0;
  color: var(--quiet);
}

.choice span {
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: pre;
}

@container chooser (width < 640px) {
  .places {
    width: 44px;
    padding: 8px 6px;
  }
  .places span,
  .headings .changed,
  .row .changed {
    display: none;
  }
  .choice:has(+ select:not([hidden])) {
    visibility: hidden;
  }
  .headings {
    grid-template-columns: minmax(0, 1fr) 72px;
  }
  .row {
    grid-template-columns: 16px minmax(0, 1fr) 72px;
  }
}

@container chooser (height < 360px) {
  h1 {
    display: none;
  }
  .toolbar {
    padding-block: 6px;
  }
  footer {
    padding-block: 8px !important;
  }
}
`;
