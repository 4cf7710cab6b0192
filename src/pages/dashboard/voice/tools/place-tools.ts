/** What lies beyond one chat: projects, models, the app's pages, Home and the settings. */

import { answerOf } from "../../../shared/main-answers.ts";
import { showScreen, tamselAgentsHome } from "../../agents/index.ts";
import { PAGES } from "./catalogue.ts";
import { localTime } from "./schedules.ts";
import type { createSettingsDriver } from "./settings-driver.ts";
import { cut, findIn, refuse, type Tool } from "./tool-call.ts";

const NO_REVIEW = ["off", "none", "no review", "no reviewer"];

const HOME_AGENTS = 30;
const HOME_ACCOUNTS = 8;
const HOME_WINDOWS = 3;
const ACTIVITY_CHARS = 160;
const QUESTION_CHARS = 200;

const switch_project: Tool = ({ host, text }) => {
  const places = host.places();
  if (text("action") === "list") {
    const projects = [...Map.groupBy(places, ({ project }) => project)].map(([name, members]) => ({
      name,
      onScreen: members.some(({ onScreen }) => onScreen),
      folders: members.flatMap(({ folder }) => folder ?? []),
    }));
    return { ok: true, count: projects.length, projects };
  }
  const found = findIn(places, text("place"), "project");
  return found.ok ? { ...host.goToPlace(found.chat), place: found.chat.name } : found;
};

const models: Tool = ({ host, text }) => {
  const { choices, ...inUse } = host.models();
  if (text("action") === "list") return { ok: true, ...inUse, installed: choices.map(({ name }) => name) };
  const role = text("role") === "reviewer" ? "reviewer" : "agent";
  const words = text("model");
  if (role === "reviewer" && NO_REVIEW.includes(words.toLowerCase()))
    return { ...host.setModel(role, ""), role };
  const found = findIn(choices, words, "model");
  return found.ok ? { ...host.setModel(role, found.chat.id), role, model: found.chat.name } : found;
};

const show_page: Tool = ({ text }) => {
  const page = PAGES.find((known) => known === text("page"));
  if (!page) return refuse(`No page called ${text("page")}.`);
  void showScreen(page === "home" ? "today" : page);
  return { ok: true, page };
};

const home: Tool = async () => {
  const usage = await answerOf(window.zpAgent.usageWindows({}));
  const agents = tamselAgentsHome.snapshot().slice(0, HOME_AGENTS);
  const accounts = usage.ok ? usage.accounts.slice(0, HOME_ACCOUNTS) : [];
  return {
    ok: true,
    agents: agents.map((row) => ({
      name: row.title,
      agent: `${row.cli} ${row.model}`.trim(),
      project: row.project,
      state: row.state,
      activity: cut(row.activity || row.lastLine, ACTIVITY_CHARS),
      question: cut(row.question, QUESTION_CHARS),
    })),
    usageLimits: accounts.map(({ cli, account, label, plan, windows }) => ({
      agent: cli,
      account: account || label,
      plan,
      windows: windows.slice(0, HOME_WINDOWS).map((window) => ({
        name: window.label,
        usedPercent: window.usedPercent,
        resets: window.resetsAt ? localTime(window.resetsAt) : window.resetText,
      })),
    })),
  };
};

export function placeTools(driver: ReturnType<typeof createSettingsDriver>): Record<string, Tool> {
  return {
    switch_project,
    models,
    show_page,
    home,

    settings({ text }) {
      const [page, option, value] = [text("page"), text("option"), text("value")];
      const acts = {
        pages: async () => ({ ok: true, pages: (await driver.pages()).map(({ name }) => name) }),
        list: () => driver.list(page),
        set: () => driver.set(option, value, { page }),
        undo: () => driver.undo(),
        open: () => driver.open(page),
      };
      const action = text("action");
      if (!Object.hasOwn(acts, action)) return refuse(`No settings action ${action}.`);
      return acts[action as keyof typeof acts]();
    },
  };
}
