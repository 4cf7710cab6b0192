import type { Answer, Refusal } from "./answers.ts";
import { request } from "./operations.ts";

/** What the user's computer does for a page: its clipboard, its file manager, its browser, the window's glass. */
export const desktopOperations = {
  copyImage: request<[png: Uint8Array], Answer>(),
  /** `data` is the font file in base64. */
  diagramFonts: request<[], { family: string; weight: string; data: string }[]>(),
  /** The file that an agent's printed path means. `searched`: it was found elsewhere than the text says. */
  resolvePath: request<
    [payload: { id?: string; cwd?: string; path: string; dirs?: string[] }],
    { ok: true; path: string; isDirectory: boolean; searched?: true } | { ok: false; path?: string }
  >(),
  revealInFinder: request<[path: string], Answer>(),
  /** `revealed`: no app opens it, so it was shown in the file manager. */
  openPath: request<
    [path: string],
    { ok: true; revealed: boolean; error: null } | (Refusal & { revealed?: false })
  >(),
  openUrl: request<[url: string], Answer>(),
  /** `qr` is a data URL. */
  linkQr: request<[url: string], Answer<{ url: string; qr: string }>>(),
  setWindowVibrancy: request<[payload: WindowGlass], WindowGlass & { ok: boolean; vibrancy: boolean }>(),
};

export interface WindowGlass {
  mode: "solid" | "clear" | "frosted";
  /** 0 to 100. */
  level: number;
}
