import type { Answer } from "./answers.ts";
import { bridgeObject, given, notice, push, request, signal } from "./operations.ts";
import type { AgentTabOwner, NativePageState, PageCommand } from "./records/preview.ts";
import type { ViewInput, ViewOutput, ViewPlace } from "./records/web-view.ts";

/** The element that shows a web page uses this, in the preview column and in a window of its own. */
export const zpWebView = bridgeObject("zpWebView", ["dashboard", "preview-window"], {
  /**
   * From now on the element shows this tab at this place, or nothing. The tab's page need not exist yet.
   * `zoom` is how many of that page's pixels go to one of the caller's. `pictures` is an address that answers
   * with the newest picture as soon as its number is above the one in the query's `after`. The headers
   * `x-number` and `x-width` have the picture's number and the width of the page in it.
   */
  watch: request<[shown: ({ id: string } & ViewPlace) | null], { zoom: number; pictures: string }>(),
  input: notice<[id: string, input: ViewInput]>(),
  onOutput: push<{ id: string; output: ViewOutput }>(),
  /** Where a dropped file lies. */
  filePath: given<(file: unknown) => string>(),
});

/** The page of a tab's own window, or of a sign-in window. No call names a tab: the window has only one. */
export const zpPreviewWindow = bridgeObject("zpPreviewWindow", ["preview-window"], {
  hello: request<
    [],
    { ok: true; state: NativePageState; hasToolbar: boolean; agent: AgentTabOwner | null } | { ok: false }
  >(),
  command: request<[payload: PageCommand], Answer>(),
  /**
   * For a path that was typed. A local page is answered with its address; any other file opens in the panel, and the
   * address is empty then. Refused when there is no such file.
   */
  openFile: request<[typed: string], Answer<{ url: string }>>(),
  agentControl: request<[payload: { action: "take-over" | "hand-back" }], { ok: boolean; error?: string }>(),
  openExternal: request<[], Answer>(),
  /** Closes the window, which puts its tab back into the panel. */
  dock: notice(),
  onState: push<NativePageState>(),
  onAgent: push<AgentTabOwner | null>(),
  onNotice: push<string>(),
  onFocusAddress: signal(),
});
