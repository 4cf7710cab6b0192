/** The icons that the user gave their projects. They are stored apart from the project list, which is read often. */
import { fieldsOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { changeStoredFields, readStoredJson } from "../../../../shared/page-store.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";

const STORE_KEY = "tamsel_agent_space_icons";
const MAX_IMAGE_CHARS = 200 * 1024;
const MAX_EMOJI_UNITS = 16;

export interface ProjectIcon {
  kind: "emoji" | "letter" | "image";
  /** For an image, a PNG as a data address. */
  value: string;
}

export const icons = ownState(() => ({
  /** Null until the store is first read. */
  bySpace: null as Map<string, ProjectIcon | null> | null,
  /**
   * Changes with every icon. The list compares this number instead of whole pictures, which would be slow.
   */
  revision: 0,
}));

/** Null is the plain tile with the project's first letter. */
export function spaceIcon(spaceId: string): ProjectIcon | null {
  icons.bySpace ??= new Map(
    Object.entries(fieldsOf(readStoredJson(STORE_KEY))).map(([id, icon]) => [id, validIcon(icon)]),
  );
  return icons.bySpace.get(spaceId) ?? null;
}

/** Returns whether the store took it. */
export function setSpaceIcon(spaceId: string, icon: ProjectIcon | null): boolean {
  const saved = changeStoredFields(STORE_KEY, (all) => ({ ...all, [spaceId]: icon ?? undefined }));
  icons.bySpace = null;
  icons.revision++;
  redraw.lists();
  return saved;
}

export function validIcon(stored: unknown): ProjectIcon | null {
  const { kind, value: given } = fieldsOf(stored);
  const value = textOf(given).trim();
  if (kind === "emoji" && isEmoji(value)) return { kind, value };
  if (kind === "letter" && cleanLetters(value)) return { kind, value: cleanLetters(value) };
  const isPicture = value.length <= MAX_IMAGE_CHARS && /^data:image\/png;base64,[a-zA-Z0-9+/=]+$/.test(value);
  return kind === "image" && isPicture ? { kind, value } : null;
}

/** The first two letters or digits, in any script. */
export function cleanLetters(text: string): string {
  return (text.match(/[\p{L}\p{N}]\p{M}*/gu) ?? []).slice(0, 2).join("").toLocaleUpperCase();
}

/** The first letter or digit of a project's name. */
export function spaceInitial(name: string): string {
  return /[\p{L}\p{N}]\p{M}*/u.exec(name)?.[0].toLocaleUpperCase() ?? "";
}

/** Digits may stand beside the picture, since keycap emoji have them. With any letter, the text is a word. */
function isEmoji(text: string): boolean {
  const hasPicture = /[\p{Extended_Pictographic}\p{Regional_Indicator}]/u.test(text);
  return text.length <= MAX_EMOJI_UNITS && hasPicture && !/[\p{L}\p{N}]/u.test(text.replaceAll(/\d/g, ""));
}
