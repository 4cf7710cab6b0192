import type { Answer, Done } from "./answers.ts";
import { byId, notice, packed, packedNotice, push, request } from "./operations.ts";
import type { Point } from "./records/geometry.ts";
import type {
  AgentTab,
  AgentTabState,
  DevServerList,
  DevServerStart,
  DevServerState,
  NativePageState,
  NativeTab,
  Opener,
  PageCommand,
  PreviewEdit,
  PreviewFileAnswer,
  PreviewSaveAnswer,
  SlidesPdfAnswer,
  TabWindowChange,
} from "./records/preview.ts";
import type { CompactSpace } from "./records/project.ts";

/** The preview column: files, web pages, tabs in windows of their own, agents' tabs, dev servers. */
export const previewOperations = {
  previewReadFile: request<[payload: { path: string; status?: string }], PreviewFileAnswer>(),
  /** The file that the column shows now, as it was read. Null when it shows none. */
  previewFollowFile: notice<[shown: { path: string; version: string } | null]>(),
  /** The followed file has changed on disk, whoever has written it. */
  onPreviewFileWritten: push<{ path: string }>(),
  previewSaveCsv: request<[payload: PreviewEdit], PreviewSaveAnswer>(),
  /** Keeps what the user has typed into a file that is too long for the page store. Null drops it. */
  previewKeepText: request<[payload: { id: string; text: string | null }], Done>(),
  previewKeptText: request<[payload: { id: string }], Answer<{ text: string }>>(),
  previewSaveMarkdown: request<[payload: PreviewEdit], PreviewSaveAnswer>(),
  previewSlidesPdf: request<[payload: { path: string }], SlidesPdfAnswer>(),
  previewAutomationSettings: request<[], Answer>(),
  /** The user goes to the address field of a tab without a page. Its browser can start while they type. */
  previewExpectPage: notice<[partition: string | undefined]>(),
  /**
   * Makes the tab's page and loads it, for a web view element to show. `inWindow`: the tab had just moved into a window
   * of its own, so nothing changed.
   */
  previewShowNative: request<[payload: NativeTab], Answer<{ inWindow?: true }>>(),
  /** Answers in which of the tabs the user has filled something in. */
  previewFilledIn: request<[ids: string[]], string[]>(),
  previewCloseNative: request<[id: string], { ok: true }>(),
  previewNativeCommand: request<[payload: NativeCommand], Answer>(),
  onPreviewNativeState: push<NativePageState>(),
  /** Something to tell the user about a tab whose page stays as it is, such as a refused download. */
  onPreviewNotice: push<{ id: string; text: string }>(),
  previewDetach: packed((id: string, at?: Point | null) => ({ id, at: at ?? null })).answers<
    { ok: true; already?: true } | { ok: false; error?: string }
  >(),
  /** Once a frame while a tab is dragged out, and once with `done`. */
  previewWindowDrag: packedNotice((id: string, at?: Point | null, done?: unknown) => ({
    id,
    at: at ?? null,
    done: Boolean(done),
  })),
  previewAttach: byId.answers<Answer>(),
  previewWindowFocus: byId.answers<{ ok: boolean }>(),
  onPreviewWindow: push<TabWindowChange>(),
  /** `isCleared`: the page has closed as its project's cookies are being deleted. The tab itself may stay. */
  onPreviewCloseKey: push<{ id: string; isCleared?: boolean }>(),
  onPreviewReopenKey: push<{ id: string }>(),
  /** Attaches something to the message: files (u), a screenshot (s) or a photo (p). */
  onPreviewCaptureKey: push<{ key: "u" | "s" | "p" }>(),
  onPreviewCopied: push<{ id: string }>(),
  setPreviewPlaces: notice<[list: CompactSpace[]]>(),
  /** `opener` is the tab whose page asked for a new one. */
  onPreviewOpenUrl: push<{ url: string; opener?: string } & Opener>(),
  onPreviewOpenPath: push<{ path: string } & Opener>(),
  previewAgentControl: request<
    [payload: { id: string; action: "take-over" | "hand-back" }],
    { ok: boolean; error?: string }
  >(),
  onPreviewAgentTab: push<AgentTab>(),
  onPreviewAgentState: push<AgentTabState>(),
  previewServers: request<[payload: { cwd: string }], Answer & DevServerList>(),
  previewServerStart: request<[payload: { cwd: string; id: string }], DevServerStart>(),
  previewServerStop: request<[payload: { cwd: string; id: string }], { ok: true }>(),
  /** Stops every dev server in these folders or below them. */
  previewServersStopIn: request<
    [payload: { folders: string[] } | { cwd: string }],
    { ok: true; stopped: number }
  >(),
  onPreviewServerState: push<DevServerState>(),
};

export type NativeCommand = PageCommand & { id: string };
