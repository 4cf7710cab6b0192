import { copyButton, copyConfirm } from "../../copy-button.ts";
import { type IconName, icon } from "../../icons.ts";
import { wireSlowButton } from "../demos.ts";
import {
  between,
  button,
  columns,
  each,
  find,
  findAll,
  onClick,
  row,
  type Section,
  sample,
} from "../section.ts";

const fold = (summary: string, content: string, open = false) =>
  `<details class="t-fold" ${open ? "open" : ""}><summary>${icon("chevron-right", 14)}${summary}</summary>${content}</details>`;

const STEPS: [IconName, string][] = [
  ["search", 'Searched for <code class="t-inline-code">saveDraft</code>'],
  ["pencil", 'Edited <code class="t-inline-code">drafts.ts</code>'],
  ["terminal", "Ran the tests"],
];

const codeLine = (state: string, call: string) =>
  `<span class="t-ln ${state}"><span class="t-syn-k">await</span> <span class="t-syn-f">save</span>(${call});</span>`;

export const reading: Section = {
  id: "reading",
  label: "Reading content",
  icon: "agents",
  about: "What answers are made of. The work folds away, so that the result comes first.",
  samples: () => [
    sample(
      `${fold("Worked for 42 seconds", `<ol class="t-steps">${each(STEPS, ([name, text]) => `<li class="t-step">${icon(name, 14)}<span>${text}</span></li>`)}</ol>`, true)}
      <div class="t-code"><div class="t-code__head">drafts.ts${copyButton()}</div><pre>${[
        '<span class="t-ln t-syn-c">// A full disk may clear up in a moment.</span>',
        codeLine("is-removed", '<span class="t-syn-s">"draft"</span>'),
        codeLine(
          "is-added",
          '<span class="t-syn-s">"draft"</span>, { tries: <span class="t-syn-n">3</span> }',
        ),
      ].join("")}</pre></div>
      <div class="t-table-wrap"><table class="t-table">
        <thead><tr><th>File</th><th class="t-r">Added</th><th class="t-r">Removed</th></tr></thead>
        <tbody>
          <tr><td>drafts.ts</td><td class="t-r">12</td><td class="t-r">4</td></tr>
          <tr><td>drafts.test.ts</td><td class="t-r">38</td><td class="t-r">0</td></tr>
        </tbody>
      </table></div>`,
      '<details class="t-fold"><summary>…</summary><ol class="t-steps">…</ol></details>\ncopyConfirm(button, text);',
    ),
  ],
  wire: (root) => onClick(root, ".t-copy", (copy) => copyConfirm(copy, find(root, ".is-added").textContent)),
};

const QUESTIONS = [
  ["Where are my chats kept?", "Inside each project’s own folder, so they move with it."],
  ["Can several agents work at once?", "Yes. Give each a worktree, and they never touch the same files."],
] as const;

export const questions: Section = {
  id: "questions",
  label: "Questions and filters",
  icon: "help",
  about: "Exactly one filter is pressed at a time.",
  samples: () => [
    sample(
      `${row(each(["All", "Agents", "Dictation", "Account"], (name, index) => `<button type="button" class="t-pill" aria-pressed="${index === 0}">${name}</button>`))}
      <div>${each(QUESTIONS, ([question, answer], index) => fold(question, `<p class="answer muted">${answer}</p>`, index === 0))}</div>`,
      '<button class="t-pill" aria-pressed="true">All</button>',
    ),
  ],
  wire: (root) =>
    onClick(root, ".t-pill", (pressed) => {
      for (const pill of findAll(root, ".t-pill")) pill.ariaPressed = String(pill === pressed);
    }),
};

export const composer: Section = {
  id: "composer",
  label: "Composer",
  icon: "compose",
  about: "It grows with the message. While the agent works, Send becomes Stop.",
  samples: () => [
    sample(
      `<div class="t-composer">
        <textarea placeholder="Ask for a change, or a plan" aria-label="Message"></textarea>
        <div class="t-composer__bar">
          <span class="t-spacer"></span>
          <button type="button" class="t-mic" data-tip="Dictate" aria-label="Dictate">${icon("mic")}<span class="t-wave">${"<i></i>".repeat(5)}</span></button>
          <button type="button" class="t-send" aria-label="Send">${icon("arrow-up")}</button>
        </div>
      </div>`,
      '<div class="t-composer"><textarea></textarea><div class="t-composer__bar">…</div></div>',
    ),
  ],
  wire(root) {
    let waving: number | undefined;
    const wave = () => {
      for (const bar of findAll(root, ".t-wave > *")) bar.style.height = `${between(3, 14)}px`;
    };
    onClick(root, ".t-send", (send) => {
      send.ariaLabel = send.classList.toggle("is-working") ? "Stop" : "Send";
    });
    onClick(root, ".t-mic", (mic) => {
      clearInterval(waving);
      if (mic.classList.toggle("is-recording")) waving = window.setInterval(wave, 90);
    });
  },
};

const emptyState = (name: IconName, title: string, text: string, action = "") =>
  `<div class="t-empty">${icon(name, 28)}<h3 class="t-empty__title">${title}</h3><p class="t-empty__text">${text}</p>${action}</div>`;

export const empty: Section = {
  id: "empty",
  label: "Empty and error",
  icon: "info",
  about: "Say what would be here, or what went wrong, and what to do next.",
  samples: () => [
    sample(
      columns(
        emptyState("chat", "No chats yet", "Describe what you want to build, and an agent starts on it."),
        emptyState(
          "warning",
          "The models could not be loaded",
          "Check your connection.",
          `${button("Try again", "t-btn--lg", "demo-retry")}<span class="result"></span>`,
        ),
      ),
      '<div class="t-empty">…<h3 class="t-empty__title">…</h3><p class="t-empty__text">…</p></div>',
    ),
  ],
  wire: (root) => wireSlowButton(root, "#demo-retry", { ms: 1000, result: "The models are loaded" }),
};
