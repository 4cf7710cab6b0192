/** The text sizes that a user can set: of the sidebar's lists, and of a chat. */

export const MIN = 12;
export const MAX = 32;
export const PROBLEM = `Use a whole number from ${MIN} to ${MAX}.`;

export type TextArea = keyof typeof AREAS;

/** `usual` is what the style sheets say by themselves. `values` gives their properties for another size, in pixels. */
export const AREAS = {
  nav: {
    key: "tamsel_agent_nav_fs",
    usual: 13,
    values: (size: number) => ({
      "--agent-nav-fs": size,
      "--agent-nav-lh": size + 4,
      "--agent-nav-row": Math.max(32, size + 19),
    }),
  },
  chat: {
    key: "tamsel_agent_chat_fs",
    usual: 14,
    values: (size: number) => ({ "--agent-chat-fs": size, "--agent-chat-lh": Math.round((size * 20) / 14) }),
  },
};

/** Null for an empty text, which means the usual size, and undefined for one that is no size. */
export function parseSize(typed: string): number | null | undefined {
  const text = typed.trim().replace(/\s*px$/i, "");
  if (!text) return null;
  const size = Number(text);
  return /^\d+$/.test(text) && size >= MIN && size <= MAX ? size : undefined;
}
